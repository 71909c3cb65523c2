#pragma once

#include "sync/protocol/host_info.h"

// Facts about this machine. What cannot be read is reported as "unknown" or 0.
namespace qv::host {

sync::HostInfoPayload collect_host_info();

// Blocks for 200 ms to measure the processor use. Every figure is finite.
sync::HostMetricSample sample_metrics();

}  // namespace qv::host
