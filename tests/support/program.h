#pragma once

#include <sys/types.h>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/descriptor.h"

namespace qv::test {

// A child process whose standard output and error the test can read. It is killed on destruction.
class Program {
public:
    explicit Program(std::vector<std::string> arguments);
    ~Program();
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;

    pid_t pid() const { return process_; }  // 0 after wait()
    std::string output() const;
    // Waits until the output contains the text; false on timeout or if the program exits first.
    bool wait_for(std::string_view text,
                  std::chrono::milliseconds timeout = std::chrono::seconds(20)) const;

    bool has_exited() const;

    void signal(int number) const;
    // Waits for the exit, killing the program on timeout. Returns the exit status, or 128 plus the
    // signal number.
    int wait(std::chrono::milliseconds timeout = std::chrono::seconds(30));

private:
    void read_output();

    pid_t process_ = 0;
    int status_ = 0;
    Descriptor output_;
    mutable std::mutex mutex_;  // guards text_ and at_eof_
    mutable std::condition_variable output_changed_;
    std::string text_;
    bool at_eof_ = false;
    std::jthread reader_;
};

}  // namespace qv::test
