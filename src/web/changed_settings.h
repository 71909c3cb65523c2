#pragma once

#include <string>
#include <string_view>

#include "record/value.h"
#include "web/app_state.h"
#include "web/responses.h"

// Keeps an edit of the configuration file from breaking the next start. `before` and `after` are
// the whole file. Values that are the same in both are neither trimmed nor checked.
namespace qv::web {

// Status 400 for a value that is refused. The reason names its key.
class InvalidSetting : public Failure {
public:
    explicit InvalidSetting(std::string_view reason)
        : Failure(400, "Invalid configuration: {}", reason) {}
};

void trim_changed_settings(const Json& before, Json& after);

// Throws InvalidSetting for a value with which this process could not start or serve its web
// interface and for a list entry that a plugin cannot use, and RewriteError if `after` does not
// load. It may wait for a name server or a database server, and it creates nothing.
void check_changed_settings(const AppState& app, const Json& before, const Json& after);

}  // namespace qv::web
