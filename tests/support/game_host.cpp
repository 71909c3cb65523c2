#include "support/game_host.h"

#include <archive.h>
#include <archive_entry.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <memory>

#include "base/error.h"
#include "base/random.h"

namespace qv::test {
namespace {

using Type = ArchiveEntry::Type;

void write_entry(archive* writer, const ArchiveEntry& source) {
    const std::unique_ptr<archive_entry, decltype(&archive_entry_free)> owner(archive_entry_new(),
                                                                              archive_entry_free);
    archive_entry* entry = owner.get();
    const std::string data = source.type == Type::File ? source.content : "";
    archive_entry_set_pathname(entry, source.name.c_str());
    archive_entry_set_filetype(entry, source.type == Type::Directory ? AE_IFDIR : AE_IFREG);
    archive_entry_set_perm(entry, source.mode);
    archive_entry_set_size(entry, std::ssize(data));
    if (source.type == Type::HardLink) archive_entry_set_hardlink(entry, source.content.c_str());
    if (source.type == Type::Symlink) {
        archive_entry_set_filetype(entry, AE_IFLNK);
        archive_entry_set_symlink(entry, source.content.c_str());
    }
    if (archive_write_header(writer, entry) < ARCHIVE_WARN) {
        throw Error(archive_error_string(writer));
    }
    archive_write_data(writer, data.data(), data.size());
}

std::string write_archive(const char* extension, const std::vector<ArchiveEntry>& entries) {
    std::size_t capacity = 1024 * 1024;
    for (const ArchiveEntry& entry : entries) capacity += entry.content.size();
    std::string bytes(capacity, '\0');
    std::size_t used = 0;
    const std::unique_ptr<archive, decltype(&archive_write_free)> writer(archive_write_new(),
                                                                         archive_write_free);
    archive_write_set_format_filter_by_ext(writer.get(), extension);
    archive_write_open_memory(writer.get(), bytes.data(), bytes.size(), &used);
    for (const ArchiveEntry& entry : entries) write_entry(writer.get(), entry);
    archive_write_close(writer.get());
    return bytes.substr(0, used);
}

}  // namespace

std::string zip_archive(const std::vector<ArchiveEntry>& entries) {
    return write_archive(".zip", entries);
}

std::string tar_gz_archive(const std::vector<ArchiveEntry>& entries) {
    return write_archive(".tar.gz", entries);
}

std::string game_archive() {
    return zip_archive({{"UrbanTerror43/", "", Type::Directory, 0755},
                        {"UrbanTerror43/Quake3-UrT-Ded.x86_64", "#!/bin/sh\n", Type::File, 0755},
                        {"UrbanTerror43/q3ut4/zUrT43_001.pk3", "game data"}});
}

StaticServer::StaticServer(std::map<std::string, std::string> bodies)
    : bodies_(std::move(bodies)),
      server_({.name = "static", .address = "127.0.0.1:0"}, [this](const net::Request& request) {
          requests_.change(
              [&](auto& seen) { seen.push_back(request.method + ' ' + request.path); });
          const auto body = bodies_.find(request.path);
          return body == bodies_.end() ? net::Response::text(404, "")
                                       : net::Response::text(200, body->second);
      }) {}

std::string StaticServer::url(const std::string& path) const {
    return fmt::format("http://127.0.0.1:{}{}", server_.port(), path);
}

BoundUdpPort::BoundUdpPort() : socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    for (int attempt = 0; attempt < 100; ++attempt) {
        number = static_cast<std::uint16_t>(10000 + random_below(15000));
        address.sin_port = htons(number);
        if (bind(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0) return;
    }
    throw Error("no free UDP port");
}

std::vector<std::string> list_tree(const std::filesystem::path& directory) {
    std::vector<std::string> paths;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(directory)) {
        paths.push_back(entry.path().lexically_relative(directory));
    }
    std::ranges::sort(paths);
    return paths;
}

unsigned file_mode(const std::filesystem::path& path) {
    return static_cast<unsigned>(std::filesystem::status(path).permissions());
}

}  // namespace qv::test
