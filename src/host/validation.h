#pragma once

#include <cstddef>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

// Checks for values that end up in directory names, unit names and unit files. Every validate
// function throws Error with a message for the operator.
namespace qv::host {

inline constexpr std::size_t max_slug_length = 64;

// 1 to 64 ASCII letters, digits, "-", "." and "_", not beginning with "." or "-".
bool is_valid_slug(std::string_view slug);
void validate_slug(std::string_view slug);

// A valid slug is returned unchanged; any other text is converted to one: "My Server #1" becomes
// "my-server-1". Throws Error for a blank text.
std::string normalize_slug(std::string_view requested);

// After trimming, the text must be empty, an IP address or a host name.
void validate_net_ip(std::string_view net_ip);

// Unit files are written without quoting, so the path must be absolute and free of control
// characters, white space, quotes, backslashes, "%" and "$".
bool is_valid_unit_path(const std::filesystem::path& path);
void validate_unit_path(const std::filesystem::path& path);

// Additional arguments of a game server: printable ASCII without blanks and shell metacharacters,
// at most 1024 bytes including one separator each.
void validate_extra_args(const std::vector<std::string>& arguments);

// The name of a service unit that can be read neither as an option, a pattern nor a path.
void validate_unit_name(std::string_view unit);

void validate_user_name(std::string_view user);

}  // namespace qv::host
