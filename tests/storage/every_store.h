#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "storage/create_storage.h"
#include "storage/storage.h"
#include "support/temp_dir.h"

namespace qv {

inline const Time monday = from_unix_seconds(1'750'000'000);

enum class Kind { SqliteMemory, SqliteFile, MariaDb };

// Runs each test against every database backend, with a new, empty store.
class EveryStore : public testing::TestWithParam<Kind> {
protected:
    // A stored player, whose guid is made of the name.
    Storage::Id add_player(const std::string& name) {
        return store->save_client(Client("GUID-" + name, name));
    }

    test::TempDir directory;
    const std::string dsn = new_database();
    std::unique_ptr<Storage> store = create_storage(dsn);

private:
    std::string new_database() const;
};

}  // namespace qv
