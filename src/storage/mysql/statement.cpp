#include "storage/mysql/statement.h"

namespace qv::sql {

namespace {

// Texts up to this length arrive with their row; longer ones are fetched one by one.
constexpr std::size_t inline_text_size = 256;

// The type that a column is read as.
enum_field_types result_type(enum_field_types type) {
    switch (type) {
        case MYSQL_TYPE_TINY:
        case MYSQL_TYPE_SHORT:
        case MYSQL_TYPE_INT24:
        case MYSQL_TYPE_LONG:
        case MYSQL_TYPE_LONGLONG:
            return MYSQL_TYPE_LONGLONG;
        case MYSQL_TYPE_FLOAT:
        case MYSQL_TYPE_DOUBLE:
        case MYSQL_TYPE_NEWDECIMAL:
            return MYSQL_TYPE_DOUBLE;
        default:
            return MYSQL_TYPE_STRING;
    }
}

// Storage for one bound parameter. It must not move while it is bound.
struct Parameter {
    std::int64_t integer = 0;
    double real = 0;

    MYSQL_BIND bind(std::nullptr_t) { return make_bind(MYSQL_TYPE_NULL, nullptr, 0); }
    MYSQL_BIND bind(std::int64_t number) {
        integer = number;
        return make_bind(MYSQL_TYPE_LONGLONG, &integer, sizeof integer);
    }
    MYSQL_BIND bind(double number) {
        real = number;
        return make_bind(MYSQL_TYPE_DOUBLE, &real, sizeof real);
    }
    MYSQL_BIND bind(std::string_view text) {
        return make_bind(MYSQL_TYPE_STRING, const_cast<char*>(text.data()), text.size());
    }

private:
    static MYSQL_BIND make_bind(enum_field_types type, void* buffer, std::size_t size) {
        MYSQL_BIND bind{};
        bind.buffer_type = type;
        bind.buffer = buffer;
        bind.buffer_length = size;
        return bind;
    }
};

}  // namespace

MysqlStatement::MysqlStatement(MysqlConnection& connection, std::string_view text)
    : connection_(connection), statement_(mysql_stmt_init(&connection.connection_)) {
    if (!statement_) throw std::bad_alloc();
    if (mysql_stmt_prepare(statement_, text.data(), text.size()) != 0) {
        const std::string reason = mysql_stmt_error(statement_);
        const unsigned code = mysql_stmt_errno(statement_);
        mysql_stmt_close(statement_);
        connection_.fail(code, reason.c_str());
    }
    make_cells();
}

MysqlStatement::~MysqlStatement() {
    mysql_stmt_close(statement_);
}

void MysqlStatement::fail() {
    connection_.fail(mysql_stmt_errno(statement_), mysql_stmt_error(statement_));
}

void MysqlStatement::make_cells() {
    MYSQL_RES* const columns = mysql_stmt_result_metadata(statement_);
    if (!columns) return;  // a statement that gives no rows
    cells_.resize(mysql_num_fields(columns));
    const MYSQL_FIELD* column = mysql_fetch_fields(columns);
    for (Cell& cell : cells_) cell.type = result_type((column++)->type);
    mysql_free_result(columns);
    bind_cells();
}

void MysqlStatement::bind_cells() {
    std::vector<MYSQL_BIND> binds(cells_.size());
    for (std::size_t i = 0; i < cells_.size(); ++i) {
        Cell& cell = cells_[i];
        MYSQL_BIND& bind = binds[i];
        bind.buffer_type = cell.type;
        bind.length = &cell.length;
        bind.is_null = &cell.null;
        if (cell.type == MYSQL_TYPE_LONGLONG) {
            bind.buffer = &cell.integer;
        } else if (cell.type == MYSQL_TYPE_DOUBLE) {
            bind.buffer = &cell.real;
        } else {
            cell.text.resize(inline_text_size);
            bind.buffer = cell.text.data();
            bind.buffer_length = cell.text.size();
        }
    }
    if (mysql_stmt_bind_result(statement_, binds.data()) != 0) fail();
}

void MysqlStatement::start(std::span<const Value> values) {
    std::vector<Parameter> parameters(values.size());
    std::vector<MYSQL_BIND> binds(values.size());
    for (std::size_t i = 0; i < values.size(); ++i) {
        binds[i] = values[i].visit([&](auto content) { return parameters[i].bind(content); });
    }
    if (!binds.empty() && mysql_stmt_bind_param(statement_, binds.data()) != 0) fail();
    if (mysql_stmt_execute(statement_) != 0) fail();
    if (!cells_.empty()) return;
    connection_.rows_written_ = mysql_stmt_affected_rows(statement_);
    connection_.last_id_ = static_cast<std::int64_t>(mysql_stmt_insert_id(statement_));
}

bool MysqlStatement::next() {
    if (cells_.empty()) return false;
    const int result = mysql_stmt_fetch(statement_);
    if (result == MYSQL_NO_DATA) return false;
    if (result != 0 && result != MYSQL_DATA_TRUNCATED) fail();
    fetch_long_texts();
    return true;
}

void MysqlStatement::fetch_long_texts() {
    for (unsigned i = 0; i < cells_.size(); ++i) {
        Cell& cell = cells_[i];
        if (cell.type != MYSQL_TYPE_STRING || cell.null || cell.length <= inline_text_size)
            continue;
        std::string whole(cell.length, '\0');
        MYSQL_BIND bind{};
        bind.buffer_type = MYSQL_TYPE_STRING;
        bind.buffer = whole.data();
        bind.buffer_length = whole.size();
        bind.length = &cell.length;
        bind.is_null = &cell.null;
        if (mysql_stmt_fetch_column(statement_, &bind, i, 0) != 0) fail();
        cell.long_text = std::move(whole);
    }
}

void MysqlStatement::finish() noexcept {
    if (!cells_.empty()) mysql_stmt_free_result(statement_);
}

std::optional<std::int64_t> MysqlStatement::integer(int column) {
    const Cell& found = cell(column);
    if (found.null || found.type == MYSQL_TYPE_STRING) return std::nullopt;
    return found.type == MYSQL_TYPE_DOUBLE ? static_cast<std::int64_t>(found.real) : found.integer;
}

std::optional<double> MysqlStatement::real(int column) {
    const Cell& found = cell(column);
    if (found.null || found.type == MYSQL_TYPE_STRING) return std::nullopt;
    return found.type == MYSQL_TYPE_DOUBLE ? found.real : static_cast<double>(found.integer);
}

std::optional<std::string_view> MysqlStatement::text(int column) {
    const Cell& found = cell(column);
    if (found.null || found.type != MYSQL_TYPE_STRING) return std::nullopt;
    return std::string_view(found.length > inline_text_size ? found.long_text : found.text)
        .substr(0, found.length);
}

}  // namespace qv::sql
