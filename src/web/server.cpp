#include "web/server.h"

#include <utility>

#include "base/log.h"
#include "base/password.h"
#include "base/random.h"
#include "base/thread.h"
#include "net/listen.h"
#include "web/app_state.h"
#include "web/first_account.h"
#include "web/router.h"

namespace qv::web {

net::ServerOptions listener_options(std::string address) {
    return {.name = "web",
            .address = std::move(address),
            .connection_limit = 1024,
            .buffer_limit = 16 * 1024 * 1024};
}

void start_server(const Services& services, std::stop_token stop) {
    const WebSection& settings = services.config.web;
    const std::string secret = settings.jwt_secret.value_or("");
    LiveFeed live_feed(services.live_events, services.bot);
    const AppState app{.config = services.config,
                       .config_path = services.config_path,
                       .storage = services.storage,
                       .bot_context = services.bot,
                       .master = services.master,
                       .tokens = Tokens(secret.empty() ? Tokens::random_secret() : secret),
                       .live_feed = live_feed,
                       .dummy_password_hash = hash_password(random_text(20))};
    ensure_first_account(app);
    app.fix_runner.fail_interrupted_jobs();

    const Router router(app);
    const std::string address = net::address_text(settings.bind_address, settings.port);
    const net::HttpServer server(listener_options(address), [&](const net::Request& request) {
        return router.handle(request);
    });
    app.listening_port = server.port();
    log::info("Web interface started", {{"address", address}, {"port", server.port()}});
    sleep_for(std::chrono::nanoseconds::max(), stop);
}

}  // namespace qv::web
