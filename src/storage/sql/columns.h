#pragma once

#include <algorithm>
#include <initializer_list>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "storage/sql/row.h"
#include "storage/sql/value.h"

namespace qv::sql {

// What an upsert does with a column when the row exists.
enum class Existing {
    Replace,
    Keep,
    KeepIfAbsent,  // the stored value stays when the new one is NULL
    Key,           // the column is part of the key that decides whether the row exists
};

// A column that is written, with its value.
struct Column {
    std::string_view name;
    Value value;
    Existing existing = Existing::Replace;
    std::string_view expression = "?";  // holds the value's placeholder
};

using Columns = std::vector<Column>;

// The table of a record type.
template <class T>
inline constexpr std::string_view table_of = {};

// Columns are named after their fields, with one exception.
constexpr std::string_view column_name(std::string_view field) {
    return field == "penalty_type" ? "type" : field;
}

// The record's fields as columns, except those named.
template <class T>
Columns columns_of(const T& record, std::initializer_list<std::string_view> without = {}) {
    Columns columns;
    const auto add = [&](const auto& field) {
        if (std::ranges::find(without, field.key) != without.end()) return;
        columns.push_back({column_name(field.key), record.*field.member});
    };
    Stored<T>::fields().apply([&](const auto&... field) { (add(field), ...); });
    return columns;
}

// "SELECT id, … FROM table " and the rest, to be read as records of the type.
template <class T>
std::string select(std::string_view rest) {
    static const std::string start = [] {
        std::string text = "SELECT ";
        const auto add = [&](const auto& field) {
            text.append(column_name(field.key)).append(", ");
        };
        Stored<T>::fields().apply([&](const auto&... field) { (add(field), ...); });
        text.resize(text.size() - 2);
        return text.append(" FROM ").append(table_of<T>).append(" ");
    }();
    return start + std::string(rest);
}

}  // namespace qv::sql
