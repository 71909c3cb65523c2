#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "core/storage.h"
#include "storage/create_storage.h"
#include "support/temp_folder.h"

namespace qv {

enum class Kind { SqliteMemory, SqliteFile };

// What every store does, whatever database is behind it. Each test has a new, empty store.
class EveryStore : public testing::TestWithParam<Kind> {
protected:
    std::string dsn() const {
        if (GetParam() == Kind::SqliteMemory) return "sqlite://:memory:";
        return "sqlite://" + (folder / "store.db").string();
    }

    // A stored player, whose guid is made of the name.
    Storage::Id add_player(const std::string& name) {
        return store->save_client(Client("GUID-" + name, name));
    }

    support::TempFolder folder;
    std::unique_ptr<Storage> store = create_storage(dsn());
};

}  // namespace qv
