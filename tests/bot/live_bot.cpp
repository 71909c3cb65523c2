#include "bot/live_bot.h"

#include <fmt/format.h>

#include <algorithm>
#include <random>
#include <set>
#include <utility>

#include "base/error.h"
#include "base/thread.h"
#include "model/level.h"
#include "storage/create_storage.h"
#include "support/eventually.h"

namespace qv::test {
namespace {

using namespace std::chrono_literals;

constexpr int slot_count = 32;
constexpr auto step_period = 100ms;

std::string guid_of(int person) {
    return fmt::format("{:032X}", 0xB000 + person);
}

class BusyMatch {
public:
    explicit BusyMatch(LiveBot& live) : live_(live), server_(live.server) {}

    void step(int number) {
        const int attacker = random_slot();
        const int victim = random_slot();
        const bool are_opponents = attacker % 2 != victim % 2;
        if (are_opponents) server_.kill(attacker, victim);
        if (number % 5 == 0) server_.say(random_slot(), number % 20 == 0 ? "!topstats" : "gg");
        if (number % 25 == 5) punish(random_slot(), number % 50 == 5);
        if (number % 40 == 0) leave(random_slot());
        if (number % 15 == 0) fill_a_slot();
    }

    // Waits for the outstanding kicks first.
    BusyMatchReport finish() {
        if (!eventually([&] { return targets_present() == 0; }, 60s)) {
            report_.problems.push_back(fmt::format("{} targets stayed", targets_present()));
        }
        for (const std::string& guid : server_.kicked_guids()) {
            if (!targets_.contains(guid)) report_.problems.push_back("wrongly kicked: " + guid);
        }
        if (const int drops = server_.flood_drops(); drops > 0) {
            report_.problems.push_back(fmt::format("the server ignored {} commands", drops));
        }
        return report_;
    }

private:
    int random_slot() { return std::uniform_int_distribution(1, slot_count - 1)(random_); }

    bool is_target(int slot) const {
        const std::optional<GamePlayer> player = server_.player(slot);
        return player && targets_.contains(player->guid);
    }

    std::ptrdiff_t targets_present() const {
        return std::ranges::count_if(server_.slots(), [&](int slot) { return is_target(slot); });
    }

    void punish(int slot, bool bans) {
        const std::optional<GamePlayer> player = server_.player(slot);
        if (!player || !targets_.insert(player->guid).second) return;
        server_.say(LiveBot::admin_slot, (bans ? "!ban " : "!kick ") + player->name);
        ++(bans ? report_.bans : report_.kicks);
        if (bans) returning_.push_back(*player);
    }

    void leave(int slot) {
        if (!is_target(slot)) server_.leave(slot);
    }

    // Each banned player tries once to come back.
    void fill_a_slot() {
        int slot = 1;
        while (slot < slot_count && server_.player(slot)) ++slot;
        if (slot == slot_count) return;
        if (returning_.empty() ||
            std::ranges::count(server_.kicked_guids(), returning_.front().guid) == 0) {
            return live_.join_new_player(slot);
        }
        returning_.front().team = slot % 2 ? Team::Red : Team::Blue;
        server_.join(slot, returning_.front());
        returning_.erase(returning_.begin());
    }

    LiveBot& live_;
    GameServer& server_;
    std::mt19937 random_{1};
    std::set<std::string> targets_;  // GUIDs
    std::vector<GamePlayer> returning_;
    BusyMatchReport report_;
};

}  // namespace

LiveBot::LiveBot(int players, RconTiming timing)
    : storage_(create_storage("sqlite://" + (directory_ / "bot.db").string())) {
    Client admin(guid_of(0), "Admin");
    admin.group_bits = bits_of_level(level::super_admin);
    storage_->save_client(admin);
    for (int slot = 0; slot < players; ++slot) join_new_player(slot);

    QuorvaneConfig config;
    config.server.game_log = server.log_path().string();
    config.plugins = {
        {.name = "chatlogger", .settings = Json{{"log_dir", (directory_ / "chat").string()}}},
        {.name = "makeroom", .enabled = false}};  // it would kick a player nobody asked for
    bot_ =
        std::make_unique<Bot>(config, "", RconClient(server.address(), server.password(), timing),
                              *storage_, standalone_wording);
    thread_ = start_thread("bot", [this](const std::stop_token& stop) {
        const std::stop_callback stop_bot(stop, context().controls.stop);
        bot_->run([](const Event&) {});
    });
    if (!server.wait_for("serverinfo", 2min)) throw Error("The bot did not finish its start-up");
}

LiveBot::~LiveBot() = default;

void LiveBot::join_new_player(int slot) {
    const int person = players_seen_++;
    server.join(slot, {.name = fmt::format("Person{:04}", person),
                       .guid = guid_of(person),
                       .ip = fmt::format("10.1.{}.{}", person / 250, person % 250 + 1),
                       .team = slot % 2 ? Team::Red : Team::Blue});
}

BusyMatchReport play_busy_match(LiveBot& live, std::chrono::seconds duration) {
    int web_writes = 0;
    int lost_writes = 0;
    std::jthread web = start_thread("web", [&](const std::stop_token& stop) {
        while (sleep_for(1s, stop)) {
            const std::string value = std::to_string(++web_writes);
            live.context().set_cvar("g_motd", value);
            if (!eventually([&] { return live.server.cvar("g_motd") == value; })) ++lost_writes;
        }
    });

    BusyMatch match(live);
    const int steps = static_cast<int>(duration / step_period);
    for (int number = 1; number <= steps; ++number) {
        match.step(number);
        if (number == steps / 2) live.server.change_map("ut4_abbey");
        std::this_thread::sleep_for(step_period);
    }
    web = {};
    // The bot has handled the whole match when it answers this.
    live.server.say(LiveBot::admin_slot, "!say the end");
    const bool has_caught_up = live.server.wait_for("say the end", 1min);

    BusyMatchReport report = match.finish();
    report.web_writes = web_writes;
    if (!has_caught_up) report.problems.emplace_back("the bot did not catch up");
    if (lost_writes > 0) report.problems.push_back(fmt::format("{} web writes lost", lost_writes));
    return report;
}

}  // namespace qv::test
