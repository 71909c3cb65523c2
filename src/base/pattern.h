#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace qv {

// A compiled Perl-style regular expression with Unicode classes; thread-safe. Patterns come from
// administrators and input from players, so matching is bounded: at the limit the input counts as
// not matching and a warning is logged. Invalid UTF-8 never matches. A pattern with an empty
// alternative, as in "a|b|", must match a character: it would match every text otherwise.
class Pattern {
public:
    enum class Case { sensitive, ignored };

    // Throws Error with the engine's message if the pattern is invalid.
    explicit Pattern(std::string_view text, Case case_mode = Case::sensitive);

    // The capture groups, as views into the input. Group 0 is the whole match; a group that did not
    // participate is empty.
    using Match = std::vector<std::string_view>;

    bool found_in(std::string_view text) const;
    std::optional<Match> match(std::string_view text) const;
    // All non-overlapping matches that are not empty. Unlike the others it throws Error when the
    // limit is reached or the text is not UTF-8, so the result is never incomplete.
    std::vector<Match> match_all(std::string_view text) const;
    // The index of a named group in Match.
    std::size_t group(std::string_view name) const;
    const std::string& text() const { return text_; }

private:
    struct Code;
    std::string text_;
    std::shared_ptr<const Code> code_;
};

}  // namespace qv
