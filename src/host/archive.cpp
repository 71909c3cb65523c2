#include "host/archive.h"

#include <archive.h>
#include <archive_entry.h>
#include <fcntl.h>
#include <locale.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <memory>
#include <set>

#include "base/descriptor.h"
#include "base/text.h"

namespace qv::host {
namespace {

namespace fs = std::filesystem;

[[noreturn]] void throw_system_error(std::string_view step) {
    throw Error("{} failed: {}", step, system_error_text(errno));
}

// libarchive converts entry names to the calling thread's character set, and the default one cannot
// represent anything but ASCII.
class Utf8Locale {
public:
    Utf8Locale() : locale_(newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr)) {
        if (locale_) previous_ = uselocale(locale_);
    }
    ~Utf8Locale() {
        if (!locale_) return;
        uselocale(previous_);
        freelocale(locale_);
    }
    Utf8Locale(const Utf8Locale&) = delete;
    Utf8Locale& operator=(const Utf8Locale&) = delete;

private:
    locale_t locale_;
    locale_t previous_ = nullptr;
};

// One pass over the entries of an archive.
class Reader {
public:
    Reader(const fs::path& path, ArchiveFormat format)
        : format_(format), file_(open(path.c_str(), O_RDONLY | O_CLOEXEC)) {
        if (!file_) throw_system_error(is_zip() ? "open zip" : "open");
        if (is_zip()) {
            archive_read_support_format_zip_seekable(archive_.get());
        } else {
            archive_read_support_filter_gzip(archive_.get());
            archive_read_support_format_tar(archive_.get());
        }
        if (archive_read_open_fd(archive_.get(), file_.get(), 256 * 1024) != ARCHIVE_OK) {
            fail("ZipArchive::new");
        }
    }

    bool is_zip() const { return format_ == ArchiveFormat::Zip; }

    // Null after the last entry. An entry is valid until the next call.
    archive_entry* next(std::string_view zip_step) {
        archive_entry* entry = nullptr;
        const int status = archive_read_next_header(archive_.get(), &entry);
        if (status == ARCHIVE_EOF) return nullptr;
        if (status < ARCHIVE_WARN || !archive_entry_pathname(entry)) fail(zip_step);
        return entry;
    }

    void copy_data_to(const Descriptor& file) {
        if (archive_read_data_into_fd(archive_.get(), file.get()) == ARCHIVE_OK) return;
        const int code = archive_errno(archive_.get());
        if (code == ENOSPC || code == EDQUOT || code == EFBIG) {
            throw Error("copy failed: {}", system_error_text(code));
        }
        fail("copy");
    }

private:
    [[noreturn]] void fail(std::string_view zip_step) const {
        const char* reason = archive_error_string(archive_.get());
        throw BadArchive("{} failed: {}", is_zip() ? zip_step : "tar extraction",
                         reason ? reason : "unreadable entry");
    }

    ArchiveFormat format_;
    Descriptor file_;
    std::unique_ptr<archive, decltype(&archive_read_free)> archive_{archive_read_new(),
                                                                    archive_read_free};
};

bool escapes(std::string_view path) {
    return path.starts_with('/') || std::ranges::count(split(path, '/'), "..") > 0;
}

void check_entry(archive_entry* entry, bool is_zip) {
    const std::string_view name = archive_entry_pathname(entry);
    if (archive_entry_is_encrypted(entry)) {
        throw BadArchive("zip index failed: {} is encrypted", name);
    }
    const char* link = archive_entry_hardlink(entry);
    if (!link && !is_zip) link = archive_entry_symlink(entry);
    if (escapes(name) || (link && escapes(link))) {
        throw BadArchive("{} path traversal detected: {}", is_zip ? "Zip" : "Tar", name);
    }
}

bool is_edited_by_owners(const fs::path& path) {
    return path.extension() == ".cfg" || path.extension() == ".txt";
}

// Checks every entry and returns the number of distinct top-level names.
std::size_t check_entries(Reader reader) {
    std::set<std::string> top_level;
    while (archive_entry* entry = reader.next("zip index")) {
        check_entry(entry, reader.is_zip());
        const std::string_view name = archive_entry_pathname(entry);
        if (!name.empty()) top_level.emplace(name.substr(0, name.find('/')));
    }
    return top_level.size();
}

// Writes entries through directory descriptors, so that no symbolic link can redirect a write.
class Extractor {
public:
    Extractor(const fs::path& directory, Reader& reader, bool strip_first_level)
        : directory_(directory),
          root_(open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)),
          reader_(reader),
          strip_first_level_(strip_first_level) {
        if (!root_) throw_system_error(directory.string() + ": create_dir_all");
    }

