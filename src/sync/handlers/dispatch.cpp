#include "sync/handlers/dispatch.h"

#include <exception>

#include "storage/storage.h"
#include "sync/handlers/handlers.h"

namespace qv::sync {

ClientResponse dispatch(const ClientRequest& request, HandlerContext& context) {
    try {
        return std::visit(
            [&](const auto& kind) -> ClientResponse {
                if constexpr (requires { handle(kind, context); }) {
                    return handle(kind, context);
                } else {
                    return response::Error{"This build does not support the request"};
                }
            },
            request);
    } catch (const StorageError& error) {
        return response::Error{fmt::format("Storage error: {}", error.what())};
    } catch (const std::exception& error) {
        return response::Error{error.what()};
    }
}

}  // namespace qv::sync
