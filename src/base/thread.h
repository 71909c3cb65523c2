#pragma once

#include <chrono>
#include <functional>
#include <stop_token>
#include <string>
#include <thread>

namespace qv {

// Starts a thread under a name that debuggers and `top -H` show (at most 15 bytes of it). The
// returned thread asks its body to stop and waits for it when it is destroyed. An exception that
// leaves the body is logged at ERROR and ends only this thread.
std::jthread start_thread(std::string name, std::function<void(std::stop_token)> body);

// Waits for the duration; false when it was cut short by a stop request.
bool sleep_for(std::chrono::nanoseconds duration, const std::stop_token& stop);

}  // namespace qv
