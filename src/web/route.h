#pragma once

#include <span>
#include <string_view>

#include "web/call.h"

namespace qv::web {

// AuthUser admits every signed-in user, AdminOnly those with the role "admin".
enum class Guard { Anyone, AuthUser, AdminOnly };

struct Route {
    std::string_view method;
    std::string_view path;  // below "/api/v1"; ":id" stands for any one segment
    Guard guard;
    Response (*handler)(const Call& call);
    std::string_view purpose;  // one line for the API reference
};

using RouteTable = std::span<const Route>;

}  // namespace qv::web
