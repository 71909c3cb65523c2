#include "host/public_address.h"

#include <arpa/inet.h>

#include <algorithm>
#include <array>
#include <span>

#include "base/build_id.h"
#include "base/log.h"
#include "base/text.h"
#include "host/ports.h"
#include "net/http_client.h"

namespace qv::host {
namespace {

using Bytes = std::array<unsigned char, 16>;

struct Network {
    const char* address;
    std::size_t prefix_bits;
};

constexpr Network unroutable_ipv4[] = {{"0.0.0.0", 32}, {"127.0.0.0", 8}, {"169.254.0.0", 16}};
constexpr Network private_ipv4[] = {{"10.0.0.0", 8},     {"172.16.0.0", 12},
                                    {"192.168.0.0", 16}, {"100.64.0.0", 10},
                                    {"224.0.0.0", 4},    {"255.255.255.255", 32}};
constexpr Network private_ipv6[] = {{"::", 127}, {"ff00::", 8}, {"fc00::", 7}, {"fe80::", 10}};

std::optional<Bytes> parse_address(int family, const std::string& text) {
    Bytes bytes{};
    if (text.find('\0') != std::string::npos) return std::nullopt;
    if (inet_pton(family, text.c_str(), bytes.data()) != 1) return std::nullopt;
    return bytes;
}

// False too when the text is not an address of that family.
bool is_outside(int family, const std::string& text, std::span<const Network> networks) {
    const auto address = parse_address(family, text);
    return address && std::ranges::none_of(networks, [&](const Network& network) {
               const Bytes base = parse_address(family, network.address).value();
               for (std::size_t bit = 0; bit < network.prefix_bits; ++bit) {
                   if (((*address)[bit / 8] ^ base[bit / 8]) & (0x80 >> bit % 8)) return false;
               }
               return true;
           });
}

std::optional<std::string> ask_service(const net::HttpClient& http, const std::string& url,
                                       const std::stop_token& stop) {
    try {
        const net::HttpResponse response = http.get(url, stop);
        if (response.ok()) return std::string(trim(response.body));
        log::debug("Public IP probe non-2xx", {{"url", url}, {"status", response.status}});
    } catch (const net::HttpError& error) {
        log::debug("Public IP probe failed", {{"url", url}, {"error", error.what()}});
    }
    return std::nullopt;
}

}  // namespace

bool is_unspecified_address(std::string_view text) {
    return trim(text).empty() || trim(text) == "0.0.0.0";
}

bool is_public_address(const std::string& text) {
    return (is_routable_ipv4(text) && is_outside(AF_INET, text, private_ipv4)) ||
           is_outside(AF_INET6, text, private_ipv6);
}

bool is_routable_ipv4(const std::string& text) {
    return is_outside(AF_INET, text, unroutable_ipv4);
}

bool is_local_address(const std::string& text) {
    return !bind_error(sync::PortKind::Udp, 0, text);
}

std::optional<PublicAddress> find_public_address(
    std::string_view typed, const std::vector<std::string>& services,
    const std::function<bool(const std::string&)>& accept, const std::stop_token& stop) {
    if (!is_unspecified_address(typed)) return PublicAddress{std::string(trim(typed))};
    const net::HttpClient http({.timeout = std::chrono::seconds(5),
                                .size_limit = 1024,
                                .user_agent = fmt::format("quorvane/{}", version())});
    for (const std::string& url : services) {
        const auto address = ask_service(http, url, stop);
        if (!address) continue;
        if (accept(*address)) return PublicAddress{*address, url};
        log::debug("Probe returned non-public IP, skipping", {{"url", url}, {"ip", *address}});
    }
    return std::nullopt;
}

std::string net_ip_for(std::string_view public_address) {
    const std::string address(trim(public_address));
    return !is_unspecified_address(address) && is_local_address(address) ? address : "";
}

std::string rcon_ip_for(std::string_view net_ip) {
    return std::string(is_unspecified_address(net_ip) ? "127.0.0.1" : trim(net_ip));
}

}  // namespace qv::host
