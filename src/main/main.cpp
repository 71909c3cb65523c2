#include <fmt/format.h>
#include <openssl/crypto.h>

#include <cstdio>
#include <exception>
#include <string>

#include "base/build_id.h"
#include "base/error.h"
#include "base/log.h"
#include "main/run_modes.h"
#include "main/startup.h"
#include "model/fleet.h"
#include "update/update_loop.h"

int main(int argc, char** argv) try {
    // A thread may still be connecting to a database server when the process ends, so OpenSSL must
    // not free its data then.
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
    qv::prepare_standard_streams();
    qv::log::start();
    qv::log::info(fmt::format("Quorvane v{} (build {})", qv::version(), qv::build_hash()));
    qv::log::info(std::string(52, '='));

    const qv::CommandLine arguments = qv::read_command_line(argc, argv);
    if (arguments.build_hash) {
        fmt::print("{}\n", qv::build_hash());
        return 0;
    }

    const qv::QuorvaneConfig config = qv::load_config(arguments);
    qv::update::startup_update_check(config.update);
    switch (arguments.mode) {
        case qv::RunMode::Standalone:
            qv::run_standalone(config, arguments.config);
            break;
        case qv::RunMode::Master:
            qv::run_master(config, arguments.config);
            break;
        case qv::RunMode::Client:
            qv::run_client(config, arguments.config);
            break;
        case qv::RunMode::Hub:
            qv::run_hub(config, arguments.config);
            break;
    }
    return 0;
} catch (const std::exception& error) {
    fmt::print(stderr, "Error: {}\n", error.what());
    return 1;
}
