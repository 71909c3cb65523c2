#include <gmock/gmock.h>

#include "base/text.h"
#include "record/log_text.h"
#include "record/query.h"
#include "record/toml.h"
#include "specimen.h"

namespace qv::record {
namespace {

Specimen specimen() {
    Specimen record;
    record.flag = true;
    record.port = 65535;
    record.score = -5;
    record.id = std::numeric_limits<std::int64_t>::min();
    record.bits = std::numeric_limits<std::uint64_t>::max();
    record.load = 0.1f;
    record.delay = 2;
    record.name = "J\xc3\xbcrgen \"\\\"\n\x01";
    record.password = "hunter2";
    record.when = *parse_rfc3339("2025-01-31T18:04:05.120Z");
    record.scope = Scope::Global;
    record.items = {{"medkit", "used", 2}, {"rope", {}, 1}};
    record.order = Move{"ut4_casa", {}};
    record.data = Json::parse(R"({"b":[1,-1,1.0],"a":null})");
    record.settings = Json::object();
    record.tags = {};
    return record;
}

constexpr std::string_view text =
    R"({"flag":true,"port":65535,"score":-5,"id":-9223372036854775808,)"
    R"("bits":18446744073709551615,"load":0.1,"delay":2.0,)"
    "\"name\":\"J\xc3\xbcrgen \\\"\\\\\\\"\\n\\u0001\",\"password\":\"hunter2\","
    R"("when":"2025-01-31T18:04:05.120Z","scope":"global","note":null,)"
    R"("items":[{"name":"medkit","note":"used","level":2},{"name":"rope","note":null,"level":1}],)"
    R"("order":{"type":"Move","params":{"map":"ut4_casa"}},)"
    R"("data":{"a":null,"b":[1,-1,1.0]},"settings":{}})";

TEST(Formats, json_text_keeps_the_order_of_the_table) {
    EXPECT_EQ(to_json(specimen()), text);
    // An absent list of tags takes the default, so the record that comes back has it.
    Specimen with_default = specimen();
    with_default.tags = {"new"};
    EXPECT_EQ(from_json<Specimen>(text), with_default);
}

TEST(Formats, records_round_trip_through_json_values) {
    const Json value = to_value(specimen());
    EXPECT_EQ(value, Json::parse(text));
    EXPECT_EQ(to_json(from_value<Specimen>(value)), to_json(from_json<Specimen>(text)));
    EXPECT_EQ(value.dump().substr(0, 8), R"({"bits":)");
}

TEST(Formats, keys_come_in_any_order_and_unknown_ones_are_skipped) {
    const auto item = from_json<Item>(
        R"( {"x":{"name":["\"]}"]},"level":7,"n\u0061me":"a","x":[],"note":null} )");
    EXPECT_EQ(item, (Item{"a", {}, 7}));
}

TEST(Formats, records_can_be_read_from_arrays) {
    EXPECT_EQ(from_json<Item>(R"(["a",null])"), (Item{"a", {}, 1}));
    EXPECT_EQ(from_json<Item>(R"(["a","b",3])"), (Item{"a", "b", 3}));
    EXPECT_EQ(from_json<Order>(R"(["Take",["a",null]])"), Order(Take{{"a", {}, 1}}));
}

TEST(Formats, content_may_come_before_its_tag) {
    for (const std::string_view order :
         {R"({"type":"Move","params":{"map":"a","steps":-3}})",
          R"({"params":{"map":"a","steps":-3},"x":1,"type":"Move"})",
          R"({"type":{"Move":null},"params":{"steps":-3,"map":"a"}})"}) {
        EXPECT_EQ(from_json<Order>(order), Order(Move{"a", -3})) << order;
    }
    EXPECT_EQ(from_json<Order>(R"({"type":"Stop"})"), Order(Stop{}));
    EXPECT_EQ(from_json<Order>(R"({"params":null,"type":"Stop"})"), Order(Stop{}));
    EXPECT_EQ(to_json(Order(Stop{})), R"({"type":"Stop"})");
}

TEST(Formats, only_bodies_may_be_followed_by_other_text) {
    EXPECT_EQ(from_body<Item>(R"({"name":"a"} {"name":"b"})").name, "a");
    EXPECT_THROW(from_json<Item>(R"({"name":"a"} {"name":"b"})"), ReadError);
}

TEST(Formats, floats_are_shortest_or_null_when_not_finite) {
    const auto nan = std::numeric_limits<double>::quiet_NaN();
    EXPECT_EQ(to_json(std::vector<double>{nan, 1e300, 1, 100000, 0.00001, -0.0}),
              "[null,1e+300,1.0,100000.0,0.00001,-0.0]");
    EXPECT_EQ(to_value(nan), nullptr);
}

TEST(Formats, invalid_utf8_is_repaired_on_output) {
    EXPECT_EQ(to_json(std::string("a\xff")), "\"a\xef\xbf\xbd\"");
    EXPECT_EQ(to_value(std::string("a\xff")).dump(), "\"a\xef\xbf\xbd\"");
}

