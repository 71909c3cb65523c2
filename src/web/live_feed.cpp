#include "web/live_feed.h"

#include <algorithm>
#include <type_traits>
#include <utility>
#include <variant>

#include "base/log.h"
#include "base/thread.h"
#include "base/time.h"
#include "record/json.h"

namespace qv::web {
namespace {

Json data_value(const EventData& data) {
    return std::visit(
        [](const auto& what) -> Json {
            using What = std::remove_cvref_t<decltype(what)>;
            if constexpr (std::is_same_v<What, Text>) {
                return what.text;
            } else if constexpr (std::is_same_v<What, Kill>) {
                return {{"weapon", what.weapon},
                        {"damage", what.damage},
                        {"damage_type", what.damage_type},
                        {"hit_location", what.hit_location}};
            } else if constexpr (std::is_same_v<What, MapChange>) {
                return {{"old_map", or_null(what.old_map)}, {"new_map", what.new_map}};
            } else if constexpr (std::is_same_v<What, Custom>) {
                return what.value;
            } else {
                return nullptr;
            }
        },
        data);
}

Json name_in_slot(const std::optional<std::int64_t>& slot, const Clients& clients) {
    if (!slot) return nullptr;
    const auto client = clients.get_by_cid(std::to_string(*slot));
    return client ? Json(client->display_name()) : Json();
}

}  // namespace

std::string event_json(const Event& event, const BotContext& bot) {
    const std::string_view type = bot.event_registry.get_key(event.event_type);
    // A player's userinfo may contain the server password.
    const bool is_userinfo = type == "EVT_CLIENT_INFO_CHANGE";
    return record::to_json({{"type", type},
                            {"time", event.time},
                            {"client_id", or_null(event.client_id)},
                            {"client_name", name_in_slot(event.client_id, bot.clients)},
                            {"target_id", or_null(event.target_id)},
                            {"target_name", name_in_slot(event.target_id, bot.clients)},
                            {"data", is_userinfo ? Json() : data_value(event.data)}});
}

LiveFeed::LiveFeed(const BotContext* bot) {
    if (bot == nullptr) return;
    thread_ = start_thread("web-feed", [this, bot](const std::stop_token& stop) {
        while (const auto event = events_.pop(stop)) {
            send_text(std::make_shared<const std::string>(event_json(*event, *bot)));
            if (const std::uint64_t missed = missed_.exchange(0))
                log::warn("Live feed missed events", {{"missed", missed}});
        }
    });
}

void LiveFeed::send(Event event) {
    if (!events_.try_push(std::move(event))) ++missed_;
}

void LiveFeed::add(std::shared_ptr<net::WebSocket> connection, const Claims& claims) {
    std::lock_guard lock(mutex_);
    remove_closed();  // on an idle server the next event may be hours away
    const auto open = std::ranges::count(browsers_, claims.user_id, &Browser::user_id);
    if (std::cmp_greater_equal(open, connections_per_account)) {
        log::warn("Too many live feeds for one account; closing its oldest",
                  {{"username", claims.sub}, {"limit", connections_per_account}});
        const auto oldest = std::ranges::find(browsers_, claims.user_id, &Browser::user_id);
        oldest->connection->close();
        browsers_.erase(oldest);
    }
    browsers_.push_back({std::move(connection), claims.user_id, claims.exp});
}

// With the lock held.
void LiveFeed::remove_closed() {
    const std::int64_t now = unix_seconds(qv::now());
    std::erase_if(browsers_, [&](const Browser& browser) {
        if (browser.expires <= now) browser.connection->close();
        return !browser.connection->is_open();
    });
}

void LiveFeed::send_text(const std::shared_ptr<const std::string>& text) {
    std::lock_guard lock(mutex_);
    remove_closed();
    for (const Browser& browser : browsers_) browser.connection->send(text);
}

}  // namespace qv::web
