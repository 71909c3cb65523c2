#include "base/restart.h"

#include "base/critical_section.h"
#include "base/log.h"
#include "base/thread.h"
#include "web/route.h"

namespace qv::web {
namespace {

// Long enough for the response to reach the browser.
constexpr std::chrono::milliseconds restart_delay(500);

Response restart_bot(const Call& call) {
    call.audit("bot_restart", "Bot restart triggered via web UI");
    log::info(fmt::format("Bot restart requested via web UI by user {}", call.claims.user_id));

    call.app.background_tasks.start("restart", [](const std::stop_token& stop) {
        if (!sleep_for(restart_delay, stop) || !wait_for_critical_sections(stop)) return;
        try {
            restart_process();
        } catch (const Error& error) {
            log::error("Restart failed, the process goes on", {{"error", error.what()}});
        }
    });
    return json({{"message", "Bot is restarting..."}, {"status", "ok"}});
}

}  // namespace

RouteTable restart_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"POST", "/server/restart", AdminOnly, restart_bot, "Restart this process"},
    };
    return routes;
}

}  // namespace qv::web
