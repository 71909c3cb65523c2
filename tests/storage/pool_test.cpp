#include "storage/sql/pool.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "storage/sqlite/connection.h"

namespace qv::sql {

using namespace std::chrono_literals;

namespace {

class ConnectionPool : public testing::Test {
protected:
    struct Counted : SqliteConnection {
        explicit Counted(int& number) : SqliteConnection(":memory:"), open(number) { ++open; }
        ~Counted() override { --open; }
        int& open;
    };

    int open = 0;
    const Pool::Connect connect = [this] { return std::make_unique<Counted>(open); };
};

}  // namespace

TEST_F(ConnectionPool, closes_idle_connections) {
    Pool pool(connect, {.idle = 1s});
    {
        const Pool::Lease one(pool, Use::Read);
        const Pool::Lease two(pool, Use::Read);
        EXPECT_EQ(open, 2);
    }
    for (int i = 0; i < 4; ++i) {
        std::this_thread::sleep_for(300ms);
        const Pool::Lease busy(pool, Use::Read);
    }
    EXPECT_EQ(open, 1);
}

TEST_F(ConnectionPool, times_out_without_a_free_connection) {
    Pool pool(connect, {.connections = 1, .wait = 0s});
    {
        const Pool::Lease only(pool, Use::Read);
        EXPECT_THROW(Pool::Lease(pool, Use::Read), StorageError);
    }
    EXPECT_NO_THROW(Pool::Lease(pool, Use::Write));
    EXPECT_EQ(open, 1);
}

}  // namespace qv::sql
