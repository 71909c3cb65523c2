#include "bot/poller.h"

#include <chrono>
#include <exception>
#include <utility>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "bot/identify.h"
#include "bot/startup_sync.h"

namespace qv {
namespace {

constexpr IdentifyWords poller_words{"Poller: get_client_by_guid failed while promoting",
                                     "Poller: failed to promote empty-guid client",
                                     "Poller: failed to save client"};

// A server that does not answer is asked again at the next turn; that is worth no line in the log.
template <class Question>
void ask(Question&& question) {
    try {
        question();
    } catch (const std::exception& error) {
        log::debug("Poller: question failed", {{"error", error.what()}});
    }
}

}  // namespace

Poller::Poller(const BotContext& bot, std::function<void(Event)> announce)
    : bot_(bot), announce_(std::move(announce)) {}

void Poller::run(const std::stop_token& stop) {
    for (std::uint64_t number = 1; sleep_for(std::chrono::seconds(5), stop); ++number) {
        turn(number, stop);
    }
}

void Poller::turn(std::uint64_t number, const std::stop_token& stop) {
    ask([&] { refresh_scores(); });
    if (number % 3 == 0) {
        for (const Client& player : bot_.clients.get_all()) {
            if (stop.stop_requested()) return;
            if (player.cid) ask([&] { refresh_player(player); });
        }
    }
    if (number % 6 == 0) ask([&] { refresh_server_info(bot_); });
}

void Poller::refresh_scores() {
    for (const StatusPlayer& row : read_status(bot_.rcon.send("status").text)) {
        bot_.clients.update(row.slot, [&](Client& player) {
            player.score = row.score;
            player.ping = row.ping;
        });
    }
}

void Poller::refresh_player(const Client& player) {
    const PlayerInfo answer =
        read_player_info(*player.cid, bot_.rcon.send("dumpuser " + *player.cid).text);
    if (is_someone_else(player, answer)) return;
    if (player.id == 0 && !answer.guid.empty()) promote(player, answer);

    Client seen;
    bot_.clients.update_same(*player.cid, player.serial, [&](Client& live) {
        if (!answer.gear.empty()) live.gear = answer.gear;
        if (!answer.cg_rgb.empty()) live.armband = answer.cg_rgb;
        if (!answer.name.empty()) live.current_name = answer.name;
        if (answer.authl.empty()) return;
        live.authl = answer.authl;
        live.auth = answer.authl;
        seen.id = live.id;
        seen.name = live.name;
        seen.auth = live.auth;
    });
    if (seen.id > 0) bot_.storage.save_client_sighting(seen);
}

void Poller::promote(const Client& player, const PlayerInfo& answer) {
    const Client known = identify(bot_.storage, answer, poller_words);
    if (known.id <= 0) return;
    const bool is_here = bot_.clients.update_same(*player.cid, player.serial,
                                                  [&](Client& live) { renew_record(live, known); });
    if (!is_here) return;
    log::info("Poller: promoted late-guid client to DB",
              {{"cid", *player.cid}, {"id", known.id}, {"guid", known.guid}});
    // Whoever judges players by their record, the ban check above all, has not seen his yet.
    announce_(bot_.event_registry.make("EVT_CLIENT_AUTH", Empty{},
                                       parse_number<std::int64_t>(*player.cid)));
}

}  // namespace qv
