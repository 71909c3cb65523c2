#pragma once

#include <filesystem>
#include <string>

namespace qv::test {

// A temporary directory, removed recursively on destruction. Directories left by killed processes
// are removed when the next one is created.
class TempDir {
public:
    TempDir();
    ~TempDir();
    TempDir(const TempDir&) = delete;
    TempDir& operator=(const TempDir&) = delete;

    const std::filesystem::path& path() const { return path_; }
    std::filesystem::path operator/(const std::filesystem::path& name) const {
        return path_ / name;
    }

private:
    std::filesystem::path path_;
};

}  // namespace qv::test
