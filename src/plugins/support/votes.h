#pragma once

#include <string>
#include <string_view>

namespace qv {

// The type of a vote, given the first word of its text in any case. Commands with the same effect
// have one type: "clientkickreason" is a "kick", and "g_nextmap" is a "nextmap".
std::string vote_type(std::string_view word);

}  // namespace qv
