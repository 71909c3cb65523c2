#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>

#include "base/time.h"
#include "record/table.h"

namespace qv::sql {

// A statement parameter. Integers keep their 64 bits; booleans become 1 or 0, times UTC text to the
// second, enumerations their word, and nullopt NULL. A string that is not an rvalue is borrowed and
// must outlive the statement.
class Value {
public:
    Value(std::nullptr_t = nullptr) {}
    Value(std::integral auto number) : content_(static_cast<std::int64_t>(number)) {}
    Value(std::floating_point auto number) : content_(static_cast<double>(number)) {}
    Value(const char* text) : content_(std::string_view(text)) {}
    Value(std::string_view text) : content_(text) {}
    Value(const std::string& text) : content_(std::string_view(text)) {}
    Value(std::string&& text) : content_(std::move(text)) {}
    Value(Time time) : content_(sql_time(time)) {}
    Value(record::WordEnum auto word) : content_(record::word(word)) {}
    template <class T>
    Value(const std::optional<T>& value) {
        if (value) *this = Value(*value);
    }
    template <class T>
    Value(std::optional<T>&& value) {
        if (value) *this = Value(*std::move(value));
    }

    // Calls the visitor with nullptr, an std::int64_t, a double or an std::string_view.
    auto visit(auto&& visitor) const {
        return std::visit([&](const auto& content) { return visitor(plain(content)); }, content_);
    }

private:
    static std::nullptr_t plain(std::monostate) { return nullptr; }
    static std::int64_t plain(std::int64_t number) { return number; }
    static double plain(double number) { return number; }
    static std::string_view plain(std::string_view text) { return text; }

    std::variant<std::monostate, std::int64_t, double, std::string_view, std::string> content_;
};

}  // namespace qv::sql
