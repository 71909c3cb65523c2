#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "record/shape.h"
#include "sync/protocol/events.h"
#include "sync/protocol/heartbeat.h"
#include "sync/protocol/penalty.h"
#include "sync/protocol/remote_command.h"
#include "sync/protocol/request.h"
#include "sync/protocol/response.h"
#include "sync/protocol/server_config.h"

// The envelope of every text frame on a bot's websocket.
namespace qv::sync {

struct StatusMessage {
    std::uint16_t code = 0;
    std::string message;

    QV_RECORD(StatusMessage,
              QV_FIELD(code),
              QV_FIELD(message));
};

namespace message {

struct Event : EventPayload {
    QV_KIND(Event);
};

struct EventBatch : sync::EventBatch {
    QV_KIND(EventBatch);
};

struct Penalty : PenaltySync {
    QV_KIND(Penalty);
};

struct PlayerSync : PlayerSyncBatch {
    QV_KIND(PlayerSync);
};

// The first message of a connection, which identifies the bot.
struct Heartbeat : HeartbeatRequest {
    QV_KIND(Heartbeat);
};

struct Command : RemoteCommand {
    QV_KIND(Command);
};

struct ConfigUpdate : ConfigSync {
    QV_KIND(ConfigUpdate);
};

struct GlobalPenalty : PenaltySync {
    QV_KIND(GlobalPenalty);
};

struct HeartbeatAck : HeartbeatResponse {
    QV_KIND(HeartbeatAck);
};

struct Status : StatusMessage {
    QV_KIND(Status);
};

struct Request {
    std::string request_id;
    ClientRequest request;

    QV_RECORD(Request,
              QV_FIELD(request_id),
              QV_FIELD(request));
};

struct Response {
    std::string request_id;
    ClientResponse response;

    QV_RECORD(Response,
              QV_FIELD(request_id),
              QV_FIELD(response));
};

}  // namespace message

struct SyncMessage
    : std::variant<message::Event, message::EventBatch, message::Penalty, message::PlayerSync,
                   message::Heartbeat, message::Command, message::ConfigUpdate,
                   message::GlobalPenalty, message::HeartbeatAck, message::Status, message::Request,
                   message::Response> {
    QV_UNION(SyncMessage, "type", "payload");
};

}  // namespace qv::sync

extern template const qv::record::Shape& qv::record::shape_of<qv::sync::SyncMessage>();
