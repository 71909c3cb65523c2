#include "plugins/registry.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/error.h"
#include "base/log.h"
#include "plugins/bot_game.h"

namespace qv {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// A plugin that records the calls it receives.
struct Probe : Plugin {
    explicit Probe(std::string name, std::vector<std::string> needed = {}) {
        metadata.name = std::move(name);
        metadata.requires_plugins = std::move(needed);
    }
    const PluginInfo& info() const override { return metadata; }
    void on_load_config(const Json* settings) override {
        calls.push_back(settings ? "settings " + settings->dump() : "no settings");
        if (settings && settings->contains("bad")) throw Error("unreadable");
    }
    void on_startup() override { calls.push_back("started"); }
    void on_event(const Event& event, const BotContext&) override {
        calls.push_back(event.text() ? *event.text() : "event");
        if (fails) throw Error("out of order");
    }
    std::optional<std::vector<std::string_view>> subscribed_events() const override { return keys; }

    PluginInfo metadata;
    std::vector<std::string> calls;
    std::optional<std::vector<std::string_view>> keys;
    bool fails = false;
};

struct Registry : testing::Test {
    Probe& add(std::string name, std::vector<std::string> needed = {}) {
        auto plugin = std::make_unique<Probe>(std::move(name), std::move(needed));
        Probe& probe = *plugin;
        registry.register_plugin(std::move(plugin));
        return probe;
    }
    void say(std::string text) {
        registry.dispatch(game.events.make("EVT_CLIENT_SAY", Text{std::move(text)}, 3), game.bot);
    }

    test::BotGame game;
    PluginRegistry registry;
    log::Capture log;
};

TEST_F(Registry, refuses_a_plugin_whose_requirement_is_missing) {
    add("admin");
    add("tk", {"admin"});
    try {
        add("follow", {"admin", "friends"});
        FAIL();
    } catch (const Error& refusal) {
        EXPECT_STREQ(refusal.what(), "Plugin 'follow' requires 'friends' which is not loaded");
    }
    registry.startup_all({});
    EXPECT_THAT(log.text(), testing::Not(HasSubstr("Started plugin=follow")));
}

TEST_F(Registry, gives_each_plugin_the_first_entry_of_its_name) {
    Probe& one = add("one");
    Probe& two = add("two");
    Probe& broken = add("broken");
    registry.startup_all({{.name = "two"},
                          {.name = "one", .settings = Json{{"a", 1}}},
                          {.name = "two", .settings = Json{{"b", 2}}},
                          {.name = "broken", .settings = Json{{"bad", true}}}});
    EXPECT_THAT(one.calls, ElementsAre("settings {\"a\":1}", "started"));
    EXPECT_THAT(two.calls, ElementsAre("no settings", "started"));
    EXPECT_THAT(broken.calls, ElementsAre("settings {\"bad\":true}", "started"));
    EXPECT_THAT(log.text(), HasSubstr("Failed to load config plugin=broken error=unreadable"));
}

TEST_F(Registry, dispatches_to_enabled_subscribers) {
    Probe& everything = add("everything");
    Probe& nothing = add("nothing");
    nothing.keys.emplace();
    Probe& chat = add("chat");
    chat.keys = {"EVT_CLIENT_SAY"};
    Probe& off = add("off");
    registry.startup_all({{.name = "off", .enabled = false}});
    for (Probe* probe : {&everything, &nothing, &chat, &off}) probe->calls.clear();

    say("hello");
    registry.dispatch(game.events.make("EVT_GAME_ROUND_START"), game.bot);
    registry.dispatch(Event(EventId{9999}, Empty{}), game.bot);
    EXPECT_THAT(everything.calls, ElementsAre("hello", "event", "event"));
    EXPECT_THAT(nothing.calls, IsEmpty());
    EXPECT_THAT(chat.calls, ElementsAre("hello"));
    EXPECT_THAT(off.calls, IsEmpty());

    registry.load_settings({{.name = "chat", .enabled = false}});
    off.calls.clear();
    chat.calls.clear();
    say("again");
    EXPECT_THAT(off.calls, ElementsAre("again"));
    EXPECT_THAT(chat.calls, IsEmpty());
}

TEST_F(Registry, continues_after_a_plugin_error) {
    Probe& first = add("first");
    first.fails = true;
    Probe& second = add("second");
    say("hello");
    EXPECT_THAT(second.calls, ElementsAre("hello"));
    EXPECT_THAT(log.text(), HasSubstr("Error handling event plugin=first error=\"out of order\""));
}

TEST_F(Registry, shows_typed_passwords_to_the_login_plugin_alone) {
    Probe& other = add("chatlogger");
    Probe& login = add("login");
    for (const char* line : {"!login s3cret word", "!SetPassword  s3cret", "@login s3cret",
                             " !login\ts3cret", "!login", "login s3cret", "!loginx s3cret"}) {
        say(line);
    }
    EXPECT_THAT(other.calls,
                ElementsAre("!login ********", "!SetPassword ********", "@login ********",
                            " !login ********", "!login", "login s3cret", "!loginx s3cret"));
    EXPECT_THAT(login.calls, testing::Contains("!login s3cret word"));
}

}  // namespace
}  // namespace qv
