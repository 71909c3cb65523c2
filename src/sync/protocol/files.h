#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "record/table.h"

// Records about the files of a game server. The web API also uses them for its own host.
namespace qv::sync {

struct ConfigFileEntry {
    std::string path;
    std::uint64_t size = 0;
    std::optional<std::string> modified = {};  // RFC 3339 with the offset +00:00

    QV_RECORD(ConfigFileEntry,
              QV_FIELD(path),
              QV_FIELD(size),
              QV_FIELD(modified));
};

struct DirEntry {
    std::string name;
    bool is_dir = false;
    std::uint64_t size = 0;

    QV_RECORD(DirEntry,
              QV_FIELD(name),
              QV_FIELD(is_dir),
              QV_FIELD(size));
};

// One `set` or `seta` line.
struct CfgSetting {
    std::string key;
    std::string value;

    std::string masked_value() const;
    bool operator==(const CfgSetting&) const = default;

    QV_RECORD(CfgSetting,
              QV_FIELD(key),
              QV_FIELD(value).logged_as<&Self::masked_value>());
};

// The result of one check of a server.cfg. Setting `fix_key` to `fix_value` resolves it.
struct ConfigCheck {
    std::string key;
    std::string status;  // "ok", "warning", "error" or "info"
    std::string message;
    std::optional<std::string> fix_key = {};
    std::optional<std::string> fix_value = {};

    QV_RECORD(ConfigCheck,
              QV_FIELD(key),
              QV_FIELD(status),
              QV_FIELD(message),
              QV_FIELD(fix_key).omit_absent(),
              QV_FIELD(fix_value).omit_absent());
};

namespace response {

struct GameLogCheck {
    std::string path;  // as it was given
    std::optional<std::string> resolved_path = {};
    bool ok = false;
    bool exists = false;
    bool is_file = false;
    bool readable = false;
    std::optional<std::uint64_t> size = {};
    std::optional<std::uint64_t> modified_secs_ago = {};
    std::string message = {};

    QV_RECORD(GameLogCheck,
              QV_FIELD(path),
              QV_FIELD(resolved_path),
              QV_FIELD(ok),
              QV_FIELD(exists),
              QV_FIELD(is_file),
              QV_FIELD(readable),
              QV_FIELD(size),
              QV_FIELD(modified_secs_ago),
              QV_FIELD(message));
};

}  // namespace response

}  // namespace qv::sync
