#include "rcon/variables.h"

#include <gtest/gtest.h>

#include <initializer_list>
#include <utility>

namespace qv {
namespace {

TEST(Commands, AreShownWithoutTheirSecrets) {
    for (const auto& [command, kept] : std::initializer_list<std::pair<std::string, std::string>>{
             {"status", "status"},
             {"g_password", "g_password"},
             {"set g_gravity 800", "set g_gravity 800"},
             {"set rconPassword swordfish", "set rconPassword ********"},
             {"SETA \"sv_PrivatePassword\" \"sword fish\"", "SETA \"sv_PrivatePassword ********"},
             {"map ut4_casa; auth_owners 1234; status", "map ut4_casa; auth_owners ********"}}) {
        EXPECT_EQ(without_secrets(command), kept);
    }
}

}  // namespace
}  // namespace qv
