#pragma once

#include <concepts>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

#include "plugins/catalog.h"
#include "record/value.h"

// A plugin's settings are a plain struct. Its initial values are the defaults, and table() lists
// the members with their labels for the web interface:
//
//     struct AdvSettings {
//         std::int64_t interval_secs = 120;
//
//         static auto table() {
//             return std::tuple(setting("interval_secs", &AdvSettings::interval_secs, "Interval",
//                                       "Seconds between two messages"));
//         }
//     };
//
// The table drives both the loading of the configuration entry and the plugin catalog. A member
// may be a boolean, a number, a string, a list of strings, a std::map<std::string, std::string>, or
// a std::vector<Json> for any other list.
namespace qv {

template <class S, class M>
struct Setting {
    std::string key;
    M S::* member;
    std::string label;
    std::string description;
    std::vector<std::string> options = {};
    std::optional<double> step = {};
    bool is_never_empty = false;
    std::function<void(const std::string&)> check_entry = {};

    // The values that the web interface offers; the file may contain others.
    Setting choices(std::vector<std::string> words) && {
        options = std::move(words);
        return std::move(*this);
    }
    // The step size of the number input in the web interface.
    Setting steps(double size) && {
        step = size;
        return std::move(*this);
    }
    // An empty list keeps the default.
    Setting never_empty() && {
        is_never_empty = true;
        return std::move(*this);
    }
    // Checks each entry of the list when it is saved. The function throws Error for a bad one.
    Setting checked_by(std::function<void(const std::string&)> check) && {
        check_entry = std::move(check);
        return std::move(*this);
    }
};

template <class S, class M>
Setting<S, M> setting(std::string key, M S::* member, std::string label, std::string description) {
    return {std::move(key), member, std::move(label), std::move(description)};
}

struct NoSettings {
    static auto table() { return std::tuple(); }
};

namespace settings {

// Each overload leaves the target unchanged when the value has another type. A floating-point
// target accepts an integer, but not the reverse.
inline void assign(const Json& value, bool& target) {
    if (value.is_boolean()) target = value.get<bool>();
}
template <std::integral N>
void assign(const Json& value, N& target) {
    // A value that does not fit is truncated.
    if (value.is_number_integer()) target = static_cast<N>(value.get<std::int64_t>());
}
template <std::floating_point N>
void assign(const Json& value, N& target) {
    if (value.is_number()) target = value.get<N>();
}
inline void assign(const Json& value, std::string& target) {
    if (value.is_string()) target = value.get<std::string>();
}
void assign(const Json& value, std::vector<std::string>& target);
void assign(const Json& value, std::map<std::string, std::string>& target);
void assign(const Json& value, std::vector<Json>& target);

template <class M>
constexpr std::string_view type_name() {
    if constexpr (std::same_as<M, bool>)
        return "boolean";
    else if constexpr (std::integral<M>)
        return "integer";
    else if constexpr (std::floating_point<M>)
        return "number";
    else if constexpr (std::same_as<M, std::string>)
        return "string";
    else if constexpr (std::same_as<M, std::map<std::string, std::string>>)
        return "table";
    else
        return "list";
}

// Loads the settings from a plugin's configuration entry, which may be null. Missing and mistyped
// values keep their defaults.
template <class S>
S read(const Json* values) {
    S result;
    if (values == nullptr || !values->is_object()) return result;
    const auto read_one = [&]<class M>(const Setting<S, M>& setting) {
        const auto value = values->find(setting.key);
        if (value == values->end()) return;
        M loaded = result.*setting.member;
        assign(*value, loaded);
        if constexpr (requires { loaded.empty(); }) {
            if (setting.is_never_empty && loaded.empty()) return;
        }
        result.*setting.member = std::move(loaded);
    };
    std::apply([&](const auto&... setting) { (read_one(setting), ...); }, S::table());
    return result;
}

// The settings' schema for the plugin catalog.
template <class S>
PluginSchema schema() {
    PluginSchema result;
    const S defaults;
    const auto add = [&]<class M>(const Setting<S, M>& setting) {
        SettingField field;
        field.key = setting.key;
        field.label = setting.label;
        field.description = setting.description;
        field.type = setting.options.empty() ? type_name<M>() : "select";
        field.default_value = defaults.*setting.member;
        if (!setting.options.empty()) field.options = setting.options;
        field.step = setting.step;
        field.check_entry = setting.check_entry;
        result.fields.push_back(std::move(field));
    };
    std::apply([&](const auto&... setting) { (add(setting), ...); }, S::table());
    return result;
}

}  // namespace settings
}  // namespace qv
