#include "host/metrics.h"

#include <mntent.h>
#include <sys/statvfs.h>
#include <sys/sysinfo.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <set>
#include <thread>

#include "base/file.h"
#include "base/text.h"

namespace qv::host {
namespace {

struct Usage {
    std::uint64_t total = 0;
    std::uint64_t available = 0;

    float percent() const {
        if (total == 0 || available > total) return 0;
        return static_cast<float>(total - available) / static_cast<float>(total) * 100;
    }
};

// The value of the first line "{key}{separator}{value}" of a file, trimmed and unquoted.
std::optional<std::string> find_value(const char* path, std::string_view key, char separator) {
    const std::string text = try_read_file(path).value_or("");
    for (const std::string_view line : lines(text)) {
        const auto at = line.find(separator);
        if (at != std::string_view::npos && trim(line.substr(0, at)) == key) {
            return replace_all(trim(line.substr(at + 1)), "\"", "");
        }
    }
    return std::nullopt;
}

std::uint64_t meminfo_bytes(std::string_view key) {
    const std::string value = find_value("/proc/meminfo", key, ':').value_or("");
    return parse_number<std::uint64_t>(value.substr(0, value.find(' '))).value_or(0) * 1024;
}

Usage memory_usage() {
    return {meminfo_bytes("MemTotal"), meminfo_bytes("MemAvailable")};
}

// The root file system and those on block devices, each counted once however often it is mounted.
// Network file systems are left out: querying one can block indefinitely.
Usage disk_usage() {
    FILE* mounts = setmntent("/proc/self/mounts", "re");
    if (!mounts) return {};
    Usage usage;
    std::set<std::string> devices;
    mntent mount;
    std::array<char, 8192> buffer;
    while (getmntent_r(mounts, &mount, buffer.data(), buffer.size())) {
        const std::string device = mount.mnt_fsname;
        const bool is_disk = device.starts_with("/dev/") && !device.starts_with("/dev/loop");
        if (!is_disk && std::string_view(mount.mnt_dir) != "/") continue;
        struct statvfs sizes;
        if (statvfs(mount.mnt_dir, &sizes) != 0 || !devices.insert(device).second) continue;
        usage.total += sizes.f_blocks * sizes.f_frsize;
        usage.available += sizes.f_bavail * sizes.f_frsize;
    }
    endmntent(mounts);
    return usage;
}

// Clock ticks since boot; idle and I/O wait count as available.
Usage cpu_ticks() {
    const std::string line = find_value("/proc/stat", "cpu", ' ').value_or("");
    const auto columns = words(line);
    Usage ticks;
    // Later columns are guest times, which the first two already include.
    for (std::size_t i = 0; i < std::min<std::size_t>(columns.size(), 8); ++i) {
        const auto value = parse_number<std::uint64_t>(columns[i]).value_or(0);
        ticks.total += value;
        if (i == 3 || i == 4) ticks.available += value;
    }
    return ticks;
}

float measure_cpu_percent() {
    const Usage before = cpu_ticks();
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    const Usage after = cpu_ticks();
    if (after.total < before.total) return 0;
    return Usage{after.total - before.total, after.available - before.available}.percent();
}

}  // namespace

sync::HostInfoPayload collect_host_info() {
    utsname system;
    const bool has_names = uname(&system) == 0;

    sync::HostInfoPayload info;
    info.hostname = has_names ? system.nodename : "unknown";
    info.os = find_value("/etc/os-release", "NAME", '=').value_or("unknown") + ' ' +
              find_value("/etc/os-release", "VERSION_ID", '=').value_or("");
    info.kernel = has_names ? system.release : "unknown";
    info.cpu_model = find_value("/proc/cpuinfo", "model name", ':').value_or("unknown");
    info.cpu_cores = static_cast<std::uint32_t>(std::max(sysconf(_SC_NPROCESSORS_ONLN), 0L));
    info.total_ram_bytes = memory_usage().total;
    info.disk_total_bytes = disk_usage().total;
    return info;
}

sync::HostMetricSample sample_metrics() {
    sync::HostMetricSample sample;
    sample.cpu_pct = measure_cpu_percent();
    sample.mem_pct = memory_usage().percent();
    sample.disk_pct = disk_usage().percent();
    if (std::array<double, 3> load; getloadavg(load.data(), 3) == 3) {
        sample.load1 = static_cast<float>(load[0]);
        sample.load5 = static_cast<float>(load[1]);
        sample.load15 = static_cast<float>(load[2]);
    }
    if (struct sysinfo system; sysinfo(&system) == 0) {
        sample.uptime_s = static_cast<std::uint64_t>(system.uptime);
    }
    return sample;
}

}  // namespace qv::host
