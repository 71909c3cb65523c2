#include "base/error.h"

#include <cstring>

namespace qv {

std::string system_error_text(int error_number) {
    const char* text = strerrordesc_np(error_number);
    return fmt::format("{} (os error {})", text ? text : "Unknown error", error_number);
}

}  // namespace qv
