#include "processes.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <csignal>
#include <cstdlib>
#include <string>

#include "base/descriptor.h"
#include "base/file.h"
#include "support/free_port.h"

namespace qv::demo {

std::uint16_t choose_web_port() {
    constexpr std::uint16_t usual = 2727;
    return accepts_connections(usual) ? test::free_port() : usual;
}

bool accepts_connections(std::uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    return ::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) ==
           0;
}

void kill_processes_using(const std::filesystem::path& config_path) {
    for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
        const auto pid =
            static_cast<pid_t>(std::strtol(entry.path().filename().c_str(), nullptr, 10));
        if (pid <= 0) continue;
        const std::string command = try_read_file(entry.path() / "cmdline").value_or("");
        const bool is_quorvane = command.substr(0, command.find('\0')).ends_with("quorvane");
        if (is_quorvane && command.ends_with(config_path.string() + '\0')) ::kill(pid, SIGKILL);
    }
}

}  // namespace qv::demo
