#include "plugins/commands/player_search.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <utility>

#include "base/text.h"
#include "core/colors.h"
#include "plugins/commands/command.h"

namespace qv {
namespace {

constexpr std::size_t max_shown = 10;
constexpr std::chrono::minutes recently_left{5};  // admins type late

std::optional<std::int64_t> parse_database_id(std::string_view query) {
    if (!query.starts_with('@')) return std::nullopt;
    const auto id = parse_number<std::int64_t>(query.substr(1));
    return id && *id > 0 ? id : std::nullopt;
}

bool is_same_name(std::string_view a, std::string_view b) {
    return lower(strip_colors(a)) == lower(strip_colors(b));
}

// Keeps only the exact name matches, if there are any.
std::vector<Client> prefer_exact(std::vector<Client> players, std::string_view name) {
    const auto is_exact = [&](const Client& player) {
        return is_same_name(player.display_name(), name);
    };
    if (std::ranges::any_of(players, is_exact)) {
        std::erase_if(players, [&](const Client& player) { return !is_exact(player); });
    }
    return players;
}

std::vector<Client> only(std::optional<Client> player) {
    if (!player) return {};
    return {*std::move(player)};
}

}  // namespace

bool has_just_left(const BotContext& bot, std::string_view name) {
    return std::ranges::any_of(
        bot.clients.names_left_within(recently_left),
        [&](const std::string& departed) { return is_same_name(departed, name); });
}

std::vector<Client> find_connected(const BotContext& bot, std::string_view query) {
    if (const auto id = parse_database_id(query)) return only(bot.clients.get_by_id(*id));
    if (slot_number(query)) return only(bot.clients.get_by_cid(query));
    const std::string part = strip_colors(query);
    if (part.empty()) return {};  // only colour codes
    std::vector<Client> players = bot.clients.get_all();
    std::erase_if(players, [&](const Client& player) {
        return !contains_ignoring_case(strip_colors(player.display_name()), part);
    });
    players = prefer_exact(std::move(players), part);
    const bool is_exact = !players.empty() && is_same_name(players.front().display_name(), part);
    if (!is_exact && has_just_left(bot, part)) return {};  // that player was meant
    return players;
}

std::vector<Client> find_stored(const BotContext& bot, std::string_view query) {
    if (const auto id = parse_database_id(query)) return only(bot.storage.get_client(*id));
    const std::string part = strip_colors(query);
    if (part.empty()) return {};
    std::vector<Client> players = bot.storage.find_clients_by_name_or_whole_guid(part);
    for (Client& player : bot.storage.find_clients_by_alias(part)) {
        if (std::ranges::find(players, player.id, &Client::id) == players.end()) {
            players.push_back(std::move(player));
        }
    }
    return prefer_exact(std::move(players), part);
}

std::vector<Client> find_known(const BotContext& bot, std::string_view query) {
    std::vector<Client> players = find_connected(bot, query);
    if (slot_number(query)) return players;
    if (players.empty() || parse_database_id(query)) return find_stored(bot, query);
    if (is_same_name(players.front().display_name(), query)) return players;
    for (Client& stored : bot.storage.find_clients_by_name_or_whole_guid(strip_colors(query))) {
        if (is_same_name(stored.name, query)) players.push_back(std::move(stored));
    }
    return players;
}

Client only_match(std::vector<Client> found, std::string_view query) {
    if (found.empty()) throw RequestError("^7No player found matching ^3{}", query);
    if (found.size() > 1) {
        if (found.size() > max_shown) found.resize(max_shown);
        throw RequestError("^7Multiple matches for ^3{}^7. Be more specific.\n{}", query,
                           names_with_numbers(found));
    }
    return std::move(found.front());
}

std::string name_with_number(const Client& player) {
    if (player.cid) return fmt::format("^7[^2{}^7] {}^7", *player.cid, player.display_name());
    return fmt::format("^2@{} ^7{}^7", player.id, player.display_name());
}

std::string names_with_numbers(const std::vector<Client>& players) {
    std::vector<std::string> names;
    for (const Client& player : players) names.push_back(name_with_number(player));
    return join(names, ", ");
}

}  // namespace qv
