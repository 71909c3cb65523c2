#include "every_store.h"

namespace qv {

INSTANTIATE_TEST_SUITE_P(, EveryStore, testing::Values(Kind::SqliteMemory, Kind::SqliteFile),
                         [](const auto& info) {
                             return info.param == Kind::SqliteMemory ? "SqliteMemory"
                                                                     : "SqliteFile";
                         });

}  // namespace qv
