#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/time.h"
#include "record/table.h"

namespace qv {

// Whether the text can name a map: ASCII letters, digits, "_" and "-", at least one. Nothing else
// may go into a command to the game server.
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
    std::string custom_commands;      // one a line
    std::string supported_gametypes;  // "0,3,4"; empty means all
    std::optional<std::string> default_gametype;
    std::optional<std::int32_t> g_suddendeath;
    std::optional<std::int32_t> g_teamdamage;
    std::string source = "user";  // or "auto", "default_seed"
    Time created_at = now();
    Time updated_at = now();

    static constexpr auto table() {
        using record::field;
        return record::table(
            "MapConfig", field("id", &MapConfig::id).defaulted(),
            field("map_name", &MapConfig::map_name), field("gametype", &MapConfig::gametype),
            field("capturelimit", &MapConfig::capturelimit),
            field("timelimit", &MapConfig::timelimit), field("fraglimit", &MapConfig::fraglimit),
            field("g_gear", &MapConfig::g_gear), field("g_gravity", &MapConfig::g_gravity),
            field("g_friendlyfire", &MapConfig::g_friendlyfire),
            field("g_followstrict", &MapConfig::g_followstrict),
            field("g_waverespawns", &MapConfig::g_waverespawns),
            field("g_bombdefusetime", &MapConfig::g_bombdefusetime),
            field("g_bombexplodetime", &MapConfig::g_bombexplodetime),
            field("g_swaproles", &MapConfig::g_swaproles),
            field("g_maxrounds", &MapConfig::g_maxrounds),
            field("g_matchmode", &MapConfig::g_matchmode),
            field("g_respawndelay", &MapConfig::g_respawndelay),
            field("startmessage", &MapConfig::startmessage),
            field("skiprandom", &MapConfig::skiprandom), field("bot", &MapConfig::bot),
            field("custom_commands", &MapConfig::custom_commands),
            field("supported_gametypes", &MapConfig::supported_gametypes).defaulted(),
            field("default_gametype", &MapConfig::default_gametype),
            field("g_suddendeath", &MapConfig::g_suddendeath),
            field("g_teamdamage", &MapConfig::g_teamdamage),
            field("source", &MapConfig::source).defaulted(),
            field("created_at", &MapConfig::created_at).defaulted(),
            field("updated_at", &MapConfig::updated_at).defaulted());
    }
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

    static constexpr auto table() {
        using record::field;
        return record::table(
            "MapConfigDefault", field("map_name", &MapConfigDefault::map_name),
            field("gametype", &MapConfigDefault::gametype).defaulted(),
            field("supported_gametypes", &MapConfigDefault::supported_gametypes).defaulted(),
            field("default_gametype", &MapConfigDefault::default_gametype),
            field("capturelimit", &MapConfigDefault::capturelimit),
            field("timelimit", &MapConfigDefault::timelimit),
            field("fraglimit", &MapConfigDefault::fraglimit),
            field("g_gear", &MapConfigDefault::g_gear).defaulted(),
            field("g_gravity", &MapConfigDefault::g_gravity),
            field("g_friendlyfire", &MapConfigDefault::g_friendlyfire),
            field("g_teamdamage", &MapConfigDefault::g_teamdamage),
            field("g_suddendeath", &MapConfigDefault::g_suddendeath),
            field("g_followstrict", &MapConfigDefault::g_followstrict),
            field("g_waverespawns", &MapConfigDefault::g_waverespawns),
            field("g_bombdefusetime", &MapConfigDefault::g_bombdefusetime),
            field("g_bombexplodetime", &MapConfigDefault::g_bombexplodetime),
            field("g_swaproles", &MapConfigDefault::g_swaproles),
            field("g_maxrounds", &MapConfigDefault::g_maxrounds),
            field("g_matchmode", &MapConfigDefault::g_matchmode),
            field("g_respawndelay", &MapConfigDefault::g_respawndelay),
            field("startmessage", &MapConfigDefault::startmessage).defaulted(),
            field("skiprandom", &MapConfigDefault::skiprandom).defaulted(),
            field("bot", &MapConfigDefault::bot).defaulted(),
            field("custom_commands", &MapConfigDefault::custom_commands).defaulted(),
            field("created_at", &MapConfigDefault::created_at).defaulted(),
            field("updated_at", &MapConfigDefault::updated_at).defaulted());
    }
};

// A map file that a repository offers.
struct MapRepoEntry {
    std::string filename;
    std::optional<std::int64_t> size;
    std::optional<std::string> mtime;
    std::string source_url;
    Time last_seen_at = now();

    static constexpr auto table() {
        using record::field;
        return record::table("MapRepoEntry", field("filename", &MapRepoEntry::filename),
                             field("size", &MapRepoEntry::size),
                             field("mtime", &MapRepoEntry::mtime),
                             field("source_url", &MapRepoEntry::source_url),
                             field("last_seen_at", &MapRepoEntry::last_seen_at));
    }
};

// A map installed on a game server.
struct ServerMap {
    std::string map_name;
    std::optional<std::string> pk3_filename;
    Time first_seen_at = now();
    Time last_seen_at = now();
    bool pending_restart = false;  // the game can load it only after a restart

    static constexpr auto table() {
        using record::field;
        return record::table("ServerMap", field("map_name", &ServerMap::map_name),
                             field("pk3_filename", &ServerMap::pk3_filename),
                             field("first_seen_at", &ServerMap::first_seen_at),
                             field("last_seen_at", &ServerMap::last_seen_at),
                             field("pending_restart", &ServerMap::pending_restart));
    }
};

// How the latest scan of a server's maps went.
struct ServerMapScanStatus {
    std::optional<Time> last_scan_at;
    bool last_scan_ok = false;
    std::optional<std::string> last_scan_error;
    std::int64_t map_count = 0;

    static constexpr auto table() {
        using record::field;
        return record::table("ServerMapScanStatus",
                             field("last_scan_at", &ServerMapScanStatus::last_scan_at),
                             field("last_scan_ok", &ServerMapScanStatus::last_scan_ok),
                             field("last_scan_error", &ServerMapScanStatus::last_scan_error),
                             field("map_count", &ServerMapScanStatus::map_count));
    }
};

}  // namespace qv
