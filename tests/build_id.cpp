#include "base/build_id.h"

// A fixed build id for tests.
namespace qv {

std::string_view version() {
    return "2.0.0";
}
std::string_view build_hash() {
    return "2.0.0-1a2b3c4d-20260614181418";
}

}  // namespace qv
