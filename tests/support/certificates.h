#pragma once

#include <filesystem>
#include <string>

#include "support/temp_dir.h"

namespace qv::test {

// A certificate authority and the certificates it issues, as temporary PEM files.
class Certificates {
public:
    Certificates();

    struct Pair {
        std::filesystem::path certificate;
        std::filesystem::path key;
    };

    std::filesystem::path ca() const { return directory_ / "ca.pem"; }
    std::filesystem::path ca_key() const { return directory_ / "ca.key"; }
    // Valid for "localhost" and 127.0.0.1, as a server or client certificate.
    Pair issue(const std::string& name) const;

private:
    TempDir directory_;
};

}  // namespace qv::test
