#include <fmt/format.h>

#include "base/text.h"
#include "plugins/admin/admin_commands.h"
#include "plugins/commands/call.h"
#include "plugins/commands/durations.h"

namespace qv::commands {
namespace {

constexpr std::size_t max_listed_warnings = 5;
constexpr std::uint32_t default_mute_seconds = 600;

std::string warning_text(std::string_view reason) {
    return fmt::format("^1WARNING: ^7{}", reason);
}

}  // namespace

std::string warn(Call& call) {
    const Client player = call.one_target();
    const std::string reason = call.rest_or("Follow the server rules");
    call.store(PenaltyType::Warning, player, reason);
    call.bot.publish(
        call.bot.event_registry.make("EVT_CLIENT_WARN", Text{reason}, slot_number(*player.cid)));
    call.bot.message(*player.cid, warning_text(reason));
    return fmt::format("^7Warned ^3{}^7: {}", player.display_name(), reason);
}

std::string warntest(Call& call) {
    return warning_text(call.rest());
}

std::string warns(Call& call) {
    const Client player = call.one_known_player();
    std::vector<Penalty> warnings = call.bot.storage.get_penalties(player.id, PenaltyType::Warning);
    std::erase_if(warnings, &Penalty::inactive);
    if (warnings.empty()) return fmt::format("^3{} ^7has no warnings", player.display_name());
    std::vector<std::string> lines = {
        fmt::format("^3{} ^7has ^2{} ^7warning(s):", player.display_name(), warnings.size())};
    for (const Penalty& warning : warnings) {
        if (lines.size() > max_listed_warnings) break;
        lines.push_back(fmt::format("^7{}: {}", minute_text(warning.time_add), warning.reason));
    }
    return join(lines, "\n");
}

std::string warninfo(Call& call) {
    const Client player = call.one_known_player();
    return fmt::format("^3{} ^7has ^2{} ^7active warning(s)", player.display_name(),
                       call.bot.storage.count_penalties(player.id, PenaltyType::Warning));
}

std::string warnremove(Call& call) {
    const Client player = call.one_known_target();
    if (!call.bot.storage.disable_last_penalty(player.id, PenaltyType::Warning)) {
        return fmt::format("^3{} ^7has no warnings", player.display_name());
    }
    return fmt::format("^7Removed the latest warning of ^3{}", player.display_name());
}

std::string warnclear(Call& call) {
    const Client player = call.one_known_target();
    const std::uint64_t lifted =
        call.bot.storage.disable_all_penalties_of_type(player.id, PenaltyType::Warning);
    return fmt::format("^7Cleared ^2{} ^7warning(s) of ^3{}", lifted, player.display_name());
}

std::string notice(Call& call) {
    const Client player = call.one_known_target();
    const std::string_view text = call.rest();
    if (player.id <= 0)
        throw RequestError("^3{} ^7is not in the database yet", player.display_name());
    call.store(PenaltyType::Notice, player, text);
    return fmt::format("^7Notice added for ^3{}^7: {}", player.display_name(), text);
}

std::string mute(Call& call) {
    const Client player = call.one_other_target();
    std::uint32_t seconds = default_mute_seconds;
    if (call.has_more()) {
        const auto parsed = parse_number<std::uint32_t>(call.word());
        if (!parsed || *parsed == 0) call.throw_usage();
        seconds = *parsed;
    }
    if (call.bot.mute(player, seconds) == Delivery::cancelled)
        return fmt::format("^3{} ^7has left", player.display_name());
    call.store(PenaltyType::Mute, player, "Muted by an admin", seconds);
    return fmt::format("^7Muted ^3{} ^7for ^2{}", player.display_name(),
                       duration_text(std::chrono::seconds(seconds)));
}

std::string unmute(Call& call) {
    const Client player = call.one_target();
    call.bot.unmute(player);
    call.bot.storage.disable_all_penalties_of_type(player.id, PenaltyType::Mute);
    return fmt::format("^7Unmuted ^3{}", player.display_name());
}

}  // namespace qv::commands
