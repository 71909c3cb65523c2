#include "storage/sql/connection.h"

namespace qv::sql {

namespace {

// Statement texts are mostly literals, so the cache stays small. The limit covers those generated
// from column lists.
constexpr std::size_t max_cached_statements = 300;

std::string insert_text(std::string_view table, const Columns& columns) {
    std::string text = "INSERT INTO ";
    std::string values = ") VALUES (";
    text.append(table).append(" (");
    for (const Column& column : columns) {
        if (&column != &columns.front()) {
            text += ", ";
            values += ", ";
        }
        text += column.name;
        values += column.expression;
    }
    return text + values + ")";
}

}  // namespace

Statement& Connection::statement(std::string_view text) {
    if (const auto cached = statements_.find(text); cached != statements_.end())
        return *cached->second;
    if (statements_.size() >= max_cached_statements) statements_.clear();
    return *statements_.emplace(text, prepare(text)).first->second;
}

std::uint64_t Connection::run(std::string_view text, std::span<const Value> values) {
    const Running running(statement(text), values);
    while (running.rows.next()) continue;
    return rows_written();
}

void Connection::for_each_row(std::string_view text, const std::function<void(Statement&)>& use) {
    const Running running(statement(text), {});
    while (running.rows.next()) use(running.rows);
}

std::uint64_t Connection::write(std::string_view text, const Columns& columns,
                                std::optional<std::int64_t> id) {
    std::vector<Value> values;
    values.reserve(columns.size() + 1);
    for (const Column& column : columns) values.push_back(column.value);
    if (id) values.emplace_back(*id);
    return run(text, values);
}

std::int64_t Connection::insert(std::string_view table, const Columns& columns) {
    write(insert_text(table, columns), columns);
    return last_id();
}

void Connection::update(std::string_view table, const Columns& columns, std::int64_t id) {
    std::string text = "UPDATE ";
    text.append(table).append(" SET ");
    for (const Column& column : columns) {
        if (&column != &columns.front()) text += ", ";
        text.append(column.name).append(" = ").append(column.expression);
    }
    write(text + " WHERE id = ?", columns, id);
}

void Connection::upsert(std::string_view table, const Columns& columns) {
    write(insert_text(table, columns) + on_conflict(columns), columns);
}

}  // namespace qv::sql
