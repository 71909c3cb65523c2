#include "sync/client/reactor.h"

#include <gmock/gmock.h>

#include "base/log.h"
#include "bot/bot_parts.h"

namespace qv::sync {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;

TEST(Reactor, kicks_only_a_player_whom_the_game_server_confirms) {
    test::BotParts parts;
    Client rico("GUID1", "Rico");
    rico.ip = "10.0.0.4";
    rico.id = parts.storage->save_client(rico);
    parts.clients.connect("3", rico);
    const auto warnings_of = [&](RemoteAction action) {
        const log::Capture log;
        react(message::Command{{"1", std::move(action)}}, parts.bot, "");
        return log.text();
    };

    parts.server.join(3, {.name = "Newcomer", .guid = "GUID2"});
    parts.server.join(4, {.name = "Unknown to the bot"});
    const std::pair<RemoteAction, std::string> cases[] = {
        {remote::Kick{"3", ""}, "nobody was kicked: the player left"},
        {remote::Ban{"3", ""}, "nobody was kicked: the player left"},
        {remote::Kick{"4", ""}, "no player is known in slot 4"},
        {remote::Kick{"3", "", ""}, "no player is known in slot 3 with GUID ''"},
    };
    for (const auto& [action, warning] : cases) {
        EXPECT_THAT(warnings_of(action), testing::AllOf(HasSubstr("WARN"), HasSubstr(warning)));
    }
    EXPECT_TRUE(parts.storage->is_banned(rico.id));
    EXPECT_THAT(parts.server.kicked_guids(), IsEmpty());

    parts.server.join(3, {.name = "Rico", .guid = "GUID1"});
    EXPECT_THAT(warnings_of(remote::Kick{"3", ""}), testing::Not(HasSubstr("WARN")));
    EXPECT_THAT(parts.server.kicked_guids(), testing::ElementsAre("GUID1"));
}

}  // namespace
}  // namespace qv::sync
