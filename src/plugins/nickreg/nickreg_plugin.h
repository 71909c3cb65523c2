#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "plugins/support/built_in_plugin.h"

namespace qv {

struct NickregSettings {
    bool warn_before_kick = true;
    std::map<std::string, std::string> nicknames;

    static auto table() {
        return std::tuple(
            setting("warn_before_kick", &NickregSettings::warn_before_kick,
                    "Warn instead of kicking",
                    "If disabled, players who use someone else's nickname are kicked immediately"),
            setting(
                "nicknames", &NickregSettings::nicknames, "Registered nicknames",
                "Nicknames and their owners' player IDs as shown by !lookup, e.g. Rico = \"@12\""));
    }
};

// Protects registered nicknames from players who do not own them.
class NickregPlugin : public PluginWith<NickregSettings> {
public:
    NickregPlugin();
    void on_startup() override;
    // The database id of the player who owns the nickname. Nothing while the plugin is disabled.
    std::optional<std::int64_t> owner_of(std::string_view name) const;

private:
    void settings_loaded() override;
    void check(const Event& event, const BotContext& bot);

    std::map<std::string, std::int64_t> owners_;  // database ids, by normalised nickname
};

}  // namespace qv
