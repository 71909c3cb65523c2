#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/time.h"
#include "record/table.h"

namespace qv {

// Whether the text is a non-empty string of ASCII letters, digits, "_" and "-". Only such names may
// be used in a game server command.
bool is_map_name(std::string_view text);

// The server settings that are applied when a map starts. An absent number leaves its setting as it
// is.
struct MapConfig {
    std::int64_t id = 0;
    std::string map_name;
    std::string gametype;
    std::optional<std::int32_t> capturelimit;
    std::optional<std::int32_t> timelimit;
    std::optional<std::int32_t> fraglimit;
    std::string g_gear;
    std::optional<std::int32_t> g_gravity;
    std::optional<std::int32_t> g_friendlyfire;
    std::optional<std::int32_t> g_followstrict;
    std::optional<std::int32_t> g_waverespawns;
    std::optional<std::int32_t> g_bombdefusetime;
    std::optional<std::int32_t> g_bombexplodetime;
    std::optional<std::int32_t> g_swaproles;
    std::optional<std::int32_t> g_maxrounds;
    std::optional<std::int32_t> g_matchmode;
    std::optional<std::int32_t> g_respawndelay;
    std::string startmessage;
    std::int32_t skiprandom = 0;
    std::int32_t bot = 0;
    std::string custom_commands;      // one per line
    std::string supported_gametypes;  // "0,3,4"; empty means all
    std::optional<std::string> default_gametype;
    std::optional<std::int32_t> g_suddendeath;
    std::optional<std::int32_t> g_teamdamage;
    std::string source = "user";  // or "auto", "default_seed"
    Time created_at = now();
    Time updated_at = now();

    QV_RECORD(MapConfig,
              QV_FIELD(id).defaulted(),
              QV_FIELD(map_name),
              QV_FIELD(gametype),
              QV_FIELD(capturelimit),
              QV_FIELD(timelimit),
              QV_FIELD(fraglimit),
              QV_FIELD(g_gear),
              QV_FIELD(g_gravity),
              QV_FIELD(g_friendlyfire),
              QV_FIELD(g_followstrict),
              QV_FIELD(g_waverespawns),
              QV_FIELD(g_bombdefusetime),
              QV_FIELD(g_bombexplodetime),
              QV_FIELD(g_swaproles),
              QV_FIELD(g_maxrounds),
              QV_FIELD(g_matchmode),
              QV_FIELD(g_respawndelay),
              QV_FIELD(startmessage),
              QV_FIELD(skiprandom),
              QV_FIELD(bot),
              QV_FIELD(custom_commands),
              QV_FIELD(supported_gametypes).defaulted(),
              QV_FIELD(default_gametype),
              QV_FIELD(g_suddendeath),
              QV_FIELD(g_teamdamage),
              QV_FIELD(source).defaulted(),
              QV_FIELD(created_at).defaulted(),
              QV_FIELD(updated_at).defaulted());
};

// The settings that a master gives to a map which has none yet.
struct MapConfigDefault {
    std::string map_name;
    std::string gametype;
    std::string supported_gametypes;
    std::optional<std::string> default_gametype;
    std::optional<std::int32_t> capturelimit;
    std::optional<std::int32_t> timelimit;
    std::optional<std::int32_t> fraglimit;
    std::string g_gear;
    std::optional<std::int32_t> g_gravity;
    std::optional<std::int32_t> g_friendlyfire;
    std::optional<std::int32_t> g_teamdamage;
    std::optional<std::int32_t> g_suddendeath;
    std::optional<std::int32_t> g_followstrict;
    std::optional<std::int32_t> g_waverespawns;
    std::optional<std::int32_t> g_bombdefusetime;
    std::optional<std::int32_t> g_bombexplodetime;
    std::optional<std::int32_t> g_swaproles;
    std::optional<std::int32_t> g_maxrounds;
    std::optional<std::int32_t> g_matchmode;
    std::optional<std::int32_t> g_respawndelay;
    std::string startmessage;
    std::int32_t skiprandom = 0;
    std::int32_t bot = 0;
    std::string custom_commands;
    Time created_at = now();
    Time updated_at = now();

    QV_RECORD(MapConfigDefault,
              QV_FIELD(map_name),
              QV_FIELD(gametype).defaulted(),
              QV_FIELD(supported_gametypes).defaulted(),
              QV_FIELD(default_gametype),
              QV_FIELD(capturelimit),
              QV_FIELD(timelimit),
              QV_FIELD(fraglimit),
              QV_FIELD(g_gear).defaulted(),
              QV_FIELD(g_gravity),
              QV_FIELD(g_friendlyfire),
              QV_FIELD(g_teamdamage),
              QV_FIELD(g_suddendeath),
              QV_FIELD(g_followstrict),
              QV_FIELD(g_waverespawns),
              QV_FIELD(g_bombdefusetime),
              QV_FIELD(g_bombexplodetime),
              QV_FIELD(g_swaproles),
              QV_FIELD(g_maxrounds),
              QV_FIELD(g_matchmode),
              QV_FIELD(g_respawndelay),
              QV_FIELD(startmessage).defaulted(),
              QV_FIELD(skiprandom).defaulted(),
              QV_FIELD(bot).defaulted(),
              QV_FIELD(custom_commands).defaulted(),
              QV_FIELD(created_at).defaulted(),
              QV_FIELD(updated_at).defaulted());
};

// A map file that a repository offers.
struct MapRepoEntry {
    std::string filename;
    std::optional<std::int64_t> size;
    std::optional<std::string> mtime;
    std::string source_url;
    Time last_seen_at = now();

    QV_RECORD(MapRepoEntry,
              QV_FIELD(filename),
              QV_FIELD(size),
              QV_FIELD(mtime),
              QV_FIELD(source_url),
              QV_FIELD(last_seen_at));
};

// A map installed on a game server.
struct ServerMap {
    std::string map_name;
    std::optional<std::string> pk3_filename;
    Time first_seen_at = now();
    Time last_seen_at = now();
    bool pending_restart = false;  // the game can load it only after a restart

    QV_RECORD(ServerMap,
              QV_FIELD(map_name),
              QV_FIELD(pk3_filename),
              QV_FIELD(first_seen_at),
              QV_FIELD(last_seen_at),
              QV_FIELD(pending_restart));
};

// The outcome of the latest scan of a server's maps.
struct ServerMapScanStatus {
    std::optional<Time> last_scan_at;
    bool last_scan_ok = false;
    std::optional<std::string> last_scan_error;
    std::int64_t map_count = 0;

    QV_RECORD(ServerMapScanStatus,
              QV_FIELD(last_scan_at),
              QV_FIELD(last_scan_ok),
              QV_FIELD(last_scan_error),
              QV_FIELD(map_count));
};

}  // namespace qv