    void extract(archive_entry* entry) {
        const fs::path path = relative_path(archive_entry_pathname(entry));
        if (path.empty()) return;
        try {
            create_entry(entry, path);
        } catch (const BadArchive&) {
            throw;
        } catch (const Error& error) {
            throw Error("{}: {}", (directory_ / path).string(), error.what());
        }
    }

private:
    void create_entry(archive_entry* entry, const fs::path& path) {
        if (archive_entry_filetype(entry) == AE_IFDIR) {
            open_directory(path, "mkdir");
            return;
        }

        const Descriptor parent = open_directory(path.parent_path(), "mkdir parent");
        const std::string target = path.filename();
        if (is_edited_by_owners(path) &&
            faccessat(parent.get(), target.c_str(), F_OK, AT_SYMLINK_NOFOLLOW) == 0) {
            return;
        }
        // An existing file may belong to a running server, so it stays until the new one is
        // complete.
        const std::string temporary = ".qv-unpacking";
        unlinkat(parent.get(), temporary.c_str(), 0);
        try {
            write_entry(entry, parent, temporary);
            if (renameat(parent.get(), temporary.c_str(), parent.get(), target.c_str())) {
                throw_system_error("create file");
            }
        } catch (...) {
            unlinkat(parent.get(), temporary.c_str(), 0);
            throw;
        }
    }

    void write_entry(archive_entry* entry, const Descriptor& parent, const std::string& name) {
        const char* link_target = archive_entry_symlink(entry);
        if (const char* original = archive_entry_hardlink(entry)) {
            create_hard_link(relative_path(original), parent, name);
        } else if (link_target && !reader_.is_zip()) {
            if (symlinkat(link_target, parent.get(), name.c_str()) != 0) {
                throw_system_error("create file");
            }
        } else {
            create_file(entry, parent, name);
        }
    }

    fs::path relative_path(std::string_view name) const {
        std::vector<std::string_view> parts = split(name, '/');
        // The only entry of a zip archive may be a file at the top level.
        if (strip_first_level_ && (parts.size() > 1 || !reader_.is_zip())) {
            parts.erase(parts.begin());
        }
        fs::path path;
        for (const std::string_view part : parts) {
            if (!part.empty() && part != ".") path /= part;
        }
        return path;
    }

    // Creates the missing levels.
    Descriptor open_directory(const fs::path& path, std::string_view step) const {
        Descriptor directory(fcntl(root_.get(), F_DUPFD_CLOEXEC, 0));
        for (const fs::path& level : path) {
            if (mkdirat(directory.get(), level.c_str(), 0777) != 0 && errno != EEXIST) {
                throw_system_error(step);
            }
            Descriptor next(openat(directory.get(), level.c_str(),
                                   O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
            if (!next) throw_system_error(step);
            directory = std::move(next);
        }
        return directory;
    }

    void create_hard_link(const fs::path& original, const Descriptor& parent,
                          const std::string& name) const {
        const Descriptor from = open_directory(original.parent_path(), "mkdir parent");
        if (linkat(from.get(), original.filename().c_str(), parent.get(), name.c_str(), 0) != 0) {
            throw_system_error("create file");
        }
    }

    void create_file(archive_entry* entry, const Descriptor& parent, const std::string& name) {
        const Descriptor file(
            openat(parent.get(), name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
        if (!file) throw_system_error("create file");
        if (const char* link_target = archive_entry_symlink(entry)) {
            if (write(file.get(), link_target, std::strlen(link_target)) < 0) {
                throw_system_error("copy");
            }
            return;
        }
        reader_.copy_data_to(file);
        // The next extraction keeps this file, so a power failure must not leave half of it.
        if (is_edited_by_owners(archive_entry_pathname(entry)) && fsync(file.get()) != 0) {
            throw_system_error("copy");
        }
        if (const mode_t mode = archive_entry_perm(entry) & 0777) fchmod(file.get(), mode);
    }

    fs::path directory_;
    Descriptor root_;
    Reader& reader_;
    bool strip_first_level_;
};

}  // namespace

void validate_archive(const fs::path& archive, ArchiveFormat format) {
    const Descriptor file(open(archive.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file) throw_system_error("open");
    std::array<unsigned char, 4> magic{};
    const ssize_t count = read(file.get(), magic.data(), magic.size());
    if (count < 0) throw_system_error("read magic");
    if (count < std::ssize(magic)) throw Error("read magic failed: unexpected end of file");

    if (format == ArchiveFormat::Zip) {
        if (magic == std::array<unsigned char, 4>{'P', 'K', 3, 4}) return;
        throw Error("Not a zip archive (magic={:02x}{:02x}{:02x}{:02x})", magic[0], magic[1],
                    magic[2], magic[3]);
    }
    if (magic[0] != 0x1F || magic[1] != 0x8B) {
        throw Error("Not a gzip archive (magic={:02x}{:02x})", magic[0], magic[1]);
    }
}

void check_archive(const fs::path& archive, ArchiveFormat format) {
    const Utf8Locale locale;
    check_entries(Reader(archive, format));
}

void extract_archive(const fs::path& archive, const fs::path& directory, ArchiveFormat format,
                     const std::stop_token& stop) {
    const Utf8Locale locale;
    const std::size_t top_level_names = check_entries(Reader(archive, format));

    std::error_code error;
    fs::create_directories(directory, error);
    if (error) {
        throw Error("{}: create_dir_all failed: {}", directory.string(),
                    system_error_text(error.value()));
    }

    Reader reader(archive, format);
    Extractor extractor(directory, reader, !reader.is_zip() || top_level_names == 1);
    while (archive_entry* entry = reader.next("zip entry")) {
        if (stop.stop_requested()) throw Error("Extraction cancelled");
        extractor.extract(entry);
    }
}

}  // namespace qv::host
