#pragma once

#include <string>

#include "config/config.h"

// From the arguments of the process to a configuration that its run mode can use.
namespace qv {

struct CommandLine {
    std::string config = "quorvane.toml";
    RunMode mode = RunMode::Standalone;
    bool build_hash = false;
};

// Ends the process when help was asked for (status 0) and when the arguments do not read (status 2,
// with the reason and the usage on standard error).
CommandLine read_command_line(int argc, char** argv);

// Loads the file and checks it for the run mode. A error ends the process with status 1, told both
// in the log and on standard error, which no log filter hides.
QuorvaneConfig load_config(const CommandLine& given);

}  // namespace qv
