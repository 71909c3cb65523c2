#include <algorithm>
#include <chrono>
#include <span>

#include "base/log.h"
#include "model/level.h"
#include "model/pushed.h"
#include "storage/records.h"
#include "storage/sql_storage.h"

namespace qv {
namespace {

Storage::Id find_or_insert_client(sql::Connection& db, std::string_view guid,
                                  std::string_view name) {
    const std::string find = "SELECT id FROM clients WHERE guid = ?";
    if (const auto id = db.one<Storage::Id>(find, guid)) return *id;

    // Another transaction may insert the same GUID now. Only a locking read sees its row.
    const Client client{std::string(guid), std::string(name)};
    sql::Columns columns = sql::columns_of(client, {"id"});
    for (sql::Column& column : columns) {
        column.existing = column.name == "guid" ? sql::Existing::Key : sql::Existing::Keep;
    }
    db.upsert("clients", columns);
    return found(db.one<Storage::Id>(find + std::string(db.lock_clause()), guid));
}

// A push that disagrees with the master's rights for a player.
struct RightsChange {
    std::string guid;
    std::uint64_t stored;
    std::uint64_t pushed;
    bool applied;
};

// Pushes repeat the same rights every few seconds, which must not undo a change made on the master.
std::optional<RightsChange> apply_pushed_rights(sql::Connection& db, Storage::Id server_id,
                                                Storage::Id client_id, const std::string& guid,
                                                std::uint64_t bits) {
    const auto previous = db.one<std::int64_t>(
        "SELECT group_bits FROM pushed_rights WHERE server_id = ? AND client_id = ?", server_id,
        client_id);
    if (previous == static_cast<std::int64_t>(bits)) return std::nullopt;

    const auto stored = static_cast<std::uint64_t>(found(db.one<std::int64_t>(
        fmt::format("SELECT group_bits FROM clients WHERE id = ?{}", db.lock_clause()),
        client_id)));
    const bool applies = bits > stored || previous == static_cast<std::int64_t>(stored);
    if (applies) db.update("clients", {{"group_bits", bits}}, client_id);
    db.upsert("pushed_rights", {{"server_id", server_id, sql::Existing::Key},
                                {"client_id", client_id, sql::Existing::Key},
                                {"group_bits", bits}});
    // A server's first push of a player to whom it gave nothing is not a change.
    if (bits == stored || (!previous && bits == 0)) return std::nullopt;
    return RightsChange{guid, stored, bits, applies};
}

void log_rights_change(Storage::Id server_id, const RightsChange& change) {
    const std::uint32_t stored = level_of_bits(change.stored);
    const std::uint32_t pushed = level_of_bits(change.pushed);
    if (change.applied) {
        log::info(
            "Level changed by a server",
            {{"server_id", server_id}, {"guid", change.guid}, {"from", stored}, {"to", pushed}});
    } else {
        log::warn("Ignoring a lower level from a server that did not give the current one",
                  {{"server_id", server_id},
                   {"guid", change.guid},
                   {"level", stored},
                   {"pushed", pushed}});
    }
}

std::optional<RightsChange> save_pushed_player(sql::Connection& db, Storage::Id server_id,
                                               const PushedPlayer& player) {
    using enum sql::Existing;
    const Storage::Id id = find_or_insert_client(db, player.guid, player.name);
    db.update("clients",
              {{"name", player.name, Replace, "COALESCE(NULLIF(?, ''), name)"},
               {"ip", ip_address(player.ip.value_or("")), Replace, "COALESCE(?, ip)"},
               {"auth", player.auth, Replace, "COALESCE(NULLIF(?, ''), auth)"},
               {"time_edit", now()}},
              id);
    if (!player.group_bits) return std::nullopt;
    return apply_pushed_rights(db, server_id, id, player.guid, *player.group_bits);
}

std::int64_t time_ns(const PushedChatLine& line) {
    return std::chrono::nanoseconds(line.message.time_add.time_since_epoch()).count();
}

// Returns the lines after the last one of the server's previous push, and records the new last one.
// Times are compared for equality only, because a bot's clock may be set back.
std::span<const PushedChatLine> skip_repeated(sql::Connection& db,
                                              std::span<const PushedChatLine> lines) {
    if (lines.empty() || !lines.back().message.server_id) return lines;
    const Storage::Id server_id = *lines.back().message.server_id;
    const auto previous =
        db.one<std::int64_t>("SELECT time_ns FROM last_pushed_chat WHERE server_id = ?", server_id);
    db.upsert("last_pushed_chat",
              {{"server_id", server_id, sql::Existing::Key}, {"time_ns", time_ns(lines.back())}});

    // A time in whole seconds does not identify a line.
    if (!previous || *previous % std::nano::den == 0) return lines;
    const auto repeated = std::ranges::find(lines, *previous, time_ns);
    return repeated == lines.end() ? lines : std::span(repeated + 1, lines.end());
}

// Skips an item that the database refuses. If the error has ended the transaction, the whole batch
// fails: the following items would each be committed on their own.
template <class Write>
void try_item(sql::Connection& db, std::vector<PushFailure>& failures, std::string_view guid,
              Write write) {
    try {
        write();
    } catch (const sql::Interrupted&) {
        throw;  // the whole transaction is repeated
    } catch (const StorageError& error) {
        if (!db.in_transaction()) throw;
        failures.push_back({std::string(guid), error.what()});
    }
}

}  // namespace

Storage::Id SqlStorage::ensure_client(std::string_view guid, std::string_view name) {
    return database_.transaction(
        [&](sql::Connection& db) { return find_or_insert_client(db, guid, name); });
}

std::vector<PushFailure> SqlStorage::save_pushed_players(Id server_id,
                                                         const std::vector<PushedPlayer>& players) {
    // Locking the rows in one order keeps concurrent pushes from deadlocking.
    std::vector<PushedPlayer> sorted = players;
    std::ranges::stable_sort(sorted, {}, &PushedPlayer::guid);

    std::vector<PushFailure> failures;
    std::vector<RightsChange> changes;
    database_.grouped_transaction([&](sql::Connection& db) {
        failures.clear();
        changes.clear();
        for (const PushedPlayer& player : sorted) {
            try_item(db, failures, player.guid, [&] {
                if (auto change = save_pushed_player(db, server_id, player))
                    changes.push_back(*std::move(change));
            });
            if (player.is_rights_only()) continue;
            try_item(db, failures, player.guid, [&] {
                write_server_client(db, server_id, player.guid, player.name, player.ip,
                                    player.auth);
            });
        }
    });
    for (const RightsChange& change : changes) log_rights_change(server_id, change);
    return failures;
}

std::vector<PushFailure> SqlStorage::save_pushed_chat(const std::vector<PushedChatLine>& lines) {
    std::vector<PushFailure> failures;
    database_.grouped_transaction([&](sql::Connection& db) {
        failures.clear();
        for (const PushedChatLine& line : skip_repeated(db, lines)) {
            try_item(db, failures, line.guid.value_or(""), [&] {
                ChatMessage message = line.message;
                if (line.guid) {
                    message.client_id = find_or_insert_client(db, *line.guid, message.client_name);
                }
                db.insert("chat_messages", chat_columns(message));
            });
        }
    });
    return failures;
}

}  // namespace qv
