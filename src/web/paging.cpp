#include "web/paging.h"

#include <algorithm>
#include <optional>

namespace qv::web {
namespace {

struct LimitQuery {
    std::optional<std::uint32_t> limit;

    QV_RECORD(LimitQuery,
              QV_FIELD(limit));
};

struct OffsetQuery {
    std::uint32_t offset = 0;

    QV_RECORD(OffsetQuery,
              QV_FIELD(offset).defaulted());
};

}  // namespace

Paging read_paging(const Call& call, PageSize size) {
    return {read_limit(call, size), call.query<OffsetQuery>().offset};
}

std::uint32_t read_limit(const Call& call, PageSize size) {
    return std::min(call.query<LimitQuery>().limit.value_or(size.by_default), size.at_most);
}

}  // namespace qv::web
