#include <algorithm>

#include "base/error_prefix.h"
#include "base/file.h"
#include "base/log.h"
#include "gamefiles/paths.h"
#include "host/game_units.h"
#include "host/install_layout.h"
#include "host/install_state.h"
#include "host/ports.h"
#include "sync/handlers/handlers.h"
#include "sync/handlers/wizard.h"

namespace qv::sync {
namespace {

WizardContext wizard_context(const HandlerContext& context) {
    return WizardContext::from_config(context.config_path, context.server_name);
}

response::InstallComplete install_game_files(const std::string& directory, HandlerContext& context,
                                             const std::stop_token& stop) {
    gamefiles::reject_nul(directory);
    host::download_and_extract_game(context.environment.mirrors, directory, std::nullopt, stop);
    context.install_job.set_stage("configuring", 90);
    try {
        host::create_game_log(directory);
    } catch (const Error& error) {
        // The game server creates it too.
        log::debug("Could not create the game log", {{"error", error.what()}});
    }
    log::info("UrT 4.3 dedicated server installation complete", {{"path", directory}});
    return {.install_path = directory, .game_log = host::game_log_path(directory)};
}

std::uint16_t first_bindable_game_port() {
    for (std::uint16_t port = host::first_game_port; port < 28000; ++port) {
        if (!host::bind_error(PortKind::Udp, port)) return port;
    }
    return host::first_game_port;
}

PortProbeResult probe_port(PortKind kind, std::uint16_t port,
                           const std::vector<host::Listener>& listeners) {
    const auto listener = std::ranges::find(listeners, port, &host::Listener::port);
    const bool listed = listener != listeners.end();
    const auto error = host::bind_error(kind, port);

    std::string detail = "available";
    if (listed) {
        detail = listener->line;
    } else if (error) {
        detail = fmt::format("{} bind failed: {}", kind == PortKind::Tcp ? "TCP" : "UDP", *error);
    }
    return {port, !listed && !error, listed, !error, detail};
}

std::string installed_unit(const HandlerContext& context) {
    const auto state = host::read_install_state(wizard_context(context).state_file);
    if (!state || !state->configured) {
        throw Error("No configured game server on this client — run the install wizard first.");
    }
    if (!state->service_name) {
        throw Error(
            "This install is not managed by systemd. Re-run the wizard with 'Register systemd "
            "service' enabled to manage it from the UI.");
    }
    return *state->service_name;
}

}  // namespace

response::InstallStarted handle(const request::InstallGameServer& request,
                                HandlerContext& context) {
    context.install_job.start("downloading", 5, [request, &context](const std::stop_token& stop) {
        return install_game_files(expand_home(request.install_path), context, stop);
    });
    return {};
}

response::InstallStarted handle(const request::InstallGameServerWizard& request,
                                HandlerContext& context) {
    const WizardContext wizard = wizard_context(context);
    context.install_job.start(
        "starting", 2, [request, wizard, &context](const std::stop_token& stop) {
            return run_wizard_install(request.params, wizard, context.environment,
                                      context.install_job, stop);
        });
    return {};
}

ClientResponse handle(const request::InstallStatus&, HandlerContext& context) {
    return context.install_job.status();
}

response::InstallDefaults handle(const request::SuggestInstallDefaults&, HandlerContext& context) {
    const WizardContext wizard = wizard_context(context);
    return {.state = host::read_install_state(wizard.state_file),
            .suggested_install_path = wizard.home / ("urbanterror-" + wizard.slug),
            .suggested_port = first_bindable_game_port(),
            .suggested_slug = wizard.slug,
            .suggested_server_name = wizard.server_name,
            .scaffolding_present = host::has_game_template(context.environment.unit_dir)};
}

response::PortReport handle(const request::DetectPorts& request, HandlerContext&) {
    const auto listeners = host::list_listeners(request.kind);
    response::PortReport report{request.kind, {}};
    for (const std::uint16_t port : request.ports) {
        report.results.push_back(probe_port(request.kind, port, listeners));
    }
    return report;
}

response::GameServerServiceStatus handle(const request::GameServerService& request,
                                         HandlerContext& context) {
    const std::string unit = installed_unit(context);
    const std::string verb(record::word(request.action));
    if (request.action != ServiceAction::Status) {
        with_error_prefix("systemctl " + verb + " failed", [&] { host::systemctl(verb, unit); });
    }
    const host::UnitStatus status = host::unit_status(unit);
    return {unit, verb, status.active, status.enabled, status.excerpt};
}

}  // namespace qv::sync
