#include "storage/sql/group_commit.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "storage/sqlite/connection.h"

namespace qv::sql {
namespace {

class GroupedWrites : public testing::Test {
protected:
    // Commits as slowly as a disk does.
    struct SlowConnection : SqliteConnection {
        explicit SlowConnection(GroupedWrites& owner) : SqliteConnection(":memory:"), test(owner) {
            run_once("CREATE TABLE numbers (n INTEGER)");
        }
        void commit() override {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            if (test.disk_is_full) throw StorageError(StorageError::Kind::QueryFailed, "disk full");
            SqliteConnection::commit();
            ++test.commits;
        }
        GroupedWrites& test;
    };

    // Inserts 0 to 99 from ten threads; the work of an odd number throws after its insert. Returns
    // how many calls succeeded.
    int insert_concurrently() {
        std::atomic<int> succeeded = 0;
        const auto insert = [&](int number) {
            try {
                writes.run([&](Connection& db) {
                    db.execute("INSERT INTO numbers VALUES (?)", number);
                    if (number % 2 == 1) throw number;
                });
                ++succeeded;
            } catch (int thrown) {
                EXPECT_EQ(thrown, number);
            } catch (const StorageError&) {
                EXPECT_TRUE(disk_is_full);
            }
        };
        std::vector<std::jthread> threads;
        for (int first = 0; first < 10; ++first) {
            threads.emplace_back([&, first] {
                for (int number = first; number < 100; number += 10) insert(number);
            });
        }
        threads.clear();
        return succeeded;
    }

    std::vector<int> stored() {
        return (*Pool::Lease(pool, Use::Read)).all<int>("SELECT n FROM numbers");
    }

    bool disk_is_full = false;
    int commits = 0;
    Pool pool{[this] { return std::make_unique<SlowConnection>(*this); }, {.connections = 1}};
    GroupCommit writes{pool};
};

TEST_F(GroupedWrites, share_commits_and_a_failing_one_undoes_only_itself) {
    EXPECT_EQ(insert_concurrently(), 50);
    EXPECT_THAT(stored(), testing::SizeIs(50));
    EXPECT_THAT(stored(), testing::Each(testing::Truly([](int n) { return n % 2 == 0; })));
    EXPECT_LT(commits, 100);
}

TEST_F(GroupedWrites, all_fail_when_their_commit_fails) {
    disk_is_full = true;
    EXPECT_EQ(insert_concurrently(), 0);
    EXPECT_THAT(stored(), testing::IsEmpty());
}

}  // namespace
}  // namespace qv::sql
