#pragma once

#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

namespace qv::host {

// An IPv4 or IPv6 address that is not unspecified, loopback, multicast, broadcast, link-local,
// private or in the carrier-grade NAT range.
bool is_public_address(const std::string& text);
// An IPv4 address that is not unspecified, loopback or link-local. Private addresses count.
bool is_routable_ipv4(const std::string& text);
// Whether a game server on this host can bind the address. Behind NAT it cannot bind the public
// one.
bool is_local_address(const std::string& text);

struct DetectedAddress {
    std::string address;
    std::string service;  // the URL that reported it
};

// Asks the services in order, for at most 5 s each, and returns the first address that is accepted.
std::optional<DetectedAddress> detect_public_ip(
    const std::vector<std::string>& services, const std::function<bool(const std::string&)>& accept,
    const std::stop_token& stop);

}  // namespace qv::host
