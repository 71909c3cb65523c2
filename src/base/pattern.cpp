#include "base/pattern.h"

#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

#include <array>

#include "base/error.h"
#include "base/log.h"
#include "base/text.h"

namespace qv {
namespace {

// Backtracking steps per match. A reasonable pattern needs a few hundred for a chat line; reaching
// the limit takes a few milliseconds.
constexpr std::uint32_t match_limit = 1'000'000;
constexpr std::uint32_t depth_limit = 100'000;
constexpr std::uint32_t heap_limit_kib = 64 * 1024;

std::string error_message(int number) {
    std::array<PCRE2_UCHAR, 256> text{};
    pcre2_get_error_message(number, text.data(), text.size());
    return reinterpret_cast<const char*>(text.data());
}

PCRE2_SPTR as_code_units(std::string_view text) {
    return reinterpret_cast<PCRE2_SPTR>(text.data());
}

// Per-thread matching state, shared by all patterns.
class MatchState {
public:
    MatchState()
        : context_(pcre2_match_context_create(nullptr)),
          stack_(pcre2_jit_stack_create(32 * 1024, 1024 * 1024, nullptr)) {
        pcre2_set_match_limit(context_, match_limit);
        pcre2_set_depth_limit(context_, depth_limit);
        pcre2_set_heap_limit(context_, heap_limit_kib);
        pcre2_jit_stack_assign(context_, nullptr, stack_);
    }
    ~MatchState() {
        pcre2_match_data_free(data_);
        pcre2_match_context_free(context_);
        pcre2_jit_stack_free(stack_);
    }
    MatchState(const MatchState&) = delete;
    MatchState& operator=(const MatchState&) = delete;

    // Match data for at least that many groups.
    pcre2_match_data* data(std::uint32_t groups) {
        if (!data_ || pcre2_get_ovector_count(data_) < groups) {
            pcre2_match_data_free(data_);
            data_ = pcre2_match_data_create(groups, nullptr);
        }
        return data_;
    }
    pcre2_match_context* context() const { return context_; }

private:
    pcre2_match_context* context_;
    pcre2_jit_stack* stack_;
    pcre2_match_data* data_ = nullptr;
};

MatchState& match_state() {
    thread_local MatchState match_state;
    return match_state;
}

Pattern::Match groups_at(std::string_view text, const PCRE2_SIZE* offsets, std::size_t count) {
    Pattern::Match match(count);
    for (std::size_t i = 0; i < count; ++i) {
        const PCRE2_SIZE start = offsets[2 * i];
        if (start != PCRE2_UNSET) match[i] = text.substr(start, offsets[2 * i + 1] - start);
    }
    return match;
}

// As in "a|b|" or "(a|)", also after the "(?i)" that plugins put before an entry.
bool has_empty_alternative(std::string_view text) {
    const std::string group = "(" + replace_all(text, "(?i)", "") + ")";
    for (std::size_t i = 0; i < group.size(); ++i) {
        const std::string_view pair = std::string_view(group).substr(i, 2);
        if (pair == "(|" || pair == "||" || pair == "|)") return true;
        if (pair.front() == '\\') ++i;  // the next character is literal
    }
    return false;
}

}  // namespace

struct Pattern::Code {
    Code(std::string_view text, Case case_mode) {
        // "$" must not match before a trailing line feed, or a validated name could end in one.
        const std::uint32_t options = PCRE2_UTF | PCRE2_UCP | PCRE2_DOLLAR_ENDONLY |
                                      (case_mode == Case::ignored ? PCRE2_CASELESS : 0);
        int error = 0;
        PCRE2_SIZE offset = 0;
        code = pcre2_compile(as_code_units(text), text.size(), options, &error, &offset, nullptr);
        if (!code) throw Error(error_message(error));
        pcre2_jit_compile(code, PCRE2_JIT_COMPLETE);  // if this fails, the interpreter is used
        std::uint32_t captures = 0;
        pcre2_pattern_info(code, PCRE2_INFO_CAPTURECOUNT, &captures);
        groups = captures + 1;
        if (has_empty_alternative(text)) match_options = PCRE2_NOTEMPTY;
    }
    ~Code() { pcre2_code_free(code); }
    Code(const Code&) = delete;
    Code& operator=(const Code&) = delete;

    // The offsets of the groups, valid until this thread's next match; null if there is no match.
    const PCRE2_SIZE* find(std::string_view text, const std::string& pattern) const {
        MatchState& state = match_state();
        pcre2_match_data* data = state.data(groups);
        const int result = pcre2_match(code, as_code_units(text), text.size(), 0, match_options,
                                       data, state.context());
        if (result >= 0) return pcre2_get_ovector_pointer(data);
        const bool invalid_text =
            result <= PCRE2_ERROR_UTF8_ERR1 && result >= PCRE2_ERROR_UTF8_ERR21;
        if (result != PCRE2_ERROR_NOMATCH && !invalid_text) {
            log::warn("Pattern match exceeded its limit",
                      {{"pattern", pattern}, {"error", error_message(result)}});
        }
        return nullptr;
    }

    pcre2_code* code;
    std::uint32_t groups;
    std::uint32_t match_options = 0;
};

Pattern::Pattern(std::string_view text, Case case_mode)
    : text_(text), code_(std::make_shared<const Code>(text, case_mode)) {}

bool Pattern::found_in(std::string_view text) const {
    return code_->find(text, text_);
}

std::optional<Pattern::Match> Pattern::match(std::string_view text) const {
    const PCRE2_SIZE* offsets = code_->find(text, text_);
    if (!offsets) return std::nullopt;
    return groups_at(text, offsets, code_->groups);
}

std::vector<Pattern::Match> Pattern::match_all(std::string_view text) const {
    MatchState& state = match_state();
    pcre2_match_data* data = state.data(code_->groups);
    std::vector<Match> matches;
    for (PCRE2_SIZE start = 0; start < text.size();) {
        // The first search checks the whole text; checking it for every match would be quadratic.
        const std::uint32_t options = PCRE2_NOTEMPTY | (start > 0 ? PCRE2_NO_UTF_CHECK : 0);
        const int result = pcre2_match(code_->code, as_code_units(text), text.size(), start,
                                       options, data, state.context());
        if (result == PCRE2_ERROR_NOMATCH) break;
        if (result < 0) throw Error(error_message(result));
        const PCRE2_SIZE* offsets = pcre2_get_ovector_pointer(data);
        matches.push_back(groups_at(text, offsets, code_->groups));
        start = offsets[1];
    }
    return matches;
}

std::size_t Pattern::group(std::string_view name) const {
    const std::string text(name);
    const int number = pcre2_substring_number_from_name(code_->code, as_code_units(text));
    if (number < 0) throw Error("The pattern has no group \"{}\"", name);
    return static_cast<std::size_t>(number);
}

}  // namespace qv
