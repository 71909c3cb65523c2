#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "storage/mysql/connection.h"

namespace qv::sql {

class MysqlStatement : public Statement {
public:
    MysqlStatement(MysqlConnection& connection, std::string_view text);
    ~MysqlStatement() override;
    MysqlStatement(const MysqlStatement&) = delete;
    MysqlStatement& operator=(const MysqlStatement&) = delete;

    void start(std::span<const Value> values) override;
    bool next() override;
    void finish() noexcept override;

    bool is_null(int column) override { return cell(column).null != 0; }
    std::optional<std::int64_t> integer(int column) override;
    std::optional<double> real(int column) override;
    std::optional<std::string_view> text(int column) override;

private:
    // The result buffer for one column of the current row.
    struct Cell {
        enum_field_types type = MYSQL_TYPE_STRING;
        std::int64_t integer = 0;
        double real = 0;
        std::string text;
        std::string long_text;  // used when the value exceeds the fixed buffer
        unsigned long length = 0;
        my_bool null = 0;
    };

    Cell& cell(int column) { return cells_[static_cast<std::size_t>(column)]; }
    void make_cells();
    void bind_cells();
    void fetch_long_texts();
    [[noreturn]] void fail();

    MysqlConnection& connection_;
    MYSQL_STMT* const statement_;
    std::vector<Cell> cells_;
};

}  // namespace qv::sql
