#include <gtest/gtest.h>

#include "web_app.h"

namespace qv::web {
namespace {

TEST(PlayerRoutes, list_connected_players) {
    WebApp app;
    app.as("viewer");
    EXPECT_EQ(app.get("/api/v1/players").body, R"({"players":[]})");

    Client guest("GUID-A", "Ann");
    guest.cid = "10";
    app.clients.connect("10", guest);
    Client admin("GUID-B", "Rico");
    admin.id = 5;
    admin.cid = "2";
    admin.current_name = "^1Rico";
    admin.auth = "rico";
    admin.ip = "10.0.0.3";
    admin.team = Team::Red;
    admin.score = -1;
    admin.ping = 48;
    admin.group_bits = std::uint64_t{1} << 40;
    app.clients.connect("2", admin);
    EXPECT_EQ(
        app.get("/api/v1/players").body,
        R"({"players":[{"auth":"rico","cid":"2","connected":true,"current_name":"^1Rico",)"
        R"("group_bits":1099511627776,"group_name":"Admin","guid":"GUID-B","id":5,)"
        R"("ip":"10.0.0.3","name":"Rico","ping":48,"score":-1,"team":"Red"},)"
        R"({"auth":null,"cid":"10","connected":true,"current_name":null,"group_bits":0,)"
        R"("group_name":"Guest","guid":"GUID-A","id":0,"ip":null,"name":"Ann","ping":0,"score":0,)"
        R"("team":"Unknown"}]})");

    WebApp master(WebApp::Mode::Master);
    EXPECT_EQ(master.as("viewer").get("/api/v1/players").body, R"({"players":[]})");
}

}  // namespace
}  // namespace qv::web
