#pragma once

#include <string>
#include <string_view>

// The variables of the game server.
namespace qv {

// Whether a variable's name may hold that character.
bool is_name_letter(char letter);

// Stands for a secret in logs and in the audit log.
inline constexpr std::string_view hidden = "********";

// Whether that variable holds a secret: a password, or who may command the server.
bool holds_secret(std::string_view variable);

// The console command as logs may show it: what follows the name of such a variable is hidden.
std::string without_secrets(std::string_view command);

// The value in the reply to a variable's name; the whole reply when it has another form.
std::string parse_cvar_response(std::string_view reply);

}  // namespace qv
