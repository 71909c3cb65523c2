#pragma once

#include <string>
#include <vector>

#include "web_app.h"

// Short forms of responses and stored results, for expectations.
namespace qv::web {

inline Json body_of(const Response& response) {
    return Json::parse(response.body);
}

// "404 Not found" for an error object; the status and the whole body otherwise.
inline std::string error_of(const Response& response) {
    const Json body = Json::parse(response.body, nullptr, false);
    return fmt::format("{} {}", response.status, text_at(body, "error").value_or(response.body));
}

// The value under the key in each object of the list.
inline Json column(const Json& rows, const std::string& key) {
    Json values = Json::array();
    for (const Json& row : rows) values.push_back(row.at(key));
    return values;
}

// "action: detail" of each entry, oldest first.
inline std::vector<std::string> audit_log(const WebApp& app) {
    std::vector<std::string> entries;
    for (const AuditEntry& entry : app.storage->get_audit_log(100, 0)) {
        entries.insert(entries.begin(), entry.action + ": " + entry.detail);
    }
    return entries;
}

}  // namespace qv::web
