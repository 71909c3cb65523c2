#include <gmock/gmock.h>

#include "every_store.h"
#include "model/accounts.h"

namespace qv {

using testing::HasSubstr;

namespace {

AdminUser account(const char* name) {
    AdminUser user;
    user.username = name;
    user.password_hash = "hash";
    user.role = "admin";
    return user;
}

}  // namespace

TEST_P(EveryStore, stores_web_accounts) {
    AdminUser user = account("root");
    user.id = store->save_admin_user(user);
    user.role = "viewer";
    user.password_hash = "other";
    EXPECT_EQ(store->save_admin_user(user), user.id);
    store->save_admin_user(account("second"));

    const AdminUser stored = found(store->get_admin_user("root"));
    EXPECT_EQ(stored.role, "viewer");
    EXPECT_EQ(stored.password_hash, "other");
    EXPECT_EQ(found(store->get_admin_user_by_id(user.id)).username, "root");
    EXPECT_FALSE(store->get_admin_user("Root"));
    EXPECT_EQ(store->get_admin_users().at(1).username, "second");
    EXPECT_THROW(store->save_admin_user(account("root")), StorageError);
}

TEST_P(EveryStore, refuses_to_delete_an_account_with_audit_entries) {
    const auto used = store->save_admin_user(account("used"));
    const auto unused = store->save_admin_user(account("unused"));
    AuditEntry entry;
    entry.admin_user_id = used;
    entry.action = "login";
    entry.detail = "from here";
    entry.ip_address = "10.0.0.1";
    store->save_audit_entry(entry);

    try {
        store->delete_admin_user(used);
        FAIL() << "deleted";
    } catch (const StorageError& error) {
        EXPECT_THAT(error.what(), HasSubstr("audit log"));
    }
    store->save_admin_note(unused, "deleted with the account");
    store->delete_admin_user(unused);
    EXPECT_FALSE(store->get_admin_note(unused));
    EXPECT_TRUE(store->get_admin_user("used"));
    EXPECT_FALSE(store->get_admin_user("unused"));

    const AuditEntry stored = store->get_audit_log(1, 0).at(0);
    EXPECT_EQ(stored.admin_user_id, used);
    EXPECT_EQ(stored.detail, "from here");
    EXPECT_EQ(stored.ip_address, "10.0.0.1");
    EXPECT_EQ(unix_seconds(stored.created_at), unix_seconds(entry.created_at));
}

TEST_P(EveryStore, updates_only_the_given_fields_of_an_account) {
    const auto id = store->save_admin_user(account("root"));
    store->update_admin_user(id, std::nullopt, "viewer");
    store->update_admin_user(id, "new hash", std::nullopt);
    store->update_admin_user(id, std::nullopt, std::nullopt);

    const AdminUser user = found(store->get_admin_user_by_id(id));
    EXPECT_EQ(user.role, "viewer");
    EXPECT_EQ(user.password_hash, "new hash");
}

TEST_P(EveryStore, keeps_one_note_for_each_account) {
    const auto id = store->save_admin_user(account("root"));
    EXPECT_FALSE(store->get_admin_note(id));
    store->save_admin_note(id, "first");
    const AdminNote first = found(store->get_admin_note(id));
    store->save_admin_note(id, "");
    const AdminNote second = found(store->get_admin_note(id));
    EXPECT_EQ(first.content, "first");
    EXPECT_EQ(second.content, "");
    EXPECT_EQ(second.id, first.id);
    EXPECT_THROW(store->save_admin_note(4711, "nobody"), StorageError);
}

}  // namespace qv
