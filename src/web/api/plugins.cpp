#include "plugins/catalog.h"
#include "web/route.h"

namespace qv::web {
namespace {

Response list_plugins(const Call& call) {
    Json plugins = Json::array();
    for (const PluginConfig& plugin : call.app.config.plugins) {
        plugins.push_back({{"name", plugin.name},
                           {"enabled", plugin.enabled},
                           {"config_file", or_null(plugin.config_file)}});
    }
    return json({{"plugins", std::move(plugins)}});
}

Response plugins_catalog(const Call&) {
    return json({{"plugins", record::to_value(catalog())}});
}

}  // namespace

RouteTable plugin_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/plugins", AuthUser, list_plugins, "The plugins that the configuration names"},
        {"GET", "/plugins/catalog", AuthUser, plugins_catalog, "Every plugin with its settings"},
    };
    return routes;
}

}  // namespace qv::web
