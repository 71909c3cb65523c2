#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <vector>

#include "base/pattern.h"
#include "plugins/nickreg/nickreg_plugin.h"
#include "plugins/support/built_in_plugin.h"
#include "plugins/support/per_player.h"

namespace qv {

struct NameCheckerSettings {
    std::uint32_t max_name_changes = 5;
    std::int64_t name_change_window = 300;
    bool check_duplicates = true;
    std::vector<std::string> forbidden_patterns = {R"(^\s*$)", "^player$", R"(^unnamed\s*player$)",
                                                   "^newplayer$"};

    // Unlike the patterns of other plugins, these are not trimmed.
    static Pattern compile(const std::string& entry) { return Pattern("(?i)" + entry); }

    static auto table() {
        return std::tuple(
            setting("max_name_changes", &NameCheckerSettings::max_name_changes,
                    "Maximum name changes",
                    "Players who change their name more often within the time window are kicked. 0 "
                    "kicks at the first change"),
            setting("name_change_window", &NameCheckerSettings::name_change_window,
                    "Time window (seconds)", "Period in which name changes are counted"),
            setting("check_duplicates", &NameCheckerSettings::check_duplicates,
                    "Kick duplicate names",
                    "Kick players who use the same name as another connected player"),
            setting("forbidden_patterns", &NameCheckerSettings::forbidden_patterns,
                    "Forbidden names",
                    "Case-insensitive regular expressions, checked against player names without "
                    "colour codes. An empty pattern matches every name. "
                    R"(Write the clan tags [ADM] and |ADM| as \[ADM\] and \|ADM\|)")
                .checked_by(compile));
    }
};

// Enforces name rules: no placeholder names, no duplicates, and a limit on renaming.
class NameCheckerPlugin : public PluginWith<NameCheckerSettings> {
public:
    // `nicknames` must outlive the last event.
    explicit NameCheckerPlugin(const NickregPlugin& nicknames);
    void on_startup() override;

private:
    void settings_loaded() override;
    void check_joined(const Event& event, const BotContext& bot);
    void check_new_name(const Event& event, const BotContext& bot);

    // Kicks the player for a forbidden name. Of two players with the same name it kicks the one who
    // took it last, unless they own it or are a higher admin. Returns whether `player` was kicked.
    bool kick_for_name(const BotContext& bot, const Client& player, std::string_view name);
    bool changes_too_often(const Client& player, std::int64_t now);
    void kick(const BotContext& bot, const Client& player, std::string_view reason);

    const NickregPlugin& nicknames_;
    std::vector<Pattern> forbidden_;
    PerPlayer<std::deque<std::int64_t>> change_times_;  // UNIX seconds, oldest first
    PerPlayer<bool> kicked_;                            // a kicked player can take a while to leave
};

}  // namespace qv
