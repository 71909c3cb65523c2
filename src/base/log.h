#pragma once

#include <fmt/format.h>

#include <initializer_list>
#include <source_location>
#include <string>
#include <string_view>
#include <type_traits>

// Structured logging to standard output: a constant message plus named fields.
//
//     log::info("Player kicked", {{"cid", cid}, {"reason", reason}});
//
// prints `2026-01-31T18:04:05.123Z INFO rcon: Player kicked cid=3 reason="too loud"`. Values are
// truncated when very long and their control characters are escaped, so a player's name cannot
// forge a line. The environment variable QV_LOG sets the filter: a level ("debug") or levels by
// module ("info,rcon=debug"). It defaults to "info" when absent or invalid.
namespace qv::log {

enum class Level { debug, info, warn, error, off };

struct Field {
    template <class T>
    Field(std::string_view field_name, const T& field_value) : name(field_name) {
        if constexpr (std::is_convertible_v<T, std::string_view>) {
            value = std::string_view(field_value);
            quoted = true;
        } else {
            value = fmt::format("{}", field_value);
        }
    }

    std::string_view name;
    std::string value;
    bool quoted = false;  // a string, quoted if it contains spaces
};

using Fields = std::initializer_list<Field>;
using Where = std::source_location;

// Reads QV_LOG. Until then the filter is "info".
void start();
// Whether a line of that level would be printed here; use it to skip building expensive fields.
bool enabled(Level level, const Where& where = Where::current());

void debug(std::string_view message, Fields fields = {}, const Where& where = Where::current());
void info(std::string_view message, Fields fields = {}, const Where& where = Where::current());
void warn(std::string_view message, Fields fields = {}, const Where& where = Where::current());
void error(std::string_view message, Fields fields = {}, const Where& where = Where::current());

// For tests: collects log lines instead of printing them while it exists.
class Capture {
public:
    Capture();
    ~Capture();
    Capture(const Capture&) = delete;
    Capture& operator=(const Capture&) = delete;

    // The lines so far, without timestamps.
    std::string text() const;
};

}  // namespace qv::log
