#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

struct evp_md_ctx_st;

namespace qv::net {

// An incremental SHA-256. Digests are 64 lower-case hexadecimal digits.
class Sha256 {
public:
    Sha256();

    void update(std::string_view data);
    // The digest of all data so far. More may be added afterwards.
    std::string hex_digest() const;

private:
    std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st*)> context_;
};

// Reads the file in constant memory. Throws Error with the system's message.
std::string sha256_hex_of_file(const std::filesystem::path& path);

// Compares secrets in a time that depends only on their lengths.
bool constant_time_equal(std::string_view a, std::string_view b);

}  // namespace qv::net
