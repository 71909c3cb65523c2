#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "base/guarded.h"
#include "config/config.h"

namespace qv::update {

// The settings that a heartbeat response carries; absent ones stay as they are.
struct OfferedSettings {
    std::optional<std::string> channel;
    std::optional<std::uint64_t> check_interval;
    std::optional<bool> enabled;
};

// The current [update] settings of a process. On a client bot or hub the master changes them.
// Thread-safe.
class LiveSettings {
public:
    explicit LiveSettings(UpdateSection initial) : settings_(std::move(initial)) {}

    UpdateSection get() const { return settings_.get(); }

    // Applies what differs and writes it to the configuration file, with the log texts of `mode`
    // (Client or Hub). Unknown channels are ignored. Write errors are logged, not thrown; the new
    // value then holds until the process ends.
    void adopt(const OfferedSettings& offered, RunMode mode,
               const std::filesystem::path& config_path);

private:
    Guarded<UpdateSection> settings_;
};

// For the start of a client bot or hub: turns an `enabled = false` that the master did not choose
// into true, in the file and in `settings`. Errors are logged, not thrown.
void migrate_legacy_switch(UpdateSection& settings, const std::filesystem::path& config_path);

}  // namespace qv::update
