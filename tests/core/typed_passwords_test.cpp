#include "core/typed_passwords.h"

#include <gtest/gtest.h>

namespace qv {
namespace {

TEST(TypedPasswords, are_hidden_in_lines_of_the_game_log) {
    const std::pair<std::string_view, std::string_view> lines[] = {
        {"12:34 say: 3 Rico: !login hunter2", "12:34 say: 3 Rico: !login ********"},
        {"say: 3 !@&: @SetPassword my dog", "say: 3 !@&: @SetPassword ********"},
        {"say: 3 !login x: !login hunter2", "say: 3 !login ********"},
        {"say: 3 Rico: !login", "say: 3 Rico: !login"},
        {"say: 3 Rico: !kick Bo my login fails", "say: 3 Rico: !kick Bo my login fails"},
        {R"(ClientUserinfo: 3 \password\hunter2\name\password\rate\8000)",
         R"(ClientUserinfo: 3 \password\********\name\password\rate\8000)"},
        {R"(InitGame: \g_needpass\1\g_password\hunter2)",
         R"(InitGame: \g_needpass\1\g_password\********)"},
    };
    for (const auto& [line, shown] : lines) EXPECT_EQ(log_line_without_password(line), shown);
}

}  // namespace
}  // namespace qv
