#include "rcon/command_queue.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace qv {
namespace {

Priority priority_of(const RconRequest& request) {
    return request.options.priority;
}

bool is_droppable(const RconRequest& request) {
    return !request.options.wait && priority_of(request) < Priority::mute;
}

}  // namespace

std::optional<RconRequest> CommandQueue::push(RconRequest request) {
    for (RconRequest& earlier : requests_) {
        if (request.options.batch != 0 && earlier.options.batch == request.options.batch) {
            earlier.options.priority = std::max(priority_of(earlier), priority_of(request));
        }
    }
    requests_.push_back(std::move(request));
    if (requests_.size() <= capacity) return std::nullopt;

    const auto victim = std::ranges::min_element(requests_, {}, [](const RconRequest& candidate) {
        return std::pair(!is_droppable(candidate), priority_of(candidate));
    });
    if (!is_droppable(*victim)) return std::nullopt;
    return take(victim);
}

void CommandQueue::push_front(RconRequest request) {
    requests_.push_front(std::move(request));
}

RconRequest CommandQueue::pop() {
    const auto first = std::ranges::max_element(requests_, {}, priority_of);
    const auto poll = std::ranges::find(requests_, Priority::poll, priority_of);
    if (poll == requests_.end()) return take(first);
    if (first != poll && poll_overtakes_++ < max_poll_overtakes) return take(first);
    poll_overtakes_ = 0;
    return take(poll);
}

std::vector<RconRequest> CommandQueue::remove_messages(std::uint64_t recipient,
                                                       std::uint64_t except_batch) {
    std::vector<RconRequest> removed;
    for (auto next = requests_.begin(); next != requests_.end();) {
        const auto position = next++;
        const SendOptions& options = position->options;
        if (recipient == 0 || options.recipient != recipient) continue;
        const bool is_kept = options.priority == Priority::penalty ||
                             (except_batch != 0 && options.batch == except_batch);
        if (!is_kept) removed.push_back(take(position));
    }
    return removed;
}

bool CommandQueue::contains(Priority lowest) const {
    return std::ranges::any_of(
        requests_, [&](const RconRequest& request) { return priority_of(request) >= lowest; });
}

RconRequest CommandQueue::take(Requests::iterator position) {
    RconRequest request = std::move(*position);
    requests_.erase(position);
    return request;
}

}  // namespace qv
