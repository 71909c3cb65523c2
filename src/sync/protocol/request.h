#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "record/shape.h"
#include "record/value.h"
#include "sync/protocol/installation.h"

// The requests that the master queues for a bot. Each is answered with a ClientResponse.
namespace qv::sync {

namespace request {

struct ScanConfigFiles {
    QV_KIND(ScanConfigFiles);
};

struct ParseConfigFile {
    std::string path;

    QV_RECORD(ParseConfigFile,
              QV_FIELD(path));
};

struct BrowseFiles {
    std::string path;

    QV_RECORD(BrowseFiles,
              QV_FIELD(path));
};

struct InstallGameServer {
    std::string install_path;

    QV_RECORD(InstallGameServer,
              QV_FIELD(install_path));
};

struct InstallStatus {
    QV_KIND(InstallStatus);
};

struct GetVersion {
    QV_KIND(GetVersion);
};

struct ForceUpdate {
    std::optional<std::string> update_url = {};
    std::optional<std::string> channel = {};  // absent or empty: the bot's own

    QV_RECORD(ForceUpdate,
              QV_FIELD(update_url).omit_absent(),
              QV_FIELD(channel).omit_absent());
};

struct CheckGameLog {
    std::string path;

    QV_RECORD(CheckGameLog,
              QV_FIELD(path));
};

struct Restart {
    QV_KIND(Restart);
};

struct GetLiveStatus {
    QV_KIND(GetLiveStatus);
};

struct GetPlayers {
    QV_KIND(GetPlayers);
};

struct ListMaps {
    QV_KIND(ListMaps);
};

struct ChangeMap {
    std::string map;

    QV_RECORD(ChangeMap,
              QV_FIELD(map));
};

struct MutePlayer {
    std::string cid;

    QV_RECORD(MutePlayer,
              QV_FIELD(cid));
};

struct UnmutePlayer {
    std::string cid;

    QV_RECORD(UnmutePlayer,
              QV_FIELD(cid));
};

struct GetMapcycle {
    QV_KIND(GetMapcycle);
};

struct SetMapcycle {
    std::vector<std::string> maps;

    QV_RECORD(SetMapcycle,
              QV_FIELD(maps));
};

struct GetServerCfg {
    QV_KIND(GetServerCfg);
};

struct SaveConfigFile {
    std::string path;
    std::string contents;

    QV_RECORD(SaveConfigFile,
              QV_FIELD(path),
              QV_FIELD(contents).logged_by_length());
};

struct ListMapConfigs {
    QV_KIND(ListMapConfigs);
};

struct SaveMapConfig {
    Json config;  // a MapConfig, optionally with the key `overwrite_user_edits`

    QV_RECORD(SaveMapConfig,
              QV_FIELD(config).logged_by_length());
};

struct DeleteMapConfig {
    std::int64_t id = 0;

    QV_RECORD(DeleteMapConfig,
              QV_FIELD(id));
};

struct EnsureMapConfig {
    std::string map_name;

    QV_RECORD(EnsureMapConfig,
              QV_FIELD(map_name));
};

struct ApplyMapConfig {
    std::string map_name;

    QV_RECORD(ApplyMapConfig,
              QV_FIELD(map_name));
};

struct ResetMapConfig {
    std::string map_name;

    QV_RECORD(ResetMapConfig,
              QV_FIELD(map_name));
};

struct DownloadMapPk3 {
    std::string url;
    std::string filename;
    std::vector<std::string> allowed_hosts = {};  // URLs, an empty list allows every host

    QV_RECORD(DownloadMapPk3,
              QV_FIELD(url),
              QV_FIELD(filename),
              QV_FIELD(allowed_hosts).defaulted());
};

struct GetCvar {
    std::string name;

    QV_RECORD(GetCvar,
              QV_FIELD(name));
};

struct SetCvar {
    std::string name;
    std::string value;

    std::string masked_value() const;

    QV_RECORD(SetCvar,
              QV_FIELD(name),
              QV_FIELD(value).logged_as<&Self::masked_value>());
};

struct SuggestInstallDefaults {
    QV_KIND(SuggestInstallDefaults);
};

struct DetectPorts {
    std::vector<std::uint16_t> ports;
    PortKind kind = PortKind::Udp;

    QV_RECORD(DetectPorts,
              QV_FIELD(ports),
              QV_FIELD(kind).defaulted());
};

struct InstallGameServerWizard {
    GameServerWizardParams params;

    QV_RECORD(InstallGameServerWizard,
              QV_FIELD(params));
};

struct GameServerService {
    ServiceAction action = ServiceAction::Status;

    QV_RECORD(GameServerService,
              QV_FIELD(action));
};

}  // namespace request

struct ClientRequest
    : std::variant<request::ScanConfigFiles, request::ParseConfigFile, request::BrowseFiles,
                   request::InstallGameServer, request::InstallStatus, request::GetVersion,
                   request::ForceUpdate, request::CheckGameLog, request::Restart,
                   request::GetLiveStatus, request::GetPlayers, request::ListMaps,
                   request::ChangeMap, request::MutePlayer, request::UnmutePlayer,
                   request::GetMapcycle, request::SetMapcycle, request::GetServerCfg,
                   request::SaveConfigFile, request::ListMapConfigs, request::SaveMapConfig,
                   request::DeleteMapConfig, request::EnsureMapConfig, request::ApplyMapConfig,
                   request::ResetMapConfig, request::DownloadMapPk3, request::GetCvar,
                   request::SetCvar, request::SuggestInstallDefaults, request::DetectPorts,
                   request::InstallGameServerWizard, request::GameServerService> {
    QV_UNION(ClientRequest, "request_type", "params");
};

struct PendingRequestItem {
    std::string request_id;
    ClientRequest request;

    QV_RECORD(PendingRequestItem,
              QV_FIELD(request_id),
              QV_FIELD(request));
};

// The answer to a bot's poll.
struct PendingRequestsResponse {
    std::vector<PendingRequestItem> requests;  // oldest first

    QV_RECORD(PendingRequestsResponse,
              QV_FIELD(requests));
};

}  // namespace qv::sync

extern template const qv::record::Shape& qv::record::shape_of<qv::sync::ClientRequest>();
