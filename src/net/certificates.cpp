#include "net/certificates.h"

#include <openssl/ec.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <ctime>

#include "base/error.h"
#include "net/openssl.h"

namespace qv::net {
namespace {

using namespace openssl;

constexpr int valid_days = 730;

Key parse_pkcs8_key(std::string_view pem) {
    const std::unique_ptr<PKCS8_PRIV_KEY_INFO, Deleter<PKCS8_PRIV_KEY_INFO_free>> info(
        PEM_read_bio_PKCS8_PRIV_KEY_INFO(reader(pem).get(), nullptr, no_password, nullptr));
    Key key(info ? EVP_PKCS82PKEY(info.get()) : nullptr);
    ERR_clear_error();
    if (!key) throw Error("the CA key is not an unencrypted PKCS #8 key");
    return key;
}

// An explicit string type skips OpenSSL's length limits, so that any name can be used.
void add_subject_entry(X509* certificate, int nid, std::string_view value) {
    check(X509_NAME_add_entry_by_NID(X509_get_subject_name(certificate), nid, V_ASN1_UTF8STRING,
                                     reinterpret_cast<const unsigned char*>(value.data()),
                                     static_cast<int>(value.size()), -1, 0) == 1);
}

void add_extension(X509* certificate, int nid, const char* value) {
    const std::unique_ptr<X509_EXTENSION, Deleter<X509_EXTENSION_free>> extension(
        X509V3_EXT_conf_nid(nullptr, nullptr, nid, value));
    check(extension && X509_add_ext(certificate, extension.get(), -1) == 1);
}

// Derived from the public key, which makes it unique without a counter.
void set_serial_number(X509* certificate) {
    constexpr int serial_bytes = 20;
    unsigned char digest[EVP_MAX_MD_SIZE];
    check(X509_pubkey_digest(certificate, EVP_sha256(), digest, nullptr) == 1);
    digest[0] &= 0x7F;
    const std::unique_ptr<BIGNUM, Deleter<BN_free>> number(
        BN_bin2bn(digest, serial_bytes, nullptr));
    check(number && BN_to_ASN1_INTEGER(number.get(), X509_get_serialNumber(certificate)));
}

const EVP_MD* signature_digest(const EVP_PKEY* key) {
    if (EVP_PKEY_is_a(key, "ED25519")) return nullptr;  // the algorithm includes its digest
    return EVP_PKEY_is_a(key, "EC") && EVP_PKEY_get_bits(key) > 256 ? EVP_sha384() : EVP_sha256();
}

template <class Write>
std::string to_pem(Write write) {
    const Bio bio(BIO_new(BIO_s_mem()));
    check(bio && write(bio.get()) == 1);
    char* text = nullptr;
    const long size = BIO_get_mem_data(bio.get(), &text);
    return std::string(text, static_cast<std::size_t>(size));
}

}  // namespace

CertFiles generate_client_cert(std::string_view ca_cert_pem, std::string_view ca_key_pem,
                               std::string_view common_name) {
    const Key ca_key = parse_pkcs8_key(ca_key_pem);
    const Certificate ca = std::move(parse_certificates(ca_cert_pem, "the CA file").front());
    if (X509_check_private_key(ca.get(), ca_key.get()) != 1) {
        ERR_clear_error();
        throw Error("the CA key does not belong to the CA certificate");
    }

    const Key key(EVP_EC_gen("P-256"));
    const Certificate owner(X509_new());
    X509* certificate = owner.get();
    check(key && certificate);
    check(X509_set_version(certificate, X509_VERSION_3) == 1);
    check(X509_set_pubkey(certificate, key.get()) == 1);
    check(X509_set_issuer_name(certificate, X509_get_subject_name(ca.get())) == 1);
    set_serial_number(certificate);
    add_subject_entry(certificate, NID_commonName, common_name.empty() ? "" : common_name);
    add_subject_entry(certificate, NID_organizationName, "Quorvane");
    std::time_t now = std::time(nullptr);
    check(X509_time_adj_ex(X509_getm_notBefore(certificate), -1, 0, &now) &&
          X509_time_adj_ex(X509_getm_notAfter(certificate), valid_days, 0, &now));
    add_extension(certificate, NID_key_usage, "critical,digitalSignature,keyEncipherment");
    add_extension(certificate, NID_ext_key_usage, "clientAuth");
    check(X509_sign(certificate, ca_key.get(), signature_digest(ca_key.get())) > 0);

    const auto write_certificate = [&](BIO* out) { return PEM_write_bio_X509(out, certificate); };
    const auto write_key = [&](BIO* out) {
        return PEM_write_bio_PrivateKey(out, key.get(), nullptr, nullptr, 0, nullptr, nullptr);
    };
    return {to_pem(write_certificate), to_pem(write_key), fingerprint(certificate)};
}

std::string cert_fingerprint(const std::filesystem::path& pem_file) {
    const std::string pem = read_pem_file(pem_file);
    return fingerprint(parse_certificates(pem, pem_file.string()).front().get());
}

}  // namespace qv::net
