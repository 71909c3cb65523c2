#include "host/ports.h"

#include <arpa/inet.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>

#include "base/descriptor.h"
#include "base/error.h"
#include "base/process.h"
#include "base/text.h"

namespace qv::host {
namespace {

// The port of the first column that has one: "0.0.0.0:27960" has, the peer "0.0.0.0:*" has not.
std::optional<std::uint16_t> parse_listen_port(std::string_view line) {
    for (const std::string_view column : words(line)) {
        const auto colon = column.rfind(':');
        if (colon == std::string_view::npos) continue;
        const auto port = parse_number<std::uint16_t>(column.substr(colon + 1));
        if (port > 0) return port;
    }
    return std::nullopt;
}

std::string run_ss(std::optional<sync::PortKind> kind) {
    const char* options = "-Hltunp";
    if (kind) options = kind == sync::PortKind::Udp ? "-Hlunp" : "-Hlntp";
    try {
        const ProcessResult result = run_process({"ss", options});
        return result.status == 0 ? repair_utf8(result.output) : "";
    } catch (const Error&) {
        return "";  // the bind attempts still find the ports that are in use
    }
}

std::uint16_t saturating_add(std::uint16_t port, int distance) {
    return static_cast<std::uint16_t>(std::min(port + distance, 65535));
}

}  // namespace

std::optional<std::string> bind_error(sync::PortKind kind, std::uint16_t port,
                                      const std::string& address) {
    sockaddr_in endpoint{};
    endpoint.sin_family = AF_INET;
    endpoint.sin_port = htons(port);
    if (inet_pton(AF_INET, address.c_str(), &endpoint.sin_addr) != 1) {
        return system_error_text(EAFNOSUPPORT);
    }

    const bool tcp = kind == sync::PortKind::Tcp;
    const int on = 1;
    const Descriptor probe(socket(AF_INET, (tcp ? SOCK_STREAM : SOCK_DGRAM) | SOCK_CLOEXEC, 0));
    if (!probe || (tcp && setsockopt(probe.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0) ||
        bind(probe.get(), reinterpret_cast<const sockaddr*>(&endpoint), sizeof endpoint) != 0 ||
        (tcp && listen(probe.get(), 128) != 0)) {
        return system_error_text(errno);
    }
    return std::nullopt;
}

bool Listener::is_owned_by(std::uint32_t pid) const {
    // The owners look like: users:(("name",pid=12,fd=3),("name",pid=13,fd=3))
    bool found = false;
    for (const std::string_view field : split(line, ',')) {
        if (!field.starts_with("pid=")) continue;
        if (parse_number<std::uint32_t>(field.substr(4)) != pid) return false;
        found = true;
    }
    return found;
}

std::vector<Listener> list_listeners(std::optional<sync::PortKind> kind) {
    const std::string output = run_ss(kind);
    std::vector<Listener> listeners;
    for (const std::string_view line : lines(output)) {
        if (const auto port = parse_listen_port(line)) {
            listeners.push_back({*port, std::string(trim(line))});
        }
    }
    return listeners;
}

NearPorts::NearPorts(std::uint16_t preferred)
    : first(saturating_add(preferred, 1)), last(saturating_add(preferred, 50)) {}

GamePorts::GamePorts(std::vector<Listener> listeners, std::vector<SiblingInstance> instances,
                     std::string slug, std::optional<std::uint32_t> own_pid)
    : listeners_(std::move(listeners)),
      instances_(std::move(instances)),
      slug_(std::move(slug)),
      own_pid_(own_pid) {}

std::optional<std::string> GamePorts::conflict(std::uint16_t port) const {
    if (port == 0) return "Port 0 is not a valid game port.";

    bool held_by_own_process = false;
    for (const Listener& listener : listeners_) {
        if (listener.port != port) continue;
        if (!own_pid_ || !listener.is_owned_by(*own_pid_)) {
            return fmt::format("Port {} is already in use by another process: {}", port,
                               listener.line);
        }
        held_by_own_process = true;
    }
    for (const SiblingInstance& instance : instances_) {
        if (instance.port == port && instance.slug != slug_) {
            return fmt::format(
                "UDP port {} is already claimed by managed instance 'urt@{}.service'.", port,
                instance.slug);
        }
    }
    if (held_by_own_process) return std::nullopt;

    // The wildcard address conflicts with a socket on any local address.
    if (const auto error = bind_error(sync::PortKind::Udp, port)) {
        return fmt::format("UDP port {} bind failed: {}", port, *error);
    }
    return std::nullopt;
}

std::optional<std::uint16_t> GamePorts::pick(std::uint16_t preferred) const {
    if (!conflict(preferred)) return preferred;
    const auto others = suggest(preferred, 1);
    return others.empty() ? std::nullopt : std::optional(others.front());
}

std::vector<std::uint16_t> GamePorts::suggest(std::uint16_t preferred, std::size_t count) const {
    std::vector<std::uint16_t> found;
    const auto search = [&](int first, int last) {
        for (int number = first; number <= last && found.size() < count; ++number) {
            const auto port = static_cast<std::uint16_t>(number);
            if (port == preferred || std::ranges::count(found, port) > 0) continue;
            if (!conflict(port)) found.push_back(port);
        }
    };
    if (preferred != 0) {
        const NearPorts near(preferred);
        search(near.first, near.last);
    }
    search(first_game_port, last_game_port);
    return found;
}

}  // namespace qv::host
