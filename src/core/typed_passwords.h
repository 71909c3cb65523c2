#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/event.h"

namespace qv {

// The chat line with the argument of "!login" or "!setpassword" masked; nothing when it contains no
// password.
std::optional<std::string> with_masked_password(std::string_view chat);

// Masks such a password anywhere in a line, for example after the speaker's name in the game log,
// and the passwords in userinfo and server info.
std::string log_line_without_password(std::string_view line);

// A copy of the event with its password masked; nothing when it contains none.
std::optional<Event> with_masked_password(const Event& event);

}  // namespace qv
