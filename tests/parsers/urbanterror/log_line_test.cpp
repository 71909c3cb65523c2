#include "parsers/urbanterror/log_line.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/log.h"

namespace qv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

const EventRegistry events;
const LogLineReader reader(events);

std::string slot_text(std::optional<std::int64_t> slot) {
    return slot ? std::to_string(*slot) : "-";
}

// "EVT_CLIENT_SAY 3 - Text(...)": key, client, target, data.
std::string read(std::string_view line) {
    const ParsedAction action = reader.read({std::string(line), {}, std::string(line)});
    if (std::holds_alternative<Ignored>(action)) return "ignored";
    if (const auto* unknown = std::get_if<Unrecognized>(&action)) {
        EXPECT_EQ(unknown->raw, line);
        return "unrecognized";
    }
    const Event& event = std::get<Event>(action);
    return fmt::format("{} {} {} {}", events.get_key(event.event_type), slot_text(event.client_id),
                       slot_text(event.target_id), debug_text(event.data));
}

struct Case {
    std::string_view line;
    std::string_view event;
};

class LogLines : public testing::TestWithParam<Case> {};

TEST_P(LogLines, become_events) {
    EXPECT_EQ(read(GetParam().line), GetParam().event);
}

INSTANTIATE_TEST_SUITE_P(
    Combat, LogLines,
    testing::Values(
        Case{
            " 12:34 Kill: 2 5 20: Rico killed Ana by UT_MOD_G36",
            R"(EVT_CLIENT_KILL 2 5 Kill { weapon: "UT_MOD_G36", damage: 100.0, damage_type: "UT_MOD_G36", hit_location: "none" })"},
        Case{
            "Kill: 1022 5 6: <world> killed a by b killed c by MOD_FALLING",
            R"(EVT_CLIENT_KILL 1022 5 Kill { weapon: "MOD_FALLING", damage: 100.0, damage_type: "MOD_FALLING", hit_location: "none" })"},
        Case{"Kill: 2 5 20: Rico killed Ana", "unrecognized"},
        Case{
            "  0:07 Hit: 5 2 1 9: Rico hit Ana in the Head",
            R"(EVT_CLIENT_DAMAGE 2 5 Kill { weapon: "", damage: 9.0, damage_type: "MOD_HIT", hit_location: "HEAD" })"},
        Case{
            "Hit: 5 2 14 15: Rico hit Ana in the Right Foot",
            R"(EVT_CLIENT_DAMAGE 2 5 Kill { weapon: "", damage: 15.0, damage_type: "MOD_HIT", hit_location: "RIGHT_FOOT" })"},
        Case{
            "Hit: 5 2 15 1: Rico hit Ana in the Toe",
            R"(EVT_CLIENT_DAMAGE 2 5 Kill { weapon: "", damage: 1.0, damage_type: "MOD_HIT", hit_location: "UNKNOWN" })"},
        Case{"Flag: 3 2: team_CTF_redflag", R"(EVT_CLIENT_ACTION 3 - Text("flag:2"))"},
        Case{"Bomb planted by 4", R"(EVT_CLIENT_ACTION 4 - Text("bomb:planted"))"},
        Case{"Item: 3 team_CTF_blueflag",
             R"(EVT_CLIENT_ITEM_PICKUP 3 - Text("team_CTF_blueflag"))"},
        Case{"ClientSpawn: 3", "EVT_CLIENT_SPAWN 3 - Empty"}));

INSTANTIATE_TEST_SUITE_P(
    Chat, LogLines,
    testing::Values(Case{"say: 3 Rico: !help: now", R"(EVT_CLIENT_SAY 3 - Text("!help: now"))"},
                    Case{"say:3 Rico the Great:hi", R"(EVT_CLIENT_SAY 3 - Text("hi"))"},
                    Case{"sayteam: 12 Åsa: \"olé\"", R"(EVT_CLIENT_TEAM_SAY 12 - Text("\"olé\""))"},
                    Case{"say: 3 Rico:", "unrecognized"}, Case{"say: x Rico: hi", "unrecognized"},
                    Case{"Callvote: 3 - \"map ut4_casa\"",
                         R"(EVT_CLIENT_CALLVOTE 3 - Text("map ut4_casa"))"}));

