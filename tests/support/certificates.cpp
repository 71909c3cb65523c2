#include "support/certificates.h"

#include <vector>

#include "base/error.h"
#include "base/file.h"
#include "base/process.h"

namespace qv::test {
namespace {

void openssl(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "openssl");
    const ProcessResult result = run_process(arguments);
    if (result.status != 0) throw Error("openssl: {}", result.errors);
}

}  // namespace

Certificates::Certificates() {
    openssl({"req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes",
             "-days", "2", "-subj", "/CN=Test authority", "-keyout", directory_ / "ca.key", "-out",
             ca()});
}

Certificates::Pair Certificates::issue(const std::string& name) const {
    const Pair pair{directory_ / (name + ".pem"), directory_ / (name + ".key")};
    const std::string request = directory_ / (name + ".csr");
    const std::string extensions = directory_ / "extensions";
    replace_file(extensions, "subjectAltName=DNS:localhost,IP:127.0.0.1\n");
    openssl({"req", "-new", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes",
             "-subj", "/CN=" + name, "-keyout", pair.key, "-out", request});
    openssl({"x509", "-req", "-in", request, "-CA", ca(), "-CAkey", directory_ / "ca.key",
             "-CAcreateserial", "-days", "2", "-extfile", extensions, "-out", pair.certificate});
    return pair;
}

}  // namespace qv::test
