#include "plugins/callvote/callvote_plugin.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <exception>
#include <set>

#include "base/error.h"
#include "base/log.h"
#include "base/text.h"
#include "model/chat.h"
#include "plugins/support/players.h"
#include "plugins/support/votes.h"

namespace qv {
namespace {

// Splits "map ut4_casa" into the vote's type and argument.
struct Vote {
    explicit Vote(std::string_view text) {
        if (const auto all = words(text); !all.empty()) type = lower(all.front());
        if (const auto blank = text.find(' '); blank != text.npos) data = text.substr(blank + 1);
    }
    std::string type;
    std::string data;
};

void store(const BotContext& bot, const std::optional<Client>& caller, const Vote& vote) {
    try {
        if (!caller || caller->id <= 0) throw Error("the caller has no stored record");
        VoteRecord record;
        record.client_id = caller->id;
        record.client_name = caller->name;
        record.vote_type = vote.type;
        record.vote_data = vote.data;
        bot.storage.save_vote(record);
    } catch (const std::exception& error) {
        log::warn("Failed to persist vote to DB", {{"error", error.what()}});
    }
}

void veto_vote(const BotContext& bot, std::int64_t slot, std::string_view why) {
    bot.message(slot_text(slot), why);
    bot.execute("veto");
}

}  // namespace

CallvotePlugin::CallvotePlugin()
    : PluginWith("Vote control", {.name = "callvote",
                                  .description = "Controls and filters in-game callvotes",
                                  .games = {"iourt43"}}) {
    on({"EVT_CLIENT_CALLVOTE"}, &CallvotePlugin::vote_called);
}

void CallvotePlugin::on_startup() {
    const auto& blocked = settings().blocked_votes;
    log::info("Callvote plugin started",
              {{"blocked", std::set<std::string>(blocked.begin(), blocked.end())}});
}

bool CallvotePlugin::is_blocked(std::string_view type) const {
    return std::ranges::count(settings().blocked_votes, vote_type(type), vote_type) > 0;
}

void CallvotePlugin::vote_called(const Event& event, const BotContext& bot) {
    if (!event.text() || !event.client_id) return;
    const Vote vote(*event.text());
    const std::optional<Client> caller = player_in(bot, event.client_id);
    store(bot, caller, vote);
    if (is_blocked(vote.type)) {
        veto_vote(bot, *event.client_id, fmt::format("^1Callvote '{}' is not allowed", vote.type));
    } else if (caller && caller->level() < settings().min_level) {
        veto_vote(bot, *event.client_id, "^1You do not have permission to call votes");
    }
}

}  // namespace qv
