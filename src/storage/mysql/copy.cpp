#include "storage/mysql/copy.h"

#include <algorithm>
#include <array>
#include <tuple>

#include "base/log.h"
#include "base/text.h"

namespace qv::sql {
namespace {

// What happens to a row whose key the target already has.
enum class Collision {
    Fail,
    Overwrite,  // the target's row is a seed
    Update,     // as Overwrite, but the target keeps its creation time
};

struct Table {
    std::string_view name;
    Collision collision = Collision::Fail;
    std::string_view row_name = {};  // if set, errors name the row: "Write client id=7"
};

// Each table follows those that its foreign keys refer to.
constexpr auto copied_tables = std::to_array<Table>({
    {"groups", Collision::Overwrite},
    {"clients", Collision::Fail, "client"},
    {"aliases"},
    {"penalties"},
    {"admin_users"},
    {"audit_log"},
    {"chat_messages"},
    {"vote_history"},
    {"admin_notes"},
    {"xlr_playerstats"},
    {"xlr_weaponstats"},
    {"xlr_weaponusage"},
    {"xlr_bodyparts"},
    {"xlr_opponents"},
    {"xlr_mapstats"},
    {"xlr_history"},
    {"servers", Collision::Update, "server"},
    {"map_configs", Collision::Update},
    {"map_config_defaults", Collision::Overwrite},
    {"map_repo_entries"},
    {"server_maps"},
    {"server_map_scans"},
    {"pushed_rights"},
    {"last_pushed_chat"},
    {"sync_queue"},
    {"hubs"},
    {"hub_host_info"},
    {"hub_host_metrics"},
    {"bug_reports"},
    {"bug_jobs"},
});

// One INSERT carries this much, well below MySQL's limits for placeholders and for a packet.
constexpr std::size_t batch_rows = 500;
constexpr std::size_t batch_bytes = 512 * 1024;

struct CopiedColumn {
    enum class Type { Integer, Real, Time, Text };

    std::string name;
    Type type;
};

CopiedColumn::Type column_type(std::string_view mysql_type) {
    using enum CopiedColumn::Type;
    if (mysql_type.ends_with("int")) return Integer;
    if (mysql_type == "double") return Real;
    return mysql_type == "datetime" ? Time : Text;
}

// The columns that both tables have, in the target's order, which begins with the key.
std::vector<CopiedColumn> common_columns(Connection& source, Connection& target,
                                         std::string_view table) {
    const auto present = source.all<std::string>("SELECT name FROM pragma_table_info(?)", table);
    std::vector<CopiedColumn> columns;
    for (auto& [name, type] : target.all<std::tuple<std::string, std::string>>(
             "SELECT column_name, data_type FROM information_schema.columns "
             "WHERE table_schema = DATABASE() AND table_name = ? ORDER BY ordinal_position",
             table)) {
        if (std::ranges::count(present, name) > 0) columns.push_back({name, column_type(type)});
    }
    if (columns.empty()) throw Error("Read {0}: no such table: {0}", table);
    return columns;
}

// A value that does not fit its column is passed on as text, for MySQL to refuse.
Value read_value(Statement& row, int index, const CopiedColumn& column) {
    using enum CopiedColumn::Type;
    if (row.is_null(index)) return nullptr;
    if (column.type == Integer) {
        if (const auto number = row.integer(index)) return *number;
        if (column.name == "update_interval") return 3600;
    } else if (column.type == Real) {
        if (const auto number = row.real(index)) return *number;
    }
    const std::string_view text = row.text(index).value_or("");
    if (column.type == Time && !parse_sql_time(text)) {
        if (const auto time = parse_rfc3339(text)) return *time;
    }
    return repair_utf8(text);
}

std::size_t size_of(const Value& value) {
    return value.visit([](auto content) {
        if constexpr (std::is_same_v<decltype(content), std::string_view>) return content.size();
        return sizeof content;
    });
}

std::string text_of(const Value& value) {
    return value.visit([](auto content) { return fmt::format("{}", content); });
}

std::string column_list(const std::vector<CopiedColumn>& columns) {
    std::vector<std::string> names;
    for (const CopiedColumn& column : columns) names.push_back(fmt::format("`{}`", column.name));
    return join(names, ", ");
}

std::string collision_clause(Collision collision, const std::vector<CopiedColumn>& columns) {
    if (collision == Collision::Fail) return {};
    std::vector<std::string> changes;
    for (const auto& [name, type] : columns) {
        if (name == "id" || name == "map_name") continue;
        if (name == "created_at" && collision == Collision::Update) continue;
        changes.push_back(fmt::format("`{0}` = VALUES(`{0}`)", name));
    }
    return " ON DUPLICATE KEY UPDATE " + join(changes, ", ");
}

// Collects the rows of one table and inserts many with each statement. Throws Error "Write ...".
class BatchWriter {
public:
    BatchWriter(Connection& target, const Table& table, const std::vector<CopiedColumn>& columns)
        : target_(target), table_(table), columns_(columns) {}

