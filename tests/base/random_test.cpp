#include "base/random.h"

#include <gtest/gtest.h>

#include <array>
#include <set>

#include "base/pattern.h"

namespace qv {
namespace {

TEST(Random, makes_version4_uuids) {
    const Pattern form("^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$");
    std::set<std::string> seen;
    for (int i = 0; i < 1000; ++i) {
        const std::string id = uuid4();
        EXPECT_TRUE(form.found_in(id)) << id;
        seen.insert(id);
    }
    EXPECT_EQ(seen.size(), 1000u);
}

TEST(Random, draws_every_number_below_the_limit) {
    std::array<int, 5> drawn{};
    for (int i = 0; i < 5000; ++i) ++drawn.at(random_below(5));
    for (const int count : drawn) EXPECT_GT(count, 700);  // 10 standard deviations below 1000
    EXPECT_EQ(random_below(1), 0u);
}

TEST(Random, returns_the_requested_length) {
    EXPECT_TRUE(Pattern("^[A-Za-z0-9]{5000}$").found_in(random_text(5000)));
    EXPECT_EQ(random_text(0), "");
    EXPECT_EQ(random_bytes(100'000).size(), 100'000u);
    EXPECT_NE(random_bytes(16), random_bytes(16));
}

}  // namespace
}  // namespace qv
