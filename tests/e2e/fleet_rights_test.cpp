#include <fmt/format.h>
#include <gmock/gmock.h>

#include "model/fleet.h"
#include "model/level.h"
#include "model/pushed.h"
#include "storage/create_storage.h"
#include "support/eventually.h"
#include "support/fleet.h"
#include "support/mariadb.h"

// Levels in a fleet of a real master and two real bots. A player's GUID is their name.
namespace qv {
namespace {

using namespace std::chrono_literals;
using test::eventually;
using testing::HasSubstr;
using testing::Not;

struct FleetServer {
    FleetServer(test::MasterProcess& master, const std::string& name)
        : bot(master, name, &game,
              {{"plugins", Json::parse(R"([{"name": "spamcontrol", "enabled": false},
                                           {"name": "welcome", "enabled": false}])")}}) {}

    void join(int slot, const std::string& name) { game.join(slot, {.name = name, .guid = name}); }

    // Everything that the bot tells the player in reply. The reply to "!time" marks the end.
    std::string ask(int slot, std::string_view command) {
        const std::string prefix = fmt::format("tell {} ", slot);
        const std::size_t before = game.commands(prefix).size();
        game.say(slot, command);
        game.say(slot, "!time");
        std::string reply;
        EXPECT_TRUE(eventually([&] {
            const std::vector<std::string> told = game.commands(prefix);
            reply.clear();
            for (std::size_t i = before; i < told.size(); ++i) reply += told[i] + '\n';
            return reply.find("Server time") != std::string::npos;
        })) << command;
        return reply;
    }

    bool reaches_level(int slot, std::uint32_t level) {
        const std::string text = fmt::format("level ^2{}^7", level);
        return eventually([&] { return ask(slot, "!leveltest").find(text) != std::string::npos; });
    }

    test::GameServer game;
    test::BotProcess bot;
};

class FleetLevels : public testing::TestWithParam<StorageProtocol> {
protected:
    static Json master_settings() {
        if (GetParam() == StorageProtocol::Sqlite) return Json::object();
        return {{"quorvane", {{"database", test::MariaDb::shared().emptied_database()}}}};
    }

    // Through the web interface, which knows a player once a bot has pushed them.
    void set_group_on_master(const std::string& name, int group_id) {
        ASSERT_TRUE(eventually([&] { return store_->get_client_by_guid(name).has_value(); }));
        const auto path = fmt::format("/players/{}/group", store_->get_client_by_guid(name)->id);
        ASSERT_EQ(master_.api().put(path, {{"group_id", group_id}}).status, 200);
    }

    std::uint32_t level_on_master(const std::string& name) {
        return store_->get_client_by_guid(name).value_or(Client()).level();
    }

    // Leaves the owner in slot 0 of that server.
    void make_owner(FleetServer& server) {
        server.join(0, "Owner");
        set_group_on_master("Owner", owner_group);
        ASSERT_TRUE(server.reaches_level(0, level::owner));
    }

    static constexpr int guest_group = 0;
    static constexpr int level_60_group = 32;
    static constexpr int owner_group = 128;

    const Json settings_ = master_settings();
    test::MasterProcess master_{settings_};
    const std::unique_ptr<Storage> store_ = create_storage(
        settings_.value(Json::json_pointer("/quorvane/database"), master_.database()));
    FleetServer alpha_{master_, "alpha"};
    FleetServer beta_{master_, "beta"};
};

TEST_P(FleetLevels, a_stranger_stays_a_guest_and_the_owner_stays_at_100) {
    beta_.join(1, "Stranger");
    EXPECT_THAT(beta_.ask(1, "!iamgod"), HasSubstr("master's web interface"));
    alpha_.join(1, "Stranger");

    make_owner(beta_);
    beta_.game.leave(0);
    beta_.join(2, "Admin");
    set_group_on_master("Admin", level_60_group);
    ASSERT_TRUE(beta_.reaches_level(2, level::senior_admin));
    EXPECT_THAT(beta_.ask(2, "!makereg Owner"), HasSubstr("has a higher level than you"));

    // A bot that starts during an outage does not know the owner's level.
    master_.kill();
    beta_.bot.stop();
    beta_.bot.launch();
    beta_.bot.expect_output("Log tailer started");
    beta_.join(0, "Owner");
    EXPECT_THAT(beta_.ask(0, "!register"), HasSubstr("now registered"));
    master_.start();
    master_.expect_output("Ignoring a lower level");

    EXPECT_EQ(level_on_master("Owner"), level::owner);
    EXPECT_TRUE(beta_.reaches_level(0, level::owner));
    EXPECT_EQ(level_on_master("Stranger"), level::guest);
    EXPECT_TRUE(alpha_.reaches_level(1, level::guest));
    EXPECT_TRUE(beta_.reaches_level(1, level::guest));
}

TEST_P(FleetLevels, an_absent_admin_who_is_demoted_loses_the_rights_on_both_servers) {
    make_owner(alpha_);
    for (const auto& [slot, name] : {std::pair(1, "Ana"), std::pair(2, "Rico")}) {
        alpha_.join(slot, name);
        beta_.join(slot, name);
        alpha_.ask(0, fmt::format("!putgroup {} senioradmin", name));
        ASSERT_TRUE(beta_.reaches_level(slot, level::super_admin));
        alpha_.game.leave(slot);
    }

    EXPECT_THAT(alpha_.ask(0, "!ungroup Ana senioradmin"), Not(HasSubstr("stays")));
    EXPECT_TRUE(beta_.reaches_level(1, level::guest));
    EXPECT_EQ(store_->get_client_by_guid("Ana")->name, "Ana");

    master_.kill();
    EXPECT_THAT(alpha_.ask(0, "!ungroup Rico senioradmin"), HasSubstr("no longer in the group"));
    alpha_.join(2, "Rico");
    EXPECT_TRUE(alpha_.reaches_level(2, level::guest)) << "also while the master is down";
    alpha_.game.leave(2);
    alpha_.bot.kill();
    master_.start();
    alpha_.bot.start();
    alpha_.bot.expect_output("Log tailer started");
    EXPECT_TRUE(beta_.reaches_level(2, level::guest));

    alpha_.join(1, "Ana");
    alpha_.join(2, "Rico");
    EXPECT_TRUE(alpha_.reaches_level(0, level::owner));
    EXPECT_TRUE(alpha_.reaches_level(1, level::guest));
    EXPECT_TRUE(alpha_.reaches_level(2, level::guest));
}

TEST_P(FleetLevels, a_demotion_holds_after_a_restore_and_under_a_new_server_id) {
    make_owner(alpha_);
    alpha_.join(1, "Ana");
    beta_.join(1, "Ana");
    alpha_.ask(0, "!putgroup Ana senioradmin");
    ASSERT_TRUE(beta_.reaches_level(1, level::super_admin));
    alpha_.game.leave(1);

    alpha_.bot.stop();
    store_->delete_server(alpha_.bot.id());
    alpha_.bot.start();
    alpha_.bot.expect_output("Log tailer started");
    ASSERT_TRUE(alpha_.reaches_level(0, level::owner));
    alpha_.ask(0, "!ungroup Ana senioradmin");
    ASSERT_TRUE(beta_.reaches_level(1, level::guest));

    // Puts back what a backup from before the demotion holds.
    master_.stop();
    for (const GameServer& server : store_->get_servers()) {
        if (server.name != "alpha") continue;
        store_->save_pushed_players(
            server.id,
            {{.guid = "Ana", .name = "", .group_bits = bits_of_level(level::super_admin)}});
    }
    ASSERT_EQ(level_on_master("Ana"), level::super_admin);
    master_.start();
    EXPECT_TRUE(eventually([&] { return level_on_master("Ana") == level::guest; }, 60s));
    EXPECT_EQ(level_on_master("Owner"), level::owner);
}

TEST_P(FleetLevels, a_removed_owner_cannot_restore_their_level) {
    make_owner(alpha_);
    EXPECT_THAT(alpha_.ask(0, "!putgroup Owner superadmin"), HasSubstr("master's web interface"));
    set_group_on_master("Owner", guest_group);
    alpha_.ask(0, "!putgroup Owner superadmin");

    beta_.join(0, "Owner");
    EXPECT_TRUE(alpha_.reaches_level(0, level::guest));
    EXPECT_TRUE(beta_.reaches_level(0, level::guest));
    EXPECT_EQ(level_on_master("Owner"), level::guest);
}

INSTANTIATE_TEST_SUITE_P(, FleetLevels,
                         testing::Values(StorageProtocol::Sqlite, StorageProtocol::Mysql),
                         [](const auto& info) {
                             return info.param == StorageProtocol::Sqlite ? "Sqlite" : "MariaDb";
                         });

}  // namespace
}  // namespace qv
