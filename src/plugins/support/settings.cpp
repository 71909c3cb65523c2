#include "plugins/support/settings.h"

namespace qv::settings {

void assign(const Json& value, std::vector<std::string>& target) {
    if (!value.is_array()) return;
    target.clear();
    for (const Json& element : value) {
        if (element.is_string()) target.push_back(element.get<std::string>());
    }
}

void assign(const Json& value, std::map<std::string, std::string>& target) {
    if (!value.is_object()) return;
    target.clear();
    for (const auto& [key, element] : value.items()) {
        if (element.is_string()) target.emplace(key, element.get<std::string>());
    }
}

void assign(const Json& value, std::vector<Json>& target) {
    if (value.is_array()) target.assign(value.begin(), value.end());
}

}  // namespace qv::settings
