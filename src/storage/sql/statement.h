#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "storage/sql/value.h"

namespace qv::sql {

// A prepared statement. Columns of the current row are indexed from 0; a column that is NULL or of
// another type reads as nullopt.
class Statement {
public:
    virtual ~Statement() = default;

    // Binds one value to each placeholder and runs the statement.
    virtual void start(std::span<const Value> values) = 0;
    // Goes to the next row; false when there is none.
    virtual bool next() = 0;
    // Discards the remaining rows, after which the statement can be started again.
    virtual void finish() noexcept = 0;

    virtual bool is_null(int column) = 0;
    virtual std::optional<std::int64_t> integer(int column) = 0;
    virtual std::optional<double> real(int column) = 0;
    virtual std::optional<std::string_view> text(int column) = 0;  // valid until the next row
};

}  // namespace qv::sql
