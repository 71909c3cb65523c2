#pragma once

#include <filesystem>
#include <stop_token>

#include "base/error.h"

namespace qv::host {

enum class ArchiveFormat { Zip, TarGz };

// The archive itself is damaged or unsafe, so unpacking it again would fail again.
class BadArchive : public Error {
public:
    using Error::Error;
};

// Checks the signature at the start of the file. Throws Error.
void validate_archive(const std::filesystem::path& archive, ArchiveFormat format);

// Reads all names and link targets. Throws BadArchive, or Error when the file cannot be read.
void check_archive(const std::filesystem::path& archive, ArchiveFormat format);

// Unpacks the archive into the directory, which is created if needed, and replaces existing files
// except *.cfg and *.txt, which their owner may have edited.
// A tar archive loses its first path level; a zip archive does when all its entries share it.
//
// Nothing is written outside the directory: all names and link targets are checked before the
// first write, and symbolic links inside the directory are not followed. A symbolic link in a zip
// archive becomes a regular file. Set-user-id, set-group-id and sticky bits are dropped.
//
// Throws BadArchive, or Error when writing fails or a stop is requested. Files replaced until then
// stay, each of them complete.
void extract_archive(const std::filesystem::path& archive, const std::filesystem::path& directory,
                     ArchiveFormat format, const std::stop_token& stop = {});

}  // namespace qv::host
