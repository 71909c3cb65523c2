#include <gmock/gmock.h>

#include <latch>

#include "base/queue.h"
#include "response_helpers.h"
#include "web/passwords.h"
#include "web_app.h"

namespace qv::web {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class Users : public testing::Test {
protected:
    Users() { app_.as("admin"); }

    bool can_sign_in(const std::string& name, const std::string& password) {
        const Json body = {{"username", name}, {"password", password}};
        return app_.post("/api/v1/auth/login", body.dump()).status == 200;
    }

    WebApp app_;
};

TEST_F(Users, creation_validates_name_and_password) {
    const std::pair<std::string, std::string> cases[] = {
        {R"({"username": " ", "password": "secret"})", "400 Username required"},
        {R"({"username": "bo", "password": "äääää"})", "400 Username required"},
        {R"({"username": "bo", "password": "secret\u0000"})", "400 Password must not contain"},
        {R"({"username": "ann ", "password": "secret"})",
         "409 Failed to create user: another account"},
        {R"({"username": "bo ", "password": "secret"})", R"(200 {"id":)"},
    };
    for (const auto& [body, expected] : cases) {
        EXPECT_THAT(error_of(app_.post("/api/v1/users", body)), StartsWith(expected));
    }
    EXPECT_TRUE(can_sign_in("bo", "secret"));
    EXPECT_TRUE(can_sign_in(" bo ", "secret"));
    const Response list = app_.get("/api/v1/users");
    EXPECT_EQ(column(body_of(list)["users"], "role").dump(), R"(["admin","admin"])");
    EXPECT_THAT(list.body, Not(HasSubstr("$2")));
}

TEST_F(Users, an_account_with_a_stored_blank_can_still_sign_in) {
    app_.add_user("bo ", "secret");
    EXPECT_TRUE(can_sign_in("bo ", "secret"));
}

TEST_F(Users, an_update_changes_only_the_given_field) {
    const std::string path = fmt::format("/api/v1/users/{}", app_.add_user("bo", "secret"));

    EXPECT_EQ(app_.put(path, R"({"role": "viewer"})").status, 200);
    EXPECT_TRUE(can_sign_in("bo", "secret"));
    EXPECT_EQ(app_.put(path, R"({"password": "short", "role": "admin"})").status, 400);
    EXPECT_EQ(app_.put(path, R"({"password": "another"})").status, 200);
    EXPECT_TRUE(can_sign_in("bo", "another"));
    EXPECT_EQ(app_.storage->get_admin_user("bo")->role, "viewer");
    EXPECT_EQ(error_of(app_.put("/api/v1/users/99", R"({"password": ""})")), "404 User not found");
}

TEST_F(Users, a_password_change_needs_the_current_password) {
    app_.as("viewer");
    const auto change = [&](std::string current, std::string next) {
        const Json body = {{"current_password", current}, {"new_password", next}};
        return error_of(app_.put("/api/v1/users/me/password", body.dump()));
    };
    EXPECT_EQ(change("wrong", "short"), "400 New password must be at least 6 characters");
    EXPECT_EQ(change("wrong", "another"), "401 Current password is incorrect");
    EXPECT_FALSE(can_sign_in("ann", "another"));
    EXPECT_THAT(change("ann's password", "another"), StartsWith("200"));
    EXPECT_TRUE(can_sign_in("ann", "another"));
}

TEST_F(Users, password_changes_share_the_bounded_queue_of_sign_ins) {
    app_.as("viewer");
    const net::Request request;
    const Call call{app_.state, request, {}, {}};
    Queue<int> statuses(100);
    std::vector<std::jthread> changes;
    const HashingPermit running[] = {HashingPermit(call), HashingPermit(call)};
    for (int i = 0; i < 17; ++i) {
        changes.emplace_back([&] {
            const Json body = {{"current_password", "wrong"}, {"new_password", "another"}};
            statuses.push(app_.put("/api/v1/users/me/password", body.dump()).status);
        });
    }
    EXPECT_EQ(statuses.pop_for(std::chrono::seconds(30)), 429);
}

TEST_F(Users, an_account_is_deleted_with_its_note_unless_it_has_audit_entries) {
    const auto with_note = app_.add_user("bo", "secret");
    app_.storage->save_admin_note(with_note, "a note");
    AuditEntry entry;
    entry.admin_user_id = app_.add_user("cy", "secret");
    app_.storage->save_audit_entry(entry);
    const auto remove = [&](Storage::Id id) {
        return error_of(app_.send("DELETE", fmt::format("/api/v1/users/{}", id)));
    };

    EXPECT_EQ(remove(1), "400 Cannot delete your own account");
    EXPECT_THAT(remove(*entry.admin_user_id), StartsWith("500 Query failed: the account has"));
    EXPECT_THAT(remove(with_note), StartsWith("200"));
    EXPECT_EQ(column(body_of(app_.get("/api/v1/users"))["users"], "username").dump(),
              R"(["ann","cy"])");
}

// Whoever is deleted keeps a valid token. Without any account, the setup is open to everybody.
TEST_F(Users, of_two_who_delete_each_other_at_the_same_moment_one_remains) {
    app_.storage->delete_admin_user(1);
    for (int round = 0; round < 50; ++round) {
        const Storage::Id users[] = {app_.add_user("bo", "secret"), app_.add_user("cy", "secret")};
        Queue<std::string> answers(2);
        std::latch start(2);
        const auto remove = [&](Storage::Id caller, Storage::Id other) {
            const AdminUser user = app_.storage->get_admin_user_by_id(caller).value();
            const net::Request request{
                .method = "DELETE",
                .path = fmt::format("/api/v1/users/{}", other),
                .headers = {{"authorization", "Bearer " + app_.state.tokens.issue(user)}}};
            start.arrive_and_wait();
            answers.push(error_of(app_.router.handle(request)));
        };
        {
            const std::jthread first(remove, users[0], users[1]);
            const std::jthread second(remove, users[1], users[0]);
        }
        EXPECT_THAT(
            (std::vector{answers.pop().value(), answers.pop().value()}),
            testing::UnorderedElementsAre(StartsWith("200"), "403 Your account has been deleted"));
        const std::vector<AdminUser> left = app_.storage->get_admin_users();
        ASSERT_EQ(left.size(), 1u);
        app_.storage->delete_admin_user(left[0].id);
    }
}

TEST_F(Users, a_note_belongs_to_the_caller) {
    app_.storage->save_admin_note(app_.add_user("bo", "secret"), "bo's note");
    EXPECT_EQ(app_.get("/api/v1/notes").body, R"({"content":""})");
    EXPECT_EQ(app_.put("/api/v1/notes", R"({"content": " a\nb "})").body, R"({"ok":true})");
    EXPECT_EQ(app_.get("/api/v1/notes").body, R"({"content":" a\nb "})");
}

}  // namespace
}  // namespace qv::web
