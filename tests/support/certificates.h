#pragma once

#include <filesystem>
#include <string>

#include "support/temp_dir.h"

namespace qv::test {

// A certificate authority and certificates from it, as PEM files that go away with the object.
class Certificates {
public:
    Certificates();

    struct Pair {
        std::filesystem::path certificate;
        std::filesystem::path key;
    };

    std::filesystem::path ca() const { return folder_ / "ca.pem"; }
    std::filesystem::path ca_key() const { return folder_ / "ca.key"; }
    // For "localhost" and 127.0.0.1, good for either end of a connection.
    Pair issue(const std::string& name) const;

private:
    TempDir folder_;
};

}  // namespace qv::test
