#include <algorithm>
#include <chrono>
#include <span>

#include "model/pushed.h"
#include "storage/queries.h"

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

void save_pushed_player(sql::Connection& db, Storage::Id server_id, const PushedPlayer& player) {
    using enum sql::Existing;
    const Storage::Id id = find_or_insert_client(db, player.guid, player.name);
    db.update("clients",
              {{"name", player.name, Replace, "COALESCE(NULLIF(?, ''), name)"},
               {"ip", ip_address(player.ip.value_or("")), Replace, "COALESCE(?, ip)"},
               {"auth", player.auth, Replace, "COALESCE(NULLIF(?, ''), auth)"},
               {"time_edit", now()}},
              id);
    db.upsert(
        "pushed_rights",
        {{"server_id", server_id, Key}, {"client_id", id, Key}, {"group_bits", player.group_bits}});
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

Storage::Id Storage::ensure_client(std::string_view guid, std::string_view name) {
    return database_.transaction(
        [&](sql::Connection& db) { return find_or_insert_client(db, guid, name); });
}

std::vector<PushFailure> Storage::save_pushed_players(Id server_id,
                                                      const std::vector<PushedPlayer>& players) {
    // Locking the rows in one order keeps concurrent pushes from deadlocking.
    std::vector<PushedPlayer> sorted = players;
    std::ranges::stable_sort(sorted, {}, &PushedPlayer::guid);

    std::vector<PushFailure> failures;
    database_.grouped_transaction([&](sql::Connection& db) {
        failures.clear();
        for (const PushedPlayer& player : sorted) {
            try_item(db, failures, player.guid, [&] { save_pushed_player(db, server_id, player); });
            try_item(db, failures, player.guid, [&] {
                write_server_client(db, server_id, player.guid, player.name, player.ip,
                                    player.auth);
            });
        }
    });
    return failures;
}

std::vector<PushFailure> Storage::save_pushed_chat(const std::vector<PushedChatLine>& lines) {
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
