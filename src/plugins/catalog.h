#pragma once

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

    static constexpr auto table() {
        using record::field;
        return record::table(
            "SettingField", field("key", &SettingField::key), field("label", &SettingField::label),
            field("description", &SettingField::description), field("type", &SettingField::type),
            field("default", &SettingField::default_value),
            field("options", &SettingField::options).omit_absent(),
            field("step", &SettingField::step).omit_absent());
    }
};

struct PluginSchema {
    std::vector<SettingField> fields;

    static constexpr auto table() {
        return record::table("PluginSchema", record::field("fields", &PluginSchema::fields));
    }
};

struct PluginCatalogEntry {
    std::string name;
    std::string label;
    std::string description;
    PluginSchema schema;

    static constexpr auto table() {
        using record::field;
        return record::table("PluginCatalogEntry", field("name", &PluginCatalogEntry::name),
                             field("label", &PluginCatalogEntry::label),
                             field("description", &PluginCatalogEntry::description),
                             field("schema", &PluginCatalogEntry::schema));
    }
};

// Every plugin with its settings, in the order in which they run; the same at each call.
std::vector<PluginCatalogEntry> catalog();

}  // namespace qv
