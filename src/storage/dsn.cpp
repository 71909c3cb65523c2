#include "storage/dsn.h"

#include <algorithm>

#include "base/ascii.h"
#include "base/text.h"

namespace qv {

namespace {

// Splits the text at a separator; the second part is absent if there is none.
struct SplitText {
    SplitText(std::string_view text, std::size_t at) : before(text.substr(0, at)) {
        if (at != text.npos) after = text.substr(at + 1);
    }
    std::string_view before;
    std::optional<std::string_view> after;
};

std::uint16_t port_number(std::string_view text) {
    if (const auto port = parse_number<std::uint16_t>(text)) return *port;
    if (text.empty()) throw Error("cannot parse integer from empty string");
    const std::string_view digits = text.substr(text.starts_with('+') ? 1 : 0);
    if (digits.empty() || !std::ranges::all_of(digits, is_ascii_digit)) {
        throw Error("invalid digit found in string");
    }
    throw Error("number too large to fit in target type");
}

DsnComponents parse_mysql(std::string_view text) {
    DsnComponents dsn;
    dsn.protocol = StorageProtocol::Mysql;
    // The last "@" ends the password, which may hold others.
    std::string_view location = text;
    if (const auto at = text.rfind('@'); at != text.npos) {
        const SplitText account(text.substr(0, at), text.substr(0, at).find(':'));
        dsn.user = percent_decode(account.before);
        if (account.after) dsn.password = percent_decode(*account.after);
        location = text.substr(at + 1);
    }
    const SplitText server(location, location.find('/'));
    if (!server.after) throw Error("Invalid DSN: missing database name");
    const SplitText host(server.before, server.before.find(':'));
    dsn.host = host.before;
    if (host.after) dsn.port = port_number(*host.after);
    dsn.database = *server.after;
    return dsn;
}

}  // namespace

DsnComponents parse_dsn(std::string_view dsn) {
    const auto separator = dsn.find("://");
    if (separator == dsn.npos) throw Error("Invalid DSN: missing ://");
    const std::string_view scheme = dsn.substr(0, separator);
    const std::string_view rest = dsn.substr(separator + 3);
    if (scheme == "mysql") return parse_mysql(rest);
    if (scheme != "sqlite") throw Error("Unsupported storage protocol: {}", scheme);
    DsnComponents components;
    components.database = rest;
    return components;
}

std::optional<std::string_view> dsn_password(std::string_view dsn) {
    const auto separator = dsn.find("://");
    const auto end = dsn.rfind('@');
    if (separator == dsn.npos || end == dsn.npos || dsn.starts_with("sqlite:")) return std::nullopt;
    const auto colon = dsn.find(':', separator + 3);
    if (colon >= end) return std::nullopt;
    return dsn.substr(colon + 1, end - colon - 1);
}

std::string replace_dsn_password(std::string_view dsn, std::string_view text) {
    std::string result(dsn);
    if (const auto password = dsn_password(dsn)) {
        result.replace(static_cast<std::size_t>(password->data() - dsn.data()), password->size(),
                       text);
    }
    return result;
}

std::string masked_dsn(std::string_view dsn) {
    return replace_dsn_password(dsn, "***");
}

}  // namespace qv
