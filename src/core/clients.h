#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <vector>

#include "model/client.h"

namespace qv {

// The players on the server, by slot. Every reading hands out copies, in slot order; changes are
// short functions that run under the lock and must not call out.
class Clients {
public:
    using Change = std::function<void(Client&)>;

    // Puts the player into the slot in place of whoever is there. Returns his connection serial.
    std::uint64_t connect(std::string_view cid, Client client);
    std::optional<Client> disconnect(std::string_view cid);
    // The name of who left the slot last; empty when nobody has.
    std::string name_of_last(std::string_view cid) const;

    std::optional<Client> get_by_cid(std::string_view cid) const;
    std::optional<Client> get_by_id(std::int64_t id) const;  // the first with that database id
    std::vector<Client> get_all() const;
    std::vector<Client> find_by_name(std::string_view part) const;  // ignores case
    std::size_t count() const;

    // False when nobody is in the slot.
    bool update(std::string_view cid, const Change& change);
    // As update(), but only while the connection of that serial holds the slot: for changes that
    // were prepared while the player may have left.
    bool update_same(std::string_view cid, std::uint64_t serial, const Change& change);
    // Changes the stored player in every slot that he holds: a crash of his game leaves one behind.
    void update_by_id(std::int64_t id, const Change& change);

private:
    // "2" before "10".
    struct SlotOrder {
        using is_transparent = void;
        bool operator()(std::string_view a, std::string_view b) const {
            return a.size() != b.size() ? a.size() < b.size() : a < b;
        }
    };

    mutable std::shared_mutex mutex_;
    std::map<std::string, Client, SlotOrder> players_;
    std::map<std::string, std::string, SlotOrder> names_of_last_;
    std::uint64_t last_serial_ = 0;
};

}  // namespace qv
