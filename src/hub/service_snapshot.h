#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "host/systemd.h"

namespace qv::hub {

// An installed service as it is now, so that a failed repetition of its installation can be undone.
class ServiceSnapshot {
public:
    // Reads those of the files that exist, the drop-in and the unit's process id.
    ServiceSnapshot(std::string unit, host::DropIn drop_in,
                    const std::vector<std::filesystem::path>& files);

    // Puts back what has changed. A unit that was running is restarted if it has another process
    // now, and one that was not is stopped. What did not exist stays as it is. Throws Error.
    void restore() const;

private:
    std::string unit_;
    host::DropIn drop_in_;
    std::optional<std::string> drop_in_text_;
    std::optional<std::uint32_t> pid_;
    std::map<std::filesystem::path, std::string> files_;
};

}  // namespace qv::hub
