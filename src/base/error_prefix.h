#pragma once

#include <string_view>

#include "base/error.h"

namespace qv {

// Returns what `action` returns. An Error from it is rethrown as Error "{prefix}: {message}".
template <class Action>
decltype(auto) with_error_prefix(std::string_view prefix, Action&& action) {
    try {
        return action();
    } catch (const Error& error) {
        throw Error("{}: {}", prefix, error.what());
    }
}

}  // namespace qv