    void add(Statement& row) {
        int index = 0;
        for (const CopiedColumn& column : columns_) {
            bytes_ += size_of(values_.emplace_back(read_value(row, index++, column)));
        }
        if (values_.size() >= batch_rows * columns_.size() || bytes_ >= batch_bytes) flush();
    }

    void flush() {
        if (values_.empty()) return;
        try {
            insert(values_);
        } catch (const StorageError& error) {
            if (target_.usable()) throw_for_refused_row();
            throw Error("Write {}: {}", table_.name, error.detail);
        }
        values_.clear();
        bytes_ = 0;
    }

private:
    void insert(std::span<const Value> values) {
        const std::string row =
            "(" + join(std::vector<std::string>(columns_.size(), "?"), ",") + ")";
        const std::vector<std::string> rows(values.size() / columns_.size(), row);
        target_.run(
            fmt::format("INSERT INTO `{}` ({}) VALUES {}{}", table_.name, column_list(columns_),
                        join(rows, ","), collision_clause(table_.collision, columns_)),
            values);
    }

    // Repeats a refused batch row by row, to tell the administrator which row to correct.
    void throw_for_refused_row() {
        for (std::size_t start = 0; start < values_.size(); start += columns_.size()) {
            try {
                insert(std::span(values_).subspan(start, columns_.size()));
            } catch (const StorageError& error) {
                const std::string key = columns_.front().name + "=" + text_of(values_[start]);
                if (table_.row_name.empty()) {
                    throw Error("Write {}: {} ({})", table_.name, error.detail, key);
                }
                throw Error("Write {} {}: {}", table_.row_name, key, error.detail);
            }
        }
    }

    Connection& target_;
    const Table& table_;
    const std::vector<CopiedColumn>& columns_;
    std::vector<Value> values_;
    std::size_t bytes_ = 0;
};

// MySQL ignores trailing blanks, so the second of two such rows would overwrite the first.
void refuse_colliding_map_names(Connection& source, std::string_view table) {
    const auto name = source.one<std::string>(fmt::format(
        "SELECT MAX(map_name) FROM {} GROUP BY rtrim(map_name) HAVING COUNT(DISTINCT map_name) > 1",
        table));
    if (name) throw Error("Write {}: Duplicate entry (map_name='{}')", table, *name);
}

void copy_table(Connection& source, Connection& target, const Table& table,
                const std::stop_token& stop) try {
    const std::vector<CopiedColumn> columns = common_columns(source, target, table.name);
    if (table.name == "map_configs" || table.name == "map_config_defaults") {
        refuse_colliding_map_names(source, table.name);
    }
    BatchWriter writer(target, table, columns);
    std::uint64_t count = 0;
    source.for_each_row(fmt::format("SELECT {} FROM `{}`", column_list(columns), table.name),
                        [&](Statement& row) {
                            if (stop.stop_requested()) throw Error("the process is stopping");
                            writer.add(row);
                            ++count;
                        });
    writer.flush();
    log::info(fmt::format("Migrated {}", table.name), {{"count", count}});
} catch (const StorageError& error) {
    throw Error("Read {}: {}", table.name, error.detail);
}

void warn_of_skipped_tables(Connection& source) {
    for (const std::string& name : source.all<std::string>(
             "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT GLOB 'sqlite_*'")) {
        if (std::ranges::count(copied_tables, name, &Table::name) > 0) continue;
        const auto count = source.one<std::int64_t>(
            fmt::format("SELECT COUNT(*) FROM `{}`", replace_all(name, "`", "``")));
        if (count > 0) {
            log::warn("Table not migrated: the MySQL store does not have it",
                      {{"table", name}, {"count", *count}});
        }
    }
}

}  // namespace

void do_migrate(Connection& source, MysqlConnection& target, const std::stop_token& stop) {
    // After a deadlock the server ends the transaction; what follows must not commit by itself.
    target.run_once("SET autocommit = 0");
    Transaction transaction(target);
    for (const Table& table : copied_tables) copy_table(source, target, table, stop);
    warn_of_skipped_tables(source);
    transaction.commit();
}

}  // namespace qv::sql
