#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "host/systemd.h"
#include "record/table.h"

// Operations of several steps report each step to the operator instead of throwing.
namespace qv::hub {

struct Step {
    std::string step;
    bool ok = false;
    std::string message;

    QV_RECORD(Step,
              QV_FIELD(step),
              QV_FIELD(ok),
              QV_FIELD(message));
};

using Steps = std::vector<Step>;

bool all_ok(const Steps& steps);

Step daemon_reload_step();

// Both log a failure at WARN with the text `warning`.
Step remove_drop_in_step(std::string name, const host::DropIn& drop_in, std::string_view warning);
Step remove_directory_step(std::string name, const std::filesystem::path& directory,
                           std::string_view warning);

}  // namespace qv::hub
