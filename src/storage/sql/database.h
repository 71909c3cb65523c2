#pragma once

#include <optional>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "storage/sql/group_commit.h"
#include "storage/sql/pool.h"

namespace qv::sql {

// A database with its connection pool. Single statements are member functions; for several, pass a
// function that takes a connection. That function is retried after Interrupted, and must not
// request a second connection.
class Database {
public:
    Database(Pool::Connect connect, PoolLimits limits) : pool_(std::move(connect), limits) {
        if (limits.exclusive_writes) group_commit_.emplace(pool_);
    }

    template <class Work>
    auto read(Work&& work) {
        return borrow(Use::Read, work);
    }

    template <class Work>
    auto write(Work&& work) {
        return borrow(Use::Write, work);
    }

    // Runs the work in a transaction, which rolls back if it throws.
    template <class Work>
    auto transaction(Work&& work) {
        return write([&](Connection& connection) {
            Transaction transaction(connection);
            if constexpr (std::is_void_v<std::invoke_result_t<Work, Connection&>>) {
                work(connection);
                transaction.commit();
            } else {
                auto result = work(connection);
                transaction.commit();
                return result;
            }
        });
    }

    // Like transaction(), for the writes whose rate grows with the fleet. With exclusive writes,
    // concurrent calls share one commit, and the work may run on another caller's thread.
    void grouped_transaction(const GroupCommit::Work& work) {
        group_commit_ ? group_commit_->run(work) : transaction(work);
    }

    template <class T, class... V>
    std::optional<T> one(std::string_view text, const V&... values) {
        return read([&](Connection& db) { return db.one<T>(text, values...); });
    }
    template <class T, class... V>
    std::vector<T> all(std::string_view text, const V&... values) {
        return read([&](Connection& db) { return db.all<T>(text, values...); });
    }
    template <class... V>
    std::uint64_t execute(std::string_view text, const V&... values) {
        return write([&](Connection& db) { return db.execute(text, values...); });
    }
    std::int64_t insert(std::string_view table, const Columns& columns) {
        return write([&](Connection& db) { return db.insert(table, columns); });
    }
    void update(std::string_view table, const Columns& columns, std::int64_t id) {
        write([&](Connection& db) { db.update(table, columns, id); });
    }
    void upsert(std::string_view table, const Columns& columns) {
        write([&](Connection& db) { db.upsert(table, columns); });
    }

    void close() { pool_.close(); }

private:
    template <class Work>
    std::invoke_result_t<Work&, Connection&> borrow(Use use, Work& work) {
        for (int attempt = 1;; ++attempt) {
            const Pool::Lease lease(pool_, use);
            try {
                return work(*lease);
            } catch (const Interrupted&) {
                if (attempt == 10) throw;
            }
        }
    }

    Pool pool_;
    std::optional<GroupCommit> group_commit_;
};

}  // namespace qv::sql
