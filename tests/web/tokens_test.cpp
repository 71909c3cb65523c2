#include "web/tokens.h"

#include <gtest/gtest.h>

#include "base/process.h"
#include "base/text.h"
#include "model/accounts.h"

namespace qv::web {
namespace {

AdminUser ann() {
    AdminUser user;
    user.id = 9007199254740993;  // more than a floating-point number holds
    user.username = "Änn \"the\" admin";
    user.role = "admin";
    return user;
}

TEST(Tokens, carry_the_user_and_last_a_day) {
    const Tokens tokens("secret");
    const auto claims = tokens.check(tokens.issue(ann()));
    ASSERT_TRUE(claims);
    EXPECT_EQ(claims->sub, ann().username);
    EXPECT_EQ(claims->user_id, ann().id);
    EXPECT_EQ(claims->role, "admin");
    EXPECT_EQ(claims->exp - claims->iat, 24 * 60 * 60);
    EXPECT_FALSE(Tokens("other").check(tokens.issue(ann())));
}

// A token signed by another program with the same secret, "secret".
std::string sign(const std::string& header, const std::string& claims) {
    const std::string script =
        R"sh(b64() { openssl base64 -A | tr '+/' '-_' | tr -d '='; }
           text=$(printf %s "$1" | b64).$(printf %s "$2" | b64)
           printf %s "$text.$(printf %s "$text" | openssl dgst -sha256 -hmac secret -binary | b64)")sh";
    return run_process({"sh", "-c", script, "sh", header, claims}).output;
}

TEST(Tokens, require_the_expected_algorithm_and_signature) {
    const Tokens tokens("secret");
    const std::string claims =
        R"({"sub":"a","user_id":1,"role":"admin","exp":99999999999,"iat":1})";
    const std::string good = sign(R"({"alg":"HS256","typ":"JWT"})", claims);
    EXPECT_TRUE(tokens.check(good)) << good;

    const std::string unsigned_text = good.substr(0, good.rfind('.') + 1);
    for (const std::string& bad : {
             sign(R"({"alg":"none"})", claims),
             sign(R"({"alg":"HS512"})", claims),
             sign(R"({"alg":"RS256"})", claims),
             sign("{}", claims),
             sign(R"({"alg":"HS256"})", replace_all(claims, "99999999999", "1700000000")),
             sign(R"({"alg":"HS256"})", R"({"sub":"a","role":"admin","exp":99999999999,"iat":1})"),
             sign(R"({"alg":"HS256"})", "no claims"),
             unsigned_text,
             good + "A",
             "A" + good,
             std::string("a.b"),
             std::string(".."),
             std::string(),
         }) {
        EXPECT_FALSE(tokens.check(bad)) << bad;
    }
}

}  // namespace
}  // namespace qv::web
