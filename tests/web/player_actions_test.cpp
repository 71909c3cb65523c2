#include <gmock/gmock.h>

#include "response_helpers.h"
#include "web_app.h"

namespace qv::web {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class PlayerActions : public testing::Test {
protected:
    PlayerActions() {
        app_.as("admin");
        player_.ip = "10.0.0.4";
        player_.id = app_.storage->save_client(player_);
        player_.cid = "3";
        app_.server.join(3, {.name = "Rico", .guid = "GUID1"});
        app_.clients.connect("3", player_);
    }

    Response act(const std::string& action, std::string body = "{}") {
        return app_.post("/api/v1/players/" + action, std::move(body));
    }

    WebApp app_;
    Client player_{"GUID1", "Rico"};
};

TEST_F(PlayerActions, send_the_command_and_write_the_audit_entry) {
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"3/mute", "{}", "mute 3 600"},
        {"003/mute", R"({"duration": 45, "reason": "spam"})", "mute 3 45"},
        {"3/unmute", "not read", "unmute 3"},
        {"3/message", R"({"message": "hello"})", "tell 3 hello"},
        {"3/kick", R"({"reason": null, "guid": null})", "clientkick 3"},
    };
    for (const auto& [action, body, command] : cases) {
        EXPECT_EQ(act(action, body).body, R"({"status":"ok"})") << action;
        EXPECT_TRUE(app_.server.wait_for(command)) << command;
    }
    EXPECT_THAT(audit_log(app_),
                ElementsAre("mute: Muted player cid=3 duration=600s reason=Muted by admin",
                            "mute: Muted player cid=3 duration=45s reason=spam",
                            "unmute: Unmuted player cid=3",
                            "kick: Kicked player cid=3 reason=Kicked by admin"));
}

TEST_F(PlayerActions, refuse_a_slot_that_is_not_a_number) {
    for (const std::string action : {"kick", "ban", "message", "mute", "unmute"}) {
        for (const std::string slot : {"all", "-1", "3%0Aquit"}) {
            EXPECT_EQ(error_of(act(slot + "/" + action)), "400 Invalid client id") << action;
        }
    }
    EXPECT_THAT(app_.server.commands(), IsEmpty());
}

TEST_F(PlayerActions, a_temporary_ban_is_stored_without_an_admin_id) {
    EXPECT_EQ(act("3/ban", R"({"duration": 30})").status, 200);

    const Penalty ban = app_.storage->get_penalties(player_.id, PenaltyType::TempBan).at(0);
    EXPECT_EQ(ban.duration, 30);
    EXPECT_EQ(ban.admin_id, std::nullopt);
    EXPECT_THAT(app_.server.slots(), IsEmpty());
    EXPECT_THAT(audit_log(app_),
                ElementsAre("ban: Banned player cid=3 duration=Some(30) reason=Banned by admin"));
}

TEST_F(PlayerActions, report_what_did_not_happen) {
    Client ghost("", "Ghost");
    ghost.ip = "10.0.0.5";
    app_.clients.connect("4", ghost);
    EXPECT_EQ(error_of(act("4/ban")),
              "500 The ban could not be stored, and the kick failed: "
              "the player left before the command was sent");
    app_.server.ignore("clientkick");
    EXPECT_EQ(error_of(act("3/kick")), "500 Kick failed: no reply from the game server");
    EXPECT_THAT(audit_log(app_), IsEmpty());

    EXPECT_EQ(act("3/ban", R"({"reason": "cheating"})").status, 500);
    EXPECT_TRUE(app_.storage->is_banned(player_.id));
    app_.server.stop_ignoring();
    app_.server.join(4, {.name = ghost.name, .ip = *ghost.ip, .has_guid = false});
    EXPECT_EQ(error_of(act("4/ban")),
              "500 The ban could not be stored: the player was only kicked and can come back");
    EXPECT_THAT(audit_log(app_),
                ElementsAre("ban: Banned player cid=3 duration=None reason=cheating",
                            "kick: Kicked player cid=4 reason=Banned by admin"));
}

TEST_F(PlayerActions, send_nothing_to_a_slot_that_the_log_shows_as_vacated) {
    app_.clients.slots()->advance();
    app_.clients.slots()->disconnected(3);
    for (const std::string action : {"kick", "mute", "unmute"}) {
        EXPECT_THAT(error_of(act("3/" + action)), testing::HasSubstr("the player left")) << action;
    }
    EXPECT_THAT(app_.server.commands(), IsEmpty());
}

