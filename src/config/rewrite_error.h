#pragma once

#include <string>

#include "base/error.h"

namespace qv {

// Says at which step rewrite_config() failed. The message is the reason alone.
class RewriteError : public Error {
public:
    enum class Step {
        Read,
        Parse,
        Validate,  // the changed file would not load
        Write,
    };

    RewriteError(Step failed_step, const std::string& reason) : Error(reason), step(failed_step) {}

    Step step;
};

}  // namespace qv
