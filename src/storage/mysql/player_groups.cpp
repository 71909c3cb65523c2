#include "storage/mysql/mysql_storage.h"

#include <tuple>

#include "model/player_groups.h"

namespace qv {

namespace {

[[noreturn]] void throw_unsupported() {
    throw StorageError(StorageError::Kind::QueryFailed,
                       "Player groups not yet implemented for MySQL");
}

}  // namespace

std::vector<PlayerGroup> MysqlStorage::list_player_groups() {
    return {};
}

std::optional<PlayerGroup> MysqlStorage::get_player_group(Id) {
    return {};
}

Storage::Id MysqlStorage::create_player_group(std::string_view, std::string_view) {
    throw_unsupported();
}

void MysqlStorage::update_player_group(Id, std::string_view, std::string_view) {
    throw_unsupported();
}

void MysqlStorage::delete_player_group(Id) {
    throw_unsupported();
}

std::vector<PlayerGroupMember> MysqlStorage::list_player_group_members(Id) {
    return {};
}

std::optional<PlayerGroupMember> MysqlStorage::get_player_group_member(Id, std::string_view) {
    return {};
}

Storage::Id MysqlStorage::upsert_player_group_member(Id, std::string_view, std::uint64_t,
                                                     std::string_view) {
    throw_unsupported();
}

void MysqlStorage::delete_player_group_member(Id, std::string_view) {
    throw_unsupported();
}

std::vector<PlayerGroup> MysqlStorage::get_server_player_groups(Id) {
    return {};
}

void MysqlStorage::set_server_player_groups(Id, const std::vector<Id>&) {
    throw_unsupported();
}

std::vector<EffectiveUser> MysqlStorage::get_effective_users(Id) {
    using Own = std::tuple<std::string, std::int64_t, std::string>;
    std::vector<EffectiveUser> users;
    for (auto& [guid, bits, name] : database_.all<Own>(
             "SELECT guid, group_bits, name FROM clients WHERE group_bits <> 0 ORDER BY guid")) {
        users.push_back({guid, name, static_cast<std::uint64_t>(bits), "Local", {}});
    }
    return users;
}

std::optional<std::uint64_t> MysqlStorage::get_effective_permission_for_guid(Id, std::string_view) {
    return {};
}

void MysqlStorage::record_server_client(Id, std::string_view, std::optional<std::string_view>,
                                        std::optional<std::string_view>,
                                        std::optional<std::string_view>) {}

std::vector<KnownUser> MysqlStorage::get_server_known_users(Id) {
    return {};
}

}  // namespace qv
