#include "sync/handlers/dispatch.h"

#include <exception>

#include "storage/storage.h"
#include "sync/handlers/handlers.h"

namespace qv::sync {

ClientResponse dispatch(const ClientRequest& request, HandlerContext& context) {
    try {
        return std::visit([&](const auto& kind) -> ClientResponse { return handle(kind, context); },
                          request);
    } catch (const StorageError& error) {
        return response::Error{fmt::format("Storage error: {}", error.what())};
    } catch (const std::exception& error) {
        return response::Error{error.what()};
    }
}

}  // namespace qv::sync
