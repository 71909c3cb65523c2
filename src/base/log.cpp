#include "base/log.h"

#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <list>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "base/text.h"
#include "base/time.h"

namespace qv::log {
namespace {

// Longer values are truncated, so that outside input cannot fill the disk.
constexpr std::size_t value_limit = 4096;

struct Filter {
    Level level = Level::info;
    std::vector<std::pair<std::string, Level>> module_levels;

    bool allows(Level line, std::string_view module) const {
        for (const auto& [name, minimum] : module_levels) {
            if (name == module) return line >= minimum;
        }
        return line >= level;
    }
};

const Filter default_filter;
std::atomic<const Filter*> filter = &default_filter;

std::mutex output;  // guards the variables below and serializes output
std::list<Filter>& read_filters = *new std::list<Filter>;  // a thread may log during exit()
std::optional<std::string> captured;

std::optional<Level> read_level(std::string_view text) {
    constexpr std::pair<std::string_view, Level> names[] = {
        {"debug", Level::debug}, {"info", Level::info}, {"warn", Level::warn},
        {"error", Level::error}, {"off", Level::off},
    };
    for (const auto& [name, level] : names) {
        if (equal_ignoring_ascii_case(name, text)) return level;
    }
    return std::nullopt;
}

// Returns nullopt if any part is invalid.
std::optional<Filter> read_filter(std::string_view text) {
    Filter filter;
    for (const std::string_view part : split(text, ',')) {
        const std::size_t sign = part.find('=');
        const auto level = read_level(trim(sign == part.npos ? part : part.substr(sign + 1)));
        if (!level) return std::nullopt;
        if (sign == part.npos) {
            filter.level = *level;
        } else {
            filter.module_levels.emplace_back(trim(part.substr(0, sign)), *level);
        }
    }
    return filter;
}

// "rcon" for .../src/rcon/rcon_client.cpp; outside src, the name of the file's directory.
std::string_view module_of(const Where& where) {
    std::string_view path = where.file_name();
    if (const std::size_t at = path.rfind("src/"); at != path.npos) {
        path.remove_prefix(at + 4);
        return path.substr(0, path.find_first_of("/."));
    }
    path = path.substr(0, path.rfind('/'));
    return path.substr(path.rfind('/') + 1);
}

void append_escaped(std::string& line, std::string_view text, bool in_quotes) {
    while (!text.empty()) {
        const Character first = first_character(text);
        if (first.code == '\n') {
            line += "\\n";
        } else if (first.code == '\t') {
            line += "\\t";
        } else if (first.code == '\r') {
            line += "\\r";
        } else if (first.is_control()) {
            fmt::format_to(std::back_inserter(line), "\\u{{{:x}}}",
                           static_cast<std::uint32_t>(first.code));
        } else if (!first.valid) {
            line += "\uFFFD";
        } else {
            if (in_quotes && (first.code == '"' || first.code == '\\')) line += '\\';
            line += text.substr(0, first.length);
        }
        text.remove_prefix(first.length);
    }
}

void append_field(std::string& line, const Field& field) {
    const bool quotes = field.quoted && (field.value.empty() ||
                                         field.value.find_first_of(" \"=") != std::string::npos);
    line += ' ';
    line += field.name;
    line += quotes ? "=\"" : "=";
    append_escaped(line, std::string_view(field.value).substr(0, value_limit), quotes);
    if (field.value.size() > value_limit) line += fmt::format("...[{}B]", field.value.size());
    if (quotes) line += '"';
}

// "2026-01-31T18:04:05.123Z", always with three fractional digits so that lines align.
std::string time_text(Time time) {
    const auto second = std::chrono::floor<std::chrono::seconds>(time);
    std::string text = rfc3339(second);
    text.pop_back();
    const auto rest = std::chrono::floor<std::chrono::milliseconds>(time - second);
    return fmt::format("{}.{:03}Z", text, rest.count());
}

void write_stdout(std::string_view text) {
    while (!text.empty()) {
        const ssize_t written = ::write(STDOUT_FILENO, text.data(), text.size());
        if (written < 0) {
            if (errno == EINTR) continue;
            return;  // there is no other place to report this
        }
        text.remove_prefix(static_cast<std::size_t>(written));
    }
}

void print(Level level, std::string_view name, std::string_view message, Fields fields,
           const Where& where) {
    if (!enabled(level, where)) return;
    std::string line = fmt::format("{:>5} {}: ", name, module_of(where));
    append_escaped(line, message, false);
    for (const Field& field : fields) append_field(line, field);
    line += '\n';

    std::lock_guard lock(output);
    if (captured) {
        *captured += line;
    } else {
        write_stdout(fmt::format("{} {}", time_text(now()), line));
    }
}

}  // namespace

void start() {
    const char* text = std::getenv("QV_LOG");
    std::lock_guard lock(output);
    // Other threads may still be reading an earlier filter, so filters are never freed.
    filter = &read_filters.emplace_back(read_filter(text ? text : "info").value_or(Filter{}));
}

bool enabled(Level level, const Where& where) {
    return filter.load()->allows(level, module_of(where));
}

void debug(std::string_view message, Fields fields, const Where& where) {
    print(Level::debug, "DEBUG", message, fields, where);
}

void info(std::string_view message, Fields fields, const Where& where) {
    print(Level::info, "INFO", message, fields, where);
}

void warn(std::string_view message, Fields fields, const Where& where) {
    print(Level::warn, "WARN", message, fields, where);
}

void error(std::string_view message, Fields fields, const Where& where) {
    print(Level::error, "ERROR", message, fields, where);
}

Capture::Capture() {
    std::lock_guard lock(output);
    captured.emplace();
}

Capture::~Capture() {
    std::lock_guard lock(output);
    captured.reset();
}

std::string Capture::text() const {
    std::lock_guard lock(output);
    return *captured;
}

}  // namespace qv::log
