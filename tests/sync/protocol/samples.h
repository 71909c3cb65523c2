#pragma once

#include <array>
#include <string_view>

// One sample of each kind of each tagged union, as it is written on the wire. Every secret in them
// is "hunter2".
namespace qv::sync::samples {

struct Sample {
    std::string_view kind;
    std::string_view content = {};  // empty: the kind has none
};

// clang-format off
inline constexpr auto remote_actions = std::to_array<Sample>({
    {"Rcon", R"({"command":"set rconPassword hunter2"})"},
    {"Kick", R"({"cid":"3","reason":""})"},
    {"Ban", R"({"cid":"3","reason":"aimbot","guid":"AB12"})"},
    {"TempBan", R"({"cid":"3","reason":"rude","duration_minutes":-90})"},
    {"Unban", R"({"client_id":17})"},
    {"Say", R"({"message":"Grüße\n\"all\""})"},
    {"Message", R"({"cid":"0","message":"hi"})"},
    {"SelfUninstall", R"({"remove_gameserver":false})"},
});

inline constexpr auto requests = std::to_array<Sample>({
    {"ScanConfigFiles"},
    {"ParseConfigFile", R"({"path":"/srv/q3ut4/server.cfg"})"},
    {"BrowseFiles", R"({"path":"~"})"},
    {"InstallGameServer", R"({"install_path":"/srv/urt"})"},
    {"InstallStatus"},
    {"GetVersion"},
    {"ForceUpdate", R"({"channel":"beta"})"},
    {"CheckGameLog", R"({"path":"games.log"})"},
    {"Restart"},
    {"GetLiveStatus"},
    {"GetPlayers"},
    {"ListMaps"},
    {"ChangeMap", R"({"map":"ut4_casa"})"},
    {"MutePlayer", R"({"cid":"4"})"},
    {"UnmutePlayer", R"({"cid":"4"})"},
    {"GetMapcycle"},
    {"SetMapcycle", R"({"maps":["ut4_casa","ut4_abbey"]})"},
    {"GetServerCfg"},
    {"SaveConfigFile", R"({"path":"server.cfg","contents":"set rconPassword hunter2\n"})"},
    {"ListMapConfigs"},
    {"SaveMapConfig", R"({"config":{"custom_commands":"g_password hunter2","map_name":"ut4_casa"}})"},
    {"DeleteMapConfig", R"({"id":7})"},
    {"EnsureMapConfig", R"({"map_name":"ut4_casa"})"},
    {"ApplyMapConfig", R"({"map_name":"ut4_casa"})"},
    {"ResetMapConfig", R"({"map_name":"ut4_casa"})"},
    {"DownloadMapPk3", R"({"url":"https://maps.example/a.pk3","filename":"a.pk3","allowed_hosts":[]})"},
    {"GetCvar", R"({"name":"g_gear"})"},
    {"SetCvar", R"({"name":"sv_privatePassword","value":"hunter2"})"},
    {"SuggestInstallDefaults"},
    {"DetectPorts", R"({"ports":[27960,65535],"kind":"tcp"})"},
    {"InstallGameServerWizard", R"({"params":{"install_path":"/srv/urt","hostname":"Night","public_ip":"","port":27960,"rcon_password":"hunter2","game_mode":"CTF","max_clients":16,"admin_password":"hunter2","register_systemd":true,"slug":"night","force_download":false}})"},
    {"GameServerService", R"({"action":"disable"})"},
});

inline constexpr auto responses = std::to_array<Sample>({
    {"ConfigFiles", R"({"files":[{"path":"/a.cfg","size":3,"modified":null}]})"},
    {"DirectoryListing", R"({"path":"/home/urt","entries":[{"name":"maps","is_dir":true,"size":4096}]})"},
    {"ParsedConfig", R"({"settings":{"address":"","port":27960,"rcon_password":"hunter2","game_log":null,"server_cfg_path":"/a.cfg","rcon_ip":"::1","rcon_port":1,"delay":0.5,"bot":{"bot_name":"QV","bot_prefix":"^2","log_level":"info"},"plugins":[{"name":"vpncheck","enabled":true,"settings":{"api_key":"hunter2"}}]},"checks":[{"key":"g_log","status":"ok","message":"Fine"},{"key":"g_logsync","status":"error","message":"Off","fix_key":"g_logsync","fix_value":"1"}],"all_settings":[{"key":"rconPassword","value":"hunter2"}],"raw":"set rconPassword hunter2"})"},
    {"InstallStarted"},
    {"InstallProgress", R"({"stage":"idle","percent":0,"error":null})"},
    {"InstallComplete", R"({"install_path":"/srv/urt","game_log":null,"port":27961,"rcon_password":"hunter2","server_cfg_path":"/a.cfg","public_ip":"192.0.2.1","service_name":"urt@a.service","slug":"a"})"},
    {"Version", R"({"version":"2.0.0","build_hash":"2.0.0-abc-1","git_commit":"abc","build_timestamp":"1","platform":"linux-x86_64"})"},
    {"UpdateTriggered", R"({"current_build":"a","target_build":"b","target_version":"2.1.0","download_size":18446744073709551615})"},
    {"AlreadyUpToDate", R"({"current_build":"a"})"},
    {"Restarting", R"({"current_build":"a"})"},
    {"GameLogCheck", R"({"path":" ","resolved_path":null,"ok":false,"exists":false,"is_file":false,"readable":false,"size":null,"modified_secs_ago":null,"message":"Game log path is empty"})"},
    {"LiveStatus", R"({"map":"ut4_casa","game_type":"7","hostname":"Night","player_count":1,"max_clients":16,"players":[{"cid":"3","name":"Rico","guid":"G","ip":"192.0.2.3","team":"Red","score":-1,"ping":48,"db_id":9,"level":20}],"extra":null})"},
    {"Players", R"({"players":[{"cid":"3","name":"Rico","score":0,"ping":0}]})"},
    {"MapList", R"({"maps":[]})"},
    {"Mapcycle", R"({"path":"/srv/mapcycle.txt","maps":["ut4_casa"]})"},
    {"ServerCfg", R"({"path":"/a.cfg","contents":"set rconPassword hunter2"})"},
    {"MapConfigs", R"({"entries":[{"custom_commands":"g_password hunter2"}]})"},
    {"MapDownloaded", R"({"path":"/srv/a.pk3","size":12})"},
    {"InstallDefaults", R"({"state":{"slug":"a","files_present":true,"install_path":"/srv/urt","configured":true,"service_name":"urt@a.service","port":0,"server_cfg_path":"/a.cfg","game_log":"/games.log","net_ip":"192.0.2.1","extra_args":[]},"suggested_install_path":"/srv/b","suggested_port":27961,"suggested_slug":"b","suggested_server_name":"B","scaffolding_present":false})"},
    {"PortReport", R"({"kind":"udp","results":[{"port":27960,"available":true,"ss_bound":false,"bind_succeeded":true,"detail":"available"}]})"},
    {"InstallWizardComplete", R"({"install_path":"/srv/urt","server_cfg_path":"/a.cfg","mapcycle_path":null,"game_log":"/games.log","service_name":null})"},
    {"GameServerServiceStatus", R"({"service_name":"urt@a.service","action":"status","active":true,"enabled":false,"status_excerpt":"+set rconPassword hunter2"})"},
    {"Ok", R"({"message":"Set g_password = hunter2","data":{"name":"g_password","value":"hunter2"}})"},
    {"Error", R"({"message":"Invalid client id"})"},
});

inline constexpr auto messages = std::to_array<Sample>({
    {"Event", R"({"event_type":"12","timestamp":"2025-01-31T18:04:05.120Z","client_id":3,"target_id":null,"data":{"MapChange":{"new":"ut4_casa","old":null}}})"},
    {"EventBatch", R"({"server_id":1,"events":[{"event_type":"1","timestamp":"2025-01-31T18:04:05Z","client_id":null,"target_id":null,"data":"Empty"}]})"},
    {"Penalty", R"({"origin_id":5,"penalty_type":"TempBan","client_guid":"G","client_name":"Rico","admin_name":"Ana","reason":"rude","duration":3600,"scope":"local","server_id":1,"timestamp":"2025-01-31T18:04:05Z"})"},
    {"PlayerSync", R"({"server_id":1,"players":[{"guid":"G","name":"Rico","ip":null,"group_bits":9223372036854775808,"aliases":[],"auth":null}]})"},
    {"Heartbeat", R"({"server_id":1,"status":"online","current_map":null,"player_count":0,"max_clients":16,"build_hash":"b","version":"2.0.0"})"},
    {"Command", R"({"command_id":"c1","action":{"action":"Rcon","params":{"command":"g_password hunter2"}}})"},
    {"ConfigUpdate", R"({"server_id":1,"config_json":"{\"rcon_password\":\"hunter2\"}","config_version":2})"},
    {"GlobalPenalty", R"({"origin_id":5,"penalty_type":"Ban","client_guid":"G","client_name":"Rico","admin_name":null,"reason":"","duration":null,"scope":"global","server_id":1,"timestamp":"2025-01-31T18:04:05Z"})"},
    {"HeartbeatAck", R"({"ok":true,"config_version":0,"pending_global_bans":[],"effective_permissions":[{"guid":"G","group_bits":2}],"update_channel":"dev","update_interval":60,"update_enabled":false})"},
    {"Status", R"({"code":200,"message":"ok"})"},
    {"Request", R"({"request_id":"r1","request":{"request_type":"GetVersion"}})"},
    {"Response", R"({"request_id":"r1","response":{"response_type":"Ok","data":{"message":""}}})"},
});

inline constexpr auto hub_actions = std::to_array<Sample>({
    {"InstallClient", R"({"slug":"a","server_name":"A","register_systemd":true})"},
    {"UninstallClient", R"({"slug":"a","remove_data":false})"},
    {"StartClient", R"({"slug":"a"})"},
    {"StopClient", R"({"slug":"a"})"},
    {"RestartClient", R"({"slug":"a"})"},
    {"InstallGameServer", R"({"slug":"a","params":{"install_path":"","hostname":"A","public_ip":"","port":27960,"rcon_password":"hunter2","game_mode":"7","max_clients":16,"register_systemd":false,"force_download":false}})"},
    {"RemoveGameServer", R"({"slug":"a"})"},
    {"ReconfigureGameServer", R"({"slug":"a","port":27961,"net_ip":"","extra_args":["+set","g_password","hunter2"]})"},
    {"UpdateClient", R"({"slug":"a"})"},
    {"GetClientLogs", R"({"slug":"a","tail_lines":200})"},
    {"GetHubVersion"},
    {"SuggestPort", R"({"requested":27960})"},
    {"Restart"},
    {"ForceUpdate", "{}"},
    {"SelfUninstall", R"({"remove_gameserver":true,"update_url":"https://updates.example"})"},
});
// clang-format on

}  // namespace qv::sync::samples
