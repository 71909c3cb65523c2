#include "rcon/variables.h"

#include <gtest/gtest.h>

#include <initializer_list>
#include <utility>

namespace qv {
namespace {

TEST(Commands, are_logged_with_secrets_masked) {
    for (const auto& [command, kept] : std::initializer_list<std::pair<std::string, std::string>>{
             {"status", "status"},
             {"g_password", "g_password"},
             {"set g_gravity 800", "set g_gravity 800"},
             {"set rconPassword swordfish", "set rconPassword ********"},
             {"g_refPass swordfish", "g_refPass ********"},
             {"g_needpass 1", "g_needpass 1"},
             {"SETA \"sv_PrivatePassword\" \"sword fish\"", "SETA \"sv_PrivatePassword ********"},
             {"map ut4_casa; auth_owners 1234; status", "map ut4_casa; auth_owners ********"}}) {
        EXPECT_EQ(without_secrets(command), kept);
    }
}

TEST(VariableReply, gives_the_value_without_its_closing_colour) {
    EXPECT_EQ(read_cvar_value("\"g_gametype\" is:\"4^7\" default:\"0^7\"\n"), "4");
    EXPECT_EQ(read_cvar_value("\"motd\" is:\"^1red^7\""), "^1red");
    EXPECT_EQ(read_cvar_value("\"motd\" is:\"^7\" default:\"x^7\""), "");
    EXPECT_EQ(read_cvar_value("Unknown command \"motd\""), std::nullopt);
}

TEST(CvarResponse, gives_the_value_or_the_whole_reply) {
    for (const auto& [reply, value] : std::initializer_list<std::pair<std::string, std::string>>{
             {"\"g_gear\" is:\"FGH^7\" default:\"0^7\"\n", "FGH"},
             {"\"x\" is:\"a^7b^1^7\"", "a^7b^1"},
             {"\"x\" is:\"^7\"", ""},
             {"\"x\" is:\"\"", ""},
             {std::string("\n unknown command \0\0", 20), "unknown command "},
             {"\"x\" is:\"open", "\"x\" is:\"open"}}) {
        EXPECT_EQ(parse_cvar_response(reply), value) << reply;
    }
}

}  // namespace
}  // namespace qv
