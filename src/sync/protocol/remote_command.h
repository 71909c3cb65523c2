#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "record/shape.h"

// Commands that the master sends over a bot's websocket. They are not answered.
namespace qv::sync {

// `cid` is a player's slot number. With `guid`, a kick or ban applies to that player only, in
// whatever slot. An empty one means the player without a GUID in that slot.
namespace remote {

struct Rcon {
    std::string command;

    std::string masked_command() const;

    QV_RECORD(Rcon,
              QV_FIELD(command).logged_as<&Self::masked_command>());
};

struct Kick {
    std::string cid;
    std::string reason;
    std::optional<std::string> guid = {};

    QV_RECORD(Kick,
              QV_FIELD(cid),
              QV_FIELD(reason),
              QV_FIELD(guid).defaulted().omit_absent());
};

struct Ban {
    std::string cid;
    std::string reason;
    std::optional<std::string> guid = {};

    QV_RECORD(Ban,
              QV_FIELD(cid),
              QV_FIELD(reason),
              QV_FIELD(guid).defaulted().omit_absent());
};

struct TempBan {
    std::string cid;
    std::string reason;
    std::int64_t duration_minutes = 0;
    std::optional<std::string> guid = {};

    QV_RECORD(TempBan,
              QV_FIELD(cid),
              QV_FIELD(reason),
              QV_FIELD(duration_minutes),
              QV_FIELD(guid).defaulted().omit_absent());
};

struct Unban {
    std::int64_t client_id = 0;

    QV_RECORD(Unban,
              QV_FIELD(client_id));
};

struct Say {
    std::string message;

    QV_RECORD(Say,
              QV_FIELD(message));
};

struct Message {
    std::string cid;
    std::string message;

    QV_RECORD(Message,
              QV_FIELD(cid),
              QV_FIELD(message));
};

struct SelfUninstall {
    bool remove_gameserver = true;

    QV_RECORD(SelfUninstall,
              QV_FIELD(remove_gameserver).defaulted());
};

}  // namespace remote

struct RemoteAction
    : std::variant<remote::Rcon, remote::Kick, remote::Ban, remote::TempBan, remote::Unban,
                   remote::Say, remote::Message, remote::SelfUninstall> {
    QV_UNION(RemoteAction, "action", "params");
};

struct RemoteCommand {
    std::string command_id;
    RemoteAction action;

    QV_RECORD(RemoteCommand,
              QV_FIELD(command_id),
              QV_FIELD(action));
};

}  // namespace qv::sync

extern template const qv::record::Shape& qv::record::shape_of<qv::sync::RemoteAction>();
