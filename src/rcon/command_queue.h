#pragma once

#include <cstddef>
#include <cstdint>
#include <list>
#include <optional>
#include <vector>

#include "rcon/request.h"

namespace qv {

// The commands that wait to be sent: decides their order, and which to drop. Not thread-safe.
class CommandQueue {
public:
    static constexpr std::size_t capacity = 50;
    // How many commands in a row may overtake a waiting poll.
    static constexpr int max_poll_overtakes = 4;

    // When the queue is full, removes and returns the oldest droppable request of the lowest
    // priority, which may be the new one. If none is droppable, the queue exceeds its capacity.
    std::optional<RconRequest> push(RconRequest request);
    // Puts a request that is to be repeated ahead of the others of its priority.
    void push_front(RconRequest request);
    // The next request to send. The queue must not be empty.
    RconRequest pop();

    // Removes the private messages for a recipient, except those of the batch and those that
    // precede a penalty.
    std::vector<RconRequest> remove_messages(std::uint64_t recipient, std::uint64_t except_batch);

    bool empty() const { return requests_.empty(); }
    // Whether a request of at least that priority is waiting.
    bool contains(Priority lowest) const;

private:
    using Requests = std::list<RconRequest>;

    RconRequest take(Requests::iterator position);

    Requests requests_;  // oldest first
    int poll_overtakes_ = 0;
};

}  // namespace qv
