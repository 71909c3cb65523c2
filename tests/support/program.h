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

// A program that runs beside the test, which reads what it prints on either standard stream. It is
// killed with the object, if it still runs then.
class Program {
public:
    explicit Program(std::vector<std::string> arguments);
    ~Program();
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;

    pid_t pid() const { return process_; }  // 0 after wait()
    std::string output() const;
    // Waits until the text has been printed; false when it was not, in time or before the end.
    bool wait_for(std::string_view text,
                  std::chrono::milliseconds timeout = std::chrono::seconds(20)) const;

    void signal(int number) const;
    // Waits for the end. The exit status, or 128 plus the signal that ended it. A program that does
    // not end in time is killed.
    int wait(std::chrono::milliseconds timeout = std::chrono::seconds(30));

private:
    void read_output();

    pid_t process_ = 0;
    int status_ = 0;
    Descriptor output_;
    mutable std::mutex mutex_;  // guards the text and whether it is whole
    mutable std::condition_variable grown_;
    std::string text_;
    bool is_whole_ = false;
    std::jthread reader_;
};

}  // namespace qv::test
