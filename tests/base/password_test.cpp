#include "base/password.h"

#include <gtest/gtest.h>

#include "base/error.h"

namespace qv {
namespace {

TEST(Password, is_verified_against_its_hash) {
    const std::string hash = hash_password("pass wörd", 4);
    EXPECT_TRUE(hash.starts_with("$2b$04$")) << hash;
    EXPECT_EQ(hash.size(), 60U);
    EXPECT_NE(hash, hash_password("pass wörd", 4));
    EXPECT_TRUE(password_matches("pass wörd", hash));
    EXPECT_FALSE(password_matches("pass word", hash));
    EXPECT_FALSE(password_matches(std::string("pass wörd\0x", 12), hash));
    for (const char* const none : {"", "*0", "*1", "x", "$2b$04$short"}) {
        EXPECT_FALSE(password_matches(none, none)) << none;
    }
    EXPECT_THROW(hash_password(std::string("a\0b", 3), 4), Error);
    EXPECT_THROW(hash_password("a", 99), Error);
}

TEST(Password, counts_only_the_first_72_bytes) {
    const std::string hash = hash_password(std::string(600, 'a'), 4);
    EXPECT_TRUE(password_matches(std::string(72, 'a') + std::string(600, 'b'), hash));
    EXPECT_FALSE(password_matches(std::string(71, 'a'), hash));
}

}  // namespace
}  // namespace qv