TEST(Formats, output_can_be_indented) {
    EXPECT_EQ(to_indented_json(std::vector<Item>{{"a", {}, 1}}),
              "[\n  {\n    \"name\": \"a\",\n    \"note\": null,\n    \"level\": 1\n  }\n]");
    EXPECT_EQ(to_indented_json(Json{{"a", {1, "x\ny"}}, {"b", Json::array()}}),
              "{\n  \"a\": [\n    1,\n    \"x\\ny\"\n  ],\n  \"b\": []\n}");
}

TEST(Formats, log_text_is_one_line_without_secrets) {
    EXPECT_EQ(log_text(specimen()),
              "Specimen { flag: true, port: 65535, score: -5, id: -9223372036854775808, "
              "bits: 18446744073709551615, load: 0.1, delay: 2.0, "
              "name: \"J\xc3\xbcrgen \\\"\\\\\\\"\\n\\u0001\", password: ***, "
              "when: 2025-01-31T18:04:05.120Z, scope: Global, note: None, "
              "items: [Item { name: \"medkit\", note: Some(\"used\"), level: 2 }, "
              "Item { name: \"rope\", note: None, level: 1 }], "
              "order: Move { map: \"ut4_casa\", steps: None }, "
              "data: {\"a\":null,\"b\":[1,-1,1.0]}, settings: Some({}), tags: [] }");
    EXPECT_EQ(log_text(std::vector<Order>{Stop{}, Take{{"a", {}, 1}}}),
              "[Stop, Take(Item { name: \"a\", note: None, level: 1 })]");
}

constexpr std::string_view document = R"(flag = true
port = 27960
score = -5
id = 0x10
bits = 1
load = 1
name = 'a'
password = "hunter2"
when = 2025-01-31T18:04:05Z
scope = "local"
order = ["Move", {map = "ut4_casa"}]

[data]
whole = 1
real = 1.0
day = 1979-05-27

[[items]]
name = "medkit"
unknown = [1]

[[items]]
name = "rope"
level = 2
)";

TEST(Formats, toml_tables_become_records) {
    const auto record = from_toml<Specimen>(document);
    EXPECT_EQ(record.id, 16);
    EXPECT_EQ(record.load, 1);
    EXPECT_EQ(record.when, parse_rfc3339("2025-01-31T18:04:05Z"));
    EXPECT_EQ(record.items, (std::vector<Item>{{"medkit", {}, 1}, {"rope", {}, 2}}));
    EXPECT_EQ(record.order, Order(Move{"ut4_casa", {}}));
    EXPECT_EQ(record.data.dump(), R"({"day":"1979-05-27","real":1.0,"whole":1})");
    EXPECT_EQ(record.tags, std::vector<std::string>{"new"});
}

TEST(Formats, toml_errors_have_a_position_and_hide_secrets) {
    const auto refusal = [](std::string_view from, std::string_view to) {
        try {
            from_toml<Specimen>(replace_all(document, from, to));
        } catch (const ReadError& error) {
            return std::string(error.what());
        }
        return std::string("accepted");
    };
    EXPECT_EQ(refusal("port = 27960\n", ""), "missing field `port`");
    EXPECT_EQ(refusal("27960", "70000"),
              "port: invalid value: integer `70000`, expected u16 at line 2 column 8");
    EXPECT_EQ(refusal("name = \"rope\"\n", ""),
              "items[1]: missing field `name` at line 22 column 1");
    EXPECT_EQ(refusal("\"hunter2\"", "12345"),
              "password: invalid type: ***, expected a string at line 8 column 12");
    EXPECT_THAT(refusal("\"hunter2\"", "hunter2"), testing::EndsWith("at line 8 column 12"));
}

struct Search {
    std::optional<std::uint32_t> limit;
    std::int64_t before = 0;
    bool all = false;
    std::string q;
    std::optional<Scope> scope;
    bool operator==(const Search&) const = default;

    QV_RECORD(Search,
              QV_FIELD(limit),
              QV_FIELD(before).defaulted(),
              QV_FIELD(all).defaulted(),
              QV_FIELD(q),
              QV_FIELD(scope));
};

TEST(Formats, query_strings_become_records) {
    EXPECT_EQ(from_query<Search>("q="), Search{});
    EXPECT_EQ(
        from_query<Search>("limit=%2B50&Q=x&&before=-7&all=true&q=a+b%3D%26%C3%BC&scope=global"),
        (Search{50, -7, true, "a b=&\xc3\xbc", Scope::Global}));

    const std::pair<std::string_view, std::string_view> refusals[] = {
        {"limit=1", "missing field `q`"},
        {"limit=1&limit=2", "duplicate field `limit`"},
        {"limit=", "cannot parse integer from empty string"},
        {"limit=-1", "invalid digit found in string"},
        {"before=-", "invalid digit found in string"},
        {"limit=4294967296", "number too large to fit in target type"},
        {"before=-9223372036854775809", "number too small to fit in target type"},
        {"all=1", "provided string was not `true` or `false`"},
        {"scope=x", "unknown variant `x`, expected `local` or `global`"},
    };
    for (const auto& [query, message] : refusals) {
        try {
            from_query<Search>(query);
            ADD_FAILURE() << "accepted: " << query;
        } catch (const ReadError& error) {
            EXPECT_EQ(std::string(error.what()), message) << query;
        }
    }
}

}  // namespace
}  // namespace qv::record
