#include "plugins/vpncheck/vpncheck_plugin.h"

#include <algorithm>
#include <optional>

#include "base/error.h"
#include "base/log.h"
#include "base/text.h"
#include "plugins/support/players.h"

namespace qv {
namespace {

std::optional<std::uint32_t> ip_to_u32(std::string_view text) {
    const auto parts = split(text, '.');
    if (parts.size() != 4) return std::nullopt;
    std::uint32_t address = 0;
    for (const std::string_view part : parts) {
        const auto number = parse_number<std::uint32_t>(part);
        if (!number || *number > 255) return std::nullopt;
        address = address << 8 | *number;
    }
    return address;
}

}  // namespace

AddressRange read_address_range(std::string_view text) {
    const auto ends = split(text, '-');
    const auto first = ip_to_u32(trim(ends.front()));
    const auto last = ip_to_u32(trim(ends.back()));
    if (ends.size() != 2 || !first || !last || *last < *first) {
        throw Error("not an IPv4 address range such as 10.0.0.0-10.0.0.255");
    }
    return {*first, *last};
}

VpncheckPlugin::VpncheckPlugin()
    : PluginWith(
          "VPN check",
          {.name = "vpncheck",
           .description =
               "Kicks players from the IP ranges that you list. Does not detect VPNs by itself"}) {
    on({"EVT_CLIENT_AUTH"}, &VpncheckPlugin::check);
}

void VpncheckPlugin::settings_loaded() {
    blocked_.clear();
    for (const std::string& entry : settings().blocked_ranges) {
        try {
            blocked_.push_back(read_address_range(entry));
        } catch (const Error&) {
            // A malformed range is skipped.
        }
    }
}

void VpncheckPlugin::on_startup() {
    log::info("Vpncheck plugin started", {{"blocked_ranges", blocked_.size()}});
}

void VpncheckPlugin::check(const Event& event, const BotContext& bot) {
    const auto player = identified_player(event, bot);
    const auto address = player && player->ip ? ip_to_u32(*player->ip) : std::nullopt;
    if (!address) return;
    const bool is_blocked = std::ranges::any_of(blocked_, [&](const AddressRange& range) {
        return range.first <= *address && *address <= range.last;
    });
    if (!is_blocked) return;
    log::info("VPN/proxy detected, kicking client",
              {{"client", *player->cid}, {"name", player->name}, {"ip", *player->ip}});
    bot.kick(*player->cid, settings().kick_reason);
}

}  // namespace qv
