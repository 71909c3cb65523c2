#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/time.h"
#include "record/shape.h"
#include "record/value.h"
#include "sync/protocol/installation.h"

// The actions that the master queues for a hub, and the hub's reports about them.
namespace qv::sync {

// `slug` names a bot, and its game server, on the hub.
namespace hub_action {

struct InstallClient {
    std::string slug;
    std::string server_name;
    std::optional<GameServerWizardParams> game_server = {};
    bool register_systemd = true;

    QV_RECORD(InstallClient,
              QV_FIELD(slug),
              QV_FIELD(server_name),
              QV_FIELD(game_server).omit_absent(),
              QV_FIELD(register_systemd).defaulted());
};

struct UninstallClient {
    // Part of the result's message when the bot has another certificate.
    static constexpr std::string_view refused = "belongs to another installation";

    std::string slug;
    bool remove_data = false;
    // If given, the action fails and removes nothing when the bot has another certificate.
    std::optional<std::string> cert_fingerprint = {};

    QV_RECORD(UninstallClient,
              QV_FIELD(slug),
              QV_FIELD(remove_data).defaulted(),
              QV_FIELD(cert_fingerprint).defaulted().omit_absent());
};

struct StartClient {
    std::string slug;

    QV_RECORD(StartClient,
              QV_FIELD(slug));
};

struct StopClient {
    std::string slug;

    QV_RECORD(StopClient,
              QV_FIELD(slug));
};

struct RestartClient {
    std::string slug;

    QV_RECORD(RestartClient,
              QV_FIELD(slug));
};

struct InstallGameServer {
    std::string slug;
    GameServerWizardParams params;

    QV_RECORD(InstallGameServer,
              QV_FIELD(slug),
              QV_FIELD(params));
};

struct RemoveGameServer {
    std::string slug;

    QV_RECORD(RemoveGameServer,
              QV_FIELD(slug));
};

struct ReconfigureGameServer {
    std::string slug;
    std::uint16_t port = 0;
    std::string net_ip = {};
    std::vector<std::string> extra_args = {};

    std::string masked_extra_args() const;

    QV_RECORD(ReconfigureGameServer,
              QV_FIELD(slug),
              QV_FIELD(port),
              QV_FIELD(net_ip).defaulted(),
              QV_FIELD(extra_args).defaulted().logged_as<&Self::masked_extra_args>());
};

struct UpdateClient {
    std::string slug;

    QV_RECORD(UpdateClient,
              QV_FIELD(slug));
};

struct GetClientLogs {
    std::string slug;
    std::uint32_t tail_lines = 200;

    QV_RECORD(GetClientLogs,
              QV_FIELD(slug),
              QV_FIELD(tail_lines).defaulted());
};

struct GetHubVersion {
    QV_KIND(GetHubVersion);
};

struct SuggestPort {
    std::uint16_t requested = 27960;

    QV_RECORD(SuggestPort,
              QV_FIELD(requested).defaulted());
};

struct Restart {
    QV_KIND(Restart);
};

struct ForceUpdate {
    std::optional<std::string> update_url = {};
    std::optional<std::string> channel = {};

    QV_RECORD(ForceUpdate,
              QV_FIELD(update_url).omit_absent(),
              QV_FIELD(channel).omit_absent());
};

struct SelfUninstall {
    // How the result's message begins when the hub has deleted nothing and keeps running, and when
    // it has deleted its bots but could not start the removal script.
    static constexpr std::string_view refused = "The hub cannot remove itself and deleted nothing";
    static constexpr std::string_view not_started =
        "Hub will exit but self-uninstall dispatch failed";

    bool remove_gameserver = true;
    std::optional<std::string> update_url = {};

    QV_RECORD(SelfUninstall,
              QV_FIELD(remove_gameserver).defaulted(),
              QV_FIELD(update_url).omit_absent());
};

}  // namespace hub_action

struct HubAction
    : std::variant<hub_action::InstallClient, hub_action::UninstallClient, hub_action::StartClient,
                   hub_action::StopClient, hub_action::RestartClient, hub_action::InstallGameServer,
                   hub_action::RemoveGameServer, hub_action::ReconfigureGameServer,
                   hub_action::UpdateClient, hub_action::GetClientLogs, hub_action::GetHubVersion,
                   hub_action::SuggestPort, hub_action::Restart, hub_action::ForceUpdate,
                   hub_action::SelfUninstall> {
    QV_UNION(HubAction, "action_type", "params");
};

struct PendingHubActionItem {
    std::string action_id;
    HubAction action;

    QV_RECORD(PendingHubActionItem,
              QV_FIELD(action_id),
              QV_FIELD(action));
};

// One step of a running action.
struct HubProgressEvent {
    std::string action_id;
    std::uint32_t seq = 0;
    std::string step;
    std::string message;
    std::optional<std::uint8_t> percent = {};
    Time ts;

    QV_RECORD(HubProgressEvent,
              QV_FIELD(action_id),
              QV_FIELD(seq),
              QV_FIELD(step),
              QV_FIELD(message),
              QV_FIELD(percent).omit_absent(),
              QV_FIELD(ts));
};

// The result of an action.
struct HubResponse {
    std::string action_id;
    bool ok = false;
    std::string message;
    std::optional<Json> data = {};

    QV_RECORD(HubResponse,
              QV_FIELD(action_id),
              QV_FIELD(ok),
              QV_FIELD(message),
              QV_FIELD(data).omit_absent().logged_by_length());
};

}  // namespace qv::sync

extern template const qv::record::Shape& qv::record::shape_of<qv::sync::HubAction>();
