#include "sync/master/identity.h"

#include "base/log.h"

namespace qv::sync {
namespace {

template <class Row>
std::optional<Row> authorize(std::optional<Row> row, std::string_view kind,
                             std::string_view certificate) {
    if (row && row->cert_fingerprint != certificate) {
        forbid(certificate, fmt::format("{} {} has another certificate", kind, row->id));
    }
    return row;
}

}  // namespace

void forbid(std::string_view certificate, const std::string& reason) {
    log::warn("Internal API access denied", {{"reason", reason}, {"certificate", certificate}});
    throw Forbidden(reason);
}

std::optional<GameServer> authorize_server(Storage& storage, Storage::Id id,
                                           std::string_view certificate) {
    return authorize(storage.get_server(id), "server", certificate);
}

std::optional<Hub> authorize_hub(Storage& storage, Storage::Id id, std::string_view certificate) {
    return authorize(storage.get_hub(id), "hub", certificate);
}

}  // namespace qv::sync
