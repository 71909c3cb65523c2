#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "base/queue.h"
#include "core/bot_context.h"
#include "core/event.h"
#include "net/http.h"
#include "web/tokens.h"

namespace qv::web {

// Sends every event to every browser that is connected, one JSON text each:
//
//     {"type": "EVT_CLIENT_SAY", "time": 1769882645,
//      "client_id": 3, "client_name": "Ann", "target_id": null, "target_name": null,
//      "data": "hello"}
//
// `type` is the event's key and `time` its UNIX second. The ids are slots; a name is null when
// the slot is empty. `data` is null, a text, {"weapon", "damage", "damage_type",
// "hit_location"} for kills and hits, {"old_map", "new_map"} for a new map, or any value for events
// of that kind; it is null for "EVT_CLIENT_INFO_CHANGE". Browsers that do not keep up are dropped.
class LiveFeed {
public:
    static constexpr std::size_t connections_per_account = 32;

    // Without a bot there are no events.
    explicit LiveFeed(const BotContext* bot);

    // Never waits: an event is skipped, with a WARN, while too many others wait to be sent.
    void send(Event event);

    // The connection receives every event until its token expires. An account that is at its limit
    // loses its oldest connection.
    void add(std::shared_ptr<net::WebSocket> connection, const Claims& claims);

private:
    struct Browser {
        std::shared_ptr<net::WebSocket> connection;
        std::int64_t user_id;
        std::int64_t expires;  // UNIX seconds
    };

    void remove_closed();
    void send_text(const std::shared_ptr<const std::string>& text);

    Queue<Event> events_{256};
    std::atomic<std::uint64_t> missed_ = 0;
    std::mutex mutex_;
    std::vector<Browser> browsers_;  // oldest first
    std::jthread thread_;
};

std::string event_json(const Event& event, const BotContext& bot);

}  // namespace qv::web
