#pragma once

#include <filesystem>
#include <string_view>

#include "base/descriptor.h"

namespace qv {

// A new file with mode 0600 that is removed on destruction unless it was renamed. All operations
// throw Error with the system's message.
class TemporaryFile {
public:
    // Fails if the path exists.
    explicit TemporaryFile(std::filesystem::path path);
    // With a random hidden name.
    static TemporaryFile in(const std::filesystem::path& directory);
    ~TemporaryFile();
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;

    const std::filesystem::path& path() const { return path_; }
    int descriptor() const { return file_.get(); }

    void write(std::string_view data);
    // Sets the mode, syncs the content to disk and closes the file.
    void finish(int mode);
    // Replaces the target atomically. Call finish() first if the content must survive a crash.
    void rename_to(const std::filesystem::path& target);
    // As rename_to(), but returns false and changes nothing when the target exists.
    bool rename_if_absent(const std::filesystem::path& target);

private:
    std::filesystem::path path_;
    Descriptor file_;
};

}  // namespace qv
