#pragma once

#include <fmt/format.h>

#include <initializer_list>
#include <source_location>
#include <string>
#include <string_view>
#include <type_traits>

// Structured log lines on standard output: a message that never changes, plus named fields.
//
//     log::info("Player kicked", {{"cid", cid}, {"reason", reason}});
//
// prints `2026-01-31T18:04:05.123Z  INFO rcon: Player kicked cid=3 reason="too loud"`. Control
// characters in values are escaped, so a player's name can never forge a line. The filter comes
// from the environment variable QV_LOG: a level ("debug"), or levels by room
// ("info,rcon=debug"); "info" when it is absent or cannot be read.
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
    bool quoted = false;  // a text, shown between quotation marks when it holds blanks
};

using Fields = std::initializer_list<Field>;
using Where = std::source_location;

// Reads the filter. Lines logged before go out as with "info".
void start();
// True when a line of that level from this place would be printed: spares building costly fields.
bool enabled(Level level, const Where& where = Where::current());

void debug(std::string_view message, Fields fields = {}, const Where& where = Where::current());
void info(std::string_view message, Fields fields = {}, const Where& where = Where::current());
void warn(std::string_view message, Fields fields = {}, const Where& where = Where::current());
void error(std::string_view message, Fields fields = {}, const Where& where = Where::current());

// Sends the lines to a function instead of standard output until the object is gone; for tests.
class Capture {
public:
    Capture();
    ~Capture();
    Capture(const Capture&) = delete;
    Capture& operator=(const Capture&) = delete;

    // The lines so far, without their time, one a line.
    std::string text() const;
};

}  // namespace qv::log
