#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "host/game_units.h"
#include "sync/protocol/installation.h"

namespace qv::host {

// The range that game ports are taken from when the requested port and its neighbours are in use.
inline constexpr std::uint16_t first_game_port = 27960;
inline constexpr std::uint16_t last_game_port = 28050;

// Binds the port on an IPv4 address of this host and releases it. Returns the system's error text
// when that fails.
std::optional<std::string> bind_error(sync::PortKind kind, std::uint16_t port,
                                      const std::string& address = "0.0.0.0");

// A listening socket as `ss` reports it.
struct Listener {
    std::uint16_t port = 0;
    std::string line;

    // False when other processes share the socket or `ss` may not show its owner.
    bool is_owned_by(std::uint32_t pid) const;
};

// Without an argument, those of both transports. Empty when `ss` cannot be run.
std::vector<Listener> list_listeners(std::optional<sync::PortKind> kind = {});

// The 50 ports above a preferred one, as far as they exist.
struct NearPorts {
    explicit NearPorts(std::uint16_t preferred);

    std::uint16_t first;
    std::uint16_t last;
};

// Decides which UDP ports a game server may use, from one snapshot of the host's listeners and
// drop-ins and a bind attempt for each port.
class GamePorts {
public:
    // `slug` names the server that asks: the port in its own drop-in is not reserved against it,
    // nor is a port that only `own_pid` holds.
    GamePorts(std::vector<Listener> listeners, std::vector<SiblingInstance> instances,
              std::string slug = {}, std::optional<std::uint32_t> own_pid = {});

    // Why the port cannot be used; nothing when it is free.
    std::optional<std::string> conflict(std::uint16_t port) const;
    // The preferred port if it is free, else the first suggestion.
    std::optional<std::uint16_t> pick(std::uint16_t preferred) const;
    // Up to `count` other free ports: the near ones first (none for port 0), then the game range.
    std::vector<std::uint16_t> suggest(std::uint16_t preferred, std::size_t count) const;

private:
    std::vector<Listener> listeners_;
    std::vector<SiblingInstance> instances_;
    std::string slug_;
    std::optional<std::uint32_t> own_pid_;
};

}  // namespace qv::host
