#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/time.h"
#include "record/table.h"

namespace qv {

enum class PenaltyType : std::uint8_t { Warning, Notice, Kick, Ban, TempBan, Mute };

constexpr auto words(PenaltyType) {
    return std::to_array<std::string_view>({"Warning", "Notice", "Kick", "Ban", "TempBan", "Mute"});
}

// One penalty given to a player.
struct Penalty {
    std::int64_t id = 0;
    PenaltyType penalty_type = PenaltyType::Warning;
    std::int64_t client_id = 0;
    std::optional<std::int64_t> admin_id;  // the player who gave it
    std::optional<std::int64_t> duration;  // minutes for a ban, seconds for a mute
    std::string reason;
    std::string keyword;
    bool inactive = false;  // lifted
    Time time_add = now();
    Time time_edit = time_add;
    std::optional<Time> time_expire;
    std::optional<std::int64_t> server_id;

    static constexpr auto table() {
        using record::field;
        return record::table(
            "Penalty", field("id", &Penalty::id), field("penalty_type", &Penalty::penalty_type),
            field("client_id", &Penalty::client_id), field("admin_id", &Penalty::admin_id),
            field("duration", &Penalty::duration), field("reason", &Penalty::reason),
            field("keyword", &Penalty::keyword), field("inactive", &Penalty::inactive),
            field("time_add", &Penalty::time_add), field("time_edit", &Penalty::time_edit),
            field("time_expire", &Penalty::time_expire), field("server_id", &Penalty::server_id));
    }
};

// A name that a player has used.
struct Alias {
    std::int64_t id = 0;
    std::int64_t client_id = 0;
    std::string alias;
    std::uint32_t num_used = 0;
    Time time_add = now();
    Time time_edit = now();

    static constexpr auto table() {
        using record::field;
        return record::table(
            "Alias", field("id", &Alias::id), field("client_id", &Alias::client_id),
            field("alias", &Alias::alias), field("num_used", &Alias::num_used),
            field("time_add", &Alias::time_add), field("time_edit", &Alias::time_edit));
    }
};

// An admin level under a name.
struct Group {
    std::uint64_t id = 0;
    std::string name;
    std::string keyword;
    std::uint32_t level = 0;
    Time time_add = now();
    Time time_edit = now();

    static constexpr auto table() {
        using record::field;
        return record::table("Group", field("id", &Group::id), field("name", &Group::name),
                             field("keyword", &Group::keyword), field("level", &Group::level),
                             field("time_add", &Group::time_add),
                             field("time_edit", &Group::time_edit));
    }
};

// The group that a player of that level belongs to: the highest that he reaches, and the last of
// several at one level. Null when he reaches none. Points into the list.
const Group* group_of_level(const std::vector<Group>& groups, std::uint32_t level);

// An account of the web interface.
struct AdminUser {
    std::int64_t id = 0;
    std::string username;
    std::string password_hash;
    std::string role;
    Time created_at = now();
    Time updated_at = now();

    static constexpr auto table() {
        using record::field;
        return record::table(
            "AdminUser", field("id", &AdminUser::id), field("username", &AdminUser::username),
            field("password_hash", &AdminUser::password_hash).secret().never_written(),
            field("role", &AdminUser::role), field("created_at", &AdminUser::created_at),
            field("updated_at", &AdminUser::updated_at));
    }
};

// What a web account did.
struct AuditEntry {
    std::int64_t id = 0;
    std::optional<std::int64_t> admin_user_id;
    std::string action;
    std::string detail;
    std::optional<std::string> ip_address;
    Time created_at = now();
    std::optional<std::int64_t> server_id;

    static constexpr auto table() {
        using record::field;
        return record::table("AuditEntry", field("id", &AuditEntry::id),
                             field("admin_user_id", &AuditEntry::admin_user_id),
                             field("action", &AuditEntry::action),
                             field("detail", &AuditEntry::detail),
                             field("ip_address", &AuditEntry::ip_address),
                             field("created_at", &AuditEntry::created_at),
                             field("server_id", &AuditEntry::server_id));
    }
};

// The personal note of a web account.
struct AdminNote {
    std::int64_t id = 0;
    std::int64_t admin_user_id = 0;
    std::string content;
    Time updated_at = now();

    static constexpr auto table() {
        using record::field;
        return record::table("AdminNote", field("id", &AdminNote::id),
                             field("admin_user_id", &AdminNote::admin_user_id),
                             field("content", &AdminNote::content),
                             field("updated_at", &AdminNote::updated_at));
    }
};

// A logged chat line.
struct ChatMessage {
    std::int64_t id = 0;
    std::int64_t client_id = 0;
    std::string client_name;
    std::string channel;
    std::string message;
    Time time_add = now();
    std::optional<std::int64_t> server_id;

