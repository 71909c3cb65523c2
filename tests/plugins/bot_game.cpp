#include "plugins/bot_game.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/file.h"
#include "base/text.h"
#include "bot/game_log.h"
#include "model/level.h"
#include "plugins/all_plugins.h"
#include "storage/create_storage.h"

namespace qv::test {

using namespace std::chrono_literals;

BotGame::BotGame(std::vector<PluginConfig> entries)
    : rcon(server.unpaced_client()),
      parser(rcon, events),
      state(std::string(parser.game_name())),
      storage(create_storage("sqlite://:memory:")),
      bot{.rcon = rcon,
          .storage = *storage,
          .game = state,
          .event_registry = events,
          .parser = parser,
          .clients = clients,
          .publish =
              [this](Event event) {
                  queue_.push_back(std::move(event));
                  return true;
              }},
      handler_(
          bot, plugins, [this](const Event& event) { forwarded.push_back(event); },
          [this] { return queue_.empty() ? std::nullopt : std::optional(queue_.front()); }) {
    state.change([](Game& game) { game.follows_log = true; });
    for (auto& plugin : make_plugins()) {
        const std::string& name = plugin->info().name;
        const bool has_entry =
            std::ranges::find(entries, name, &PluginConfig::name) != entries.end();
        const bool has_commands = name == "admin" || name == "poweradminurt";
        if (!has_entry && !has_commands) entries.push_back({.name = name, .enabled = false});
        plugins.register_plugin(std::move(plugin));
    }
    plugins.startup_all(entries);
}

Commands BotGame::play(const std::function<void(GameServer&)>& action) {
    action(server);
    return catch_up();
}

Commands BotGame::happen(Event event) {
    queue_.push_back(std::move(event));
    return catch_up();
}

Commands BotGame::join(int slot, const char* name, std::uint32_t level) {
    return join(slot, GamePlayer{.name = name}, level);
}

Commands BotGame::join(int slot, GamePlayer player, std::uint32_t level) {
    if (player.guid.empty()) player.guid = "GUID-" + player.name;
    if (level > 0) {
        const std::optional<Client> stored = storage->get_client_by_guid(player.guid);
        Client known = stored.value_or(Client(player.guid, player.name));
        known.group_bits = bits_of_level(level);
        storage->save_client(known);
    }
    return play([&](GameServer& game) { game.join(slot, std::move(player)); });
}

Commands BotGame::leave(int slot) {
    return play([&](GameServer& game) { game.leave(slot); });
}

Commands BotGame::say(int slot, std::string_view text) {
    return play([&](GameServer& game) { game.say(slot, text); });
}

Client BotGame::player(int slot) const {
    return clients.get_by_cid(std::to_string(slot)).value_or(Client());
}

std::vector<std::string> BotGame::penalties(const std::string& name) const {
    std::vector<std::string> found;
    const auto player = storage->get_client_by_guid("GUID-" + name);
    if (!player) return found;
    for (const Penalty& penalty : storage->get_penalties(player->id, std::nullopt)) {
        found.push_back(fmt::format("{} by {}: {}", record::word(penalty.penalty_type),
                                    penalty.keyword, penalty.reason));
    }
    std::ranges::reverse(found);
    return found;
}

Commands BotGame::catch_up() {
    rcon.flush(Priority::poll, 30s);
    for (read_log(); !queue_.empty(); read_log()) {
        const Event next = std::move(queue_.front());
        queue_.pop_front();
        handler_.handle(next);
        rcon.flush(Priority::poll, 30s);
    }
    Commands commands = server.commands();
    commands.erase(commands.begin(),
                   commands.begin() + static_cast<std::ptrdiff_t>(seen_commands_));
    seen_commands_ += commands.size();
    std::erase_if(commands, [](const std::string& text) { return text.starts_with("dumpuser "); });
    return commands;
}

void BotGame::read_log() {
    const std::string log = read_file(server.log_path());
    for (const std::string_view line : lines(std::string_view(log).substr(read_log_bytes_))) {
        ParsedAction action = parser.parse_line({std::string(line), {}, std::string(line)});
        auto* event = std::get_if<Event>(&action);
        if (!event) continue;
        event->time = time_;
        track_event(*event, bot);
        queue_.push_back(std::move(*event));
    }
    read_log_bytes_ = log.size();
}

}  // namespace qv::test
