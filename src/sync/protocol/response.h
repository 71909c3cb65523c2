#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "record/shape.h"
#include "record/value.h"
#include "sync/protocol/files.h"
#include "sync/protocol/installation.h"
#include "sync/protocol/server_config.h"

// A bot's answers to the requests of its master.
namespace qv::sync {

struct LivePlayer {
    std::string cid;
    std::string name;
    std::optional<std::string> guid = {};
    std::optional<std::string> ip = {};
    std::optional<std::string> team = {};
    std::int32_t score = 0;
    std::int32_t ping = 0;
    std::optional<std::int64_t> db_id = {};
    std::optional<std::uint32_t> level = {};

    QV_RECORD(LivePlayer,
              QV_FIELD(cid),
              QV_FIELD(name),
              QV_FIELD(guid).defaulted().omit_absent(),
              QV_FIELD(ip).defaulted().omit_absent(),
              QV_FIELD(team).defaulted().omit_absent(),
              QV_FIELD(score).defaulted(),
              QV_FIELD(ping).defaulted(),
              QV_FIELD(db_id).defaulted().omit_absent(),
              QV_FIELD(level).defaulted().omit_absent());
};

// GameLogCheck is in files.h.
namespace response {

struct ConfigFiles {
    std::vector<ConfigFileEntry> files;

    QV_RECORD(ConfigFiles,
              QV_FIELD(files));
};

struct DirectoryListing {
    std::string path;
    std::vector<DirEntry> entries;

    QV_RECORD(DirectoryListing,
              QV_FIELD(path),
              QV_FIELD(entries));
};

struct ParsedConfig {
    ServerConfigPayload settings;
    std::vector<ConfigCheck> checks;
    std::vector<CfgSetting> all_settings;
    std::string raw;

    QV_RECORD(ParsedConfig,
              QV_FIELD(settings),
              QV_FIELD(checks),
              QV_FIELD(all_settings),
              QV_FIELD(raw).logged_by_length());
};

struct InstallStarted {
    QV_KIND(InstallStarted);
};

struct InstallProgress {
    std::string stage;
    std::uint8_t percent = 0;
    std::optional<std::string> error = {};

    QV_RECORD(InstallProgress,
              QV_FIELD(stage),
              QV_FIELD(percent),
              QV_FIELD(error));
};

struct InstallComplete {
    std::string install_path;
    std::optional<std::string> game_log = {};
    std::optional<std::uint16_t> port = {};
    std::optional<std::string> rcon_password = {};
    std::optional<std::string> server_cfg_path = {};
    std::optional<std::string> public_ip = {};
    std::optional<std::string> service_name = {};
    std::optional<std::string> slug = {};
    std::optional<std::string> rcon_ip = {};

    bool operator==(const InstallComplete&) const = default;

    QV_RECORD(InstallComplete,
              QV_FIELD(install_path),
              QV_FIELD(game_log),
              QV_FIELD(port).omit_absent(),
              QV_FIELD(rcon_password).omit_absent().secret(),
              QV_FIELD(server_cfg_path).omit_absent(),
              QV_FIELD(public_ip).omit_absent(),
              QV_FIELD(service_name).omit_absent(),
              QV_FIELD(slug).omit_absent(),
              QV_FIELD(rcon_ip).omit_absent());
};

struct Version {
    std::string version;
    std::string build_hash;
    std::string git_commit;
    std::string build_timestamp;
    std::string platform;

    QV_RECORD(Version,
              QV_FIELD(version),
              QV_FIELD(build_hash),
              QV_FIELD(git_commit),
              QV_FIELD(build_timestamp),
              QV_FIELD(platform));
};

struct UpdateTriggered {
    std::string current_build;
    std::string target_build;
    std::string target_version;
    std::uint64_t download_size = 0;

    QV_RECORD(UpdateTriggered,
              QV_FIELD(current_build),
              QV_FIELD(target_build),
              QV_FIELD(target_version),
              QV_FIELD(download_size));
};

struct AlreadyUpToDate {
    std::string current_build;

    QV_RECORD(AlreadyUpToDate,
              QV_FIELD(current_build));
};

struct Restarting {
    std::string current_build;

    QV_RECORD(Restarting,
              QV_FIELD(current_build));
};

struct LiveStatus {
    std::optional<std::string> map = {};
    std::optional<std::string> game_type = {};
    std::optional<std::string> hostname = {};
    std::uint32_t player_count = 0;
    std::uint32_t max_clients = 0;
    std::vector<LivePlayer> players = {};
    Json extra = {};

