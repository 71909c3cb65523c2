#pragma once

#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace qv::host {

// Blank or "0.0.0.0".
bool is_unspecified_address(std::string_view text);
// An IPv4 or IPv6 address that is not unspecified, loopback, multicast, broadcast, link-local,
// private or in the carrier-grade NAT range.
bool is_public_address(const std::string& text);
// An IPv4 address that is not unspecified, loopback or link-local. Private addresses count.
bool is_routable_ipv4(const std::string& text);
// Whether a game server on this host can bind the address. Behind NAT it cannot bind the public
// one.
bool is_local_address(const std::string& text);

struct PublicAddress {
    std::string address;
    std::optional<std::string> service = {};  // the URL that reported it; none for a typed one
};

// The address under which players reach a new game server. If the typed one is unspecified,
// asks the services in order, for at most 5 s each, and takes the first accepted answer.
std::optional<PublicAddress> find_public_address(
    std::string_view typed, const std::vector<std::string>& services,
    const std::function<bool(const std::string&)>& accept, const std::stop_token& stop);

// The `net_ip` of a game server with that public address: the address itself if it is local, else
// empty, for all addresses.
std::string net_ip_for(std::string_view public_address);
// Where a bot on this host sends RCON to a game server with that `net_ip`.
std::string rcon_ip_for(std::string_view net_ip);

}  // namespace qv::host
