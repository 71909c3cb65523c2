#include "base/process.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>
#include <thread>
#include <utility>

#include "base/descriptor.h"
#include "base/error.h"
#include "base/guarded.h"

namespace qv {
namespace {

using Clock = std::chrono::steady_clock;

// How long a killed process may take to go. Only one that runs as another user, or hangs in the
// kernel, takes longer; nobody waits for it then, but it is still reaped later.
constexpr std::chrono::milliseconds end_of_killed{2000};

Descriptor checked(int number) {
    if (number < 0) throw Error(system_error_text(errno));
    return Descriptor(number);
}

struct Pipe {
    Pipe() {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0) throw Error(system_error_text(errno));
        out = above_standard(Descriptor(ends[0]));
        in = above_standard(Descriptor(ends[1]));
    }

    Descriptor out;
    Descriptor in;

private:
    // A process that was started without standard descriptors gets their numbers for its pipes,
    // and the child's own would then overwrite each other.
    static Descriptor above_standard(Descriptor end) {
        if (end.get() > STDERR_FILENO) return end;
        return checked(fcntl(end.get(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
    }
};

// The parent's environment with the given entries in place of those of the same name.
class Environment {
public:
    explicit Environment(const std::vector<std::string>& added) {
        const auto name = [](std::string_view entry) { return entry.substr(0, entry.find('=')); };
        for (char** entry = environ; *entry; ++entry) {
            const bool replaced = std::ranges::any_of(
                added, [&](const std::string& other) { return name(other) == name(*entry); });
            if (!replaced) entries_.push_back(*entry);
        }
        for (const std::string& entry : added) entries_.push_back(const_cast<char*>(entry.c_str()));
        entries_.push_back(nullptr);
    }

    char** get() { return entries_.data(); }

private:
    std::vector<char*> entries_;
};

// What a child process starts with: its three standard descriptors and no other, its folder, a
// process group of its own, and no signal blocked or ignored.
class Start {
public:
    Start(int input, int output, int errors, const std::filesystem::path& directory) {
        posix_spawn_file_actions_init(&actions_);
        posix_spawn_file_actions_adddup2(&actions_, input, STDIN_FILENO);
        posix_spawn_file_actions_adddup2(&actions_, output, STDOUT_FILENO);
        posix_spawn_file_actions_adddup2(&actions_, errors, STDERR_FILENO);
        posix_spawn_file_actions_addclosefrom_np(&actions_, STDERR_FILENO + 1);
        if (!directory.empty()) {
            posix_spawn_file_actions_addchdir_np(&actions_, directory.c_str());
        }
        posix_spawnattr_init(&attributes_);
        posix_spawnattr_setflags(
            &attributes_, POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
        sigset_t signals;
        sigemptyset(&signals);
        posix_spawnattr_setsigmask(&attributes_, &signals);
        sigfillset(&signals);
        posix_spawnattr_setsigdefault(&attributes_, &signals);
    }
    ~Start() {
        posix_spawn_file_actions_destroy(&actions_);
        posix_spawnattr_destroy(&attributes_);
    }
    Start(const Start&) = delete;
    Start& operator=(const Start&) = delete;

    pid_t run(const std::vector<std::string>& arguments, Environment environment) {
        std::vector<char*> texts;
        for (const std::string& argument : arguments) {
            texts.push_back(const_cast<char*>(argument.c_str()));
        }
        texts.push_back(nullptr);
        pid_t process = 0;
        const int error = posix_spawnp(&process, texts[0], &actions_, &attributes_, texts.data(),
                                       environment.get());
        if (error != 0) throw Error(system_error_text(error));
        return process;
    }

private:
    posix_spawn_file_actions_t actions_;
    posix_spawnattr_t attributes_;
};

// Killed processes that nobody waits for any more.
Guarded<std::vector<pid_t>> late;

void reap_late() {
    late.change([](std::vector<pid_t>& processes) {
        std::erase_if(processes, [](pid_t one) { return waitpid(one, nullptr, WNOHANG) != 0; });
    });
}

bool wait_for_empty_group(pid_t group, Clock::time_point deadline) {
    while (::kill(-group, 0) == 0) {
        if (Clock::now() >= deadline) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    return true;
}

// A started process. It never outlives this object: what still runs is killed with its group.
class Child {
public:
    explicit Child(pid_t process)
        : process_(process), ended_(static_cast<int>(syscall(SYS_pidfd_open, process, 0))) {
        if (ended_) return;
        const int error = errno;  // most likely there are too many open files
        ::kill(-process_, SIGKILL);
        status();
        throw Error(system_error_text(error));
    }
    ~Child() {
        if (process_ != 0) kill();
    }
    Child(const Child&) = delete;
    Child& operator=(const Child&) = delete;

    // Becomes readable when the process ends.
    int ended() const { return ended_.get(); }

    // Of a process that has ended.
    int status() {
        int status = 0;
        waitpid(std::exchange(process_, 0), &status, 0);
        return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
    }

    // Sends SIGTERM to the process group and SIGKILL to what is left of it after `grace`.
    int terminate(std::chrono::milliseconds grace) {
        const pid_t group = process_;
        const Clock::time_point deadline = Clock::now() + grace;
        ::kill(-group, SIGTERM);
        pollfd end{ended_.get(), POLLIN, 0};
        const bool exited = poll(&end, 1, static_cast<int>(grace.count())) > 0;
        const int result = exited ? status() : kill();
        if (exited && !wait_for_empty_group(group, deadline)) ::kill(-group, SIGKILL);
        wait_for_empty_group(group, Clock::now() + end_of_killed);
        return result;
    }

    int kill() {
        ::kill(-process_, SIGKILL);
        pollfd end{ended_.get(), POLLIN, 0};
        if (poll(&end, 1, static_cast<int>(end_of_killed.count())) > 0) return status();
        late.change([&](std::vector<pid_t>& all) { all.push_back(std::exchange(process_, 0)); });
        return 128 + SIGKILL;
    }

private:
    pid_t process_;
    Descriptor ended_;
};

// What a child process prints on one descriptor.
class Printed {
public:
    using Listener = std::function<void(std::string_view)>;

    Printed(Descriptor from, std::size_t limit, Listener listener)
        : from_(std::move(from)), limit_(limit), listener_(std::move(listener)) {}

    int descriptor() const { return from_.get(); }

    // Takes in one piece; waits when there is none.
    std::size_t read_piece() {
        std::array<char, 64 * 1024> buffer;
        const ssize_t count = read(from_.get(), buffer.data(), buffer.size());
        if (count <= 0) {
            if (count == 0 || errno != EINTR) from_.close();
            return 0;
        }
        const std::string_view piece(buffer.data(), static_cast<std::size_t>(count));
        text_ += piece.substr(0, limit_ - text_.size());
        if (listener_) listener_(piece);
        return piece.size();
    }

    // Everything that is there now, and not what others who hold the descriptor still write.
    std::string finish() {
        int left = 0;
        if (from_) ioctl(from_.get(), FIONREAD, &left);
        while (left > 0 && from_) left -= static_cast<int>(read_piece());
        return std::move(text_);
    }

private:
    Descriptor from_;
    std::size_t limit_;
    Listener listener_;
    std::string text_;
};

// What a child process is given to read.
class Fed {
public:
    Fed(Descriptor to, std::string_view text) : to_(std::move(to)), rest_(text) {
        fcntl(to_.get(), F_SETFL, O_NONBLOCK);
        if (rest_.empty()) to_.close();
    }

    int descriptor() const { return to_.get(); }

    void write_piece() {
        const ssize_t count = write(to_.get(), rest_.data(), rest_.size());
        if (count < 0 && (errno == EINTR || errno == EAGAIN)) return;
        if (count > 0) rest_.remove_prefix(static_cast<std::size_t>(count));
        if (count < 0 || rest_.empty()) to_.close();
    }

private:
    Descriptor to_;
    std::string_view rest_;
};

// What is left of a time-out, as poll() takes it.
int milliseconds_left(Clock::time_point started, std::chrono::milliseconds timeout) {
    const auto passed = std::chrono::floor<std::chrono::milliseconds>(Clock::now() - started);
    return static_cast<int>(std::clamp<std::int64_t>((timeout - passed).count(), 0, 1'000'000'000));
}

}  // namespace

ProcessResult run_process(const std::vector<std::string>& arguments, ProcessOptions options) {
    // Writing to a process that no longer reads must be an error of that write, not a signal that
    // ends this process.
    static const auto pipe_signal = std::signal(SIGPIPE, SIG_IGN);
    static_cast<void>(pipe_signal);
    reap_late();

    const Clock::time_point started = Clock::now();
    const Descriptor stop = checked(eventfd(0, EFD_CLOEXEC));
    const std::stop_callback on_stop(options.stop, [&] { eventfd_write(stop.get(), 1); });

    Pipe input, output, errors;
    Start start(input.out.get(), output.in.get(), (options.merge_errors ? output : errors).in.get(),
                options.directory);
    Child child(start.run(arguments, Environment(options.environment)));
    input.out.close();
    output.in.close();
    errors.in.close();

    Fed fed(std::move(input.in), options.input);
    Printed out(std::move(output.out), options.output_limit, std::move(options.on_output));
    Printed err(std::move(errors.out), options.output_limit, nullptr);

    ProcessResult result;
    for (bool running = true; running;) {
        std::array<pollfd, 5> watched{{{fed.descriptor(), POLLOUT, 0},
                                       {out.descriptor(), POLLIN, 0},
                                       {err.descriptor(), POLLIN, 0},
                                       {child.ended(), POLLIN, 0},
                                       {stop.get(), POLLIN, 0}}};
        const int left = milliseconds_left(started, options.timeout);
        if (poll(watched.data(), watched.size(), left) < 0 && errno != EINTR) {
            throw Error(system_error_text(errno));
        }
        const auto ready = [&](std::size_t i) { return watched[i].revents != 0; };
        if (ready(0)) fed.write_piece();
        if (ready(1)) out.read_piece();
        if (ready(2)) err.read_piece();
        if (ready(3)) {
            result.status = child.status();
            running = false;
        } else if (ready(4) || left == 0) {
            result.timed_out = true;
            const auto grace = options.termination_grace;
            result.status = grace.count() > 0 ? child.terminate(grace) : child.kill();
            running = false;
        }
    }
    result.output = out.finish();
    result.errors = err.finish();
    return result;
}

}  // namespace qv
