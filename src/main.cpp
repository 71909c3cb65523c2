#include <fmt/format.h>

#include "base/build_id.h"

int main() {
    fmt::print("Quorvane v{} (build {})\n", qv::version(), qv::build_hash());
}
