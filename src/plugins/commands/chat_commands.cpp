#include "plugins/commands/chat_commands.h"

#include <algorithm>
#include <exception>
#include <optional>
#include <string>

#include "base/log.h"
#include "base/text.h"
#include "model/level.h"
#include "plugins/commands/call.h"
#include "plugins/support/players.h"
#include "rcon/changes.h"

namespace qv {
namespace {

std::optional<Channel> channel_of(std::string_view chat) {
    switch (chat.empty() ? '\0' : chat.front()) {
        case '!':
            return Channel::Private;
        case '@':
            return Channel::Public;
        case '&':
            return Channel::BigText;
        default:
            return std::nullopt;
    }
}

// The command word of a line with a prefix: "Kick" in "!Kick bob".
std::string_view typed_name(std::string_view chat) {
    return chat.substr(1, chat.find_first_of(" \t") - 1);
}

// Logs a game server or store error and returns the reply for the player.
std::string report_failure(const Command& command, const std::exception& error) {
    log::warn("Command failed", {{"command", command.name()}, {"error", error.what()}});
    return "^1The command failed^7; see the bot log";
}

}  // namespace

bool is_moderator_command(std::string_view line, const Client& player) {
    const std::string_view chat = trim(line);
    const Command* command = channel_of(chat) ? find_command(lower(typed_name(chat))) : nullptr;
    return command && player.level() >= std::max(command->level, level::moderator);
}

void run_chat_command(const Event& event, const BotContext& bot, std::string_view plugin,
                      CommandState& state) {
    const std::string* text = event.text();
    if (!text) return;
    const std::string_view chat = trim(*text);
    const std::optional<Channel> channel = channel_of(chat);
    if (!channel) return;
    const std::string_view typed = typed_name(chat);
    const Command* command = find_command(lower(typed));
    if (!command || !command->run || command->plugin != plugin) return;
    const std::optional<Client> player = player_in(bot, event.client_id);
    if (!player) return;

    Call call(*command, chat.substr(1 + typed.size()), bot, state, *player, *player, *channel);
    try {
        call.answer(call.run());
        log::info("Command", {{"player", player->name}, {"id", player->id}, {"command", chat}});
    } catch (const RequestError& refusal) {
        call.answer_privately(refusal.what());
    } catch (const rcon::RefusedError& refusal) {
        call.answer_privately(fmt::format("^1{}", refusal.what()));
    } catch (const std::exception& error) {
        call.answer_privately(report_failure(*command, error));
    }
}

}  // namespace qv
