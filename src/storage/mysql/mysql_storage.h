#pragma once

#include <chrono>
#include <string_view>
#include <vector>

#include "storage/dsn.h"
#include "storage/sql/database.h"
#include "storage/storage.h"

namespace qv {

// The store on a MySQL or MariaDB server.
class MysqlStorage : public Storage {
public:
    // By default the statements of the migration have no time limit: altering a large table may
    // take minutes.
    explicit MysqlStorage(const DsnComponents& dsn, std::chrono::seconds migration_timeout = {});

    StorageProtocol protocol() const override { return StorageProtocol::Mysql; }
    std::vector<std::string> get_tables() override;

    // Only the SQLite store supports player groups: here reads are empty and writes fail. The
    // effective users are the players with rights of their own.
    std::vector<PlayerGroup> list_player_groups() override;
    std::optional<PlayerGroup> get_player_group(Id id) override;
    Id create_player_group(std::string_view name, std::string_view description) override;
    void update_player_group(Id id, std::string_view name, std::string_view description) override;
    void delete_player_group(Id id) override;
    std::vector<PlayerGroupMember> list_player_group_members(Id player_group_id) override;
    std::optional<PlayerGroupMember> get_player_group_member(Id player_group_id,
                                                             std::string_view client_guid) override;
    Id upsert_player_group_member(Id player_group_id, std::string_view client_guid,
                                  std::uint64_t group_bits, std::string_view note) override;
    void delete_player_group_member(Id player_group_id, std::string_view client_guid) override;
    std::vector<PlayerGroup> get_server_player_groups(Id server_id) override;
    void set_server_player_groups(Id server_id, const std::vector<Id>& player_group_ids) override;
    std::vector<EffectiveUser> get_effective_users(Id server_id) override;
    std::optional<std::uint64_t> get_effective_permission_for_guid(
        Id server_id, std::string_view client_guid) override;
    void record_server_client(Id server_id, std::string_view client_guid,
                              std::optional<std::string_view> name,
                              std::optional<std::string_view> ip,
                              std::optional<std::string_view> auth) override;
    std::vector<KnownUser> get_server_known_users(Id server_id) override;

protected:
    sql::Value timestamp_value(std::optional<Time> time) const override { return time; }

private:
    sql::Database pool_;
};

}  // namespace qv
