#pragma once

#include <string>

#include "config/config.h"

// Command-line parsing and configuration loading.
namespace qv {

struct CommandLine {
    std::string config = "quorvane.toml";
    RunMode mode = RunMode::Standalone;
    bool build_hash = false;
};

// Lets the process outlive the readers of its output: writing to them then fails without a signal.
// Opens /dev/null for standard streams that are closed, or a socket would take their number.
void prepare_standard_streams();

// Exits with status 0 after printing help, and with status 2 and the usage on standard error for
// invalid arguments.
CommandLine read_command_line(int argc, char** argv);

// Loads the file and validates it for the run mode. On error it exits with status 1, reporting to
// both the log and standard error, which no log filter hides.
QuorvaneConfig load_config(const CommandLine& arguments);

}  // namespace qv
