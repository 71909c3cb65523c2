#include "host/environment.h"

#include <fmt/format.h>

namespace qv::host {
namespace {

// Scheme, host and port, without credentials: mirror URLs appear in logs and error messages.
std::string url_origin(std::string_view url) {
    const auto scheme_end = url.find("://");
    const std::size_t start = scheme_end == std::string_view::npos ? 0 : scheme_end + 3;
    std::string_view authority = url.substr(start, url.find_first_of("/?#", start) - start);
    if (const auto at = authority.rfind('@'); at != std::string_view::npos) {
        authority.remove_prefix(at + 1);
    }
    return fmt::format("{}{}", url.substr(0, start), authority);
}

}  // namespace

Environment Environment::standard(std::string_view update_url) {
    return {
        .unit_dir = "/etc/systemd/system",
        .mirrors = {{url_origin(update_url) + "/q3ut4/UrbanTerror434_full.zip"},
                    {"https://www.urbanterror.info/UrbanTerror434_full.zip"}},
        .ip_echo_services = {"https://api.ipify.org", "https://ipinfo.io/ip",
                             "https://ipv4.icanhazip.com", "https://checkip.amazonaws.com",
                             "https://v4.ident.me", "https://ifconfig.me/ip"},
    };
}

}  // namespace qv::host
