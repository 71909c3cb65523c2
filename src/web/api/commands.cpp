#include "web/api/commands.h"

#include "plugins/commands/command.h"

namespace qv::web {
namespace {

std::string catalogue() {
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

}  // namespace

Response list_commands(const Call&) {
    static const std::string text = catalogue();
    Response response = json_body({});
    response.lasting_body = text;
    return response;
}

}  // namespace qv::web
