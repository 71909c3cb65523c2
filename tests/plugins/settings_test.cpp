#include "plugins/support/settings.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "plugins/catalog.h"
#include "record/json.h"

namespace qv {
namespace {

struct Sample {
    bool loud = true;
    std::uint32_t limit = 5;
    std::int64_t seconds = 60;
    double ratio = 0.5;
    std::string action = "kick";
    std::vector<std::string> words = {"one"};
    std::vector<std::string> lines = {"always something"};
    std::map<std::string, std::string> answers = {{"a", "b"}};
    std::vector<Json> tasks;

    static auto table() {
        return std::tuple(
            setting("loud", &Sample::loud, "Loud", ""), setting("limit", &Sample::limit, "", ""),
            setting("seconds", &Sample::seconds, "", ""),
            setting("ratio", &Sample::ratio, "", "").steps(0.05),
            setting("action", &Sample::action, "", "").choices({"kick", "ban"}),
            setting("words", &Sample::words, "", ""),
            setting("lines", &Sample::lines, "", "").never_empty(),
            setting("answers", &Sample::answers, "", ""), setting("tasks", &Sample::tasks, "", ""));
    }
    bool operator==(const Sample&) const = default;
};

TEST(PluginSettings, accept_only_values_of_their_type) {
    struct Case {
        const char* values;
        std::function<void(Sample&)> change;
    };
    const Case cases[] = {
        {R"({})", [](Sample&) {}},
        {R"({"unknown": 1, "loud": false})", [](Sample& s) { s.loud = false; }},
        {R"({"limit": 4294967298, "seconds": -1})", [](Sample& s) { s.limit = 2, s.seconds = -1; }},
        {R"({"limit": -1})", [](Sample& s) { s.limit = 4294967295; }},
        {R"({"limit": 7.0, "seconds": "7", "loud": 1, "ratio": "1", "action": 5})", [](Sample&) {}},
        {R"({"ratio": 1})", [](Sample& s) { s.ratio = 1.0; }},
        {R"({"words": ["a", 1, "b", null], "action": "none of them"})",
         [](Sample& s) { s.words = {"a", "b"}, s.action = "none of them"; }},
        {R"({"words": [], "lines": [], "answers": {}})",
         [](Sample& s) { s.words.clear(), s.answers.clear(); }},
        {R"({"words": "a", "lines": [1, 2], "answers": ["x"], "tasks": {"a": 1}})", [](Sample&) {}},
        {R"({"answers": {"x": "y", "z": 1}, "tasks": [{"a": 1}, 2]})",
         [](Sample& s) { s.answers = {{"x", "y"}}, s.tasks = {Json{{"a", 1}}, 2}; }},
    };
    for (const Case& c : cases) {
        const Json values = Json::parse(c.values);
        Sample expected;
        c.change(expected);
        EXPECT_EQ(settings::read<Sample>(&values), expected) << c.values;
    }
    EXPECT_EQ(settings::read<Sample>(nullptr), Sample());
}

TEST(PluginSettings, produce_their_schema) {
    EXPECT_EQ(
        record::to_json(settings::schema<Sample>()),
        R"({"fields":[{"key":"loud","label":"Loud","description":"","type":"boolean","default":true},)"
        R"({"key":"limit","label":"","description":"","type":"integer","default":5},)"
        R"({"key":"seconds","label":"","description":"","type":"integer","default":60},)"
        R"({"key":"ratio","label":"","description":"","type":"number","default":0.5,"step":0.05},)"
        R"({"key":"action","label":"","description":"","type":"select","default":"kick","options":["kick","ban"]},)"
        R"({"key":"words","label":"","description":"","type":"list","default":["one"]},)"
        R"({"key":"lines","label":"","description":"","type":"list","default":["always something"]},)"
        R"({"key":"answers","label":"","description":"","type":"table","default":{"a":"b"}},)"
        R"({"key":"tasks","label":"","description":"","type":"list","default":[]}]})");
}

TEST(PluginCatalog, has_labels_and_descriptions_for_everything) {
    const std::vector<PluginCatalogEntry> entries = catalog();
    ASSERT_GE(entries.size(), 3u);
    EXPECT_EQ(entries[0].name, "admin");
    EXPECT_EQ(entries[1].name, "poweradminurt");
    for (const PluginCatalogEntry& entry : entries) {
        EXPECT_FALSE(entry.label.empty() || entry.description.empty()) << entry.name;
        for (const SettingField& field : entry.schema.fields) {
            EXPECT_FALSE(field.label.empty() || field.description.empty())
                << entry.name << "." << field.key;
        }
    }
}

}  // namespace
}  // namespace qv
