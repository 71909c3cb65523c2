#pragma once

#include <pthread.h>

#include <cstddef>

namespace qv::test {

// While it exists, no thread can be started, since its stack would not fit into the address space.
class NoNewThreads {
public:
    NoNewThreads() : usual_size_(change_stack_size(std::size_t{1} << 50)) {}
    ~NoNewThreads() { change_stack_size(usual_size_); }
    NoNewThreads(const NoNewThreads&) = delete;
    NoNewThreads& operator=(const NoNewThreads&) = delete;

private:
    // Of new threads. Returns the earlier size.
    static std::size_t change_stack_size(std::size_t size) {
        pthread_attr_t defaults;
        std::size_t earlier = 0;
        pthread_getattr_default_np(&defaults);
        pthread_attr_getstacksize(&defaults, &earlier);
        pthread_attr_setstacksize(&defaults, size);
        pthread_setattr_default_np(&defaults);
        pthread_attr_destroy(&defaults);
        return earlier;
    }

    const std::size_t usual_size_;
};

}  // namespace qv::test
