#pragma once

#include <optional>
#include <string>
#include <string_view>

// Helpers for game server variables (cvars).
namespace qv {

// Whether the character is valid in a variable name.
bool is_cvar_name_character(char c);

// Checks of what comes from an administrator: a name is 1 to 64 such characters, and a value has no
// double quote and no control character, so that it stays one quoted argument.
bool valid_cvar_name(std::string_view name);
bool valid_cvar_value(std::string_view value);

// False for a password that the game server can never receive: it splits a request at blanks and
// control characters, and turns "%" and non-ASCII bytes into dots. True for an empty password.
bool is_usable_password(std::string_view password);

// A variable is read by sending its bare name, so the name of a console command such as "quit"
// would run that command. Check this before reading a variable whose name comes from outside.
bool is_console_command(std::string_view name);

// Replaces a secret in logs and in the audit log.
inline constexpr std::string_view hidden = "********";

// Whether the variable holds a secret: a password, or the list of server owners.
bool holds_secret(std::string_view variable);

// The console command for logging: everything after the name of a secret variable is masked.
std::string without_secrets(std::string_view command);

// The value in the reply to a variable name, without its trailing colour code. Nothing when the
// reply contains no value.
std::optional<std::string> read_cvar_value(std::string_view reply);

// As read_cvar_value(), but the whole trimmed reply when it contains no value.
std::string parse_cvar_response(std::string_view reply);

}  // namespace qv
