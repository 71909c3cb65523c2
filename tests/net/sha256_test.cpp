#include "net/sha256.h"

#include <gtest/gtest.h>

#include "base/error.h"
#include "base/file.h"
#include "support/temp_dir.h"

namespace qv::net {
namespace {

TEST(Sha256, continues_after_a_digest) {
    Sha256 hash;
    hash.update("a");
    EXPECT_EQ(hash.hex_digest(),
              "ca978112ca1bbdcafac231b39a23dc4da786eff8147c4e72b9807785afee48bb");
    hash.update("bc");
    EXPECT_EQ(hash.hex_digest(),
              "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
}

TEST(Sha256, hashes_a_file_larger_than_the_read_buffer) {
    const test::TempDir directory;
    replace_file(directory.path() / "file", std::string(1'000'000, 'a'));
    EXPECT_EQ(sha256_hex_of_file(directory.path() / "file"),
              "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0");
    EXPECT_THROW(sha256_hex_of_file(directory.path() / "missing"), Error);
}

TEST(ConstantTimeEqual, compares_content_and_length) {
    EXPECT_TRUE(constant_time_equal("key", "key"));
    EXPECT_FALSE(constant_time_equal("key", "kez"));
    EXPECT_FALSE(constant_time_equal("key", "keys"));
}

}  // namespace
}  // namespace qv::net
