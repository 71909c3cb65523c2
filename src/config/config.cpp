#include "config/config.h"

#include <algorithm>

#include "base/error.h"
#include "base/file.h"
#include "base/log.h"
#include "base/text.h"
#include "model/fleet.h"
#include "record/toml.h"

namespace qv {

namespace {

// Clamps a period. The upper bound keeps a huge value from overflowing the clock into a zero wait.
template <class Number>
void clamp_period(std::string_view key, Number& period, Number minimum, Number maximum) {
    const Number used = period >= minimum ? std::min(period, maximum) : minimum;  // also for NaN
    if (used == period) return;
    log::warn("Configured period is out of bounds",
              {{"key", key}, {"configured", period}, {"used", used}});
    period = used;
}

void clamp_periods(QuorvaneConfig& config) {
    constexpr std::uint64_t year = 365 * 24 * 3600;
    constexpr std::uint32_t year_of_hours = 365 * 24;

    clamp_period("server.delay", config.server.delay, 0.01, 60.0);
    clamp_period<std::uint64_t>("update.check_interval", config.update.check_interval, 1, year);
    clamp_period("map_repo.refresh_interval_hours", config.map_repo.refresh_interval_hours, 0u,
                 year_of_hours);
    clamp_period("map_repo.scan_interval_hours", config.map_repo.scan_interval_hours, 0u,
                 year_of_hours);
    if (config.client) {
        clamp_period<std::uint64_t>("client.sync_interval", config.client->sync_interval, 1, year);
        clamp_period<std::uint64_t>("client.heartbeat_interval", config.client->heartbeat_interval,
                                    1, year);
    }
    if (config.hub) {
        clamp_period<std::uint64_t>("hub.heartbeat_interval", config.hub->heartbeat_interval, 5,
                                    year);
        clamp_period<std::uint64_t>("hub.host_refresh_interval", config.hub->host_refresh_interval,
                                    60, year);
    }
}

// An empty key or password would admit anyone, so it is treated as absent.
void drop_empty_secrets(QuorvaneConfig& config) {
    const auto drop = [](std::optional<std::string>& secret) {
        if (secret && secret->empty()) secret.reset();
    };
    drop(config.web.jwt_secret);
    drop(config.web.admin_password);
    if (config.master) drop(config.master->quick_connect_token);
}

// Checks the settings that a bot or hub needs to reach its master. `name_key` is the key of
// the bot's or hub's name.
template <class Section>
void require_master_settings(const std::optional<Section>& section, std::string_view mode,
                             std::string_view table, std::string_view name_key,
                             std::string Section::* name) {
    if (!section) {
        throw Error("{} mode requires a [{}] config section with master_url and TLS paths", mode,
                    table);
    }
    if (section->master_url.empty()) {
        throw Error("{} mode requires master_url in [{}]", mode, table);
    }
    if (section->tls_cert.empty() || section->tls_key.empty() || section->ca_cert.empty()) {
        throw Error("{} mode requires tls_cert, tls_key, and ca_cert paths in [{}]", mode, table);
    }
    if ((*section.*name).empty()) throw Error("{} mode requires {} in [{}]", mode, name_key, table);
}

}  // namespace

RunMode parse_run_mode(std::string_view text) {
    const std::string name = lower(text);
    if (const auto mode = record::from_word<RunMode>(name)) return *mode;
    throw Error("unknown run mode '{}': expected standalone, master, client, or hub", name);
}

QuorvaneConfig QuorvaneConfig::from_file(const std::filesystem::path& path) {
    return from_text(read_file(path));
}

QuorvaneConfig QuorvaneConfig::from_text(std::string_view text) {
    auto config = record::from_toml<QuorvaneConfig>(text);
    const std::string& channel = config.update.channel;
    if (std::find(update_channels.begin(), update_channels.end(), channel) ==
        update_channels.end()) {
        throw Error("Invalid [update] channel '{}' — expected one of: {}", channel,
                    fmt::join(update_channels, ", "));
    }
    clamp_periods(config);
    drop_empty_secrets(config);
    return config;
}

void QuorvaneConfig::validate_for_mode(RunMode mode) const {
    switch (mode) {
        case RunMode::Standalone:
            break;
        case RunMode::Master:
            if (!master) throw Error("Master mode requires a [master] config section");
            break;
        case RunMode::Client:
            require_master_settings(client, "Client", "client", "server_name",
                                    &ClientSection::server_name);
            break;
        case RunMode::Hub:
            require_master_settings(hub, "Hub", "hub", "hub_name", &HubSection::hub_name);
            break;
    }
}

}  // namespace qv
