#include "net/certificates.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/error.h"
#include "base/file.h"
#include "base/process.h"
#include "net/tls.h"
#include "support/temp_dir.h"

namespace qv::net {
namespace {

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::ThrowsMessage;

class Minting : public testing::Test {
protected:
    std::string openssl(const std::string& arguments) const {
        const auto result =
            run_process({"sh", "-c", "openssl " + arguments}, {.directory = directory.path()});
        EXPECT_EQ(result.status, 0) << arguments << ": " << result.errors;
        return result.output;
    }

    void create_ca(const std::string& key_type) const {
        openssl("req -x509 -nodes -subj /CN=CA -keyout ca.key -out ca.pem -newkey " + key_type);
    }

    CertFiles mint(const std::string& name, const std::string& key_file = "ca.key") const {
        const CertFiles files = generate_client_cert(read_file(directory / "ca.pem"),
                                                     read_file(directory / key_file), name);
        replace_file(directory / "bot.pem", files.cert_pem);
        replace_file(directory / "bot.key", files.key_pem);
        return files;
    }

    test::TempDir directory;
};

TEST_F(Minting, openssl_accepts_the_certificate_for_every_type_of_ca_key) {
    for (const auto& [key_type, signature] : std::map<std::string, std::string>{
             {"ec -pkeyopt ec_paramgen_curve:P-256", "ecdsa-with-SHA256"},
             {"ec -pkeyopt ec_paramgen_curve:P-384", "ecdsa-with-SHA384"},
             {"ed25519", "ED25519"},
             {"rsa:2048", "sha256WithRSAEncryption"}}) {
        create_ca(key_type);
        const CertFiles files = mint("hub:7:ctf1");
        EXPECT_EQ(openssl("verify -purpose sslclient -CAfile ca.pem bot.pem"), "bot.pem: OK\n");
        // The clock may have been ahead.
        openssl(
            "verify -partial_chain -trusted bot.pem -attime $(date -d '23 hours ago' +%s) bot.pem");
        EXPECT_THAT(openssl("x509 -in bot.pem -noout -text -fingerprint -sha256"),
                    AllOf(HasSubstr(signature), ContainsRegex("CN ?= ?hub:7:ctf1, O ?= ?Quorvane"),
                          HasSubstr("Key Usage: critical"), HasSubstr(files.fingerprint)));
        EXPECT_EQ(cert_fingerprint(directory / "bot.pem"), files.fingerprint);
        EXPECT_EQ(openssl("pkey -in bot.key -pubout"), openssl("x509 -in bot.pem -noout -pubkey"));
    }
}

TEST_F(Minting, accepts_any_common_name) {
    create_ca("ed25519");
    for (const std::string& name : {std::string(), std::string(200, 'n'), std::string("Größe")}) {
        mint(name);
        EXPECT_THAT(openssl("x509 -in bot.pem -noout -subject -nameopt utf8"), HasSubstr(name));
    }
}

TEST_F(Minting, refuses_unusable_keys_without_prompting) {
    create_ca("ec -pkeyopt ec_paramgen_curve:P-256");
    openssl("pkey -in ca.key -traditional -out sec1.key");
    openssl("pkey -in ca.key -aes256 -passout pass:secret -out encrypted.key");
    openssl("genpkey -algorithm ed25519 -out other.key");
    EXPECT_THAT([&] { mint("a", "sec1.key"); }, ThrowsMessage<Error>(HasSubstr("PKCS #8")));
    EXPECT_THAT([&] { mint("a", "encrypted.key"); }, ThrowsMessage<Error>(HasSubstr("PKCS #8")));
    EXPECT_THAT([&] { mint("a", "other.key"); },
                ThrowsMessage<Error>(HasSubstr("does not belong")));

    const TlsFiles files{directory / "ca.pem", directory / "encrypted.key", directory / "ca.pem"};
    EXPECT_THAT([&] { server_tls_context(files); },
                ThrowsMessage<Error>(HasSubstr("No private key found in")));
}

}  // namespace
}  // namespace qv::net
