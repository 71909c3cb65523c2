#include "plugins/geowelcome/geowelcome_plugin.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <exception>
#include <string_view>
#include <utility>

#include "base/log.h"
#include "base/text.h"
#include "plugins/support/players.h"

namespace qv {
namespace {

bool is_local(std::string_view ip) {
    constexpr std::array<std::string_view, 4> local = {"127.", "10.", "192.168.", "0."};
    return std::ranges::any_of(local, [&](std::string_view net) { return ip.starts_with(net); });
}

// The default URL is a placeholder, so that player addresses are not sent anywhere unasked.
bool is_configured(std::string_view service) {
    return service.find(".invalid/") == std::string_view::npos;
}

std::string announcement(const GeowelcomeSettings& settings, const Client& player,
                         std::string_view country, std::string_view code) {
    const std::string named = replace_all(settings.welcome_message, "$name", player.name);
    return replace_all(replace_all(named, "$country_code", code), "$country", country);
}

}  // namespace

GeowelcomePlugin::GeowelcomePlugin()
    : PluginWith(
          "Country greeting",
          {.name = "geowelcome",
           .description = "Greets players with their country, once you have set a GeoIP service",
           .after_plugins = {"welcome"}}),
      http_({.timeout = std::chrono::seconds(3), .size_limit = 64 * 1024}) {
    on({"EVT_CLIENT_AUTH", "EVT_CLIENT_JOIN"}, &GeowelcomePlugin::look_up);
}

void GeowelcomePlugin::on_startup() {
    log::info("GeoWelcome plugin started", {{"announce_public", settings().announce_public}});
}

void GeowelcomePlugin::look_up(const Event& event, const BotContext& bot) {
    const auto player = player_in(bot, event.client_id);
    if (!player || player->is_loading || !player->ip || is_local(*player->ip)) return;
    if (!is_configured(settings().geoip_api_url)) return;
    if (std::exchange(is_looked_up_[visit_of(*player)], true)) return;
    if (player->banned) return;
    background_.run([this, bot, player = *player, config = settings()](const auto& stop) {
        const auto country = lookup_country(config.geoip_api_url, *player.ip, stop);
        const auto present = bot.clients.get_by_cid(*player.cid);
        if (!country || !present || present->serial != player.serial) return;
        const std::string text = announcement(config, player, country->name, country->code);
        if (config.announce_public) {
            bot.say(text);
        } else {
            bot.message(player, text);
        }
        log::info("GeoWelcome: announced player country",
                  {{"client", *player.cid}, {"name", player.name}, {"country", country->name}});
    });
}

std::optional<GeowelcomePlugin::Country> GeowelcomePlugin::lookup_country(
    const std::string& url, const std::string& ip, const std::stop_token& stop) const {
    try {
        const Json response = Json::parse(http_.get(replace_all(url, "$ip", ip), stop).body);
        if (!response.is_object() || text_at(response, "status").value_or("") != "success")
            return std::nullopt;
        return Country{text_at(response, "country").value_or("Unknown"),
                       text_at(response, "countryCode").value_or("??")};
    } catch (const std::exception& error) {
        if (!stop.stop_requested()) {
            log::warn("GeoIP lookup failed", {{"error", error.what()}, {"ip", ip}});
        }
        return std::nullopt;
    }
}

}  // namespace qv
