#include "plugins/commands/command.h"
#include "web/route.h"

namespace qv::web {
namespace {

std::string command_catalog() {
    Json commands = Json::array();
    for (const Command& command : all_commands()) {
        commands.push_back({{"name", command.name()},
                            {"syntax", command.usage},
                            {"description", command.help},
                            {"level", level_title(command.level)},
                            {"plugin", command.plugin}});
    }
    return record::to_json({{"commands", std::move(commands)}});
}

Response list_commands(const Call&) {
    static const std::string text = command_catalog();
    Response response = json_body({});
    response.static_body = text;
    return response;
}

}  // namespace

RouteTable command_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/commands", AuthUser, list_commands, "The in-game chat commands"},
    };
    return routes;
}

}  // namespace qv::web
