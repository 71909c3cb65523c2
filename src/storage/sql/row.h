#pragma once

#include <concepts>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>

#include "base/time.h"
#include "record/table.h"
#include "storage/sql/statement.h"

// Rows as values: a record takes one column for each field in the order of its table, a tuple one
// for each element, anything else the first column.
namespace qv::sql {

// The fields of a stored type; specialised for types that have no record table.
template <class T>
struct Stored {};
template <record::Record T>
struct Stored<T> {
    static constexpr auto fields() { return T::table().fields; }
};

template <class T>
concept StoredRecord = requires { Stored<T>::fields(); };

// A stored time in any of the forms that the tables hold; 1970 when it cannot be read.
inline Time stored_time(std::string_view text) {
    if (const auto time = parse_sql_time(text)) return *time;
    return parse_rfc3339(text).value_or(Time{});
}

// Reads a column into `value`, which is left unchanged if the column is NULL or invalid.
inline void read_column(Statement& row, int column, bool& value) {
    if (const auto number = row.integer(column)) value = *number != 0;
}
void read_column(Statement& row, int column, std::integral auto& value) {
    if (const auto number = row.integer(column)) {
        value = static_cast<std::remove_reference_t<decltype(value)>>(*number);
    }
}
void read_column(Statement& row, int column, std::floating_point auto& value) {
    if (const auto number = row.real(column)) {
        value = static_cast<std::remove_reference_t<decltype(value)>>(*number);
    }
}
inline void read_column(Statement& row, int column, std::string& value) {
    if (const auto text = row.text(column)) value = *text;
}
inline void read_column(Statement& row, int column, Time& value) {
    if (const auto text = row.text(column)) value = stored_time(*text);
}
template <record::WordEnum E>
void read_column(Statement& row, int column, E& value) {
    if (const auto text = row.text(column)) value = record::from_word<E>(*text).value_or(value);
}
template <class T>
void read_column(Statement& row, int column, std::optional<T>& value) {
    if (!row.is_null(column)) read_column(row, column, value.emplace());
}

template <class T>
struct IsTuple : std::false_type {};
template <class... T>
struct IsTuple<std::tuple<T...>> : std::true_type {};

template <StoredRecord T>
T read_record(Statement& row) {
    T record{};
    int column = 0;
    const auto read = [&](const auto&... field) {
        (read_column(row, column++, record.*field.member), ...);
    };
    Stored<T>::fields().apply(read);
    return record;
}

template <class T>
T read_row(Statement& row) {
    if constexpr (StoredRecord<T>) {
        return read_record<T>(row);
    } else {
        T value{};
        if constexpr (IsTuple<T>::value) {
            int column = 0;
            const auto read = [&](auto&... element) { (read_column(row, column++, element), ...); };
            std::apply(read, value);
        } else {
            read_column(row, 0, value);
        }
        return value;
    }
}

}  // namespace qv::sql
