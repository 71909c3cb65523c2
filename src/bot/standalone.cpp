#include "bot/standalone.h"

#include "base/error.h"

namespace qv {

void run_standalone(const QuorvaneConfig&, const std::string&) {
    throw Error("This build has no standalone bot yet");
}

}  // namespace qv
