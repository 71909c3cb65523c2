#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "base/build_id.h"
#include "base/text.h"
#include "base/time.h"
#include "core/chat_lines.h"
#include "model/group.h"
#include "plugins/admin/admin_commands.h"
#include "plugins/commands/call.h"
#include "plugins/commands/durations.h"

namespace qv::commands {

std::string help(Call& call) {
    std::vector<std::string> names;
    for (const Command& command : all_commands()) {
        if (command.level <= call.player.level())
            names.push_back(fmt::format("!{}", command.name()));
    }
    return "^7Commands: ^3" + join(names, " ");
}

std::string leveltest(Call& call) {
    const bool is_self = !call.has_more();
    const Client player = is_self ? call.player : call.one_player();
    const std::uint32_t level = is_self ? player.level() : player.shown_level();
    const std::vector<Group> groups = call.bot.storage.get_groups();
    const Group* group = group_of_level(groups, level);
    return fmt::format("^3{} ^7is {} (level ^2{}^7)", player.display_name(),
                       group ? group->name : "in no group", level);
}

std::string time(Call&) {
    return fmt::format("^7Server time: ^2{} UTC", sql_time(now()));
}

std::string version_info(Call&) {
    return fmt::format("^7Quorvane ^2{} ^7(build {})", version(), build_hash());
}

// Without configured rules, the custom commands plugin replies.
std::string rules(Call& call) {
    return join(call.state.rules, "\n");
}

std::string status(Call& call) {
    struct GameSummary {
        std::string map;
        std::string slots;
    };
    const GameSummary game = call.bot.game.read([](const Game& now) {
        return GameSummary{now.map_name.value_or("unknown"),
                           now.max_clients ? fmt::format("/{}", *now.max_clients) : ""};
    });
    const auto uptime = std::chrono::duration_cast<std::chrono::seconds>(
        std::chrono::steady_clock::now() - call.state.started);
    return fmt::format("^7Map: ^2{} ^7Players: ^2{}{} ^7Bot: ^2{} ^7up ^2{}", game.map,
                       call.bot.clients.count(), game.slots, version(), duration_text(uptime));
}

std::string spam(Call& call) {
    const std::string_view keyword = call.word();
    const auto message = std::ranges::find_if(call.state.spam_messages, [&](const auto& entry) {
        return equal_ignoring_ascii_case(entry.first, keyword);
    });
    if (message == call.state.spam_messages.end()) {
        throw RequestError("^7No message named ^3{}^7; !spams lists them", keyword);
    }
    call.bot.say(message->second);
    return {};
}

std::string spams(Call& call) {
    std::vector<std::string> keywords;
    for (const auto& [keyword, message] : call.state.spam_messages) keywords.push_back(keyword);
    if (keywords.empty()) return "^7No messages are defined";
    return "^7Messages: ^3" + join(keywords, " ");
}

std::string say(Call& call) {
    call.bot.say(call.rest());
    return {};
}

std::string scream(Call& call) {
    call.bot.bigtext(without_quotes(call.rest()));
    return {};
}

}  // namespace qv::commands
