#include "plugins/countryfilter/countryfilter_plugin.h"

#include <set>

#include "base/log.h"
#include "base/text.h"

namespace qv {

CountryFilterPlugin::CountryFilterPlugin()
    : PluginWith(
          "Country filter",
          {.name = "countryfilter",
           .description = "Has no effect: countries are not checked, and nobody is refused"}) {}

void CountryFilterPlugin::on_startup() {
    std::set<std::string> countries;
    for (const std::string& code : settings().countries) countries.insert(lower(code));
    log::info("CountryFilter plugin started",
              {{"mode", settings().mode == "allowlist" ? "Allowlist" : "Blocklist"},
               {"countries", countries.size()}});
}

}  // namespace qv
