#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/time.h"
#include "record/table.h"

namespace qv {

// Players whose rights apply on several servers.
struct PlayerGroup {
    std::int64_t id = 0;
    std::string name;
    std::string description;
    Time created_at = now();
    Time updated_at = now();

    QV_RECORD(PlayerGroup,
              QV_FIELD(id),
              QV_FIELD(name),
              QV_FIELD(description),
              QV_FIELD(created_at),
              QV_FIELD(updated_at));
};

struct PlayerGroupMember {
    std::int64_t id = 0;
    std::int64_t player_group_id = 0;
    std::string client_guid;
    std::optional<std::string> client_name;
    std::uint64_t group_bits = 0;
    std::string note;
    Time created_at = now();
    Time updated_at = now();

    QV_RECORD(PlayerGroupMember,
              QV_FIELD(id),
              QV_FIELD(player_group_id),
              QV_FIELD(client_guid),
              QV_FIELD(client_name),
              QV_FIELD(group_bits),
              QV_FIELD(note),
              QV_FIELD(created_at),
              QV_FIELD(updated_at));
};

// A player with rights on a server, and where they come from.
struct EffectiveUser {
    std::string client_guid;
    std::optional<std::string> client_name;
    std::uint64_t group_bits = 0;
    std::string source;
    std::optional<std::int64_t> player_group_id;

    QV_RECORD(EffectiveUser,
              QV_FIELD(client_guid),
              QV_FIELD(client_name),
              QV_FIELD(group_bits),
              QV_FIELD(source),
              QV_FIELD(player_group_id));
};

// A player known to a server.
struct KnownUser {
    std::int64_t client_id = 0;
    std::string client_guid;
    std::optional<std::string> auth;
    std::optional<std::string> client_name;
    std::optional<std::string> ip;
    std::optional<Time> last_seen;
    std::uint64_t group_bits = 0;
    // As for EffectiveUser; "Server" for a higher level given in the game, "Seen" without rights.
    std::string source;
    std::optional<std::int64_t> player_group_id;
    bool banned = false;
    std::vector<std::string> evasion;  // shared with a banned player: guid, ip, auth, alias

    QV_RECORD(KnownUser,
              QV_FIELD(client_id),
              QV_FIELD(client_guid),
              QV_FIELD(auth),
              QV_FIELD(client_name),
              QV_FIELD(ip),
              QV_FIELD(last_seen),
              QV_FIELD(group_bits),
              QV_FIELD(source),
              QV_FIELD(player_group_id),
              QV_FIELD(banned),
              QV_FIELD(evasion));
};

}  // namespace qv
