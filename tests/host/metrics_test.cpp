#include "host/metrics.h"

#include <gmock/gmock.h>

#include "base/process.h"

namespace qv::host {
namespace {

TEST(Metrics, agree_with_the_system) {
    const auto info = collect_host_info();
    EXPECT_EQ(info.hostname + ' ' + info.kernel + '\n', run_process({"uname", "-nr"}).output);
    EXPECT_THAT(info.os, testing::Not(testing::StartsWith("unknown")));
    EXPECT_GT(info.cpu_cores, 0u);
    EXPECT_GT(info.total_ram_bytes, 100'000'000u);
    EXPECT_GT(info.disk_total_bytes, 0u);

    const auto sample = sample_metrics();
    EXPECT_THAT(sample.cpu_pct, testing::AllOf(testing::Ge(0), testing::Le(100)));
    EXPECT_THAT(sample.mem_pct, testing::AllOf(testing::Gt(0), testing::Lt(100)));
    EXPECT_THAT(sample.disk_pct, testing::AllOf(testing::Gt(0), testing::Le(100)));
    EXPECT_GT(sample.uptime_s, 0u);
}

}  // namespace
}  // namespace qv::host
