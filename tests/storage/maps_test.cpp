#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "every_store.h"
#include "model/maps.h"

namespace qv {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

std::vector<std::string> names(const std::vector<ServerMap>& maps) {
    std::vector<std::string> names;
    for (const ServerMap& map : maps) names.push_back(map.map_name);
    return names;
}

MapRepoEntry file(const char* name, Time seen = monday) {
    MapRepoEntry entry;
    entry.filename = name;
    entry.size = 5'000'000'000;
    entry.source_url = "http://maps.example/";
    entry.last_seen_at = seen;
    return entry;
}

}  // namespace

TEST_P(EveryStore, stores_map_settings) {
    MapConfig config;
    config.map_name = "ut4_mine";
    config.gametype = "7";
    config.timelimit = 0;
    config.g_gravity = -800;
    config.startmessage = "hi";
    config.bot = 3;
    config.custom_commands = "set a 1\nset b 2";
    config.default_gametype = "7";
    config.g_teamdamage = 1;
    config.id = store->save_map_config(config);
    config.timelimit.reset();
    config.source = "auto";
    store->save_map_config(config);

    const MapConfig stored = found(store->get_map_config("ut4_mine"));
    EXPECT_EQ(stored.id, config.id);
    EXPECT_FALSE(stored.timelimit);
    EXPECT_FALSE(stored.fraglimit);
    EXPECT_EQ(stored.g_gravity, -800);
    EXPECT_EQ(stored.g_teamdamage, 1);
    EXPECT_EQ(stored.bot, 3);
    EXPECT_EQ(stored.custom_commands, "set a 1\nset b 2");
    EXPECT_EQ(stored.source, "auto");
    EXPECT_EQ(found(store->get_map_config_by_id(config.id)).startmessage, "hi");
    EXPECT_FALSE(store->get_map_config("UT4_MINE"));

    config.id = 0;
    EXPECT_THROW(store->save_map_config(config), StorageError);
    store->delete_map_config(stored.id);
    EXPECT_THAT(store->get_map_configs(), IsEmpty());
}

TEST_P(EveryStore, makes_the_settings_of_a_new_map_from_its_default) {
    MapConfigDefault settings = found(store->get_map_config_default("ut4_casa"));
    settings.gametype = "4";
    settings.supported_gametypes = "4";
    settings.default_gametype = "";
    settings.timelimit = 15;
    store->save_map_config_default(settings);
    store->delete_map_config_default("ut4_jumpents");

    struct Case {
        const char* map;
        const char* gametype;
        const char* supported;
        std::optional<std::string> preferred;
        const char* source = "auto";
    };
    const std::vector<Case> cases{
        {"ut4_abbey", "7", "0,3,4,7,8", "7"},        // from the seeded default
        {"ut4_casa", "4", "4", {}, "default_seed"},  // from the changed default
        {"ut4_jumpents", "9", "9", "9"},             // without a default
        {"UT4_ABBEY", "", "", {}},
    };
    for (const Case& c : cases) {
        const MapConfig config = store->ensure_map_config(c.map);
        EXPECT_EQ(config.gametype, c.gametype) << c.map;
        EXPECT_EQ(config.supported_gametypes, c.supported) << c.map;
        EXPECT_EQ(config.default_gametype, c.preferred) << c.map;
        EXPECT_EQ(config.source, c.source) << c.map;
        EXPECT_FALSE(config.timelimit);
        EXPECT_EQ(store->ensure_map_config(c.map).id, config.id);
    }
    EXPECT_THAT(store->get_map_configs(), SizeIs(4));
}

TEST_P(EveryStore, stores_map_defaults) {
    EXPECT_THAT(store->get_map_config_defaults(), SizeIs(39));
    MapConfigDefault settings;
    settings.map_name = "ut4_mine";
    settings.g_gear = "FGHIJ";
    store->save_map_config_default(settings);
    settings.fraglimit = 50;
    store->save_map_config_default(settings);
    const MapConfigDefault stored = found(store->get_map_config_default("ut4_mine"));
    EXPECT_EQ(stored.g_gear, "FGHIJ");
    EXPECT_EQ(stored.fraglimit, 50);
    EXPECT_THAT(store->get_map_config_defaults(), SizeIs(40));
}

TEST_P(EveryStore, searches_the_map_files_of_repositories) {
    EXPECT_FALSE(store->latest_map_repo_refresh());
    EXPECT_EQ(store->upsert_map_repo_entries(
                  {file("ut4_Abbey_b2.pk3", monday - 1h), file("ut4_casa.pk3"), file("axb.pk3")}),
              3u);
    MapRepoEntry again = file("axb.pk3", monday + 1h);
    again.mtime = "2025-01-01";
    EXPECT_EQ(store->upsert_map_repo_entries({again}), 1u);

    const auto page = store->search_map_repo("ABBEY", 9, 0);
    ASSERT_THAT(page.rows, SizeIs(1));
    EXPECT_EQ(page.rows[0].filename, "ut4_Abbey_b2.pk3");
    EXPECT_EQ(page.rows[0].size, 5'000'000'000);
    EXPECT_FALSE(page.rows[0].mtime);
    EXPECT_EQ(store->search_map_repo("   ", 1, 1).total, 3);
    EXPECT_EQ(store->search_map_repo("   ", 1, 1).rows.at(0).filename, "ut4_Abbey_b2.pk3");
    EXPECT_EQ(store->search_map_repo(" abbey", 9, 0).total, 0);
    EXPECT_EQ(found(store->get_map_repo_entry("axb.pk3")).mtime, "2025-01-01");

    EXPECT_EQ(store->latest_map_repo_refresh(), monday + 1h);
    EXPECT_EQ(store->prune_map_repo_entries(monday), 1u);
    EXPECT_EQ(store->count_map_repo_entries(), 2);
}

TEST_P(EveryStore, tracks_installed_maps) {
    store->replace_server_maps(1, {{"ut4_old", "old.pk3"}, {"ut4_kept", "kept.pk3"}}, monday);
    store->mark_server_map_pending(1, "ut4_new", "new.pk3", monday);
    store->replace_server_maps(2, {{"ut4_other", {}}}, monday);

    EXPECT_EQ(store->replace_server_maps(1, {{"ut4_kept", {}}}, monday + 1h), 2);
    const auto maps = store->list_server_maps(1);
    ASSERT_THAT(names(maps), ElementsAre("ut4_kept", "ut4_new"));
    EXPECT_EQ(maps[0].pk3_filename, "kept.pk3");
    EXPECT_EQ(maps[0].first_seen_at, monday);
    EXPECT_EQ(maps[0].last_seen_at, monday + 1h);
    EXPECT_TRUE(maps[1].pending_restart);

    store->replace_server_maps(1, {{"ut4_kept", {}}, {"ut4_new", {}}}, monday + 2h);
    EXPECT_FALSE(store->list_server_maps(1).at(1).pending_restart);

    store->record_server_map_scan(1, false, "no answer", 0, monday);
    store->record_server_map_scan(1, true, {}, 2, monday + 2h);
    const ServerMapScanStatus scan = found(store->get_server_map_scan(1));
    EXPECT_TRUE(scan.last_scan_ok);
    EXPECT_FALSE(scan.last_scan_error);
    EXPECT_EQ(scan.map_count, 2);
    EXPECT_EQ(scan.last_scan_at, monday + 2h);

    store->delete_server_maps(1);
    EXPECT_THAT(store->list_server_maps(1), IsEmpty());
    EXPECT_FALSE(store->get_server_map_scan(1));
    EXPECT_THAT(names(store->list_server_maps(2)), ElementsAre("ut4_other"));
}

}  // namespace qv
