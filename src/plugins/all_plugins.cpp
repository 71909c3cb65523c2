#include "plugins/all_plugins.h"

#include "plugins/adv/adv_plugin.h"

namespace qv {

std::vector<std::unique_ptr<BuiltInPlugin>> make_plugins() {
    std::vector<std::unique_ptr<BuiltInPlugin>> plugins;
    plugins.push_back(std::make_unique<AdvPlugin>());
    return plugins;
}

std::vector<PluginCatalogEntry> catalog() {
    std::vector<PluginCatalogEntry> entries;
    for (const auto& plugin : make_plugins()) entries.push_back(plugin->catalog_entry());
    return entries;
}

}  // namespace qv
