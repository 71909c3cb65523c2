#include "update/live_settings.h"

#include <algorithm>
#include <exception>
#include <string_view>

#include "base/log.h"

namespace qv::update {
namespace {

constexpr std::uint64_t shortest_interval = 60;

// The log texts and field names for adopting one setting.
struct LogTexts {
    std::string_view adopting;
    std::string_view old_field;
    std::string_view new_field;
    std::string_view failed;
    std::string_view persisted = {};  // empty on a hub, which has one text for all settings
    std::string_view value_field = {};
};

template <class T>
struct Setting {
    const char* key;
    T UpdateSection::* member;
    LogTexts client;
    LogTexts hub;
};

constexpr Setting<std::string> channel_setting = {
    "channel",
    &UpdateSection::channel,
    {"Master updated release channel — applying", "old", "new",
     "Failed to persist update channel to config file", "Persisted new update channel", "channel"},
    {"Adopting release channel from master", "from", "to", "Failed to persist hub update.channel"}};

constexpr Setting<std::uint64_t> interval_setting = {
    "check_interval",
    &UpdateSection::check_interval,
    {"Master updated check interval — applying", "old_secs", "new_secs",
     "Failed to persist update interval to config file", "Persisted new update interval",
     "interval_secs"},
    {"Adopting update check interval from master", "from", "to",
     "Failed to persist hub update.check_interval"}};

constexpr Setting<bool> enabled_setting = {
    "enabled",
    &UpdateSection::enabled,
    {"Master toggled auto-update — applying", "old", "new",
     "Failed to persist update_enabled to config file", "Persisted new update_enabled", "enabled"},
    {"Adopting auto-update enabled from master", "from", "to",
     "Failed to persist hub update_enabled"}};

void persist(const std::filesystem::path& config_path, std::string_view key, const Json& value) {
    rewrite_config(config_path, [&](Json& file) {
        file["update"][key] = value;
        if (key == enabled_setting.key) {
            file["update"]["disabled_by_master"] = value == false ? Json(true) : Json();
        }
    });
}

template <class T>
void adopt_setting(Guarded<UpdateSection>& settings, const Setting<T>& setting, const T& value,
                   RunMode mode, const std::filesystem::path& config_path) {
    const T old = settings.change(
        [&](UpdateSection& section) { return std::exchange(section.*setting.member, value); });
    if (old == value) return;

    const LogTexts& texts = mode == RunMode::Hub ? setting.hub : setting.client;
    log::info(texts.adopting, {{texts.old_field, old}, {texts.new_field, value}});
    try {
        persist(config_path, setting.key, value);
    } catch (const std::exception& error) {
        log::warn(texts.failed, {{"error", error.what()}});
        return;
    }
    const log::Field path("path", config_path.string());
    if (mode == RunMode::Hub) {
        log::info("Persisted hub update field", {path, {"key", setting.key}});
    } else {
        log::info(texts.persisted, {path, {texts.value_field, value}});
    }
}

}  // namespace

void LiveSettings::adopt(const OfferedSettings& offered, RunMode mode,
                         const std::filesystem::path& config_path) {
    if (offered.channel && !offered.channel->empty()) {
        if (std::ranges::find(update_channels, *offered.channel) != update_channels.end()) {
            adopt_setting(settings_, channel_setting, *offered.channel, mode, config_path);
        } else {
            log::warn("Ignoring unknown update channel from master",
                      {{"channel", *offered.channel}});
        }
    }
    if (offered.check_interval) {
        const std::uint64_t interval =
            *offered.check_interval == 0 ? shortest_interval : *offered.check_interval;
        if (mode == RunMode::Hub || *offered.check_interval >= shortest_interval) {
            adopt_setting(settings_, interval_setting, interval, mode, config_path);
        }
    }
    if (offered.enabled) {
        adopt_setting(settings_, enabled_setting, *offered.enabled, mode, config_path);
    }
}

void migrate_legacy_switch(UpdateSection& settings, const std::filesystem::path& config_path) {
    try {
        if (!QuorvaneConfig::migrate_update_enabled_default(config_path)) return;
        settings.enabled = true;
        log::warn(fmt::format("Migrated legacy [update].enabled=false → true in {}",
                              config_path.string()));
    } catch (const std::exception& error) {
        log::warn("Failed to migrate [update].enabled default", {{"error", error.what()}});
    }
}

}  // namespace qv::update
