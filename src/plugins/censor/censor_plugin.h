#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/pattern.h"
#include "plugins/support/built_in_plugin.h"
#include "plugins/support/forbidden_texts.h"
#include "plugins/support/per_player.h"

namespace qv {

struct CensorSettings {
    std::string warn_message = "Watch your language!";
    std::uint32_t max_warnings = 3;
    std::string action = "kick";
    std::vector<std::string> bad_words;
    std::vector<std::string> bad_names;

    static auto table() {
        return std::tuple(
            setting("warn_message", &CensorSettings::warn_message, "Warning message",
                    "Private message sent to a player who uses a bad word"),
            setting("max_warnings", &CensorSettings::max_warnings, "Warning limit",
                    "Number of violations at which a player is kicked instead of warned. 0 kicks "
                    "at the first"),
            setting("action", &CensorSettings::action, "Action for bad names",
                    "Penalty for changing to a name that matches a bad name pattern")
                .choices({"kick", "ban"}),
            setting("bad_words", &CensorSettings::bad_words, "Bad words",
                    "Case-insensitive regular expressions, checked against chat messages and name "
                    "changes")
                .checked_by(compile_pattern),
            setting("bad_names", &CensorSettings::bad_names, "Bad names",
                    "Case-insensitive regular expressions, checked against name changes only. "
                    R"(Write the clan tags [ADM] and |ADM| as \[ADM\] and \|ADM\|)")
                .checked_by(compile_pattern));
    }
};

// Warns and then kicks players for forbidden words, and kicks or bans for forbidden names.
class CensorPlugin : public PluginWith<CensorSettings> {
public:
    CensorPlugin();
    void on_startup() override;

private:
    void settings_loaded() override;
    void check_words(const Event& event, const BotContext& bot);
    void check_name(const Event& event, const BotContext& bot);

    std::vector<Pattern> bad_words_;
    std::vector<Pattern> bad_names_;
    PenaltyType name_action_ = PenaltyType::Kick;
    PerPlayer<std::uint32_t> violations_;
};

}  // namespace qv
