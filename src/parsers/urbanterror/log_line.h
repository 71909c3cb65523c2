#pragma once

#include <cstddef>
#include <string_view>
#include <utility>
#include <vector>

#include "base/pattern.h"
#include "core/event.h"
#include "core/game_parser.h"

namespace qv {

// No unmodified client sends a longer userinfo key or value. "dumpuser" copies each into 512 bytes.
inline constexpr std::size_t max_userinfo_text = 400;

// The pairs of an info string such as `\name\Rico\ip\10.0.0.5:27960`, in order and with duplicates.
// A trailing key without a value is dropped. The views point into `text`.
using InfoPairs = std::vector<std::pair<std::string_view, std::string_view>>;
InfoPairs parse_info_string(std::string_view text);

struct LogLineRule;

// Turns lines of the game log into events.
class LogLineReader {
public:
    // The registry must outlive the reader.
    explicit LogLineReader(const EventRegistry& events);

    ParsedAction read(const LogLine& line) const;

private:
    struct Kind {
        std::string_view first_word;
        const LogLineRule* rule;
        Pattern pattern;
        EventId event;
    };

    std::vector<Kind> kinds_;
};

}  // namespace qv
