#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "core/bot_context.h"
#include "parsers/urbanterror/urban_terror_parser.h"
#include "plugins/registry.h"
#include "storage/create_storage.h"
#include "support/game_server.h"
#include "support/temp_dir.h"

namespace qv::test {

// The components of a bot, connected to a simulated game server. No threads handle events: the test
// calls the code under test itself.
struct BotParts {
    BotParts() { registry.register_plugin(std::make_unique<Recorder>(seen)); }

    // Returns and clears the dispatched events: each key, with its text if it has one.
    std::vector<std::string> take_seen() { return std::exchange(seen, {}); }
    std::string describe(const Event& event) const {
        std::string line(events.get_key(event.event_type));
        if (event.text()) line += " " + *event.text();
        return line;
    }

    GameServer server;
    RconClient rcon = server.unpaced_client();
    TempDir directory;
    std::string database = "sqlite://" + (directory / "bot.db").string();
    std::unique_ptr<Storage> storage = create_storage(database);
    EventRegistry events;
    UrbanTerrorParser parser{rcon, events};
    GameState game{"iourt43"};
    Clients clients;
    std::vector<Event> published;
    BotContext bot{.rcon = rcon,
                   .storage = *storage,
                   .game = game,
                   .event_registry = events,
                   .parser = parser,
                   .clients = clients,
                   .publish = [this](Event event) {
                       published.push_back(std::move(event));
                       return true;
                   }};
    std::vector<std::string> seen;
    PluginRegistry registry;

private:
    class Recorder : public Plugin {
    public:
        explicit Recorder(std::vector<std::string>& seen) : seen_(seen) {}
        const PluginInfo& info() const override { return info_; }
        std::optional<std::vector<std::string_view>> subscribed_events() const override {
            return std::nullopt;
        }
        void on_event(const Event& event, const BotContext& bot) override {
            std::string line(bot.event_registry.get_key(event.event_type));
            if (event.text()) line += " " + *event.text();
            seen_.push_back(line);
        }

    private:
        PluginInfo info_{.name = "recorder", .description = "records every event"};
        std::vector<std::string>& seen_;
    };
};

}  // namespace qv::test
