#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "base/log.h"
#include "record/json.h"
#include "storage/create_storage.h"
#include "support/eventually.h"
#include "sync/master/internal_api.h"
#include "sync/master/master.h"
#include "sync/protocol/hub_heartbeat.h"
#include "sync/protocol/message.h"

namespace qv::sync {

using namespace std::chrono_literals;

// A master whose internal API is called without a network; any text serves as a fingerprint.
class MasterTest : public testing::Test {
protected:
    net::Response call(const std::string& certificate, const std::string& method,
                       const std::string& path, std::string body = {}) const {
        return api->answer({.method = method,
                            .path = "/internal" + path,
                            .headers = {{"content-type", "application/json"}},
                            .body = std::move(body),
                            .peer_address = peer_address,
                            .certificate = certificate});
    }

    template <class Body>
    net::Response post(const std::string& certificate, const std::string& path,
                       const Body& body) const {
        return call(certificate, "POST", path, record::to_json(body));
    }

    Storage::Id register_bot(const std::string& certificate) const {
        const auto response =
            post(certificate, "/register", RegisterRequest{"bot", "192.0.2.1", 27960, certificate});
        return record::from_json<RegisterResponse>(response.body).server_id;
    }

    Storage::Id register_hub(const std::string& certificate,
                             const std::string& address = "") const {
        const auto response = post(certificate, "/hub/register",
                                   HubRegisterRequest{"hub", address, certificate, "1", "b", {}});
        return record::from_json<HubRegisterResponse>(response.body).hub_id;
    }

    // Returns once the request is queued. It waits until it is answered or the test ends.
    std::shared_future<ClientResponse> ask_bot(Storage::Id id) {
        const std::size_t before = master.bot_requests.queued(id);
        waiting_.push_back(std::async(std::launch::async, [this, id] {
            return master.send_request_to_server(id, request::ListMaps{}, 1h, stop_.get_token());
        }));
        EXPECT_TRUE(test::eventually([&] { return master.bot_requests.queued(id) > before; }));
        return waiting_.back();
    }

    GameServer server(Storage::Id id) const { return found(storage->get_server(id)); }

    void TearDown() override { stop_.request_stop(); }

    const log::Capture log;
    const std::unique_ptr<Storage> storage = create_storage("sqlite://:memory:");
    Master master{*storage};
    std::optional<InternalApi> api{std::in_place, master, InternalApiOptions{}};
    std::string peer_address = "127.0.0.1";

private:
    std::stop_source stop_;
    std::vector<std::shared_future<ClientResponse>> waiting_;
};

}  // namespace qv::sync
