#include "web/changed_settings.h"

#include <array>

#include "base/error_prefix.h"
#include "base/password.h"
#include "base/text.h"
#include "config/rewrite_error.h"
#include "config/toml_text.h"
#include "net/listen.h"
#include "plugins/catalog.h"
#include "rcon/socket_address.h"
#include "storage/create_storage.h"

namespace qv::web {
namespace {

constexpr auto trimmed_keys =
    std::to_array<std::string_view>({"server.public_ip", "server.rcon_ip", "server.game_log",
                                     "quorvane.database", "web.bind_address", "update.url"});

Json::json_pointer setting_pointer(std::string_view key) {
    return Json::json_pointer("/" + replace_all(key, ".", "/"));
}

// The value of "table.key"; null if there is none.
Json setting_at(const Json& file, std::string_view key) {
    const auto pointer = setting_pointer(key);
    return file.contains(pointer) ? file[pointer] : Json();
}

// Writing out a default is not a change. Of the checked keys, only those of [web] have defaults.
Json with_defaults(const Json& file) {
    Json result = {{"web", record::to_value(WebSection{})}};
    result.merge_patch(file);
    return result;
}

QuorvaneConfig load_document(const Json& file) try {
    return QuorvaneConfig::from_text(toml_text(file));
} catch (const Error& error) {
    throw RewriteError(RewriteError::Step::Validate, error.what());
}

template <class Check>
void check_setting(std::string_view key, Check&& check) try {
    check();
} catch (const Error& error) {
    throw InvalidSetting(fmt::format("{}: {}", key, error.what()));
}

void check_rcon_host(const ServerSection& server) {
    const std::string host = server.effective_rcon_ip();
    with_error_prefix(fmt::format("'{}' is not an IP address or a known host name", host),
                      [&] { resolve_host_port(host, server.effective_rcon_port()); });
}

void try_listening(const std::string& address) {
    with_error_prefix(fmt::format("cannot listen on '{}'", address),
                      [&] { net::bind_reuse(address); });
}

void check_listen_host(const std::string& host) {
    with_error_prefix(fmt::format("'{}' is not an IP address of this machine", host),
                      [&] { net::bind_reuse(net::address_text(host, 0)); });
}

void check_listen_port(const AppState& app, const QuorvaneConfig& config) {
    const std::string address = net::address_text(config.web.bind_address, config.web.port);
    const auto overlaps = [&](const std::string& host, std::uint16_t port) {
        return net::addresses_overlap(address, net::address_text(host, port));
    };
    if (app.master && config.master && overlaps(config.master->bind_address, config.master->port)) {
        throw Error("the master needs port {} for its bots and hubs", config.web.port);
    }
    // The restart frees the address that this process listens on.
    if (!overlaps(app.config.web.bind_address, app.listening_port)) try_listening(address);
}

}  // namespace

void trim_changed_settings(const Json& before, Json& after) {
    for (const std::string_view key : trimmed_keys) {
        const Json value = setting_at(after, key);
        if (!value.is_string() || value == setting_at(before, key)) continue;
        after[setting_pointer(key)] = trim(value.get_ref<const std::string&>());
    }
}

void check_changed_settings(const AppState& app, const Json& before, const Json& after) {
    const auto changed = [&](std::string_view key) {
        return setting_at(with_defaults(before), key) != setting_at(with_defaults(after), key);
    };
    if (before == after) return;
    const QuorvaneConfig config = load_document(after);

    // A master has no game server of its own.
    const char* const rcon_key = config.server.rcon_ip ? "server.rcon_ip" : "server.public_ip";
    if (!app.master && changed(rcon_key)) {
        check_setting(rcon_key, [&] { check_rcon_host(config.server); });
    }
    if (changed("quorvane.database")) {
        check_setting("quorvane.database", [&] { check_storage(config.quorvane.database); });
    }

    check_setting("plugins", [&] {
        check_changed_plugins(setting_at(before, "plugins"), setting_at(after, "plugins"));
    });

    const WebSection& web = config.web;
    if (web.admin_password && changed("web.admin_password")) {
        check_setting("web.admin_password",
                      [&] { hash_password(*web.admin_password, app.password_cost); });
    }
    const bool changed_host = changed("web.bind_address");
    if (web.enabled && (changed_host || changed("web.port") || changed("web.enabled"))) {
        check_setting("web.bind_address", [&] { check_listen_host(web.bind_address); });
        check_setting(changed_host && !changed("web.port") ? "web.bind_address" : "web.port",
                      [&] { check_listen_port(app, config); });
    }
}

}  // namespace qv::web
