#pragma once

#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <array>
#include <functional>
#include <thread>

namespace qv::test {

// Permissions do not bind root. The raw system calls change the calling thread only. It may still
// enter every directory, because that of the temporary files can be private to root.
inline void run_unprivileged(const std::function<void()>& body) {
    std::jthread([&] {
        if (geteuid() == 0) {
            ASSERT_EQ(syscall(SYS_setresuid, -1, 65534, -1), 0);
            __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
            std::array<__user_cap_data_struct, 2> capabilities{};
            ASSERT_EQ(syscall(SYS_capget, &header, capabilities.data()), 0);
            capabilities[0].effective = capabilities[0].permitted & (1U << CAP_DAC_READ_SEARCH);
            ASSERT_EQ(syscall(SYS_capset, &header, capabilities.data()), 0);
        }
        body();
    });
}

}  // namespace qv::test
