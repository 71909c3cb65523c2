#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <span>

#include "record/json.h"
#include "record/log_text.h"
#include "samples.h"
#include "sync/protocol/hub_heartbeat.h"
#include "sync/protocol/message.h"
#include "sync/protocol/mint.h"

namespace qv::sync {
namespace {

using testing::HasSubstr;
using testing::Not;

// Reads the text and writes it again. No secret may be in the log text.
template <class T>
std::string rewritten(std::string_view text) {
    const T value = record::from_json<T>(text);
    EXPECT_THAT(record::log_text(value), Not(HasSubstr("hunter2")));
    return record::to_json(value);
}

template <class Union>
void expect_wire_forms(std::span<const samples::Sample> kinds, std::string_view tag_key,
                       std::string_view content_key) {
    ASSERT_EQ(kinds.size(), std::variant_size_v<typename Union::variant>);
    for (std::size_t index = 0; index < kinds.size(); ++index) {
        const auto& [kind, content] = kinds[index];
        SCOPED_TRACE(kind);
        const std::string tag = fmt::format(R"("{}":"{}")", tag_key, kind);
        const std::string body =
            fmt::format(R"("{}":{})", content_key, content.empty() ? "null" : content);
        const std::string text = "{" + tag + (content.empty() ? "" : "," + body) + "}";

        EXPECT_EQ(record::from_json<Union>(text).index(), index);
        EXPECT_EQ(rewritten<Union>(text), text);
        EXPECT_EQ(rewritten<Union>("{" + body + "," + tag + "}"), text);
    }
}

TEST(Protocol, envelopes_keep_their_wire_form) {
    expect_wire_forms<SyncMessage>(samples::messages, "type", "payload");
}

TEST(Protocol, remote_actions_keep_their_wire_form) {
    expect_wire_forms<RemoteAction>(samples::remote_actions, "action", "params");
}

TEST(Protocol, requests_keep_their_wire_form) {
    expect_wire_forms<ClientRequest>(samples::requests, "request_type", "params");
}

TEST(Protocol, responses_keep_their_wire_form) {
    expect_wire_forms<ClientResponse>(samples::responses, "response_type", "data");
}

TEST(Protocol, hub_actions_keep_their_wire_form) {
    expect_wire_forms<HubAction>(samples::hub_actions, "action_type", "params");
}

struct Case {
    std::string (*read)(std::string_view);
    std::string_view text;
    std::string_view expected = text;
};

TEST(Protocol, bodies_are_rewritten_with_their_defaults) {
    // clang-format off
    const Case cases[] = {
        {rewritten<RegisterRequest>, R"({"server_name":"A","address":"","port":0,"cert_fingerprint":"AB"})"},
        {rewritten<RegisterResponse>, R"({"server_id":1,"config_version":-1})"},
        {rewritten<HeartbeatResponse>, R"({"ok":true,"config_version":0,"pending_global_bans":[]})"},
        {rewritten<PendingRequestsResponse>, R"({"requests":[{"request_id":"","request":{"request_type":"Restart"}}]})"},
        {rewritten<ClientResponseSubmission>, R"({"request_id":"r","response":{"response_type":"InstallStarted"}})"},
        {rewritten<HubRegisterRequest>, R"({"hub_name":"H","address":"","cert_fingerprint":"AB","version":"2","build_hash":"b","host_info":{"hostname":"h","os":"Debian 12","kernel":"6","cpu_model":"x","cpu_cores":8,"total_ram_bytes":1,"disk_total_bytes":2}})"},
        {rewritten<HubHeartbeatRequest>, R"({"hub_id":1,"metrics":{"cpu_pct":0.1,"mem_pct":2.5,"disk_pct":3.5,"load1":0.5,"load5":0.25,"load15":0.75,"uptime_s":9},"clients":[{"slug":"a","systemd_state":"active"}],"version":"2","build_hash":"b"})"},
        {rewritten<HubProgressEvent>, R"({"action_id":"a","seq":0,"step":"done","message":"","percent":255,"ts":"2025-01-31T18:04:05Z"})"},
        {rewritten<HubResponse>, R"({"action_id":"a","ok":true,"message":"","data":{"rcon_password":"hunter2"}})"},
        {rewritten<MintClientCertRequest>, R"({"hub_id":1,"slug":"a","server_name":"A","address":"","port":0,"rcon_password":"hunter2"})"},
        {rewritten<MintClientCertResponse>, R"({"server_id":1,"ca_cert":"c","client_cert":"c","client_key":"hunter2","master_sync_url":"https://m"})"},
        {rewritten<HubHeartbeatResponse>, R"({"ok":true})", R"({"ok":true,"pending_actions":[]})"},
        {rewritten<PlayerSync>, R"(["G","Rico",null,0,[]])", R"({"guid":"G","name":"Rico","ip":null,"group_bits":0,"aliases":[],"auth":null})"},
        {rewritten<ServerConfigPayload>, R"(["a",1,"hunter2"])", R"({"address":"a","port":1,"rcon_password":"hunter2","game_log":null})"},
        {rewritten<PluginConfigPayload>, R"({"name":"spree"})", R"({"name":"spree","enabled":true,"settings":null})"},
        {rewritten<UrtInstallState>, "{}", R"({"slug":"","files_present":false,"configured":false})"},
        {rewritten<RemoteAction>, R"(["SelfUninstall",{}])", R"({"action":"SelfUninstall","params":{"remove_gameserver":true}})"},
        {rewritten<ClientRequest>, R"(["DetectPorts",{"ports":[]}])", R"({"request_type":"DetectPorts","params":{"ports":[],"kind":"udp"}})"},
        {rewritten<HubAction>, R"(["SuggestPort",{}])", R"({"action_type":"SuggestPort","params":{"requested":27960}})"},
        {rewritten<HubAction>, R"(["GetClientLogs",{"slug":"a"}])", R"({"action_type":"GetClientLogs","params":{"slug":"a","tail_lines":200}})"},
    };
    // clang-format on
    for (const auto& [read, text, expected] : cases) EXPECT_EQ(read(text), expected);
}

template <class T>
std::string refusal(std::string_view text) {
    try {
        record::from_json<T>(text);
        return "accepted";
    } catch (const record::ReadError& error) {
        return error.reason();
    }
}

TEST(Protocol, refusals_name_the_record) {
    // clang-format off
    const Case cases[] = {
        {refusal<SyncMessage>, R"({"type":"penalty"})", "unknown variant `penalty`, expected one of `Event`, `EventBatch`, `Penalty`, `PlayerSync`, `Heartbeat`, `Command`, `ConfigUpdate`, `GlobalPenalty`, `HeartbeatAck`, `Status`, `Request`, `Response`"},
        {refusal<SyncMessage>, R"({"type":"Status"})", "missing field `payload`"},
        {refusal<SyncMessage>, R"({"type":"Request","payload":[]})", "invalid type: sequence, expected struct variant SyncMessage::Request"},
        {refusal<SyncMessage>, R"({"type":"Penalty","payload":[1,"Ban","G"]})", "invalid length 3, expected struct PenaltySync with 10 elements"},
        {refusal<SyncMessage>, R"({"payload":[200,"ok",1],"type":"Status"})", "invalid length 3, expected 2 elements in sequence"},
        {refusal<SyncMessage>, R"({"type":"Status","payload":[200,"ok",1]})", "trailing characters"},
        {refusal<SyncMessage>, R"({"payload":["c",[8,{}]],"type":"Command"})", "invalid value: integer `8`, expected variant index 0 <= i < 8"},
        {refusal<RemoteAction>, R"(["Say"])", "invalid length 1, expected adjacently tagged enum RemoteAction"},
        {refusal<ClientRequest>, R"({"request_type":"GetVersion","params":{}})", "invalid type: map, expected unit variant ClientRequest::GetVersion"},
        {refusal<ClientRequest>, R"(["SaveMapConfig",{}])", "missing field `config`"},
        {refusal<ClientRequest>, R"(["DetectPorts",{"ports":[],"kind":"quic"}])", "unknown variant `quic`, expected `udp` or `tcp`"},
        {refusal<ClientResponse>, R"(["Players",[]])", "invalid type: sequence, expected struct variant ClientResponse::Players"},
        {refusal<PendingRequestsResponse>, "[]", "invalid length 0, expected struct PendingRequestsResponse with 1 element"},
        {refusal<HeartbeatRequest>, R"([1,"online",null,0])", "invalid length 4, expected struct HeartbeatRequest with 7 elements"},
        {refusal<HeartbeatResponse>, R"([true,0,[],null])", "invalid type: null, expected a sequence"},
        {refusal<EventPayload>, R"({"event_type":"1","timestamp":"2025-01-31 18:04:05UTC"})", "missing field `data`"},
        {refusal<ConfigCheck>, R"(["k","ok","m"])", "invalid length 3, expected struct ConfigCheck with 5 elements"},
    };
    // clang-format on
    for (const auto& [read, text, expected] : cases) EXPECT_EQ(read(text), expected) << text;
}

TEST(Protocol, log_text_keeps_what_is_not_secret) {
    EXPECT_EQ(record::log_text(ClientRequest(request::SetCvar{"g_gear", "0"})),
              R"(SetCvar { name: "g_gear", value: "0" })");
    EXPECT_EQ(record::log_text(ClientResponse(response::ServerCfg{"/a.cfg", "set x 1"})),
              R"(ServerCfg { path: "/a.cfg", contents: <7 bytes> })");
    EXPECT_EQ(record::log_text(SyncMessage(message::Status{{200, "ok"}})),
              R"(Status(StatusMessage { code: 200, message: "ok" }))");
}

}  // namespace
}  // namespace qv::sync
