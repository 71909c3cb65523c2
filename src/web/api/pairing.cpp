#include "base/file.h"
#include "base/log.h"
#include "base/random.h"
#include "config/rewrite_error.h"
#include "net/certificates.h"
#include "net/sha256.h"
#include "sync/master/internal_api.h"
#include "web/route.h"

// Quick-connect: a new bot or hub trades a short-lived token for its certificate. The token lives
// only in the [master] table of the configuration file.
namespace qv::web {
namespace {

enum class ClientKind { Server, Hub };

constexpr auto words(ClientKind) {
    return std::to_array<std::string_view>({"server", "hub"});
}

struct EnableRequest {
    std::uint64_t expiry_minutes = 30;

    QV_RECORD(EnableRequest,
              QV_FIELD(expiry_minutes).defaulted());
};

struct EnableResponse {
    std::string token;
    std::string expires_at;
    std::string connect_command;

    QV_RECORD(EnableResponse,
              QV_FIELD(token).secret(),
              QV_FIELD(expires_at),
              QV_FIELD(connect_command).secret());
};

struct PairRequest {
    std::string token;
    std::string server_name;
    ClientKind client_kind = ClientKind::Server;
    std::string address = "0.0.0.0";
    std::uint16_t port = 0;

    QV_RECORD(PairRequest,
              QV_FIELD(token).secret(),
              QV_FIELD(server_name),
              QV_FIELD(client_kind).defaulted(),
              QV_FIELD(address).defaulted(),
              QV_FIELD(port).defaulted());
};

struct PairResponse {
    std::int64_t server_id = 0;  // the hub's id when a hub was paired
    std::optional<std::int64_t> hub_id;
    std::string ca_cert;
    std::string client_cert;
    std::string client_key;
    std::string master_sync_url;

