#pragma once

#include <sched.h>
#include <sys/mount.h>

#include <fstream>
#include <string>

#include "support/temp_dir.h"

namespace qv::test {

// Replaces /etc/hosts for this thread and those that it starts. Needs root.
class HostsFile {
public:
    explicit HostsFile(const std::string& text) {
        write(text);
        is_in_use_ = ::unshare(CLONE_NEWNS) == 0 &&
                     ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                     ::mount(path_.c_str(), "/etc/hosts", nullptr, MS_BIND, nullptr) == 0;
    }
    ~HostsFile() {
        if (is_in_use_) ::umount2("/etc/hosts", MNT_DETACH);
    }
    HostsFile(const HostsFile&) = delete;
    HostsFile& operator=(const HostsFile&) = delete;

    bool is_in_use() const { return is_in_use_; }
    void write(const std::string& text) const { std::ofstream(path_) << text; }

private:
    const TempDir directory_;
    const std::string path_ = directory_ / "hosts";
    bool is_in_use_ = false;
};

}  // namespace qv::test
