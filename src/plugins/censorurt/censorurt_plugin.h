#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/pattern.h"
#include "plugins/support/built_in_plugin.h"
#include "plugins/support/forbidden_texts.h"

namespace qv {

struct CensorurtSettings {
    std::vector<std::string> banned_names = {
        R"(\bn[i1]gg)", R"(f[a@]gg)", R"(\badolf\b)", R"(\bnazi\b)", R"(\bhitler\b)",
    };
    std::string action = "kick";

    static auto table() {
        return std::tuple(setting("banned_names", &CensorurtSettings::banned_names, "Banned names",
                                  "Case-insensitive regular expressions, checked against player "
                                  "names without colour codes. "
                                  R"(Write the clan tags [ADM] and |ADM| as \[ADM\] and \|ADM\|)")
                              .checked_by(compile_pattern),
                          setting("action", &CensorurtSettings::action, "Action",
                                  "Penalty for using a banned name")
                              .choices({"kick", "ban"}));
    }
};

// Kicks or bans players with an offensive name, on joining and on renaming.
class CensorurtPlugin : public PluginWith<CensorurtSettings> {
public:
    CensorurtPlugin();
    void on_startup() override;

private:
    void settings_loaded() override;
    void check_joined(const Event& event, const BotContext& bot);
    void check_new_name(const Event& event, const BotContext& bot);
    void check(const BotContext& bot, std::int64_t slot, std::string_view name,
               std::string_view log_text) const;

    std::vector<Pattern> banned_names_;
    PenaltyType action_ = PenaltyType::Kick;
};

}  // namespace qv
