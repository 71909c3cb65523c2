#include "history.h"

#include <fmt/format.h>

#include <cmath>
#include <numbers>
#include <optional>
#include <random>
#include <string>
#include <string_view>

#include "base/file.h"
#include "model/bugs.h"
#include "model/chat.h"
#include "model/client.h"
#include "model/fleet.h"
#include "model/level.h"
#include "model/penalty.h"

namespace qv::demo {
namespace {

using namespace std::chrono_literals;
using Id = Storage::Id;

struct Person {
    const char* name;
    const char* alias;
    const char* ip;
    std::uint32_t level;
};

// The last one shares the address of the preceding, banned player.
constexpr Person people[] = {
    {"^4Marlow", "marlow_afk", "192.0.2.14", level::senior_admin},
    {"Nightjar", "jar", "192.0.2.77", level::admin},
    {"^1[RT]^7Saffron", "Saffron", "198.51.100.23", level::moderator},
    {"^1[RT]^7Basalt", "Basalt", "198.51.100.61", level::regular},
    {"Tinker", "tinkerbell", "203.0.113.5", level::regular},
    {"old_boots", "boots", "192.0.2.130", level::user},
    {"^3Comet", "Comet2", "198.51.100.200", level::user},
    {"Halyard", "New_UrT_Player", "203.0.113.90", level::guest},
    {"loudmouth", "l0udm0uth", "203.0.113.141", level::guest},
    {"xX_aim_Xx", "totally_legit", "198.51.100.9", level::guest},
    {"FreshStart", "totally_legit", "198.51.100.9", level::guest},
};

struct PastPenalty {
    std::size_t person;
    PenaltyType type;
    const char* reason;
    std::chrono::hours age;
    std::chrono::hours length = 0h;
};

constexpr PastPenalty past_penalties[] = {
    {7, PenaltyType::TempBan, "team killing", 200h, 24h},
    {6, PenaltyType::Warning, "spawn camping", 70h},
    {9, PenaltyType::Kick, "suspicious aim", 52h},
    {9, PenaltyType::Ban, "aimbot, recorded by two admins", 50h},
    {8, PenaltyType::Warning, "language", 6h},
    {8, PenaltyType::TempBan, "insults after two warnings", 5h, 72h},
};

constexpr std::pair<std::size_t, const char*> conversation[] = {
    {4, "evening all"},
    {3, "anyone up for ctf on abbey?"},
    {7, "how do I bandage?"},
    {5, "press q, and stand still for a moment"},
    {7, "thanks"},
    {6, "that was through a wall, surely"},
    {2, "watching him now"},
    {10, "first time here, nice server"},
    {1, "teams please, red has two more"},
    {4, "switching"},
    {0, "new map cycle from tomorrow, suggestions welcome"},
    {3, "more turnpike"},
    {6, "less turnpike"},
    {5, "gg, good night"},
};

std::string guid_of(std::size_t person) {
    return fmt::format("{:016X}{:016X}", 0x9E3779B97F4A7C15U * (person + 1),
                       0xC2B2AE3D27D4EB4FU * (person + 7));
}

std::vector<Id> add_people(Storage& storage, const std::vector<Id>& servers) {
    std::vector<Id> ids;
    for (const Person& person : people) {
        Client client(guid_of(ids.size()), person.name);
        client.ip = person.ip;
        client.last_visit = now();
        // In a fleet, rights come from the player groups.
        if (servers.empty()) client.group_bits = bits_of_level(person.level);
        ids.push_back(storage.save_client(client));
        if (servers.empty()) storage.save_alias(ids.back(), person.alias);
        for (const Id server : servers) {
            storage.record_server_client(server, client.guid, person.name, person.ip, std::nullopt);
        }
    }
    return ids;
}

void add_penalties(Storage& storage, const std::vector<Id>& ids) {
    for (const PastPenalty& past : past_penalties) {
        Penalty penalty;
        penalty.penalty_type = past.type;
        penalty.client_id = ids[past.person];
        penalty.admin_id = ids[past.person % 3];
        penalty.reason = past.reason;
        penalty.time_add = penalty.time_edit = now() - past.age;
        if (past.length > 0h) {
            penalty.duration = std::chrono::minutes(past.length).count();
            penalty.time_expire = penalty.time_add + past.length;
        }
        storage.save_penalty(penalty);
    }
}

void add_chat(Storage& storage, const std::vector<Id>& ids, const std::vector<Id>& servers) {
    const auto server = servers.empty() ? std::nullopt : std::optional(servers.front());
    Time time = now() - 2h;
    for (const auto& [person, text] : conversation) {
        storage.save_chat_message({.client_id = ids[person],
                                   .client_name = people[person].name,
                                   .channel = "SAY",
                                   .message = text,
                                   .time_add = time += 4min,
                                   .server_id = server});
    }
}

void add_votes(Storage& storage, const std::vector<Id>& ids) {
    Time time = now() - 1h;
    std::size_t person = 3;
    for (const char* map : {"ut4_abbey", "ut4_turnpike", "ut4_casa"}) {
        storage.save_vote({.client_id = ids[person],
                           .client_name = people[person].name,
                           .vote_type = "map",
                           .vote_data = map,
                           .time_add = time += 9min});
        ++person;
    }
}

void add_bug_reports(Storage& storage) {
    const auto add = [&](const char* status, const char* severity, const char* title,
                         const char* description, const char* steps) {
        BugReport report;
        report.status = status;
        report.severity = severity;
        report.title = title;
        report.description = description;
        report.steps = steps;
        storage.create_bug_report(report);
    };
    add("rejected", "low", "The sniper rifle is too strong", "One hit and I am dead.", "");
    add("triaged", "normal", "The welcome message appears before the map has loaded",
        "On a slow connection it has scrolled away by the time I can see the chat.",
        "1. Join with a slow connection.\n2. Open the console after spawning.");
    add("new", "high", "Warned for a team kill that was forgiven",
        "Tinker typed !forgive right away, but I got the warning anyway.",
        "1. Kill a team mate with a grenade.\n2. Have him type !forgive.");
}

}  // namespace

void add_history(Storage& storage, const std::vector<Id>& servers) {
    const std::vector<Id> ids = add_people(storage, servers);
    add_chat(storage, ids, servers);
    add_bug_reports(storage);
    if (!servers.empty()) return;
    add_penalties(storage, ids);
    add_votes(storage, ids);
}

void add_player_groups(Storage& storage, const std::vector<Id>& servers) {
    const Id staff = storage.create_player_group("Staff", "Admins and moderators of all servers");
    const Id regulars = storage.create_player_group("Regulars", "Known and trusted players");
    for (std::size_t person = 0; people[person].level > level::guest; ++person) {
        const std::uint32_t level = people[person].level;
        storage.upsert_player_group_member(level >= level::moderator ? staff : regulars,
                                           guid_of(person), bits_of_level(level),
                                           person == 2 ? "On trial until next month" : "");
    }
    for (const Id server : servers) storage.set_server_player_groups(server, {staff, regulars});
}

void add_load_history(Storage& storage, Id hub_id) {
    // The invented samples lead up to the real ones.
    const auto real = storage.get_host_metrics(hub_id, now() - 1h);
    const HubMetricSample first = real.empty() ? HubMetricSample{.hub_id = hub_id} : real.front();
    std::mt19937 random(std::random_device{}());
    std::uniform_real_distribution<float> noise(0, 1);
    constexpr int count = 360;
    for (int age = count; age > 0; --age) {
        const float past = static_cast<float>(age) / count;
        HubMetricSample sample = first;
        sample.ts -= 2min * age;
        sample.cpu_pct =
            25 + 15 * std::cos(past * 2 * std::numbers::pi_v<float>) + 9 * noise(random);
        sample.load1 = sample.load5 = sample.load15 = sample.cpu_pct / 25 + noise(random) / 2;
        sample.mem_pct *= 1 - past / 4 - noise(random) / 30;
        storage.record_host_metric(sample);
    }
}

std::filesystem::path write_game_files(const test::GameServer& game) {
    const std::filesystem::path directory = game.log_path().parent_path();
    replace_file(directory / "mapcycle.txt", "ut4_casa\nut4_turnpike\nut4_abbey\n");
    replace_file(directory / "server.cfg",
                 fmt::format(R"(set sv_hostname "{}"
set net_port "{}"
set rconPassword "{}"
set sv_maxclients "16"
set g_gametype "{}"
set g_mapcycle "mapcycle.txt"
set g_log "{}"
set g_logsync "1"
set g_loghits "1"
map ut4_casa
)",
                             game.cvar("sv_hostname"), game.port(), game.password(),
                             game.cvar("g_gametype"), game.log_path().filename().string()));
    return directory / "server.cfg";
}

}  // namespace qv::demo
