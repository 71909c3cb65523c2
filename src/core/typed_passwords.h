#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/event.h"

namespace qv {

// The chat line with stars in place of what follows a password command ("!login", "!setpassword");
// nothing when there is no password in it.
std::optional<std::string> with_masked_password(std::string_view chat);

// The same for a line of the game's log, which tells who said it before the chat line.
std::string log_line_without_password(std::string_view line);

// The event as everybody but the login plugin may see it; nothing when that is the event as it is.
std::optional<Event> with_masked_password(const Event& event);

}  // namespace qv
