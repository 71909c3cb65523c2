#include "storage/dsn.h"

#include <gtest/gtest.h>

#include <vector>

namespace qv {

TEST(ConnectionString, is_parsed_into_its_components) {
    using enum StorageProtocol;
    const std::optional<std::string> none;
    struct Case {
        const char* text;
        StorageProtocol protocol;
        std::optional<std::string> user, password;
        const char* host;
        std::optional<std::uint16_t> port;
        const char* database;
    };
    const std::vector<Case> cases{
        {"sqlite://qv.db", Sqlite, none, none, "", {}, "qv.db"},
        {"sqlite:///var/lib/qv/a@b.db?mode=ro",
         Sqlite,
         none,
         none,
         "",
         {},
         "/var/lib/qv/a@b.db?mode=ro"},
        {"sqlite://:memory:", Sqlite, none, none, "", {}, ":memory:"},
        {"mysql://h/db", Mysql, none, none, "h", {}, "db"},
        {"mysql://u@h:3307/db", Mysql, "u", none, "h", 3307, "db"},
        {"mysql://u:@h/", Mysql, "u", "", "h", {}, ""},
        {"mysql://u:a:b@c/d@h/db", Mysql, "u", "a:b@c/d", "h", {}, "db"},
        {"mysql://a%40b:100%25%2F%zz@h/db", Mysql, "a@b", "100%/%zz", "h", {}, "db"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.text);
        const DsnComponents dsn = parse_dsn(c.text);
        EXPECT_EQ(dsn.protocol, c.protocol);
        EXPECT_EQ(dsn.user, c.user);
        EXPECT_EQ(dsn.password, c.password);
        EXPECT_EQ(dsn.host, c.host);
        EXPECT_EQ(dsn.port, c.port);
        EXPECT_EQ(dsn.database, c.database);
    }
}

TEST(ConnectionString, reports_the_cause_of_an_error) {
    const std::vector<std::pair<const char*, const char*>> cases{
        {"qv.db", "Invalid DSN: missing ://"},
        {"sqlite::memory:", "Invalid DSN: missing ://"},
        {"SQLITE://qv.db", "Unsupported storage protocol: SQLITE"},
        {"mysql://u:p@h", "Invalid DSN: missing database name"},
        {"mysql://h:/db", "cannot parse integer from empty string"},
        {"mysql://h:33x/db", "invalid digit found in string"},
        {"mysql://h:70000/db", "number too large to fit in target type"},
    };
    for (const auto& [text, message] : cases) {
        try {
            parse_dsn(text);
            ADD_FAILURE() << text << " was accepted";
        } catch (const Error& error) {
            EXPECT_STREQ(error.what(), message) << text;
        }
    }
}

TEST(ConnectionString, is_shown_without_its_password) {
    EXPECT_EQ(masked_dsn("mysql://u:se:cr@et@h:1/db"), "mysql://u:***@h:1/db");
    EXPECT_EQ(masked_dsn("mysql://u@h:1/db"), "mysql://u@h:1/db");
    EXPECT_EQ(masked_dsn("sqlite://qv.db"), "sqlite://qv.db");
}

}  // namespace qv
