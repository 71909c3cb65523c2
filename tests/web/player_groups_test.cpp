#include <gmock/gmock.h>

#include "model/fleet.h"
#include "response_helpers.h"
#include "web_app.h"

namespace qv::web {
namespace {

class PlayerGroups : public testing::Test {
protected:
    PlayerGroups() { app_.as("admin"); }

    Response send(std::string method, const std::string& path, std::string body = "") {
        return app_.send(std::move(method), "/api/v1" + path, std::move(body));
    }
    Json get(const std::string& path) { return body_of(send("GET", path)); }

    WebApp app_{WebApp::Mode::Master};
};

TEST_F(PlayerGroups, can_be_created_changed_and_deleted) {
    EXPECT_EQ(error_of(send("POST", "/player-groups", R"({"name": " "})")), "400 name is required");
    EXPECT_EQ(send("POST", "/player-groups", R"({"name": " Clan ", "description": "d"})").body,
              R"({"id":1})");
    EXPECT_EQ(send("POST", "/player-groups", R"({"name": "Clan"})").status, 409);

    EXPECT_EQ(send("PUT", "/player-groups/1", R"({"name": "Staff"})").status, 200);
    const Json group = get("/player-groups")["player_groups"].at(0);
    EXPECT_EQ(group["name"], "Staff");
    EXPECT_EQ(group["description"], "d");

    EXPECT_EQ(send("DELETE", "/player-groups/1").status, 200);
    EXPECT_EQ(error_of(send("GET", "/player-groups/1")), "404 Not found");
}

TEST_F(PlayerGroups, members_are_addressed_by_guid) {
    app_.storage->create_player_group("Clan", "");
    const std::string members = "/player-groups/1/members";
    const std::string member = R"({"client_guid": " A ", "group_bits": 18446744073709551615})";

    EXPECT_EQ(error_of(send("POST", members, R"({"group_bits": 1})")),
              "400 client_guid is required");
    EXPECT_EQ(send("POST", "/player-groups/9/members", member).status, 409);
    EXPECT_EQ(send("POST", members, member).status, 200);
    EXPECT_EQ(send("PUT", members + "/B", R"({"client_guid": "A", "group_bits": 2})").status, 200);
    EXPECT_EQ(column(get(members)["members"], "group_bits").dump(), "[18446744073709551615,2]");

    EXPECT_EQ(send("DELETE", members + "/A").status, 200);
    EXPECT_EQ(column(get("/player-groups/1")["members"], "client_guid").dump(), R"(["B"])");
}

TEST_F(PlayerGroups, assigned_to_a_server_grant_the_highest_bits_and_ties_go_to_the_first) {
    GameServer server;
    server.name = "Alpha";
    ASSERT_EQ(app_.storage->save_server(server), 1);
    for (const int bits : {4, 8}) {
        const auto group = app_.storage->create_player_group(fmt::format("G{}", bits), "");
        app_.storage->upsert_player_group_member(group, "HIGHER", 12 - bits, "");
        app_.storage->upsert_player_group_member(group, "TIED", 2, "");
    }

    EXPECT_EQ(send("PUT", "/servers/1/player-groups", R"({"group_ids": [2, 1]})").status, 200);
    EXPECT_EQ(send("PUT", "/servers/1/player-groups", R"({"group_ids": [1, 9]})").status, 500);

    EXPECT_EQ(column(get("/servers/1/player-groups")["player_groups"], "id").dump(), "[2,1]");
    EXPECT_EQ(get("/player-groups/2")["assigned_servers"].dump(), R"([{"id":1,"name":"Alpha"}])");
    for (const std::string list : {"users", "known-users"}) {
        EXPECT_EQ(column(get("/servers/1/" + list)["users"], "source").dump(), R"(["G4","G8"])");
    }
}

}  // namespace
}  // namespace qv::web