    QV_RECORD(PairResponse,
              QV_FIELD(server_id),
              QV_FIELD(hub_id).omit_absent(),
              QV_FIELD(ca_cert),
              QV_FIELD(client_cert),
              QV_FIELD(client_key).secret(),
              QV_FIELD(master_sync_url));
};

// As rewrite_config(), with the failed step in the error's message.
void rewrite_naming_step(const std::string& path, const std::function<void(Json&)>& change) try {
    rewrite_config(path, change);
} catch (const RewriteError& error) {
    using enum RewriteError::Step;
    if (error.step == Read) throw Error("read config: {}", error.what());
    if (error.step == Write) throw Error("write config: {}", error.what());
    throw Error("parse config: {}", error.what());
}

// Without a token, quick-connect is switched off.
void persist_quick_connect(const Call& call, const std::optional<std::string>& token,
                           const std::optional<std::string>& expiry) {
    or_fail(500, "Failed to persist config: ", [&] {
        rewrite_naming_step(call.app.config_path, [&](Json& file) {
            if (!file.contains("master") || !file["master"].is_object()) {
                if (token) throw Error("the file has no [master] table");
                return;
            }
            Json& master = file["master"];
            master["quick_connect_enabled"] = token.has_value();
            master["quick_connect_token"] = or_null(token);
            master["quick_connect_expiry"] = or_null(expiry);
        });
    });
}

std::string expiry_text(std::uint64_t minutes) {
    const Time start = now();
    const auto most = std::chrono::duration_cast<std::chrono::minutes>(Time::max() - start);
    if (std::cmp_less(minutes, most.count())) {
        std::string text = rfc3339_offset(start + std::chrono::minutes(minutes));
        // An expiry that does not read back would never take effect.
        if (parse_rfc3339(text)) return text;
    }
    throw Failure(400, "expiry_minutes is too large");
}

Response enable_pairing(const Call& call) {
    const auto body = call.body<EnableRequest>();
    const QuorvaneConfig& config = call.app.config;
    if (!config.master) throw Failure(400, "Quick-connect is only available in master mode");
    if (config.master->ca_cert.empty() || config.master->ca_key.empty()) {
        throw Failure(400, "Master CA is not configured. Run the master setup first.");
    }

    const std::string token = random_text(32);
    const std::string expiry = expiry_text(body.expiry_minutes);
    persist_quick_connect(call, token, expiry);
    log::info("Quick-connect pairing enabled", {{"expiry_minutes", body.expiry_minutes}});
    call.audit("pairing_enabled", "Quick-connect enabled for {} minutes", body.expiry_minutes);
    return json(EnableResponse{token, expiry,
                               fmt::format("Quick-connect key: {}  |  Master: {}:{}", token,
                                           config.server.public_ip, config.web.port)});
}

Response disable_pairing(const Call& call) {
    persist_quick_connect(call, std::nullopt, std::nullopt);
    log::info("Quick-connect pairing disabled");
    call.audit("pairing_disabled", "Quick-connect disabled");
    return json({{"ok", true}});
}

// [master] as the file has it now.
MasterSection read_master_section(const Call& call) {
    std::optional<MasterSection> master;
    try {
        master = QuorvaneConfig::from_file(call.app.config_path).master;
    } catch (const Error& error) {
        log::error("Failed to read server configuration", {{"error", error.what()}});
        throw Failure(500, "Failed to read server configuration");
    }
    if (!master) throw Failure(400, "Server is not running in master mode");
    return *std::move(master);
}

void check_token(const MasterSection& master, const PairRequest& request) {
    if (!master.quick_connect_enabled) {
        throw Failure(403, "Quick-connect is not enabled on this server");
    }
    const std::string expected = master.quick_connect_token.value_or("");
    if (expected.empty()) throw Failure(403, "No quick-connect token configured");
    if (!net::constant_time_equal(request.token, expected)) {
        log::warn("Quick-connect pairing failed: invalid token",
                  {{"address", logged_part(request.address)}});
        throw Failure(401, "Invalid quick-connect token");
    }
    const auto expiry = parse_rfc3339(master.quick_connect_expiry.value_or(""));
    if (expiry && now() > *expiry) throw Failure(401, "Quick-connect token has expired");
}

template <class Row>
Row paired_row(const PairRequest& request, const std::string& fingerprint) {
    Row row;
    row.name = request.server_name;
    row.address = request.address;
    row.status = "online";
    row.last_seen = now();
    row.cert_fingerprint = fingerprint;
    return row;
}

Storage::Id save_row(Storage& storage, const PairRequest& request, const std::string& fingerprint) {
    if (request.client_kind == ClientKind::Hub) {
        return or_fail(500, "Failed to register hub: ", [&] {
            return storage.save_hub(paired_row<Hub>(request, fingerprint));
        });
    }
    auto server = paired_row<GameServer>(request, fingerprint);
    server.port = request.port;
    server.config_version = 1;
    return or_fail(500, "Failed to register server: ", [&] { return storage.save_server(server); });
}

void record_pairing(const Call& call, const PairRequest& request, const PairResponse& paired) {
    const bool is_hub = paired.hub_id.has_value();
    log::info("Client paired via quick-connect",
              {{"server_id", paired.server_id},
               {"hub_id", is_hub ? fmt::format("Some({})", *paired.hub_id) : "None"},
               {"kind", is_hub ? "Hub" : "Server"},
               {"server_name", request.server_name},
               {"address", request.address}});
    const bool is_pending = request.address == "0.0.0.0" && request.port == 0;
    call.audit(
        is_hub ? "hub_paired" : "client_paired",
        "{} '{}' ({}) paired via quick-connect, assigned id={}", is_hub ? "Hub" : "Client",
        request.server_name,
        is_pending ? "pending configuration" : fmt::format("{}:{}", request.address, request.port),
        paired.server_id);
}

Response pair_client(const Call& call) {
    const auto request = call.body<PairRequest>();
    const MasterSection master = read_master_section(call);
    check_token(master, request);

    const bool is_hub = request.client_kind == ClientKind::Hub;
    const std::string ca_cert =
        or_fail(500, "Failed to read CA cert: ", [&] { return read_file(master.ca_cert); });
    const std::string ca_key =
        or_fail(500, "Failed to read CA key: ", [&] { return read_file(master.ca_key); });
    const net::CertFiles minted = or_fail(500, "Failed to generate client cert: ", [&] {
        return net::generate_client_cert(ca_cert, ca_key,
                                         (is_hub ? "hub:" : "") + request.server_name);
    });

    const Storage::Id id = save_row(call.storage(), request, minted.fingerprint);
    const PairResponse paired{id,
                              is_hub ? std::optional(id) : std::nullopt,
                              ca_cert,
                              minted.cert_pem,
                              minted.key_pem,
                              sync::master_sync_url(call.app.config.server.public_ip, master)};
    record_pairing(call, request, paired);
    return json(paired);
}

}  // namespace

RouteTable pairing_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"POST", "/pairing/enable", AdminOnly, enable_pairing, "Create a quick-connect token"},
        {"POST", "/pairing/disable", AdminOnly, disable_pairing, "Revoke the quick-connect token"},
        {"POST", "/pairing/pair", Anyone, pair_client,
         "Exchange the quick-connect token for a bot's or hub's certificate"},
    };
    return routes;
}

}  // namespace qv::web
