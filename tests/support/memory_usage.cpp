#include "support/memory_usage.h"

#include <fmt/format.h>

#include <string>
#include <string_view>

#include "base/file.h"
#include "base/text.h"

namespace qv::test {
namespace {

double status_megabytes(pid_t process, std::string_view label) {
    const std::string status = read_file(fmt::format("/proc/{}/status", process));
    const auto fields = words(std::string_view(status).substr(status.find(label)));
    return parse_number<int>(fields.at(1)).value() / 1024.0;
}

}  // namespace

double resident_megabytes(pid_t process) {
    return status_megabytes(process, "VmRSS:");
}

double peak_resident_megabytes(pid_t process) {
    return status_megabytes(process, "VmHWM:");
}

}  // namespace qv::test
