#pragma once

#include <span>

#include "net/http.h"
#include "web/embedded_file.h"

namespace qv::web {

// The embedded file for the path, or "/index.html" if there is none, because routing happens in the
// browser.
net::Response interface_file(const net::Request& request,
                             std::span<const EmbeddedFile> files = embedded_files());

}  // namespace qv::web
