#include "hub/service_snapshot.h"

#include "base/file.h"

namespace qv::hub {

ServiceSnapshot::ServiceSnapshot(std::string unit, host::DropIn drop_in,
                                 const std::vector<std::filesystem::path>& files)
    : unit_(std::move(unit)),
      drop_in_(std::move(drop_in)),
      drop_in_text_(drop_in_.read()),
      pid_(host::main_pid(unit_)) {
    for (const auto& path : files) {
        if (auto text = try_read_file(path)) files_[path] = *std::move(text);
    }
}

void ServiceSnapshot::restore() const {
    for (const auto& [path, text] : files_) {
        if (try_read_file(path) != text) replace_file(path, text, 0600);
    }
    if (!drop_in_text_) return;
    if (drop_in_.read() != drop_in_text_) {
        drop_in_.write(*drop_in_text_);
        host::daemon_reload();
    }
    if (host::main_pid(unit_) != pid_) host::systemctl(pid_ ? "restart" : "stop", unit_);
}

}  // namespace qv::hub
