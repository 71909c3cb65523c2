#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/file.h"
#include "model/level.h"
#include "storage/create_storage.h"
#include "support/eventually.h"
#include "support/fleet.h"
#include "support/mariadb.h"

// Levels in a fleet of a real master and two real bots. A player's GUID is their name.
namespace qv {
namespace {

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

    bool has_level(int slot, std::uint32_t level) {
        return ask(slot, "!leveltest").find(fmt::format("level ^2{}^7", level)) !=
               std::string::npos;
    }
    bool reaches_level(int slot, std::uint32_t level) {
        return eventually([&] { return has_level(slot, level); });
    }

    void start_bot() {
        bot.start();
        bot.expect_output("Log tailer active");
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

    // Returns when the master has stored a push that alpha makes now, and both bots have then
    // applied the master's rights.
    void exchange_rights() {
        const std::string name = fmt::format("Marker{}", ++markers_);
        alpha_.join(marker_slot, name);
        set_group_on_master(name, level_60_group);
        beta_.join(marker_slot, name);
        for (FleetServer* server : {&alpha_, &beta_}) {
            ASSERT_TRUE(server->reaches_level(marker_slot, level::senior_admin));
            server->game.leave(marker_slot);
        }
    }

    // On both servers: Owner and Deputy with a fleet level of 100, and Demoted without one.
    void join_players() {
        make_owner(alpha_);
        beta_.join(0, "Owner");
        for (FleetServer* server : {&alpha_, &beta_}) {
            server->join(1, "Deputy");
            server->join(2, "Demoted");
        }
        set_group_on_master("Deputy", owner_group);
        ASSERT_TRUE(alpha_.reaches_level(1, level::owner));
    }

    // The levels of join_players() on the master, on beta, and the owner's on alpha.
    void expect_unchanged_levels(const char* after) {
        exchange_rights();
        for (const auto& [slot, name, level] :
             {std::tuple(0, "Owner", level::owner), std::tuple(1, "Deputy", level::owner),
              std::tuple(2, "Demoted", level::guest)}) {
            EXPECT_TRUE(beta_.has_level(slot, level)) << name << " after " << after;
            EXPECT_EQ(level_on_master(name), level) << name << " after " << after;
        }
        EXPECT_TRUE(alpha_.has_level(0, level::owner)) << after;
    }

    static constexpr int marker_slot = 9;
    static constexpr int guest_group = 0;
    static constexpr int level_60_group = 32;
    static constexpr int owner_group = 128;

    const Json settings_ = master_settings();
    test::MasterProcess master_{settings_};
    const std::unique_ptr<Storage> store_ = create_storage(
        settings_.value(Json::json_pointer("/quorvane/database"), master_.database()));
    FleetServer alpha_{master_, "alpha"};
    FleetServer beta_{master_, "beta"};
    int markers_ = 0;
};

TEST_P(FleetLevels, a_level_given_in_the_game_holds_on_that_server_only) {
    make_owner(alpha_);
    alpha_.join(1, "Ana");
    beta_.join(1, "Ana");
    alpha_.ask(0, "!putgroup Ana senioradmin");
    EXPECT_TRUE(alpha_.reaches_level(1, level::super_admin));
    exchange_rights();
    EXPECT_TRUE(beta_.has_level(1, level::guest));
    EXPECT_EQ(level_on_master("Ana"), level::guest);

    EXPECT_THAT(alpha_.ask(0, "!ungroup Ana senioradmin"), Not(HasSubstr("stays")));
    EXPECT_TRUE(alpha_.has_level(1, level::guest));
}

TEST_P(FleetLevels, commands_and_pushes_of_one_server_change_no_level_elsewhere) {
    join_players();
    alpha_.ask(1, "!putgroup Owner superadmin");
    exchange_rights();
    EXPECT_THAT(alpha_.ask(1, "!ungroup Owner superadmin"), HasSubstr("Fleet level ^2100 ^7stays"));
    expect_unchanged_levels("!putgroup and !ungroup");

    const test::Paired forger = master_.pair("forger", "server", master_.directory());
    const auto player = [](const char* name, std::uint64_t group_bits) {
        return Json{
            {"guid", name}, {"name", name}, {"group_bits", group_bits}, {"aliases", Json::array()}};
    };
    const Json batch = {
        {"server_id", forger.id},
        {"players", {player("Demoted", bits_of_level(level::owner)), player("Owner", 0)}}};
    ASSERT_EQ(master_.internal_api(forger.files).post("/players", batch).status, 200);
    expect_unchanged_levels("a forged push");
}

TEST_P(FleetLevels, a_restored_deleted_or_newly_paired_bot_changes_no_level_elsewhere) {
    join_players();
    alpha_.ask(0, "!putgroup Demoted senioradmin");
    alpha_.bot.stop();
    const std::filesystem::path database = alpha_.bot.directory() / "quorvane.db";
    const std::string backup = read_file(database);
    alpha_.start_bot();
    alpha_.ask(0, "!ungroup Demoted senioradmin");
    alpha_.bot.stop();
    replace_file(database, backup);
    alpha_.start_bot();
    EXPECT_TRUE(alpha_.reaches_level(2, level::super_admin));
    expect_unchanged_levels("a restored database");

    alpha_.bot.stop();
    std::filesystem::remove(database);
    alpha_.start_bot();
    expect_unchanged_levels("a deleted database");

    alpha_.bot.stop();
    const test::Paired again = master_.pair("alpha", "server", alpha_.bot.directory());
    const std::string stem = alpha_.bot.directory() / fmt::format("server-{}", alpha_.bot.id());
    std::filesystem::rename(again.files.certificate, stem + ".pem");
    std::filesystem::rename(again.files.key, stem + ".key");
    alpha_.start_bot();
    expect_unchanged_levels("pairing the host again");
}

TEST_P(FleetLevels, an_outage_neither_makes_an_owner_nor_demotes_one) {
    make_owner(beta_);
    beta_.join(1, "Stranger");
    beta_.join(2, "Admin");
    set_group_on_master("Admin", level_60_group);
    ASSERT_TRUE(beta_.reaches_level(2, level::senior_admin));
    beta_.game.leave(0);
    EXPECT_THAT(beta_.ask(2, "!makereg Owner"), HasSubstr("has a higher level than you"));

    master_.kill();
    beta_.bot.stop();
    beta_.bot.launch();
    beta_.bot.expect_output("Log tailer active");
    beta_.join(0, "Owner");
    EXPECT_TRUE(beta_.has_level(0, level::owner)) << "as in the master's last answer";
    beta_.game.leave(0);

    // Without that answer, the bot does not know the owner's level.
    beta_.bot.stop();
    std::filesystem::remove(beta_.bot.directory() / "state" / "fleet-rights.json");
    beta_.bot.launch();
    beta_.bot.expect_output("Log tailer active");
    EXPECT_THAT(beta_.ask(1, "!iamgod"), HasSubstr("master's web interface"));
    beta_.join(0, "Owner");
    EXPECT_THAT(beta_.ask(0, "!register"), HasSubstr("now registered"));
    master_.start();

    EXPECT_TRUE(beta_.reaches_level(0, level::owner));
    EXPECT_TRUE(beta_.has_level(1, level::guest));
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