    static constexpr auto table() {
        using record::field;
        return record::table(
            "ChatMessage", field("id", &ChatMessage::id),
            field("client_id", &ChatMessage::client_id),
            field("client_name", &ChatMessage::client_name),
            field("channel", &ChatMessage::channel), field("message", &ChatMessage::message),
            field("time_add", &ChatMessage::time_add), field("server_id", &ChatMessage::server_id));
    }
};

// A vote that a player called.
struct VoteRecord {
    std::int64_t id = 0;
    std::int64_t client_id = 0;
    std::string client_name;
    std::string vote_type;
    std::string vote_data;
    Time time_add = now();

    static constexpr auto table() {
        using record::field;
        return record::table(
            "VoteRecord", field("id", &VoteRecord::id), field("client_id", &VoteRecord::client_id),
            field("client_name", &VoteRecord::client_name),
            field("vote_type", &VoteRecord::vote_type), field("vote_data", &VoteRecord::vote_data),
            field("time_add", &VoteRecord::time_add));
    }
};

// Totals for the dashboard.
struct DashboardSummary {
    std::uint64_t total_clients = 0;
    std::uint64_t total_warnings = 0;
    std::uint64_t total_tempbans = 0;
    std::uint64_t total_bans = 0;

    static constexpr auto table() {
        using record::field;
        return record::table("DashboardSummary",
                             field("total_clients", &DashboardSummary::total_clients),
                             field("total_warnings", &DashboardSummary::total_warnings),
                             field("total_tempbans", &DashboardSummary::total_tempbans),
                             field("total_bans", &DashboardSummary::total_bans));
    }
};

// Players whose rights hold on several servers.
struct PlayerGroup {
    std::int64_t id = 0;
    std::string name;
    std::string description;
    Time created_at = now();
    Time updated_at = now();

    static constexpr auto table() {
        using record::field;
        return record::table("PlayerGroup", field("id", &PlayerGroup::id),
                             field("name", &PlayerGroup::name),
                             field("description", &PlayerGroup::description),
                             field("created_at", &PlayerGroup::created_at),
                             field("updated_at", &PlayerGroup::updated_at));
    }
};

struct PlayerGroupMember {
    std::int64_t id = 0;
    std::int64_t player_group_id = 0;
    std::string client_guid;
    std::optional<std::string> client_name;
    std::uint64_t group_bits = 0;
    std::string note;
    Time created_at = now();
    Time updated_at = now();

    static constexpr auto table() {
        using record::field;
        return record::table("PlayerGroupMember", field("id", &PlayerGroupMember::id),
                             field("player_group_id", &PlayerGroupMember::player_group_id),
                             field("client_guid", &PlayerGroupMember::client_guid),
                             field("client_name", &PlayerGroupMember::client_name),
                             field("group_bits", &PlayerGroupMember::group_bits),
                             field("note", &PlayerGroupMember::note),
                             field("created_at", &PlayerGroupMember::created_at),
                             field("updated_at", &PlayerGroupMember::updated_at));
    }
};

// A player with rights on a server, and where they come from.
struct EffectiveUser {
    std::string client_guid;
    std::optional<std::string> client_name;
    std::uint64_t group_bits = 0;
    std::string source;
    std::optional<std::int64_t> player_group_id;

    static constexpr auto table() {
        using record::field;
        return record::table("EffectiveUser", field("client_guid", &EffectiveUser::client_guid),
                             field("client_name", &EffectiveUser::client_name),
                             field("group_bits", &EffectiveUser::group_bits),
                             field("source", &EffectiveUser::source),
                             field("player_group_id", &EffectiveUser::player_group_id));
    }
};

// A player known to a server.
struct KnownUser {
    std::int64_t client_id = 0;
    std::string client_guid;
    std::optional<std::string> auth;
    std::optional<std::string> client_name;
    std::optional<std::string> ip;
    std::optional<Time> last_seen;
    std::uint64_t group_bits = 0;
    std::string source;  // "Local" or "Seen"
    std::optional<std::int64_t> player_group_id;
    bool banned = false;
    std::vector<std::string> evasion;  // what he shares with a banned player: guid, ip, auth, alias

    static constexpr auto table() {
        using record::field;
        return record::table(
            "KnownUser", field("client_id", &KnownUser::client_id),
            field("client_guid", &KnownUser::client_guid), field("auth", &KnownUser::auth),
            field("client_name", &KnownUser::client_name), field("ip", &KnownUser::ip),
            field("last_seen", &KnownUser::last_seen), field("group_bits", &KnownUser::group_bits),
            field("source", &KnownUser::source),
            field("player_group_id", &KnownUser::player_group_id),
            field("banned", &KnownUser::banned), field("evasion", &KnownUser::evasion));
    }
};

}  // namespace qv
