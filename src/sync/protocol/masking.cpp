#include "base/text.h"
#include "rcon/variables.h"
#include "sync/protocol/files.h"
#include "sync/protocol/hub_action.h"
#include "sync/protocol/remote_command.h"
#include "sync/protocol/request.h"
#include "sync/protocol/response.h"

// How log text shows the fields that contain a secret only for some game variables.
namespace qv::sync {
namespace {

std::string masked_variable(std::string_view name, std::string_view value) {
    return holds_secret(name) ? std::string(hidden) : without_secrets(value);
}

}  // namespace

std::string CfgSetting::masked_value() const {
    return masked_variable(key, value);
}

std::string request::SetCvar::masked_value() const {
    return masked_variable(name, value);
}

std::string remote::Rcon::masked_command() const {
    return without_secrets(command);
}

std::string response::Ok::masked_message() const {
    return without_secrets(message);
}

std::string hub_action::ReconfigureGameServer::masked_extra_args() const {
    return without_secrets(join(extra_args, " "));
}

}  // namespace qv::sync
