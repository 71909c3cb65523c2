#include "support/program.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <csignal>

#include "base/error.h"

namespace qv::test {

Program::Program(std::vector<std::string> arguments) {
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) throw Error(system_error_text(errno));
    output_ = Descriptor(ends[0]);
    const Descriptor input(ends[1]);

    posix_spawn_file_actions_t actions;
    ::posix_spawn_file_actions_init(&actions);
    ::posix_spawn_file_actions_adddup2(&actions, input.get(), STDOUT_FILENO);
    ::posix_spawn_file_actions_adddup2(&actions, input.get(), STDERR_FILENO);
    std::vector<char*> pointers;
    for (std::string& argument : arguments) pointers.push_back(argument.data());
    pointers.push_back(nullptr);
    const int error =
        ::posix_spawn(&process_, pointers[0], &actions, nullptr, pointers.data(), environ);
    ::posix_spawn_file_actions_destroy(&actions);
    if (error != 0) throw Error("{}: {}", arguments[0], system_error_text(error));

    reader_ = std::jthread([this] { read_output(); });
}

Program::~Program() {
    if (process_ == 0) return;
    signal(SIGKILL);
    wait();
}

std::string Program::output() const {
    std::lock_guard lock(mutex_);
    return text_;
}

bool Program::wait_for(std::string_view text, std::chrono::milliseconds timeout) const {
    std::unique_lock lock(mutex_);
    const auto is_there = [&] { return text_.find(text) != std::string::npos; };
    output_changed_.wait_for(lock, timeout, [&] { return at_eof_ || is_there(); });
    return is_there();
}

bool Program::has_exited() const {
    std::lock_guard lock(mutex_);
    return at_eof_;
}

void Program::signal(int number) const {
    if (process_ == 0) return;  // 0 would signal the test's process group
    ::kill(process_, number);
    if (number == SIGSTOP) {  // threads keep running until the stop is reported
        siginfo_t state{};
        ::waitid(P_PID, static_cast<id_t>(process_), &state, WSTOPPED | WEXITED | WNOWAIT);
    }
}

int Program::wait(std::chrono::milliseconds timeout) {
    if (process_ != 0) {
        {
            // The output pipe closes when the process exits.
            std::unique_lock lock(mutex_);
            if (!output_changed_.wait_for(lock, timeout, [&] { return at_eof_; })) signal(SIGKILL);
        }
        int status = 0;
        while (::waitpid(process_, &status, 0) < 0 && errno == EINTR) {
        }
        process_ = 0;
        reader_.join();
        status_ = WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
    }
    return status_;
}

void Program::read_output() {
    std::array<char, 4096> piece;
    while (true) {
        const ssize_t size = ::read(output_.get(), piece.data(), piece.size());
        if (size < 0 && errno == EINTR) continue;
        std::lock_guard lock(mutex_);
        at_eof_ = size <= 0;
        if (!at_eof_) text_.append(piece.data(), static_cast<std::size_t>(size));
        output_changed_.notify_all();
        if (at_eof_) return;
    }
}

}  // namespace qv::test
