#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

#include "base/file.h"
#include "base/log.h"
#include "base/process.h"
#include "net/http_client.h"
#include "net/http_server.h"
#include "support/certificates.h"
#include "support/eventually.h"
#include "support/raw_client.h"

namespace qv::net {
namespace {

using testing::HasSubstr;

class MutualTls : public testing::Test {
protected:
    ServerOptions options() const {
        return {.name = "test",
                .address = "127.0.0.1:0",
                .tls = TlsFiles{server_pair.certificate, server_pair.key, certificates.ca()},
                .handshake_limit = 4};
    }

    HttpResponse get(const std::filesystem::path& ca, const test::Certificates::Pair& pair) const {
        const HttpClient client(
            {.ca_certificate = ca, .client_certificate = pair.certificate, .client_key = pair.key});
        client.get(url());  // the second call comes over the same connection
        return client.get(url());
    }

    std::string url() const { return fmt::format("https://localhost:{}/", server.port()); }

    test::Certificates certificates;
    test::Certificates::Pair server_pair = certificates.issue("master");
    HttpServer server{options(), [](const Request& request) {
                          return Response::text(200,
                                                request.certificate + " " + request.peer_address);
                      }};
};

TEST_F(MutualTls, passes_the_client_fingerprint_to_the_handler) {
    const auto bot = certificates.issue("bot");
    const ProcessResult openssl = run_process(
        {"openssl", "x509", "-in", bot.certificate, "-noout", "-fingerprint", "-sha256"});
    const HttpResponse response = get(certificates.ca(), bot);
    EXPECT_THAT(openssl.output, HasSubstr("=" + response.body.substr(0, 95) + "\n"));
    EXPECT_EQ(response.body.substr(95), " 127.0.0.1");
}

TEST_F(MutualTls, rejects_clients_without_a_trusted_certificate) {
    const log::Capture log;
    const test::Certificates others;
    EXPECT_THROW(get(certificates.ca(), {}), HttpError);
    EXPECT_THROW(get(certificates.ca(), others.issue("bot")), HttpError);
    EXPECT_THROW(get(others.ca(), certificates.issue("bot")), HttpError);  // the client refuses
    test::RawClient(server.port()).send("GET / HTTP/1.1\r\n\r\n");
    EXPECT_THAT(log.text(), HasSubstr("TLS handshake failed peer=127.0.0.1:"));
}

TEST_F(MutualTls, closes_silent_connections_beyond_the_handshake_limit) {
    const log::Capture log;
    const auto bot = certificates.issue("bot");
    std::vector<test::RawClient> silent;
    for (int i = 0; i < 20; ++i) silent.emplace_back(server.port(), "127.0.0.66");
    // Each logs a line. The handshake's deadline would close all 20.
    const auto closed = [&] { return std::ranges::count(log.text(), '\n'); };
    EXPECT_TRUE(test::eventually([&] { return closed() == 16; })) << log.text();
    EXPECT_EQ(get(certificates.ca(), bot).status, 200);
}

TEST_F(MutualTls, names_the_unusable_file) {
    const auto key = server_pair.key;
    for (const auto& [files, message] : std::initializer_list<std::pair<TlsFiles, std::string>>{
             {{key, key, certificates.ca()}, "No certificates found in " + key.string()},
             {{certificates.ca(), certificates.ca(), certificates.ca()},
              "No private key found in " + certificates.ca().string()},
             {{certificates.ca(), "/nowhere", certificates.ca()},
              "/nowhere: No such file or directory"}}) {
        try {
            server_tls_context(files);
            ADD_FAILURE() << message;
        } catch (const Error& error) {
            EXPECT_THAT(error.what(), HasSubstr(message));
        }
    }
}

}  // namespace
}  // namespace qv::net