INSTANTIATE_TEST_SUITE_P(
    Connections, LogLines,
    testing::Values(
        Case{"ClientConnect: 3", "EVT_CLIENT_CONNECT 3 - Empty"},
        Case{"ClientConnect: 99999999999999999999", "EVT_CLIENT_CONNECT 0 - Empty"},
        Case{"1110:25ClientConnect: 3", "EVT_CLIENT_CONNECT 3 - Empty"},
        Case{"ClientBegin: 3", "EVT_CLIENT_JOIN 3 - Empty"},
        Case{"ClientDisconnect: 3", "EVT_CLIENT_DISCONNECT 3 - Empty"},
        Case{"ClientDisconnect: 3 4", "unrecognized"},
        Case{
            R"(ClientUserinfo: 3 \name\Rico "R"\ip\10.0.0.5:27960\odd)",
            R"(EVT_CLIENT_INFO_CHANGE 3 - Text("[[\"name\",\"Rico \\\"R\\\"\"],[\"ip\",\"10.0.0.5:27960\"]]"))"},
        Case{R"(ClientUserinfo: 3 \password\hunter2\name\Rico)",
             R"(EVT_CLIENT_INFO_CHANGE 3 - Text("[[\"password\",\"***\"],[\"name\",\"Rico\"]]"))"},
        Case{R"(ClientUserinfoChanged: 3 n\Rico\t\1)",
             R"(EVT_CLIENT_INFO_CHANGE 3 - Text("[[\"n\",\"Rico\"],[\"t\",\"1\"]]"))"},
        Case{R"(AccountValidated: 3 - rico77 - -1 - "")", R"(EVT_CLIENT_AUTH 3 - Text("rico77"))"},
        Case{R"(AccountValidated: 3 -  - 0 - "0")", "unrecognized"},
        Case{"AccountRejected: 3 - Rico - no account", "ignored"}));

INSTANTIATE_TEST_SUITE_P(
    GameFlow, LogLines,
    testing::Values(Case{R"(  0:00 InitGame: \sv_hostname\x\mapname\ut4_casa\mapname\other)",
                         R"(EVT_GAME_MAP_CHANGE - - MapChange { old: None, new: "ut4_casa" })"},
                    Case{R"(InitGame: \sv_hostname\mapname)",
                         R"(EVT_GAME_MAP_CHANGE - - MapChange { old: None, new: "" })"},
                    Case{"InitGame:", "unrecognized"},
                    Case{"ShutdownGame:", "EVT_GAME_EXIT - - Empty"},
                    Case{"Warmup:", "EVT_GAME_WARMUP - - Empty"}, Case{"Warmup: 1", "unrecognized"},
                    Case{"InitRound: \\x\\y", "EVT_GAME_ROUND_START - - Empty"},
                    Case{"SurvivorWinner: Red", R"(EVT_GAME_ROUND_END - - Text("Red"))"},
                    Case{"", "unrecognized"}, Case{"  1:02 -----------", "unrecognized"},
                    Case{" 12:34", "unrecognized"}, Case{"12: Kill", "unrecognized"}));

TEST(InfoString, keeps_order_duplicates_and_empty_texts) {
    EXPECT_THAT(parse_info_string(R"(\n\Foo\t\1)"), ElementsAre(Pair("n", "Foo"), Pair("t", "1")));
    EXPECT_THAT(parse_info_string(R"(n\Foo\n\\x)"), ElementsAre(Pair("n", "Foo"), Pair("n", "")));
    EXPECT_THAT(parse_info_string(""), IsEmpty());
    EXPECT_THAT(parse_info_string("alone"), IsEmpty());
}

}  // namespace
}  // namespace qv
