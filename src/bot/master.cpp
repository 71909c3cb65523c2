#include "bot/master.h"

#include "base/error.h"

namespace qv {

void run_master(const QuorvaneConfig&, const std::string&) {
    throw Error("This build has no master yet");
}

}  // namespace qv
