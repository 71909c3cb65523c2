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

// A value on its way into a statement. Numbers keep their 64 bits, flags become 1 or 0, times UTC
// text to the second, enumerations their word, absent values NULL. A text that is not handed over
// as a temporary is borrowed and must outlive the statement.
class Value {
public:
    Value(std::nullptr_t = nullptr) {}
    Value(std::integral auto number) : held_(static_cast<std::int64_t>(number)) {}
    Value(std::floating_point auto number) : held_(static_cast<double>(number)) {}
    Value(const char* text) : held_(std::string_view(text)) {}
    Value(std::string_view text) : held_(text) {}
    Value(const std::string& text) : held_(std::string_view(text)) {}
    Value(std::string&& text) : held_(std::move(text)) {}
    Value(Time time) : held_(sql_time(time)) {}
    Value(record::WordEnum auto word) : held_(record::word(word)) {}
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
        return std::visit([&](const auto& held) { return visitor(plain(held)); }, held_);
    }

private:
    static std::nullptr_t plain(std::monostate) { return nullptr; }
    static std::int64_t plain(std::int64_t number) { return number; }
    static double plain(double number) { return number; }
    static std::string_view plain(std::string_view text) { return text; }

    std::variant<std::monostate, std::int64_t, double, std::string_view, std::string> held_;
};

}  // namespace qv::sql
