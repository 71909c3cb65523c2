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

// How long to wait for a killed process to exit. Only one that runs as another user or hangs in the
// kernel takes longer; it is reaped later.
constexpr std::chrono::milliseconds kill_timeout{2000};

Descriptor checked(int number) {
    if (number < 0) throw Error(system_error_text(errno));
    return Descriptor(number);
}

struct Pipe {
    Pipe() {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0) throw Error(system_error_text(errno));
        out = Descriptor(ends[0]);
        in = Descriptor(ends[1]);
    }

    Descriptor out;
    Descriptor in;
};

// The parent's environment, with the given entries added or replaced.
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

// Spawns a child with only its three standard descriptors, in its own process group and with
// default signal handling.
class Spawner {
public:
    Spawner(int input, int output, int errors, const std::filesystem::path& directory) {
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
    ~Spawner() {
        posix_spawn_file_actions_destroy(&actions_);
        posix_spawnattr_destroy(&attributes_);
    }
    Spawner(const Spawner&) = delete;
    Spawner& operator=(const Spawner&) = delete;

    pid_t run(const std::vector<std::string>& arguments, Environment environment) {
        std::vector<char*> argv;
        for (const std::string& argument : arguments) {
            argv.push_back(const_cast<char*>(argument.c_str()));
        }
        argv.push_back(nullptr);
        pid_t process = 0;
        const int error = posix_spawnp(&process, argv[0], &actions_, &attributes_, argv.data(),
                                       environment.get());
        if (error != 0) throw Error(system_error_text(error));
        return process;
    }

private:
    posix_spawn_file_actions_t actions_;
    posix_spawnattr_t attributes_;
};

// Killed processes that did not exit in time.
Guarded<std::vector<pid_t>> unreaped;

void reap_killed() {
    unreaped.change([](std::vector<pid_t>& processes) {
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

// A running child process. The destructor kills its process group if it has not been reaped.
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

    // Reaps the process, which must have exited.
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
        wait_for_empty_group(group, Clock::now() + kill_timeout);
        return result;
    }

    int kill() {
        ::kill(-process_, SIGKILL);
        pollfd end{ended_.get(), POLLIN, 0};
        if (poll(&end, 1, static_cast<int>(kill_timeout.count())) > 0) return status();
        unreaped.change(
            [&](std::vector<pid_t>& all) { all.push_back(std::exchange(process_, 0)); });
        return 128 + SIGKILL;
    }

private:
    pid_t process_;
    Descriptor ended_;
};

// Collects one output stream of a child.
class OutputReader {
public:
    using Listener = std::function<void(std::string_view)>;

    OutputReader(Descriptor from, std::size_t limit, Listener listener)
        : from_(std::move(from)), limit_(limit), listener_(std::move(listener)) {}

    int descriptor() const { return from_.get(); }

    // Reads one chunk; blocks if none is available.
    std::size_t read_chunk() {
        std::array<char, 64 * 1024> buffer;
        const ssize_t count = read(from_.get(), buffer.data(), buffer.size());
        if (count <= 0) {
            if (count == 0 || errno != EINTR) from_.close();
            return 0;
        }
        const std::string_view chunk(buffer.data(), static_cast<std::size_t>(count));
        text_ += chunk.substr(0, limit_ - text_.size());
        if (listener_) listener_(chunk);
        return chunk.size();
    }

    // Drains what is buffered now, without waiting for grandchildren that keep the pipe open.
    std::string finish() {
        int left = 0;
        if (from_) ioctl(from_.get(), FIONREAD, &left);
        while (left > 0 && from_) left -= static_cast<int>(read_chunk());
        return std::move(text_);
    }

private:
    Descriptor from_;
    std::size_t limit_;
    Listener listener_;
    std::string text_;
};

// Writes a child's standard input without blocking.
class InputWriter {
public:
    InputWriter(Descriptor to, std::string_view text) : to_(std::move(to)), rest_(text) {
        fcntl(to_.get(), F_SETFL, O_NONBLOCK);
        if (rest_.empty()) to_.close();
    }

    int descriptor() const { return to_.get(); }

    void write_chunk() {
        const ssize_t count = write(to_.get(), rest_.data(), rest_.size());
        if (count < 0 && (errno == EINTR || errno == EAGAIN)) return;
        if (count > 0) rest_.remove_prefix(static_cast<std::size_t>(count));
        if (count < 0 || rest_.empty()) to_.close();
    }

private:
    Descriptor to_;
    std::string_view rest_;
};

// The remaining time, as a poll() timeout.
int milliseconds_left(Clock::time_point started, std::chrono::milliseconds timeout) {
    const auto passed = std::chrono::floor<std::chrono::milliseconds>(Clock::now() - started);
    return static_cast<int>(std::clamp<std::int64_t>((timeout - passed).count(), 0, 1'000'000'000));
}

}  // namespace

ProcessResult run_process(const std::vector<std::string>& arguments, ProcessOptions options) {
    // Writing to a child that has closed its input must fail with EPIPE instead of killing this
    // process.
    static const auto pipe_signal = std::signal(SIGPIPE, SIG_IGN);
    static_cast<void>(pipe_signal);
    reap_killed();

    const Clock::time_point started = Clock::now();
    const Descriptor stop = checked(eventfd(0, EFD_CLOEXEC));
    const std::stop_callback on_stop(options.stop, [&] { eventfd_write(stop.get(), 1); });

    Pipe input, output, errors;
    Spawner spawner(input.out.get(), output.in.get(),
                    (options.merge_errors ? output : errors).in.get(), options.directory);
    Child child(spawner.run(arguments, Environment(options.environment)));
    input.out.close();
    output.in.close();
    errors.in.close();

    InputWriter writer(std::move(input.in), options.input);
    OutputReader out(std::move(output.out), options.output_limit, std::move(options.on_output));
    OutputReader err(std::move(errors.out), options.output_limit, nullptr);

    ProcessResult result;
    for (bool running = true; running;) {
        std::array<pollfd, 5> watched{{{writer.descriptor(), POLLOUT, 0},
                                       {out.descriptor(), POLLIN, 0},
                                       {err.descriptor(), POLLIN, 0},
                                       {child.ended(), POLLIN, 0},
                                       {stop.get(), POLLIN, 0}}};
        const int left = milliseconds_left(started, options.timeout);
        if (poll(watched.data(), watched.size(), left) < 0 && errno != EINTR) {
            throw Error(system_error_text(errno));
        }
        const auto ready = [&](std::size_t i) { return watched[i].revents != 0; };
        if (ready(0)) writer.write_chunk();
        if (ready(1)) out.read_chunk();
        if (ready(2)) err.read_chunk();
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
