#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

#include "plugins/catalog.h"
#include "record/value.h"

// A plugin's settings are a plain struct whose values are the defaults and which lists them once,
// with the words that the web interface shows:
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
// From that table come the reading of the plugin's entry in the configuration file and its part of
// the plugin catalogue. A member may be a boolean, a number, a text, a list of texts, a table of
// texts (std::map<std::string, std::string>), or std::vector<Json> for a list of anything else.
namespace qv {

template <class S, class M>
struct Setting {
    std::string key;
    M S::*member;
    std::string label;
    std::string description;
    std::vector<std::string> options = {};
    std::optional<double> step = {};
    bool is_never_empty = false;

    // The web interface offers these words; the file may hold others.
    Setting choices(std::vector<std::string> words) && {
        options = std::move(words);
        return std::move(*this);
    }
    // How finely the web interface changes a number.
    Setting steps(double size) && {
        step = size;
        return std::move(*this);
    }
    // A list that turns out empty leaves the default in place.
    Setting never_empty() && {
        is_never_empty = true;
        return std::move(*this);
    }
};

template <class S, class M>
Setting<S, M> setting(std::string key, M S::*member, std::string label, std::string description) {
    return {std::move(key), member, std::move(label), std::move(description)};
}

struct NoSettings {
    static auto table() { return std::tuple(); }
};

namespace settings {

// Each reads a value of its own kind and leaves the target as it is when the value is of another. A
// number also takes an integer, but an integer takes no fraction.
inline void take(const Json& value, bool& target) {
    if (value.is_boolean()) target = value.get<bool>();
}
template <std::integral N>
void take(const Json& value, N& target) {
    // A narrower number gets the low bits.
    if (value.is_number_integer()) target = static_cast<N>(value.get<std::int64_t>());
}
template <std::floating_point N>
void take(const Json& value, N& target) {
    if (value.is_number()) target = value.get<N>();
}
inline void take(const Json& value, std::string& target) {
    if (value.is_string()) target = value.get<std::string>();
}
void take(const Json& value, std::vector<std::string>& target);
void take(const Json& value, std::map<std::string, std::string>& target);
void take(const Json& value, std::vector<Json>& target);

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

// The settings of a plugin's entry in the configuration file; null without one. What is absent or
// of the wrong kind has its default.
template <class S>
S read(const Json* values) {
    S result;
    if (values == nullptr || !values->is_object()) return result;
    const auto read_one = [&]<class M>(const Setting<S, M>& setting) {
        const auto value = values->find(setting.key);
        if (value == values->end()) return;
        M taken = result.*setting.member;
        take(*value, taken);
        if constexpr (requires { taken.empty(); }) {
            if (setting.is_never_empty && taken.empty()) return;
        }
        result.*setting.member = std::move(taken);
    };
    std::apply([&](const auto&... setting) { (read_one(setting), ...); }, S::table());
    return result;
}

// The settings as the plugin catalogue shows them.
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
        result.fields.push_back(std::move(field));
    };
    std::apply([&](const auto&... setting) { (add(setting), ...); }, S::table());
    return result;
}

}  // namespace settings
}  // namespace qv
