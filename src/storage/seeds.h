#pragma once

#include <string_view>

#include "storage/sql/connection.h"

namespace qv {

// A map that ships with the game, and its default settings.
struct StockMap {
    std::string_view name;
    std::string_view gametype;
    std::string_view supported_gametypes;
};

// Null unless the map ships with the game. Case-sensitive.
const StockMap* stock_map(std::string_view name);

// Inserts the rows that every database starts with, where they are missing: the admin groups and
// the settings of the stock maps.
void insert_seed_rows(sql::Connection& connection);

}  // namespace qv
