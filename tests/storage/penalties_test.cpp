#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "every_store.h"
#include "model/accounts.h"
#include "model/chat.h"
#include "model/fleet.h"

namespace qv {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

Penalty penalty(Storage::Id client_id, PenaltyType type, std::string reason, Time at = monday) {
    Penalty penalty;
    penalty.client_id = client_id;
    penalty.penalty_type = type;
    penalty.reason = std::move(reason);
    penalty.time_add = penalty.time_edit = at;
    return penalty;
}

std::vector<std::string> reasons(const std::vector<Penalty>& penalties) {
    std::vector<std::string> reasons;
    for (const Penalty& penalty : penalties) reasons.push_back(penalty.reason);
    return reasons;
}

}  // namespace

TEST_P(EveryStore, stores_a_penalty_unchanged) {
    const auto id = add_player("x");
    GameServer server;
    server.name = "one";
    Penalty given = penalty(id, PenaltyType::TempBan, "'quoted'", monday - 24h);
    given.admin_id = 3;
    given.duration = 90;
    given.keyword = "spam";
    given.time_expire = monday;
    given.server_id = store->save_server(server);

    EXPECT_GT(store->save_penalty(given), 0);
    const Penalty stored = found(store->get_last_penalty(id, PenaltyType::TempBan));
    EXPECT_EQ(stored.reason, "'quoted'");
    EXPECT_EQ(stored.admin_id, 3);
    EXPECT_EQ(stored.duration, 90);
    EXPECT_EQ(stored.keyword, "spam");
    EXPECT_EQ(stored.time_add, monday - 24h);
    EXPECT_EQ(stored.time_expire, monday);
    EXPECT_EQ(stored.server_id, given.server_id);
    EXPECT_FALSE(stored.inactive);

    given.server_id = 4711;  // a server that was never registered, or is gone
    store->save_penalty(given);
    EXPECT_FALSE(found(store->get_last_penalty(id, PenaltyType::TempBan)).server_id);
    EXPECT_THROW(store->save_penalty(penalty(4711, PenaltyType::Kick, "nobody")), StorageError);
}

TEST_P(EveryStore, lists_penalties_newest_first) {
    const auto id = add_player("x");
    store->save_penalty(penalty(id, PenaltyType::Ban, "ban", monday));
    store->save_penalty(penalty(id, PenaltyType::Warning, "later", monday + 1s));
    store->save_penalty(penalty(id, PenaltyType::Warning, "same second", monday + 1s));
    store->save_penalty(penalty(id, PenaltyType::TempBan, "long ago", monday - 1s));
    store->save_penalty(penalty(add_player("y"), PenaltyType::Ban, "other", monday + 9s));

    EXPECT_THAT(reasons(store->get_penalties(id, {})),
                ElementsAre("same second", "later", "ban", "long ago"));
    EXPECT_THAT(reasons(store->get_penalties(id, PenaltyType::Warning)),
                ElementsAre("same second", "later"));
    EXPECT_EQ(found(store->get_last_penalty(id, PenaltyType::Warning)).reason, "same second");
    EXPECT_FALSE(store->get_last_penalty(id, PenaltyType::Mute));
    EXPECT_THAT(reasons(store->get_last_bans(2)), ElementsAre("other", "ban"));
}

TEST_P(EveryStore, lifts_penalties) {
    const auto id = add_player("x");
    for (const char* reason : {"first", "second", "third"}) {
        store->save_penalty(penalty(id, PenaltyType::Warning, reason));
    }
    store->save_penalty(penalty(id, PenaltyType::Mute, "mute"));

    EXPECT_TRUE(store->disable_last_penalty(id, PenaltyType::Warning));
    EXPECT_TRUE(store->get_penalties(id, PenaltyType::Warning)[0].inactive);
    EXPECT_EQ(store->count_penalties(id, PenaltyType::Warning), 2);
    EXPECT_EQ(store->disable_all_penalties_of_type(id, PenaltyType::Warning), 2u);
    EXPECT_EQ(store->disable_all_penalties_of_type(id, PenaltyType::Warning), 0u);
    EXPECT_FALSE(store->disable_last_penalty(id, PenaltyType::Warning));
    EXPECT_EQ(store->get_penalties(id, PenaltyType::Warning).size(), 3u);
    EXPECT_EQ(store->count_penalties(id, PenaltyType::Mute), 1);
}

TEST_P(EveryStore, finds_active_bans) {
    struct Case {
        const char* name;
        PenaltyType type;
        std::optional<std::chrono::seconds> ends_in;
        bool inactive;
        bool banned;
    };
    const std::vector<Case> cases{
        {"for good", PenaltyType::Ban, {}, false, true},
        {"for good, whatever its end", PenaltyType::Ban, -1h, false, true},
        {"lifted", PenaltyType::Ban, {}, true, false},
        {"for a while", PenaltyType::TempBan, 1h, false, true},
        {"until a moment ago", PenaltyType::TempBan, -2s, false, false},
        {"without an end", PenaltyType::TempBan, {}, false, false},
        {"muted", PenaltyType::Mute, 1h, false, false}};
    for (const Case& c : cases) {
        const auto id = add_player(c.name);
        Penalty given = penalty(id, c.type, "");
        given.inactive = c.inactive;
        if (c.ends_in) given.time_expire = now() + *c.ends_in;
        store->save_penalty(given);
        EXPECT_EQ(store->is_banned(id), c.banned) << c.name;
    }
}

// What happened on a server can be found behind any number of later events elsewhere, and outlives
// the server.
TEST_P(EveryStore, selects_by_server) {
    GameServer server;
    server.name = "quiet";
    const auto quiet = store->save_server(server);
    server.name = "busy";
    const auto busy = store->save_server(server);
    const auto player = add_player("x");

    for (int i = 0; i < 45; ++i) {
        const auto where = i < 2 ? quiet : busy;
        Penalty ban = penalty(player, PenaltyType::Ban, std::to_string(i), monday + i * 1s);
        ban.server_id = where;
        store->save_penalty(ban);
        ChatMessage line;
        line.client_id = player;
        line.message = std::to_string(i);
        line.server_id = where;
        store->save_chat_message(line);
        AuditEntry entry;
        entry.action = std::to_string(i);
        entry.created_at = monday + i * 1s;
        entry.server_id = where;
        store->save_audit_entry(entry);
    }

    EXPECT_THAT(reasons(store->get_penalties_by_server(quiet, 2)), ElementsAre("1", "0"));
    const auto chat = store->get_chat_messages_by_server(quiet, 2, {});
    ASSERT_EQ(chat.size(), 2u);
    EXPECT_EQ(chat[0].message, "1");
    EXPECT_EQ(store->get_chat_messages_by_server(quiet, 2, chat[0].id).at(0).message, "0");
    EXPECT_EQ(store->get_audit_log_by_server(quiet, 1, 1).at(0).action, "0");

    store->delete_server(quiet);
    EXPECT_FALSE(store->get_server(quiet));
    EXPECT_THAT(store->get_penalties_by_server(quiet, 2), IsEmpty());
    EXPECT_EQ(store->get_penalties(player, {}).size(), 45u);
    EXPECT_EQ(store->get_chat_messages(100, {}).size(), 45u);
    EXPECT_EQ(store->get_audit_log(100, 0).size(), 45u);
}

}  // namespace qv
