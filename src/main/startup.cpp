#include "main/startup.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <CLI/CLI.hpp>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <exception>

#include "base/log.h"

namespace qv {

void prepare_standard_streams() {
    std::signal(SIGPIPE, SIG_IGN);
    for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
        // The new descriptor gets the lowest free number.
        if (::fcntl(stream, F_GETFD) < 0) ::open("/dev/null", O_RDWR);
    }
}

CommandLine read_command_line(int argc, char** argv) {
    CommandLine arguments;
    std::string mode(record::word(arguments.mode));

    CLI::App app("Game server administration bot", "quorvane");
    app.add_option("CONFIG", arguments.config, "Path to the configuration file")
        ->type_name("")
        ->capture_default_str();
    app.add_option("--mode", mode, "Run mode: standalone (default), master, or client")
        ->type_name("MODE")
        ->capture_default_str();
    app.add_flag("--build-hash", arguments.build_hash, "Print the build hash and exit")
        ->disable_flag_override();

    try {
        app.parse(argc, argv);
        arguments.mode = parse_run_mode(mode);
        return arguments;
    } catch (const CLI::CallForHelp&) {
        fmt::print("{}", app.help());
        std::exit(0);
    } catch (const std::exception& error) {
        fmt::print(stderr,
                   "error: {}\n"
                   "Usage: quorvane [OPTIONS] [CONFIG]\n"
                   "Run with --help for more information.\n",
                   error.what());
        std::exit(2);
    }
}

QuorvaneConfig load_config(const CommandLine& arguments) {
    const std::string_view mode = record::word(arguments.mode);
    log::info("Run mode", {{"mode", mode}});

    QuorvaneConfig config;
    try {
        config = QuorvaneConfig::from_file(arguments.config);
    } catch (const std::exception& error) {
        log::error("Failed to load configuration",
                   {{"path", arguments.config}, {"error", error.what()}});
        fmt::print(stderr,
                   "ERROR: Could not load config file '{}': {}\n"
                   "Usage: quorvane [--mode standalone|master|client] [config.toml]\n",
                   arguments.config, error.what());
        std::exit(1);
    }
    log::info("Configuration loaded", {{"bot", config.quorvane.bot_name}});

    try {
        config.validate_for_mode(arguments.mode);
    } catch (const std::exception& error) {
        log::error("Configuration validation failed", {{"mode", mode}, {"error", error.what()}});
        fmt::print(stderr, "ERROR: {}\n", error.what());
        std::exit(1);
    }
    return config;
}

}  // namespace qv
