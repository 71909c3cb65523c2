#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <stop_token>
#include <string>
#include <string_view>
#include <thread>

namespace qv {

// Starts a thread with a name (at most 15 bytes) that debuggers and `top -H` show. An exception
// from the body is logged at ERROR and ends only this thread.
std::jthread start_thread(std::string name, std::function<void(std::stop_token)> body);

// Waits for the duration; false when it was cut short by a stop request.
bool sleep_for(std::chrono::nanoseconds duration, const std::stop_token& stop);

// Runs the task after `delay`, and again `period` after each run, until a stop is requested. An
// exception from the task is logged at ERROR under `name` and does not end the loop.
void run_every(std::string_view name, std::chrono::nanoseconds delay,
               std::chrono::nanoseconds period, const std::stop_token& stop,
               const std::function<void()>& task);

// A configured number of seconds as a duration; saturates instead of overflowing.
std::chrono::nanoseconds saturating_seconds(std::uint64_t seconds);

}  // namespace qv
