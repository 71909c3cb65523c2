#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "model/client.h"

namespace qv {

// Knows who holds each slot according to the newest log lines read. The player table follows the
// event thread and can lag behind the game, so commands aimed at a slot are checked here just
// before they are sent. Thread-safe.
class SlotTracker {
public:
    // Called by the log reader, in log order. advance() counts one event and returns its position;
    // the others describe that event.
    std::uint64_t advance();
    void map_started();
    void connected(std::int64_t slot);
    void userinfo_logged(std::int64_t slot, std::string guid, std::optional<std::string> ip,
                         bool is_invalid = false);
    void disconnected(std::int64_t slot);

    // Called by the player table: the serial of the slot's player, 0 when it is empty.
    void set_serial(std::int64_t slot, std::uint64_t serial);
    // The server acknowledged a kick. The player counts as gone until the log can confirm it.
    void kicked(const Client& player);

    // The position of the newest event read; 0 before the first.
    std::uint64_t position() const;
    // Whether a player from the table still holds their slot. For one who is not in the table, with
    // serial 0: whether nobody else has connected to it since their log position.
    bool still_holds(const Client& player) const;
    // Whether "dumpuser" may be sent for the player's slot. Not once the log identifies players:
    // any of them can send a userinfo that crashes the game server at the next "dumpuser". The
    // exception is a player in the table who connected too long ago for the log to show them.
    bool allows_dumpuser(const Client& player) const;
    // Whether the player's latest logged userinfo is invalid; see PlayerInfo.
    bool has_invalid_userinfo(std::string_view cid) const;
    // The GUID in the logged userinfo of the slot's player, possibly empty. Nothing when the log
    // shows no userinfo with this IP.
    std::optional<std::string> logged_guid(std::string_view cid,
                                           const std::optional<std::string>& ip) const;

private:
    using Clock = std::chrono::steady_clock;
    struct Slot {
        std::uint64_t serial = 0;
        std::uint64_t vacated_at = 0;    // log position at which the previous connection ended
        std::uint64_t connected_at = 0;  // log position of the latest ClientConnect
        bool is_reported = false;        // the log has shown a connect or a userinfo
        bool is_invalid = false;         // the latest userinfo; see PlayerInfo
        std::string guid;                // the first that is logged after that ClientConnect
        std::optional<std::string> ip;
        Clock::time_point kicked_until;
    };

    static void forget_userinfo(Slot& slot);

    mutable std::mutex mutex_;
    std::map<std::int64_t, Slot> slots_;
    std::uint64_t position_ = 0;
    std::uint64_t map_started_at_ = 0;
    bool logs_guids_ = false;
};

// Whether a GUID and an address, as logged or reported for the player's slot, belong to someone
// else. Values that are unknown on either side do not count.
bool is_other_player(const Client& player, const std::string& guid,
                     const std::optional<std::string>& ip);

}  // namespace qv
