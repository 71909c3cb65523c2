#pragma once

#include <span>

#include "net/http.h"
#include "web/embedded_file.h"

namespace qv::web {

// The interface's file for that path; "/index.html" for every path that has none, as the interface
// knows more pages than there are files.
net::Response interface_file(const net::Request& request,
                             std::span<const EmbeddedFile> files = embedded_files());

}  // namespace qv::web