TEST_F(PlayerActions, a_guid_spares_the_newcomer_in_the_slot_of_a_player_who_has_left) {
    const Storage::Id gone = app_.storage->save_client(Client("GONE", "Cheater"));
    EXPECT_EQ(error_of(act("3/kick", R"({"guid": "GONE"})")),
              "500 Kick failed: the player left before the command was sent");
    EXPECT_EQ(act("3/ban", R"({"guid": "GONE"})").body, R"({"kicked":false,"status":"ok"})");
    app_.server.join(4, {.name = "Unknown to the bot"});
    for (const std::string action : {"kick", "ban"}) {
        EXPECT_EQ(error_of(act("3/" + action, R"({"guid": "NEVER_SEEN"})")),
                  "404 Player not found");
        EXPECT_EQ(error_of(act("4/" + action)), "404 Player not found");
    }

    EXPECT_TRUE(app_.storage->is_banned(gone));
    EXPECT_FALSE(app_.storage->is_banned(player_.id));
    EXPECT_THAT(app_.server.commands(), IsEmpty());
}

TEST_F(PlayerActions, an_empty_guid_means_the_player_without_one_in_the_slot) {
    for (const std::string action : {"kick", "ban"}) {
        EXPECT_EQ(error_of(act("3/" + action, R"({"guid": ""})")), "404 Player not found");
    }
    EXPECT_THAT(app_.server.commands(), IsEmpty());

    for (const int slot : {4, 5}) {
        Client ghost("", "Ghost");
        ghost.ip = fmt::format("10.0.1.{}", slot);
        app_.server.join(slot, {.name = ghost.name, .ip = *ghost.ip, .has_guid = false});
        app_.clients.connect(std::to_string(slot), ghost);
    }
    EXPECT_EQ(act("5/kick", R"({"guid": ""})").status, 200);
    EXPECT_THAT(app_.server.slots(), ElementsAre(3, 4));
}

TEST_F(PlayerActions, without_log_lines_the_game_server_tells_who_is_in_the_slot) {
    app_.server.join(3, {.name = "Newcomer", .guid = "GUID2"});
    EXPECT_EQ(error_of(act("3/kick")),
              "500 Kick failed: the player left before the command was sent");
    EXPECT_EQ(act("3/ban").body, R"({"kicked":false,"status":"ok"})");
    EXPECT_TRUE(app_.storage->is_banned(player_.id));

    app_.server.join(3, {.name = "Rico", .guid = "GUID1"});
    app_.server.ignore("status");
    EXPECT_EQ(error_of(act("3/kick")), "500 Kick failed: no reply from the game server");
    EXPECT_EQ(error_of(act("3/ban", R"({"duration": 30})")),
              "500 The ban is stored, but the kick failed: no reply from the game server");
    EXPECT_FALSE(app_.storage->get_penalties(player_.id, PenaltyType::TempBan).empty());
    EXPECT_THAT(app_.server.kicked_guids(), IsEmpty());

    app_.server.stop_ignoring();
    app_.server.split_replies(200, 1);  // the header arrives, the player's row does not
    EXPECT_EQ(act("3/kick").status, 200);
}

TEST_F(PlayerActions, a_guid_finds_the_player_in_the_named_slot_first_and_then_in_any) {
    app_.server.join(5, {.name = "Rico", .guid = "GUID1", .ip = *player_.ip});
    app_.clients.connect("5", player_);
    EXPECT_EQ(act("5/kick", R"({"guid": "GUID1"})").status, 200);
    EXPECT_THAT(app_.server.slots(), ElementsAre(3));

    app_.clients.disconnect("5");
    EXPECT_EQ(act("5/kick", R"({"guid": "GUID1"})").status, 200);
    EXPECT_THAT(app_.server.slots(), IsEmpty());
    EXPECT_EQ(audit_log(app_).back(), "kick: Kicked player cid=3 reason=Kicked by admin");
}

TEST_F(PlayerActions, a_group_change_reaches_the_store_and_the_live_player) {
    const std::string path = fmt::format("/api/v1/players/{}/group", player_.id);
    const Json groups = body_of(app_.get("/api/v1/groups")).at("groups");
    ASSERT_FALSE(groups.empty());
    for (const Json& group : groups) {
        const Json result = body_of(app_.put(path, Json{{"group_id", group["id"]}}.dump()));
        const Client stored = app_.storage->get_client(player_.id).value();
        EXPECT_EQ(stored.level(), group["level"]);
        EXPECT_EQ(stored.group_bits, result.at("group_bits"));
        EXPECT_NE(stored.group_bits, 0U);
        EXPECT_EQ(app_.clients.get_by_cid("3")->level(), group["level"]);
    }
    EXPECT_THAT(error_of(app_.put(path, R"({"group_id": 16})")),
                testing::StartsWith("409 This is the last Super Admin."));
    EXPECT_EQ(app_.clients.get_by_cid("3")->level(), 100U);
    EXPECT_EQ(error_of(app_.put("/api/v1/players/99/group", R"({"group_id": 999})")),
              "404 Group not found");
    EXPECT_EQ(error_of(app_.put("/api/v1/players/99/group", R"({"group_id": 16})")),
              "404 Player not found");
}

}  // namespace
}  // namespace qv::web
