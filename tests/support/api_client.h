#pragma once

#include <optional>
#include <string>
#include <vector>

#include "record/value.h"

namespace qv::test {

struct ApiResponse {
    int status = 0;    // 0 when no response arrived
    std::string body;  // or curl's error message

    // null when the body is not JSON.
    Json json() const;
};

// Calls a JSON API with the curl program. Paths are appended to the base URL. Requests may be made
// from several threads.
class ApiClient {
public:
    explicit ApiClient(std::string base_url, std::vector<std::string> curl_options = {});

    // For the web API: later requests carry the user's token. Throws Error when it is refused.
    void sign_in(const std::string& username, const std::string& password);
    const std::string& token() const { return token_; }

    ApiResponse get(const std::string& path) const;
    ApiResponse post(const std::string& path, const Json& body = Json::object()) const;
    ApiResponse put(const std::string& path, const Json& body) const;
    ApiResponse del(const std::string& path) const;
    // The body is sent as it is, declared as JSON.
    ApiResponse request(const std::string& method, const std::string& path,
                        const std::optional<std::string>& body = {}) const;

private:
    std::string base_url_;
    std::vector<std::string> curl_options_;
    std::string token_;
};

}  // namespace qv::test
