#pragma once

#include <algorithm>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "base/guarded.h"
#include "net/http_server.h"
#include "record/json.h"
#include "support/certificates.h"
#include "support/eventually.h"
#include "sync/protocol/message.h"

namespace qv::sync {

// The master's internal API with answers and failures that a test sets.
class ScriptedMaster {
public:
    struct State {
        RegisterResponse registration{7, 0};
        HeartbeatResponse heartbeat;
        std::string config_json;
        std::vector<PendingRequestItem> requests;
        std::map<std::string, int> forced_status;  // by route, such as "events"
        std::string stalled_route;                 // is not answered until this changes

        std::map<std::string, int> calls;  // by route
        std::vector<EventBatch> event_batches;
        std::vector<PlayerSync> players;
        std::vector<ClientResponseSubmission> responses;
        std::shared_ptr<net::WebSocket> socket;
    };

    ~ScriptedMaster() {
        state.change([](State& s) { s.socket.reset(); });
    }

    std::string url() const { return fmt::format("https://127.0.0.1:{}/", server_.port()); }

    int calls(const std::string& route) {
        return state.change([&](State& s) { return s.calls[route]; });
    }

    // Waits until the bot has made that many further calls of the route.
    bool wait_for_calls(const std::string& route, int count) {
        const int target = calls(route) + count;
        return test::eventually([&] { return calls(route) >= target; });
    }

    test::Certificates certificates;
    Guarded<State> state;

private:
    net::ServerOptions options() const {
        const auto own = certificates.issue("master");
        return {.name = "master",
                .address = "127.0.0.1:0",
                .tls = net::TlsFiles{own.certificate, own.key, certificates.ca()}};
    }

    net::Response serve(const net::Request& request) {
        std::string route = request.path.substr(std::string_view("/internal/").size());
        route = route.substr(0, route.find('/'));
        state.change([&](State& s) { ++s.calls[route]; });
        test::eventually([&] {
            return request.stop.stop_requested() ||
                   state.read([&](const State& s) { return s.stalled_route != route; });
        });
        return state.change([&](State& s) { return answer(s, route, request.body); });
    }

    net::Response answer(State& s, const std::string& route, const std::string& body) {
        using record::from_json;
        const auto json = [](const auto& value) {
            return net::Response::text(200, record::to_json(value));
        };
        if (const int status = s.forced_status[route]) return net::Response::text(status, "");
        if (route == "register") return json(s.registration);
        if (route == "heartbeat") return json(s.heartbeat);
        if (route == "config") return json(ConfigSync{0, s.config_json, 0});
        if (route == "requests")
            return json(PendingRequestsResponse{std::exchange(s.requests, {})});
        if (route == "events") s.event_batches.push_back(from_json<EventBatch>(body));
        if (route == "players") s.players = from_json<PlayerSyncBatch>(body).players;
        if (route == "responses") s.responses.push_back(from_json<ClientResponseSubmission>(body));
        net::Response response;
        if (route == "ws") {
            response.websocket = [this](auto socket) {
                state.change([&](State& now) { now.socket = socket; });
            };
        }
        return response;
    }

    net::HttpServer server_{options(),
                            [this](const net::Request& request) { return serve(request); }};
};

}  // namespace qv::sync
