#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "record/table.h"
#include "record/value.h"

namespace qv {

// One setting of a plugin, as the web interface shows it.
struct SettingField {
    std::string key;
    std::string label;
    std::string description;
    std::string type;  // "string", "integer", "number", "boolean", "select", "list" or "table"
    Json default_value;
    std::optional<std::vector<std::string>> options;
    std::optional<double> step;
    // Throws Error for a list entry that the plugin cannot use. Not part of the JSON form.
    std::function<void(const std::string&)> check_entry;

    QV_RECORD(SettingField,
              QV_FIELD(key),
              QV_FIELD(label),
              QV_FIELD(description),
              QV_FIELD(type),
              record::field<Self>("default", &Self::default_value),
              QV_FIELD(options).omit_absent(),
              QV_FIELD(step).omit_absent());
};

struct PluginSchema {
    std::vector<SettingField> fields;

    QV_RECORD(PluginSchema,
              QV_FIELD(fields));
};

struct PluginCatalogEntry {
    std::string name;
    std::string label;
    std::string description;
    PluginSchema schema;

    QV_RECORD(PluginCatalogEntry,
              QV_FIELD(name),
              QV_FIELD(label),
              QV_FIELD(description),
              QV_FIELD(schema));
};

// All plugins with their settings schema, in registration order.
std::vector<PluginCatalogEntry> catalog();

// Throws Error for a list entry that its plugin cannot use, such as an invalid pattern. The message
// gives the setting, the entry and the reason. Both are lists of [[plugins]] entries or null; a
// plugin's settings are not checked when they are the same in both.
void check_changed_plugins(const Json& before, const Json& after);

}  // namespace qv
