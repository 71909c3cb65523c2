#pragma once

#include <optional>
#include <string_view>

#include "base/error.h"
#include "model/fleet.h"
#include "storage/storage.h"

// A bot or hub is identified by the fingerprint of its TLS certificate, whatever id it names.
namespace qv::sync {

// The certificate does not entitle its holder to the call. Logged at WARN before it is thrown.
class Forbidden : public Error {
public:
    using Error::Error;
};

[[noreturn]] void forbid(std::string_view certificate, const std::string& reason);

// The row of that id, or nullopt when there is none. Throws Forbidden when the row does not hold
// the fingerprint, and StorageError.
std::optional<GameServer> authorize_server(Storage& storage, Storage::Id id,
                                           std::string_view certificate);
std::optional<Hub> authorize_hub(Storage& storage, Storage::Id id, std::string_view certificate);

}  // namespace qv::sync
