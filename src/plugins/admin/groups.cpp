#include <fmt/format.h>

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "model/group.h"
#include "model/level.h"
#include "plugins/admin/admin_commands.h"
#include "plugins/commands/call.h"

namespace qv::commands {
namespace {

constexpr const char* levels_are_given_on_master =
    "^7Levels are given in the master's web interface";

// The player's stored level, without rights granted by the fleet.
std::uint32_t stored_level(const Client& player) {
    return level_of_bits(player.group_bits);
}

// Stores the level and applies it at once if the player is connected.
void set_level(Call& call, const Client& player, std::uint32_t level) {
    if (player.id <= 0)
        throw RequestError("^3{} ^7is not in the database yet", player.display_name());
    // Another bot with the same database may have just demoted the caller.
    const auto caller = call.bot.storage.get_client(call.player.id);
    if (!caller || caller->group_bits != call.player.group_bits) throw RequestError(no_permission);
    if (player.id == call.player.id && level < stored_level(player) &&
        stored_level(player) >= level::owner) {
        // Without an owner, anyone could use !iamgod again.
        throw RequestError("^7Only another Super Admin can lower your level");
    }
    // The caller would keep the level here after the master has revoked theirs.
    if (call.bot.clients.is_in_fleet() && call.is_caller(player) &&
        level > std::max(stored_level(player), level::user)) {
        throw RequestError("^7You cannot raise your own level. {}", levels_are_given_on_master);
    }
    const std::uint64_t bits = bits_of_level(level);
    call.bot.storage.set_client_group_bits(player.id, bits);
    call.bot.clients.set_group_bits(player.id, bits);
    log::info("Level changed", {{"player", player.name}, {"id", player.id}, {"level", level}});
}

// A further reply line if the player's fleet level is higher than their stored one.
std::string fleet_note(const Call& call, const Client& player, std::uint32_t own_level) {
    const std::uint32_t fleet_level = call.bot.clients.fleet_level(player.guid);
    if (fleet_level <= own_level) return "";
    return fmt::format("\n^7Fleet level ^2{} ^7stays: change it in the master's web interface",
                       fleet_level);
}

// Sets the level and returns the reply, which is the player's name followed by `result`.
std::string change_level(Call& call, const Client& player, std::uint32_t level,
                         std::string_view result) {
    set_level(call, player, level);
    return fmt::format("^3{} ^7{}{}", player.display_name(), result,
                       fleet_note(call, player, level));
}

Group group_named(Call& call, std::string_view query) {
    const std::vector<Group> groups = call.bot.storage.get_groups();
    const auto group = std::ranges::find_if(groups, [&](const Group& group) {
        return equal_ignoring_ascii_case(group.keyword, query) ||
               equal_ignoring_ascii_case(group.name, query) || std::to_string(group.id) == query;
    });
    if (group != groups.end()) return *group;
    std::vector<std::string> keywords;
    for (const Group& known : groups) keywords.push_back(known.keyword);
    throw RequestError("^7No group ^3{}^7. There are: {}", query, join(keywords, ", "));
}

}  // namespace

std::string register_user(Call& call) {
    if (call.player.level() > 0) return "^7You are already registered";
    set_level(call, call.player, level::user);
    return "^7You are now registered";
}

std::string makereg(Call& call) {
    const Client player = call.one_known_target();
    if (stored_level(player) >= level::regular) {
        return fmt::format("^3{} ^7is already a regular", player.display_name());
    }
    return change_level(call, player, level::regular, "is now a regular");
}

std::string unreg(Call& call) {
    const Client player = call.one_known_target();
    const std::uint32_t level = stored_level(player);
    if (level < level::regular || level >= level::moderator) {
        return fmt::format("^3{} ^7is not a regular{}", player.display_name(),
                           fleet_note(call, player, level));
    }
    return change_level(call, player, level::user, "is no longer a regular");
}

std::string putgroup(Call& call) {
    const Client player = call.one_known_target();
    const Group group = group_named(call, call.rest());
    if (group.level > call.player.level()) {
        throw RequestError("^7The group ^3{} ^7is above your own level", group.name);
    }
    return change_level(call, player, group.level, "is now in the group ^2" + group.name);
}

std::string ungroup(Call& call) {
    const Client player = call.one_known_target();
    const Group group = group_named(call, call.rest());
    const std::vector<Group> groups = call.bot.storage.get_groups();
    const Group* current = group_of_level(groups, stored_level(player));
    if (!current || current->id != group.id) {
        return fmt::format("^3{} ^7is not in the group ^2{}{}", player.display_name(), group.name,
                           fleet_note(call, player, stored_level(player)));
    }
    return change_level(call, player, level::guest, "is no longer in the group ^2" + group.name);
}

std::string mask(Call& call) {
    const Client player = call.one_target();
    const auto shown = parse_number<std::uint32_t>(call.word());
    if (!shown) call.throw_usage();
    if (*shown > player.level()) {
        throw RequestError("^7A mask cannot be above the real level, ^2{}", player.level());
    }
    call.bot.clients.update_same(*player.cid, player.serial,
                                 [&](Client& client) { client.mask_level = *shown; });
    return fmt::format("^3{} ^7is shown at level ^2{}", player.display_name(), *shown);
}

std::string unmask(Call& call) {
    const Client player = call.one_target();
    call.bot.clients.update_same(*player.cid, player.serial,
                                 [](Client& client) { client.mask_level.reset(); });
    return fmt::format("^3{} ^7is no longer masked", player.display_name());
}

std::string runas(Call& call) {
    const Client player = call.one_target();
    return call.run_as(player, call.rest());
}

std::string iamgod(Call& call) {
    // The owner may have their level on the master only, where the store does not see it.
    if (call.bot.clients.is_in_fleet()) throw RequestError("{}", levels_are_given_on_master);
    if (call.player.id <= 0 || !call.bot.storage.claim_ownership(call.player.id)) {
        throw RequestError(no_permission);
    }
    call.bot.clients.set_group_bits(call.player.id, bits_of_level(level::owner));
    log::warn("Player claimed the highest level",
              {{"player", call.player.name}, {"id", call.player.id}});
    return "^2You are now a Super Admin";
}

}  // namespace qv::commands
