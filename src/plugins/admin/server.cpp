#include <fmt/format.h>

#include <algorithm>
#include <functional>

#include "base/text.h"
#include "model/maps.h"
#include "parsers/urbanterror/replies.h"
#include "plugins/admin/admin_commands.h"
#include "plugins/commands/call.h"
#include "rcon/changes.h"
#include "rcon/variables.h"

namespace qv::commands {
namespace {

constexpr std::size_t max_maps = 60;

std::vector<std::string> installed_maps(const BotContext& bot) {
    std::vector<std::string> names = read_map_names(bot.write("fdir *.bsp"));
    std::erase_if(names, [](const std::string& name) { return !is_map_name(name); });
    std::ranges::sort(names);
    if (names.empty()) throw RequestError("^7The game server listed no maps");
    return names;
}

// The installed map with exactly that name, or else the only one whose name contains it.
std::string one_map(Call& call) {
    const std::string_view query = call.word();
    std::vector<std::string> names = installed_maps(call.bot);
    const auto exact = std::ranges::find_if(
        names, [&](const std::string& name) { return equal_ignoring_ascii_case(name, query); });
    if (exact != names.end()) return *exact;
    std::erase_if(names,
                  [&](const std::string& name) { return !contains_ignoring_case(name, query); });
    if (names.empty()) throw RequestError("^7No map found matching ^3{}", query);
    if (names.size() == 1) return names.front();
    names.resize(std::min<std::size_t>(names.size(), 10));
    throw RequestError("^7Multiple matches for ^3{}^7. Be more specific.\n{}", query,
                       join(names, ", "));
}

using Control = std::function<void()>;

const Control& require_control(const Control& control) {
    if (!control) throw RequestError("^7This command is not available on this bot");
    return control;
}

void run_control(const Control& control) {
    require_control(control);
    try {
        control();
    } catch (const Error& error) {
        throw RequestError("^1Failed: ^7{}", error.what());
    }
}

}  // namespace

std::string maps(Call& call) {
    std::vector<std::string> names = installed_maps(call.bot);
    const std::size_t count = names.size();
    names.resize(std::min(count, max_maps));
    return fmt::format("^7Maps (^2{}^7): {}", count, join(names, " "));
}

std::string map(Call& call) {
    const std::string name = one_map(call);
    call.bot.say(fmt::format("^7Changing map to ^2{}^7...", name));
    rcon::change_map(call.bot.rcon, name);
    return {};
}

std::string maprotate(Call& call) {
    call.bot.execute("cyclemap");
    return {};
}

std::string nextmap(Call& call) {
    const auto next = read_cvar_value(call.bot.get_cvar("g_nextmap"));
    if (!next || next->empty()) return "^7The next map is set by the map cycle";
    return fmt::format("^7Next map: ^2{}", *next);
}

std::string setnextmap(Call& call) {
    const std::string name = one_map(call);
    call.bot.set_cvar("g_nextmap", name);
    return fmt::format("^7Next map set to ^2{}", name);
}

std::string die(Call& call) {
    const Control& stop = require_control(call.bot.controls.stop);
    call.answer("^7Shutting down");
    stop();
    return {};
}

std::string restart(Call& call) {
    const Control& restart = require_control(call.bot.controls.restart);
    call.answer("^7Restarting");
    restart();
    return {};
}

std::string reconfig(Call& call) {
    run_control(call.bot.controls.reload_settings);
    return "^7Settings reloaded";
}

std::string rebuild(Call& call) {
    run_control(call.bot.rebuild);
    return fmt::format("^7Player list rebuilt: ^2{} ^7player(s)", call.bot.clients.count());
}

}  // namespace qv::commands
