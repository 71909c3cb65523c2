#pragma once

#include "base/log.h"
#include "web/call.h"

namespace qv::web {

// The result of `read(storage)`. After a store error, which is logged at WARN, it is the result
// type's empty value: no rows, nullopt or zeros.
template <class Read>
auto or_empty(const Call& call, Read&& read) -> decltype(read(call.storage())) {
    try {
        return read(call.storage());
    } catch (const StorageError& error) {
        log::warn("Store read failed", {{"path", call.request.path}, {"error", error.what()}});
        return {};
    }
}

// The same as a generic value, for a response.
template <class Read>
Json value_or_empty(const Call& call, Read&& read) {
    return record::to_value(or_empty(call, read));
}

}  // namespace qv::web
