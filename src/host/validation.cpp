#include "host/validation.h"

#include <arpa/inet.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/error.h"
#include "base/text.h"

namespace qv::host {
namespace {

constexpr std::size_t max_extra_args_length = 1024;

// Not empty, not beginning with "." or "-", and made of ASCII letters, digits and `punctuation`.
bool is_name(std::string_view text, std::string_view punctuation) {
    if (text.empty() || text.front() == '.' || text.front() == '-') return false;
    return std::ranges::all_of(text, [&](char c) {
        return is_ascii_alphanumeric(c) || punctuation.find(c) != std::string_view::npos;
    });
}

bool is_ipv6_address(std::string_view text) {
    in6_addr address;
    return text.find('\0') == std::string_view::npos &&
           inet_pton(AF_INET6, std::string(text).c_str(), &address) == 1;
}

// IPv4 addresses have this form too.
bool is_host_name(std::string_view text) {
    return text.size() <= 253 && std::ranges::all_of(split(text, '.'), [](std::string_view label) {
               return is_name(label, "-") && label.size() <= 63;
           });
}

void validate_extra_arg(std::string_view argument, std::size_t number) {
    constexpr std::string_view disallowed = "!\"#$&'()*;<>?[\\]`{|}";
    if (argument.empty()) throw Error("extra arg #{} is empty", number);
    for (const char c : argument) {
        const auto code = static_cast<unsigned char>(c);
        if (code < 32 || code >= 127) {
            throw Error("extra arg #{} contains non-printable or non-ASCII character", number);
        }
        if (c == ' ') {
            throw Error("extra arg #{} contains a space — split on whitespace into separate tokens",
                        number);
        }
        if (disallowed.find(c) != std::string_view::npos) {
            throw Error("extra arg #{} contains disallowed character '{}'", number, c);
        }
    }
}

}  // namespace

bool is_valid_slug(std::string_view slug) {
    return is_name(slug, "-._") && slug.size() <= max_slug_length;
}

void validate_slug(std::string_view slug) {
    if (trim(slug).empty()) throw Error("Slug cannot be empty");
    if (!is_valid_slug(slug)) {
        throw Error(
            "Invalid slug '{}': use at most {} ASCII letters, digits, '-', '.' and '_', not "
            "beginning with '.' or '-'",
            one_line(slug), max_slug_length);
    }
}

std::string normalize_slug(std::string_view requested) {
    if (trim(requested).empty()) throw Error("Slug cannot be empty");
    if (is_valid_slug(requested)) return std::string(requested);

    constexpr std::string_view separators = " \t-._";
    std::string slug;
    for (const char c : requested) {
        if (is_ascii_alphanumeric(c)) {
            slug += c;
        } else if (separators.find(c) != std::string_view::npos && !slug.empty() &&
                   slug.back() != '-') {
            slug += '-';
        }
    }
    slug.resize(std::min(slug.size(), max_slug_length));
    if (slug.ends_with('-')) slug.pop_back();
    return slug.empty() ? "client" : lower(slug);
}

void validate_net_ip(std::string_view net_ip) {
    const std::string_view text = trim(net_ip);
    if (text.empty() || is_host_name(text) || is_ipv6_address(text)) return;
    throw Error("Invalid net_ip '{}': expected an IP address or a host name", one_line(text));
}

bool is_valid_unit_path(const std::filesystem::path& path) {
    const std::string& text = path.native();
    return path.is_absolute() && is_utf8(text) && one_line(text) == text &&
           words(text).front() == text && text.find_first_of("\"'\\%$") == std::string::npos;
}

void validate_unit_path(const std::filesystem::path& path) {
    if (is_valid_unit_path(path)) return;
    throw Error(
        "Invalid path '{}': it must be absolute, without control characters, blanks, quotes, "
        "backslashes, '%' or '$'",
        one_line(path.native()));
}

void validate_extra_args(const std::vector<std::string>& arguments) {
    std::size_t total = 0;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        validate_extra_arg(arguments[i], i + 1);
        total += arguments[i].size() + 1;
    }
    if (total > max_extra_args_length) {
        throw Error("extra args total length {} exceeds {} bytes", total, max_extra_args_length);
    }
}

void validate_unit_name(std::string_view unit) {
    const bool is_template = unit.ends_with("@.service");
    if (is_name(unit, "-._@") && unit.ends_with(".service") && !is_template) return;
    throw Error("Invalid unit name '{}'", one_line(unit));
}

void validate_user_name(std::string_view user) {
    if (!is_name(user, "-._@")) throw Error("Invalid service user '{}'", one_line(user));
}

}  // namespace qv::host
