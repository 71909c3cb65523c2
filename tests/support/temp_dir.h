#pragma once

#include <filesystem>
#include <string>

namespace qv::test {

// A new folder, removed with all that it holds. The folder of a process that was killed goes when
// somebody makes the next one.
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
