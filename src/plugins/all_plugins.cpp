#include "plugins/all_plugins.h"

#include "plugins/admin/admin_plugin.h"
#include "plugins/adv/adv_plugin.h"
#include "plugins/poweradminurt/poweradminurt_plugin.h"

namespace qv {

std::vector<std::unique_ptr<BuiltInPlugin>> make_plugins() {
    const auto commands = std::make_shared<CommandState>();
    std::vector<std::unique_ptr<BuiltInPlugin>> plugins;
    plugins.push_back(std::make_unique<AdminPlugin>(commands));
    plugins.push_back(std::make_unique<PowerAdminUrtPlugin>(commands));
    plugins.push_back(std::make_unique<AdvPlugin>());
    return plugins;
}

std::vector<PluginCatalogEntry> catalog() {
    std::vector<PluginCatalogEntry> entries;
    for (const auto& plugin : make_plugins()) entries.push_back(plugin->catalog_entry());
    return entries;
}

}  // namespace qv
