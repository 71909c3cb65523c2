#include <gtest/gtest.h>

#include "specimen.h"

namespace qv::record {
namespace {

struct Case {
    std::string_view body;
    std::string_view message;
};

template <class T>
void expect(ReadError::Kind kind, const Case& refusal) {
    try {
        from_body<T>(refusal.body);
        ADD_FAILURE() << "accepted: " << refusal.body;
    } catch (const ReadError& error) {
        EXPECT_EQ(std::string(error.what()), refusal.message) << refusal.body;
        EXPECT_EQ(error.kind(), kind) << refusal.body;
    }
}

TEST(ReadError, reports_type_mismatches) {
    const Case refusals[] = {
        // Values of another type, at their end; a list or an object just before its bracket.
        {R"({"flag":1})", "flag: invalid type: integer `1`, expected a boolean at line 1 column 9"},
        {R"({"flag":null})", "flag: invalid type: null, expected a boolean at line 1 column 12"},
        {R"({"port":"27960"})",
         "port: invalid type: string \"27960\", expected u16 at line 1 column 15"},
        {R"({"port":27960.0 })",
         "port: invalid type: floating point `27960.0`, expected u16 at line 1 column 15"},
        {R"({"id":1e2})",
         "id: invalid type: floating point `100.0`, expected i64 at line 1 column 9"},
        {R"({"bits":18446744073709551616})",
         "bits: invalid type: floating point `18446744073709552000.0`, expected u64"
         " at line 1 column 28"},
        {R"({"load":true})",
         "load: invalid type: boolean `true`, expected f32 at line 1 column 12"},
        {R"({"delay":"1"})", "delay: invalid type: string \"1\", expected f64 at line 1 column 12"},
        {R"({"name":[1]})", "name: invalid type: sequence, expected a string at line 1 column 8"},
        {"{\"name\":\n\n {}}", "name: invalid type: map, expected a string at line 3 column 1"},
        {R"({"when":5})",
         "when: invalid type: integer `5`, expected an RFC 3339 formatted date and time string"
         " at line 1 column 9"},
        {R"({"items":null})", "items: invalid type: null, expected a sequence at line 1 column 13"},
        {R"({"items":["x"]})",
         "items[0]: invalid type: string \"x\", expected struct Item at line 1 column 13"},
        {R"({"settings":[]})",
         "settings: invalid type: sequence, expected a map at line 1 column 12"},
        {R"("x")", "invalid type: string \"x\", expected struct Specimen at line 1 column 3"},

        // Integers outside the field's width.
        {R"({"port":65536})",
         "port: invalid value: integer `65536`, expected u16 at line 1 column 13"},
        {R"({"port":-1})", "port: invalid value: integer `-1`, expected u16 at line 1 column 10"},
        {R"({"score":-2147483649})",
         "score: invalid value: integer `-2147483649`, expected i32 at line 1 column 20"},
        {R"({"id":9223372036854775808})",
         "id: invalid value: integer `9223372036854775808`, expected i64 at line 1 column 25"},

        // Keys: a repeated one at once, a missing one when the object ends.
        {R"({"note":null,"note":null})", "duplicate field `note` at line 1 column 19"},
        {R"({"Flag":true,"port":1})", "missing field `flag` at line 1 column 22"},
        {"{\"items\":[{\"name\":\"a\"},\n{\"level\":2}]}",
         "items[1]: missing field `name` at line 2 column 11"},

        // The array form: what is left off must have a default.
        {R"([])", "invalid length 0, expected struct Specimen with 17 elements at line 1 column 2"},
        {R"({"items":[["a"]]})",
         "items[0]: invalid length 1, expected struct Item with 3 elements at line 1 column 15"},
        {R"([true,"x"])", "[1]: invalid type: string \"x\", expected u16 at line 1 column 9"},

        // Words and dates.
        {R"({"scope":"Local"})",
         "scope: unknown variant `Local`, expected `local` or `global` at line 1 column 16"},
        {R"({"scope":{"local":{}}})",
         "scope: invalid type: map, expected unit at line 1 column 18"},
        {R"({"when":"2024-05-01"})", "when: premature end of input at line 1 column 20"},

        // Tagged unions.
        {R"({"order":"Stop"})",
         "order: invalid type: string \"Stop\", expected adjacently tagged enum Order"
         " at line 1 column 15"},
        {R"({"order":{}})", "order: missing field `type` at line 1 column 11"},
        {R"({"order":{"type":"Move"}})", "order: missing field `params` at line 1 column 24"},
        {R"({"order":{"type":"Stop","type":"Stop"}})",
         "order: duplicate field `type` at line 1 column 30"},
        {R"({"order":{"type":"stop"}})",
         "order.type: unknown variant `stop`, expected one of `Stop`, `Move`, `Take`"
         " at line 1 column 23"},
        {R"({"order":{"type":"Stop","params":{}}})",
         "order.params: invalid type: map, expected unit variant Order::Stop at line 1 column 33"},
        {R"({"order":{"type":"Move","params":["x"]}})",
         "order.params: invalid type: sequence, expected struct variant Order::Move"
         " at line 1 column 33"},
        {R"({"order":{"type":"Take","params":{"name":1}}})",
         "order.params.name: invalid type: integer `1`, expected a string at line 1 column 42"},
        {R"({"order":["Move"]})",
         "order: invalid length 1, expected adjacently tagged enum Order at line 1 column 17"},
        {R"({"order":[1,{}]})",
         "order[0]: invalid type: integer `1`, expected variant identifier at line 1 column 11"},
    };
    for (const Case& refusal : refusals) expect<Specimen>(ReadError::Kind::Data, refusal);
}

TEST(ReadError, reports_the_position_of_syntax_errors) {
    const Case refusals[] = {
        {"", "EOF while parsing a value at line 1 column 0"},
        {"{", "EOF while parsing an object at line 1 column 1"},
        {"{\"port\"\n", "port: EOF while parsing an object at line 2 column 0"},
        {R"({"port":)", "port: EOF while parsing a value at line 1 column 8"},
        {R"({"port":12)", "EOF while parsing an object at line 1 column 10"},
        {R"({"tags":["a")", "tags: EOF while parsing a list at line 1 column 12"},
        {R"({"name":"a)", "name: EOF while parsing a string at line 1 column 10"},
        {"hello", "expected value at line 1 column 1"},
        {R"({"flag":truth})", "flag: expected value at line 1 column 9"},
        {R"({"scope":1})", "scope: expected value at line 1 column 10"},
        {R"({"scope":null})", "scope: expected value at line 1 column 10"},
        {R"({"scope":{}})", "scope: expected value at line 1 column 11"},
        {R"({"scope":{"local":null,"global":null}})", "scope: expected value at line 1 column 23"},
        {R"({"order":{"type":["Stop"]}})", "order.type: expected value at line 1 column 18"},
        {R"({"port":1,})", "trailing comma at line 1 column 11"},
        {R"({"tags":["a",]})", "tags: trailing comma at line 1 column 14"},
        {R"({port:1})", "key must be a string at line 1 column 2"},
        {R"({"port" 1})", "port: expected `:` at line 1 column 9"},
        {R"({"port":1 "id":1})", "expected `,` or `}` at line 1 column 11"},
        {R"({"tags":["a" "b"]})", "tags: expected `,` or `]` at line 1 column 14"},
        {R"({"port":012})", "port: invalid number at line 1 column 10"},
        {R"({"port":-x})", "port: invalid number at line 1 column 10"},
        {R"({"delay":1.})", "delay: invalid number at line 1 column 12"},
        {R"({"delay":1e999})", "delay: number out of range at line 1 column 14"},
        {R"({"name":"\x"})", "name: invalid escape at line 1 column 11"},
        {R"({"name":"\ud800"})", "name: invalid escape at line 1 column 15"},
        {"{\"name\":\"a\tb\"}",
         "name: control character (\\u0000-\\u001F) found while parsing a string"
         " at line 1 column 11"},
        {"{\"name\":\"\xff\"}", "name: invalid unicode code point at line 1 column 11"},
        {R"({"items":[["a",null,2,3]]})", "items[0]: trailing characters at line 1 column 23"},
        {R"({"items":[["a",null,2,)", "items[0]: EOF while parsing a value at line 1 column 22"},
        {R"({"order":["Stop",null,1]})", "order: trailing characters at line 1 column 23"},
        // Unknown members are skipped, but must be well-formed too.
        {R"({"other":{"a":[1,{"b":tru}]}})", "expected value at line 1 column 23"},
        {R"({"data":{"a":[1,{"b":tru}]}})", "data.a[1].b: expected value at line 1 column 22"},
    };
    for (const Case& refusal : refusals) expect<Specimen>(ReadError::Kind::Syntax, refusal);
}

TEST(ReadError, checks_only_the_syntax_of_skipped_values) {
    EXPECT_EQ(from_json<Item>(R"({"x":[1e999,"\ud800"],"name":"a"})").name, "a");
    EXPECT_THROW(from_json<Item>(R"({"name":"\ud800"})"), ReadError);
}

TEST(ReadError, limits_depth_except_in_skipped_values) {
    const auto nested = [](std::size_t depth) {
        return std::string(depth, '[') + std::string(depth, ']');
    };
    EXPECT_NO_THROW(from_json<Json>(nested(127)));
    try {
        from_json<Json>(nested(128));
        ADD_FAILURE();
    } catch (const ReadError& error) {
        EXPECT_STREQ(error.what(), "recursion limit exceeded at line 1 column 128");
    }
    EXPECT_EQ(from_json<Item>("{\"x\":" + nested(1'000'000) + ",\"name\":\"a\"}").name, "a");
}

// Content that precedes its tag is buffered: it is read more leniently, and errors point at the
// tag.
TEST(ReadError, buffered_content_follows_the_same_rules) {
    struct Specimen : record::Specimen {
        QV_KIND(Specimen);
    };
    struct Order : record::Order {
        QV_KIND(Order);
    };
    struct Pair : std::variant<Stop, Specimen, Order> {
        QV_UNION(Pair, "t", "c");
    };
    const Case refusals[] = {
        {R"({"c":{"port":70000},"t":"Specimen"})",
         "invalid value: integer `70000`, expected u16 at line 1 column 34"},
        {R"({"c":{"port":1,"port":1},"t":"Specimen"})",
         "duplicate field `port` at line 1 column 39"},
        {R"({"c":["Take",["a",null,1,2]],"t":"Order"})",
         "invalid length 4, expected 3 elements in sequence at line 1 column 40"},
        {R"({"c":{"scope":[]},"t":"Specimen"})",
         "invalid type: sequence, expected string or map at line 1 column 32"},
        {R"({"c":{"scope":{"local":null,"global":null}},"t":"Specimen"})",
         "invalid value: map, expected map with a single key at line 1 column 58"},
        {R"({"c":[3,null],"t":"Order"})",
         "invalid value: integer `3`, expected variant index 0 <= i < 3 at line 1 column 25"},
        {R"({"c":null,"c":null,"t":"Stop"})", "duplicate field `c` at line 1 column 13"},
        {R"({"c":null})", "missing field `t` at line 1 column 10"},
    };
    for (const Case& refusal : refusals) expect<Pair>(ReadError::Kind::Data, refusal);

    const auto early = from_json<Pair>(R"({"c":[1,{"map":"ut4_casa"}],"t":"Order"})");
    EXPECT_EQ(std::get<Move>(std::get<Order>(early)).map, "ut4_casa");
    EXPECT_EQ(from_value<Scope>(Json::parse(R"({"global":{}})")), Scope::Global);
}

}  // namespace
}  // namespace qv::record