    QV_RECORD(LiveStatus,
              QV_FIELD(map).omit_absent(),
              QV_FIELD(game_type).omit_absent(),
              QV_FIELD(hostname).omit_absent(),
              QV_FIELD(player_count),
              QV_FIELD(max_clients),
              QV_FIELD(players),
              QV_FIELD(extra).defaulted());
};

struct Players {
    std::vector<LivePlayer> players;

    QV_RECORD(Players,
              QV_FIELD(players));
};

struct MapList {
    std::vector<std::string> maps;

    QV_RECORD(MapList,
              QV_FIELD(maps));
};

struct Mapcycle {
    std::optional<std::string> path = {};
    std::vector<std::string> maps;

    QV_RECORD(Mapcycle,
              QV_FIELD(path).omit_absent(),
              QV_FIELD(maps));
};

struct ServerCfg {
    std::string path;
    std::string contents;

    QV_RECORD(ServerCfg,
              QV_FIELD(path),
              QV_FIELD(contents).logged_by_length());
};

struct MapConfigs {
    Json entries;  // a list of MapConfig

    QV_RECORD(MapConfigs,
              QV_FIELD(entries).logged_by_length());
};

struct MapDownloaded {
    std::string path;
    std::uint64_t size = 0;

    QV_RECORD(MapDownloaded,
              QV_FIELD(path),
              QV_FIELD(size));
};

struct InstallDefaults {
    std::optional<UrtInstallState> state = {};
    std::string suggested_install_path;
    std::uint16_t suggested_port = 0;
    std::string suggested_slug;
    std::string suggested_server_name;
    bool scaffolding_present = false;

    QV_RECORD(InstallDefaults,
              QV_FIELD(state).omit_absent(),
              QV_FIELD(suggested_install_path),
              QV_FIELD(suggested_port),
              QV_FIELD(suggested_slug),
              QV_FIELD(suggested_server_name),
              QV_FIELD(scaffolding_present));
};

struct PortReport {
    PortKind kind = PortKind::Udp;
    std::vector<PortProbeResult> results;

    QV_RECORD(PortReport,
              QV_FIELD(kind),
              QV_FIELD(results));
};

struct InstallWizardComplete {
    std::string install_path;
    std::string server_cfg_path;
    std::optional<std::string> mapcycle_path = {};
    std::string game_log;
    std::optional<std::string> service_name = {};

    QV_RECORD(InstallWizardComplete,
              QV_FIELD(install_path),
              QV_FIELD(server_cfg_path),
              QV_FIELD(mapcycle_path),
              QV_FIELD(game_log),
              QV_FIELD(service_name));
};

struct GameServerServiceStatus {
    std::string service_name;
    std::string action;
    bool active = false;
    bool enabled = false;
    std::string status_excerpt;  // includes the game's command line

    QV_RECORD(GameServerServiceStatus,
              QV_FIELD(service_name),
              QV_FIELD(action),
              QV_FIELD(active),
              QV_FIELD(enabled),
              QV_FIELD(status_excerpt).logged_by_length());
};

// The message and the data can contain the value of a password variable.
struct Ok {
    std::string message = {};
    std::optional<Json> data = {};

    std::string masked_message() const;

    QV_RECORD(Ok,
              QV_FIELD(message).defaulted().logged_as<&Self::masked_message>(),
              QV_FIELD(data).omit_absent().logged_by_length());
};

struct Error {
    std::string message;

    QV_RECORD(Error,
              QV_FIELD(message));
};

}  // namespace response

struct ClientResponse
    : std::variant<response::ConfigFiles, response::DirectoryListing, response::ParsedConfig,
                   response::InstallStarted, response::InstallProgress, response::InstallComplete,
                   response::Version, response::UpdateTriggered, response::AlreadyUpToDate,
                   response::Restarting, response::GameLogCheck, response::LiveStatus,
                   response::Players, response::MapList, response::Mapcycle, response::ServerCfg,
                   response::MapConfigs, response::MapDownloaded, response::InstallDefaults,
                   response::PortReport, response::InstallWizardComplete,
                   response::GameServerServiceStatus, response::Ok, response::Error> {
    QV_UNION(ClientResponse, "response_type", "data");
};

struct ClientResponseSubmission {
    std::string request_id;
    ClientResponse response;

    QV_RECORD(ClientResponseSubmission,
              QV_FIELD(request_id),
              QV_FIELD(response));
};

}  // namespace qv::sync

extern template const qv::record::Shape& qv::record::shape_of<qv::sync::ClientResponse>();
