#pragma once

#include "sync/handlers/context.h"
#include "sync/protocol/request.h"
#include "sync/protocol/response.h"

// One handler for each kind of request, which dispatch() selects by overloading. A handler throws
// Error with the message that the administrator sees.
namespace qv::sync {

// config_files.cpp
response::ConfigFiles handle(const request::ScanConfigFiles&, HandlerContext&);
response::ParsedConfig handle(const request::ParseConfigFile&, HandlerContext&);
response::DirectoryListing handle(const request::BrowseFiles&, HandlerContext&);
response::Ok handle(const request::SaveConfigFile&, HandlerContext&);
response::ServerCfg handle(const request::GetServerCfg&, HandlerContext&);
response::GameLogCheck handle(const request::CheckGameLog&, HandlerContext&);

// installation.cpp
response::InstallStarted handle(const request::InstallGameServer&, HandlerContext&);
response::InstallStarted handle(const request::InstallGameServerWizard&, HandlerContext&);
ClientResponse handle(const request::InstallStatus&, HandlerContext&);
response::InstallDefaults handle(const request::SuggestInstallDefaults&, HandlerContext&);
response::PortReport handle(const request::DetectPorts&, HandlerContext&);
response::GameServerServiceStatus handle(const request::GameServerService&, HandlerContext&);

// live_game.cpp
response::LiveStatus handle(const request::GetLiveStatus&, HandlerContext&);
response::Players handle(const request::GetPlayers&, HandlerContext&);
response::Ok handle(const request::ChangeMap&, HandlerContext&);
response::Ok handle(const request::MutePlayer&, HandlerContext&);
response::Ok handle(const request::UnmutePlayer&, HandlerContext&);
response::Ok handle(const request::GetCvar&, HandlerContext&);
response::Ok handle(const request::SetCvar&, HandlerContext&);

// maps.cpp
response::MapList handle(const request::ListMaps&, HandlerContext&);
response::Mapcycle handle(const request::GetMapcycle&, HandlerContext&);
response::Ok handle(const request::SetMapcycle&, HandlerContext&);
response::MapDownloaded handle(const request::DownloadMapPk3&, HandlerContext&);

// map_configs.cpp
response::MapConfigs handle(const request::ListMapConfigs&, HandlerContext&);
response::Ok handle(const request::SaveMapConfig&, HandlerContext&);
response::Ok handle(const request::DeleteMapConfig&, HandlerContext&);
response::Ok handle(const request::EnsureMapConfig&, HandlerContext&);
response::Ok handle(const request::ApplyMapConfig&, HandlerContext&);
response::Ok handle(const request::ResetMapConfig&, HandlerContext&);

// process.cpp
response::Version handle(const request::GetVersion&, HandlerContext&);
response::Restarting handle(const request::Restart&, HandlerContext&);
ClientResponse handle(const request::ForceUpdate&, HandlerContext&);

}  // namespace qv::sync
