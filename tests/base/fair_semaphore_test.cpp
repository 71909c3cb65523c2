#include "base/fair_semaphore.h"

#include <gmock/gmock.h>

#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "base/queue.h"
#include "support/eventually.h"

namespace qv {
namespace {

using namespace std::chrono_literals;

TEST(FairSemaphore, serves_clients_in_turn_and_rejects_from_the_busiest) {
    FairSemaphore semaphore(1, 4);
    Queue<std::string> outcomes(10);
    std::vector<std::jthread> threads;
    std::optional<FairSemaphore::Permit> first(std::in_place, semaphore, "a");
    const auto request = [&](const std::string& name) {
        threads.emplace_back([&, name] {
            const FairSemaphore::Permit permit(semaphore, name.substr(0, 1));
            outcomes.push(permit ? name : name + " rejected");
        });
    };
    for (std::size_t i = 1; i <= 4; ++i) {
        request("a" + std::to_string(i));
        ASSERT_TRUE(test::eventually([&] { return semaphore.queue_size() == i; }));
    }

    request("a5");
    EXPECT_EQ(outcomes.pop_for(30s), "a5 rejected");
    request("b1");
    EXPECT_EQ(outcomes.pop_for(30s), "a4 rejected");

    first.reset();
    for (const char* expected : {"a1", "b1", "a2", "a3"})
        EXPECT_EQ(outcomes.pop_for(30s), expected);
}

}  // namespace
}  // namespace qv
