#include "sync/client/reactor.h"

#include <exception>
#include <thread>

#include "base/error.h"
#include "base/log.h"
#include "base/restart.h"
#include "core/chat_lines.h"
#include "update/self_uninstall.h"

namespace qv::sync {
namespace {

// The master does not learn the outcome, so whatever went wrong must at least be logged.
void require_kicked(Delivery kick) {
    if (const auto problem = kick_problem(kick)) throw Error("nobody was kicked: {}", *problem);
}

// The game server keeps no bans.
void require_banned(const BanResult& ban) {
    if (!ban.stored) throw Error("the ban was not stored, so the player can come back");
    require_kicked(ban.kick);
}

struct ActionRunner {
    const BotContext bot;
    std::string_view update_url;

    Client target(const std::string& cid, const std::optional<std::string>& guid) const {
        if (auto player = bot.find_player(cid, guid)) return *std::move(player);
        throw Error("no player is known in slot {} with GUID '{}'", cid, guid.value_or(""));
    }

    void operator()(const remote::Rcon& action) const { bot.write(action.command); }
    void operator()(const remote::Kick& action) const {
        require_kicked(bot.kick(target(action.cid, action.guid), action.reason));
    }
    void operator()(const remote::Ban& action) const {
        require_banned(bot.ban(target(action.cid, action.guid), action.reason));
    }
    void operator()(const remote::TempBan& action) const {
        const auto minutes = static_cast<std::uint32_t>(action.duration_minutes);
        require_banned(bot.temp_ban(target(action.cid, action.guid), action.reason, minutes));
    }
    void operator()(const remote::Unban&) const {}
    void operator()(const remote::Say& action) const {
        for (const std::string& line : chat_lines(action.message)) bot.say(line);
    }
    void operator()(const remote::Message& action) const {
        const Client player = bot.player_in_slot(action.cid);
        for (const std::string& line : chat_lines(action.message)) bot.message(player, line);
    }

    void operator()(const remote::SelfUninstall& action) const {
        log::warn("Received SelfUninstall from master — tearing down this client");
        try {
            log::info(update::self_uninstall::trigger(update_url, false, action.remove_gameserver));
        } catch (const std::exception& error) {
            log::error("Self-uninstall failed to dispatch", {{"error", error.what()}});
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
        exit_process(0);
    }
};

}  // namespace

void react(const SyncMessage& message, const BotContext& bot, std::string_view update_url) {
    if (const auto* command = std::get_if<message::Command>(&message)) {
        log::info("Received remote command from master", {{"id", command->command_id}});
        try {
            std::visit(ActionRunner{bot.confirming(), update_url}, command->action);
        } catch (const std::exception& error) {
            log::warn("Remote command failed",
                      {{"id", command->command_id}, {"error", error.what()}});
        }
    } else if (const auto* update = std::get_if<message::ConfigUpdate>(&message)) {
        log::info("Received config update from master", {{"version", update->config_version}});
    } else if (const auto* penalty = std::get_if<message::GlobalPenalty>(&message)) {
        log::info("Received global penalty from master",
                  {{"client", penalty->client_name}, {"penalty_type", penalty->penalty_type}});
    }
}

}  // namespace qv::sync
