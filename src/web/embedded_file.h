#pragma once

#include <cstddef>
#include <span>
#include <string_view>

namespace qv::web {

// A file of the web interface, inside the executable.
struct EmbeddedFile {
    std::string_view path;  // "/assets/index.js"
    std::string_view gzip;  // its content, compressed
    std::size_t size;       // of the content
    std::string_view hash;  // of the content
};

// In the order of their paths. Made by the build.
std::span<const EmbeddedFile> embedded_files();

}  // namespace qv::web
