#pragma once

#include <cstdint>

#include "record/table.h"

namespace qv {

// Totals for the dashboard.
struct DashboardSummary {
    std::uint64_t total_clients = 0;
    std::uint64_t total_warnings = 0;
    std::uint64_t total_tempbans = 0;
    std::uint64_t total_bans = 0;

    QV_RECORD(DashboardSummary,
              QV_FIELD(total_clients),
              QV_FIELD(total_warnings),
              QV_FIELD(total_tempbans),
              QV_FIELD(total_bans));
};

}  // namespace qv
