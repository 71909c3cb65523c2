#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <vector>

#include "core/fleet_rights.h"
#include "core/slot_tracker.h"
#include "model/client.h"

namespace qv {

// The players on the server, by slot. Getters return copies, in slot order. A Change runs under
// the lock: it must be short and must not call other components. Thread-safe.
class Clients {
public:
    using Change = std::function<void(Client&)>;

    // Puts the player into the slot, replacing its occupant. Returns the connection serial.
    std::uint64_t connect(std::string_view cid, Client client);
    std::optional<Client> disconnect(std::string_view cid);
    // As disconnect(), but only if the predicate, which runs under the lock, accepts the player.
    std::optional<Client> disconnect_if(std::string_view cid,
                                        const std::function<bool(const Client&)>& predicate);
    // The name of the player who left the slot last; empty when nobody has.
    std::string previous_name(std::string_view cid) const;
    // The name of another player who held this occupied slot less than `period` ago.
    std::optional<std::string> predecessor_within(std::string_view cid,
                                                  std::chrono::seconds period) const;
    // The names of the players who left less than `period` ago, among the last 100, and have not
    // returned under a name that contains the old one.
    std::vector<std::string> names_left_within(std::chrono::seconds period) const;

    std::optional<Client> get_by_cid(std::string_view cid) const;
    std::optional<Client> get_by_id(std::int64_t id) const;  // the first with that database id
    std::vector<Client> get_all() const;
    std::vector<Client> find_by_name(std::string_view part) const;  // ignores case
    std::size_t count() const;

    // Replaces the rights that the master grants. The table keeps each player's `fleet_bits` equal
    // to them, also for players who join or are identified later.
    void set_fleet_rights(FleetRights rights);
    // Whether set_fleet_rights() has been called: this is a client bot.
    bool is_in_fleet() const { return is_in_fleet_; }
    // The level that the master grants to that GUID, whether the player is connected or not.
    std::uint32_t fleet_level(const std::string& guid) const;

    // Applies newly stored rights to the player's slots, if there are any.
    void set_group_bits(std::int64_t id, std::uint64_t group_bits);

    // False when nobody is in the slot.
    bool update(std::string_view cid, const Change& change);
    // As update(), but only while the connection with that serial holds the slot. For changes that
    // were prepared without the lock.
    bool update_same(std::string_view cid, std::uint64_t serial, const Change& change);
    // Updates every slot with that database id: after a client crash a player can hold two.
    void update_by_id(std::int64_t id, const Change& change);

    // Shared, because queued commands that check a slot can outlive the table.
    const std::shared_ptr<SlotTracker>& slots() const { return slots_; }

private:
    // "2" before "10".
    struct SlotOrder {
        using is_transparent = void;
        bool operator()(std::string_view a, std::string_view b) const {
            return a.size() != b.size() ? a.size() < b.size() : a < b;
        }
    };

    struct Departure {
        std::string cid;
        std::string guid;
        std::optional<std::string> ip;
        std::string name;
        std::chrono::steady_clock::time_point time;
    };

    const std::shared_ptr<SlotTracker> slots_ = std::make_shared<SlotTracker>();
    mutable std::shared_mutex mutex_;
    std::map<std::string, Client, SlotOrder> players_;
    std::deque<Departure> departures_;  // newest first
    std::uint64_t last_serial_ = 0;
    FleetRights fleet_rights_;
    std::atomic<bool> is_in_fleet_ = false;
};

}  // namespace qv
