#pragma once

#include <string_view>

#include "base/error.h"

namespace qv {

// Returns the result of `action`. An Error from it is thrown again as "context: message".
template <class Action>
auto with_context(std::string_view context, Action&& action) try {
    return action();
} catch (const Error& error) {
    throw Error("{}: {}", context, error.what());
}

}  // namespace qv
