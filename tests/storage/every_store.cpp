#include "every_store.h"

#include <array>

#include "support/mariadb.h"

namespace qv {

std::string EveryStore::new_database() const {
    switch (GetParam()) {
        case Kind::SqliteMemory:
            return "sqlite://:memory:";
        case Kind::SqliteFile:
            return "sqlite://" + (directory / "store.db").string();
        case Kind::MariaDb:
            break;
    }
    return test::MariaDb::shared().emptied_database();
}

std::string name_of(const testing::TestParamInfo<Kind>& info) {
    constexpr std::array names{"SqliteMemory", "SqliteFile", "MariaDb"};
    return names[static_cast<std::size_t>(info.param)];
}

INSTANTIATE_TEST_SUITE_P(, EveryStore,
                         testing::Values(Kind::SqliteMemory, Kind::SqliteFile, Kind::MariaDb),
                         name_of);

}  // namespace qv
