#include "support/api_client.h"

#include <utility>

#include "base/error_prefix.h"
#include "base/process.h"
#include "base/text.h"

namespace qv::test {

Json ApiResponse::json() const {
    Json value = Json::parse(body, nullptr, false);
    return value.is_discarded() ? Json() : value;
}

ApiClient::ApiClient(std::string base_url, std::vector<std::string> curl_options)
    : base_url_(std::move(base_url)), curl_options_(std::move(curl_options)) {}

void ApiClient::sign_in(const std::string& username, const std::string& password) {
    const ApiResponse response =
        post("/auth/login", {{"username", username}, {"password", password}});
    const auto token = text_at(response.json(), "token");
    if (!token) throw Error("sign-in failed: {} {}", response.status, response.body);
    token_ = *token;
}

ApiResponse ApiClient::get(const std::string& path) const {
    return request("GET", path);
}

ApiResponse ApiClient::post(const std::string& path, const Json& body) const {
    return request("POST", path, body.dump());
}

ApiResponse ApiClient::put(const std::string& path, const Json& body) const {
    return request("PUT", path, body.dump());
}

ApiResponse ApiClient::del(const std::string& path) const {
    return request("DELETE", path);
}

ApiResponse ApiClient::request(const std::string& method, const std::string& path,
                               const std::optional<std::string>& body) const {
    std::vector<std::string> command = {"curl", "-qsSg", "--noproxy", "*", "-X", method};
    const auto add = [&](const std::vector<std::string>& arguments) {
        command.insert(command.end(), arguments.begin(), arguments.end());
    };
    add(curl_options_);
    if (!token_.empty()) add({"-H", "Authorization: Bearer " + token_});
    if (body) add({"-H", "Content-Type: application/json", "--data-binary", "@-"});
    add({"--write-out", "%{http_code}", base_url_ + path});

    const ProcessResult result = with_error_prefix("curl", [&] {
        return run_process(command,
                           {.input = body.value_or(""), .timeout = std::chrono::minutes(5)});
    });
    constexpr std::size_t status_digits = 3;
    if (result.status != 0 || result.output.size() < status_digits) return {0, result.errors};
    const std::size_t body_size = result.output.size() - status_digits;
    return {parse_number<int>(result.output.substr(body_size)).value_or(0),
            result.output.substr(0, body_size)};
}

}  // namespace qv::test
