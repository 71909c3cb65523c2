#include "core/clients.h"

#include <algorithm>
#include <cstddef>
#include <mutex>
#include <utility>

#include "base/text.h"
#include "core/colors.h"
#include "model/level.h"

namespace qv {
namespace {

constexpr std::size_t max_departures = 100;

}  // namespace

std::uint64_t Clients::connect(std::string_view cid, Client client) {
    std::unique_lock lock(mutex_);
    client.fleet_bits = fleet_rights_.bits_of(client.guid);
    client.cid = cid;
    client.serial = ++last_serial_;
    slots_->set_serial(slot_number(cid).value_or(-1), client.serial);
    players_.insert_or_assign(std::string(cid), std::move(client));
    return last_serial_;
}

std::optional<Client> Clients::disconnect(std::string_view cid) {
    return disconnect_if(cid, [](const Client&) { return true; });
}

std::optional<Client> Clients::disconnect_if(std::string_view cid,
                                             const std::function<bool(const Client&)>& predicate) {
    std::unique_lock lock(mutex_);
    const auto player = players_.find(cid);
    if (player == players_.end() || !predicate(player->second)) return std::nullopt;
    slots_->set_serial(slot_number(cid).value_or(-1), 0);
    departures_.push_front({player->first, player->second.guid, player->second.ip,
                            player->second.name, std::chrono::steady_clock::now()});
    if (departures_.size() > max_departures) departures_.pop_back();
    return std::move(players_.extract(player).mapped());
}

std::string Clients::previous_name(std::string_view cid) const {
    std::shared_lock lock(mutex_);
    const auto departure = std::ranges::find(departures_, cid, &Departure::cid);
    return departure == departures_.end() ? std::string() : departure->name;
}

std::optional<std::string> Clients::predecessor_within(std::string_view cid,
                                                       std::chrono::seconds period) const {
    std::shared_lock lock(mutex_);
    const auto player = players_.find(cid);
    if (player == players_.end()) return std::nullopt;
    const auto start = std::chrono::steady_clock::now() - period;
    const auto departure = std::ranges::find_if(departures_, [&](const Departure& left) {
        return left.cid == cid && left.time > start &&
               is_other_player(player->second, left.guid, left.ip);
    });
    return departure == departures_.end() ? std::nullopt : std::optional(departure->name);
}

std::vector<std::string> Clients::names_left_within(std::chrono::seconds period) const {
    std::shared_lock lock(mutex_);
    const auto start = std::chrono::steady_clock::now() - period;
    std::vector<std::string> names;
    for (const Departure& departure : departures_) {
        const bool has_returned = std::ranges::any_of(players_, [&](const auto& player) {
            return !departure.guid.empty() && player.second.guid == departure.guid &&
                   contains_ignoring_case(strip_colors(player.second.display_name()),
                                          strip_colors(departure.name));
        });
        if (departure.time > start && !has_returned) names.push_back(departure.name);
    }
    return names;
}

std::optional<Client> Clients::get_by_cid(std::string_view cid) const {
    std::shared_lock lock(mutex_);
    const auto player = players_.find(cid);
    if (player == players_.end()) return std::nullopt;
    return player->second;
}

std::optional<Client> Clients::get_by_id(std::int64_t id) const {
    std::shared_lock lock(mutex_);
    for (const auto& [cid, client] : players_) {
        if (client.id == id) return client;
    }
    return std::nullopt;
}

std::vector<Client> Clients::get_all() const {
    std::shared_lock lock(mutex_);
    std::vector<Client> all;
    all.reserve(players_.size());
    for (const auto& [cid, client] : players_) all.push_back(client);
    return all;
}

std::vector<Client> Clients::find_by_name(std::string_view part) const {
    std::shared_lock lock(mutex_);
    std::vector<Client> matches;
    for (const auto& [cid, client] : players_) {
        if (contains_ignoring_case(client.name, part)) matches.push_back(client);
    }
    return matches;
}

std::size_t Clients::count() const {
    std::shared_lock lock(mutex_);
    return players_.size();
}

void Clients::set_fleet_rights(FleetRights rights) {
    std::unique_lock lock(mutex_);
    is_in_fleet_ = true;
    fleet_rights_ = std::move(rights);
    for (auto& [cid, player] : players_) player.fleet_bits = fleet_rights_.bits_of(player.guid);
}

std::uint32_t Clients::fleet_level(const std::string& guid) const {
    std::shared_lock lock(mutex_);
    return level_of_bits(fleet_rights_.bits_of(guid));
}

void Clients::set_group_bits(std::int64_t id, std::uint64_t group_bits) {
    update_by_id(id, [&](Client& player) { player.group_bits = group_bits; });
}

bool Clients::update(std::string_view cid, const Change& change) {
    std::unique_lock lock(mutex_);
    const auto player = players_.find(cid);
    if (player == players_.end()) return false;
    change(player->second);
    player->second.fleet_bits = fleet_rights_.bits_of(player->second.guid);
    return true;
}

void Clients::update_by_id(std::int64_t id, const Change& change) {
    std::unique_lock lock(mutex_);
    for (auto& [cid, player] : players_) {
        if (player.id == id) change(player);
    }
}

bool Clients::update_same(std::string_view cid, std::uint64_t serial, const Change& change) {
    std::unique_lock lock(mutex_);
    const auto player = players_.find(cid);
    if (player == players_.end() || player->second.serial != serial) return false;
    change(player->second);
    player->second.fleet_bits = fleet_rights_.bits_of(player->second.guid);
    return true;
}

}  // namespace qv
