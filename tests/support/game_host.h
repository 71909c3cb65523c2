#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "base/descriptor.h"
#include "base/guarded.h"
#include "net/http_server.h"

// What the installation of a game server needs from its surroundings.
namespace qv::test {

struct ArchiveEntry {
    enum class Type { File, Directory, Symlink, HardLink };

    std::string name;
    std::string content = {};  // for a link, its target
    Type type = Type::File;
    unsigned mode = 0644;
};

// The bytes of an archive with exactly these entries, however unsafe their names are.
std::string zip_archive(const std::vector<ArchiveEntry>& entries);
std::string tar_gz_archive(const std::vector<ArchiveEntry>& entries);
// A small zip archive with the layout of the game's release.
std::string game_archive();

// Serves fixed bodies on loopback, and 404 for other paths.
class StaticServer {
public:
    explicit StaticServer(std::map<std::string, std::string> bodies);

    std::string url(const std::string& path) const;
    // "GET /path" for each request so far.
    std::vector<std::string> requests() const { return requests_.get(); }

private:
    const std::map<std::string, std::string> bodies_;
    Guarded<std::vector<std::string>> requests_;
    net::HttpServer server_;
};

// A bound UDP port, outside both the game's range and the system's ephemeral range.
struct BoundUdpPort {
    BoundUdpPort();

    Descriptor socket;
    std::uint16_t number = 0;
};

// The paths of everything below the directory, relative to it and sorted.
std::vector<std::string> list_tree(const std::filesystem::path& directory);
// The permission bits, set-user-id and the like included.
unsigned file_mode(const std::filesystem::path& path);

}  // namespace qv::test
