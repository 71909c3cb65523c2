#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace qv {

// A compiled regular expression in Perl's syntax, with Unicode classes. Patterns come from
// administrators and texts from players, so matching has a limit: when it is reached the text
// counts as not matching and a WARN is logged. Text that is not UTF-8 never matches. Any number of
// threads may use one pattern.
class Pattern {
public:
    enum class Case { sensitive, ignored };

    // Throws Error with the engine's message when the text is no pattern.
    explicit Pattern(std::string_view text, Case letters = Case::sensitive);

    // The groups of a match: group 0 is the whole match; a group that took no part is empty. The
    // texts point into the text that was searched.
    using Match = std::vector<std::string_view>;

    bool found_in(std::string_view text) const;
    std::optional<Match> match(std::string_view text) const;
    // All non-overlapping matches that are not empty. Unlike the others it throws Error when the
    // limit is reached or the text is not UTF-8, so the result is never incomplete.
    std::vector<Match> match_all(std::string_view text) const;
    // The number of a named group, for reading Match quickly.
    std::size_t group(std::string_view name) const;
    const std::string& text() const { return text_; }

private:
    struct Code;
    std::string text_;
    std::shared_ptr<const Code> code_;
};

}  // namespace qv
