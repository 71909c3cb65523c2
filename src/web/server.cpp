#include "web/server.h"

#include <utility>

#include "base/log.h"
#include "base/password.h"
#include "base/random.h"
#include "net/listen.h"
#include "web/first_account.h"

namespace qv::web {
namespace {

Tokens make_tokens(const WebSection& settings) {
    const std::string secret = settings.jwt_secret.value_or("");
    return Tokens(secret.empty() ? Tokens::random_secret() : secret);
}

}  // namespace

net::ServerOptions listener_options(std::string address) {
    return {.name = "web",
            .address = std::move(address),
            .connection_limit = 1024,
            .buffer_limit = 16 * 1024 * 1024};
}

Server::Server(const Dependencies& dependencies)
    : live_feed_(dependencies.bot),
      app_{.config = dependencies.config,
           .config_path = dependencies.config_path,
           .storage = dependencies.storage,
           .bot_context = dependencies.bot,
           .master = dependencies.master,
           .tokens = make_tokens(dependencies.config.web),
           .live_feed = live_feed_,
           .dummy_password_hash = hash_password(random_text(20))},
      router_(app_) {
    ensure_first_account(app_);
    app_.fix_runner.fail_interrupted_jobs();

    const WebSection& settings = app_.config.web;
    const std::string address = net::address_text(settings.bind_address, settings.port);
    listener_.emplace(listener_options(address),
                      [this](const net::Request& request) { return router_.handle(request); });
    app_.listening_port = port();
    log::info("Web interface started", {{"address", address}, {"port", port()}});
}

}  // namespace qv::web
