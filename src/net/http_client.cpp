#include "net/http_client.h"

#include <curl/curl.h>
#include <sys/socket.h>

#include <mutex>
#include <utility>

namespace qv::net {
namespace {

struct CloseHandle {
    void operator()(CURL* handle) const { curl_easy_cleanup(handle); }
};
using Handle = std::unique_ptr<CURL, CloseHandle>;

struct FreeList {
    void operator()(curl_slist* list) const { curl_slist_free_all(list); }
};
using HeaderList = std::unique_ptr<curl_slist, FreeList>;

void add(HeaderList& list, const std::string& header) {
    curl_slist* longer = curl_slist_append(list.get(), header.c_str());
    if (longer == nullptr) throw std::bad_alloc();
    static_cast<void>(list.release());
    list.reset(longer);
}

void start_library() {
    static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
    if (started != CURLE_OK) throw HttpError("{}", curl_easy_strerror(started));
}

// One exchange as the library's callbacks see it.
struct Exchange {
    std::string body;
    std::size_t size_limit;
    std::stop_token stop;
    bool too_large = false;
};

std::size_t take_body(char* data, std::size_t, std::size_t size, void* user) {
    auto& exchange = *static_cast<Exchange*>(user);
    if (size > exchange.size_limit - exchange.body.size()) {
        exchange.too_large = true;
        return CURL_WRITEFUNC_ERROR;
    }
    exchange.body.append(data, size);
    return size;
}

int stop_requested(void* user, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
    return static_cast<Exchange*>(user)->stop.stop_requested() ? 1 : 0;
}

// Child processes get no connection of ours.
curl_socket_t open_socket(void*, curlsocktype, curl_sockaddr* address) {
    return socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
}

}  // namespace

// A handle keeps its open connections; it lies here while no call uses it.
struct HttpClient::Connections {
    explicit Connections(HttpOptions chosen) : options(std::move(chosen)) {}

    Handle take() {
        {
            std::lock_guard lock(mutex);
            if (!idle.empty()) {
                Handle handle = std::move(idle.back());
                idle.pop_back();
                return handle;
            }
        }
        Handle handle(curl_easy_init());
        if (!handle) throw HttpError("no memory for a connection");
        return handle;
    }

    void give_back(Handle handle) {
        std::lock_guard lock(mutex);
        idle.push_back(std::move(handle));
    }

    void prepare(CURL* curl) const;
    HttpResponse perform(CURL* curl, std::stop_token stop) const;

    const HttpOptions options;
    std::mutex mutex;
    std::vector<Handle> idle;
};

void HttpClient::Connections::prepare(CURL* curl) const {
    curl_easy_reset(curl);  // keeps the connections
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl, CURLOPT_QUICK_EXIT, 1L);  // waits for no name server that is silent
    curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_ACCEPT_ENCODING, "");
    curl_easy_setopt(curl, CURLOPT_OPENSOCKETFUNCTION, open_socket);
    curl_easy_setopt(curl, CURLOPT_TIMEOUT_MS, static_cast<long>(options.timeout.count()));
    curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT_MS,
                     static_cast<long>(options.connect_timeout.count()));
    curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, options.redirects > 0 ? 1L : 0L);
    curl_easy_setopt(curl, CURLOPT_MAXREDIRS, static_cast<long>(options.redirects));
    if (!options.ca_certificate.empty()) {
        curl_easy_setopt(curl, CURLOPT_CAINFO, options.ca_certificate.c_str());
        curl_easy_setopt(curl, CURLOPT_CAPATH, nullptr);
    }
    if (!options.client_certificate.empty()) {
        curl_easy_setopt(curl, CURLOPT_SSLCERT, options.client_certificate.c_str());
        curl_easy_setopt(curl, CURLOPT_SSLKEY, options.client_key.c_str());
    }
}

HttpResponse HttpClient::Connections::perform(CURL* curl, std::stop_token stop) const {
    Exchange exchange{{}, options.size_limit, std::move(stop)};
    char reason[CURL_ERROR_SIZE] = "";
    curl_easy_setopt(curl, CURLOPT_ERRORBUFFER, reason);
    curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, take_body);
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, &exchange);
    curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, stop_requested);
    curl_easy_setopt(curl, CURLOPT_XFERINFODATA, &exchange);

    const CURLcode result = curl_easy_perform(curl);
    curl_easy_setopt(curl, CURLOPT_ERRORBUFFER, nullptr);
    if (exchange.too_large) throw HttpError("answer larger than {} bytes", options.size_limit);
    if (result == CURLE_ABORTED_BY_CALLBACK) throw HttpError("stopped");
    if (result != CURLE_OK) {
        const bool has_details = reason[0] != '\0' && !options.is_address_secret;
        throw HttpError("{}", has_details ? reason : curl_easy_strerror(result));
    }
    long status = 0;
    curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
    return {static_cast<int>(status), std::move(exchange.body)};
}

HttpClient::HttpClient(HttpOptions options) {
    start_library();
    connections_ = std::make_unique<Connections>(std::move(options));
}

HttpClient::~HttpClient() = default;
HttpClient::HttpClient(HttpClient&&) noexcept = default;
HttpClient& HttpClient::operator=(HttpClient&&) noexcept = default;

HttpResponse HttpClient::get(const std::string& url, std::stop_token stop) const {
    return send(url, nullptr, {}, std::move(stop));
}

HttpResponse HttpClient::post(const std::string& url, std::string_view body,
                              std::string_view content_type, std::stop_token stop) const {
    return send(url, &body, content_type, std::move(stop));
}

HttpResponse HttpClient::send(const std::string& url, const std::string_view* body,
                              std::string_view content_type, std::stop_token stop) const {
    HeaderList headers;
    for (const std::string& header : connections_->options.headers) add(headers, header);

    Handle handle = connections_->take();
    connections_->prepare(handle.get());
    curl_easy_setopt(handle.get(), CURLOPT_URL, url.c_str());
    if (body != nullptr) {
        add(headers, fmt::format("Content-Type: {}", content_type));
        add(headers, "Expect:");  // no round trip to ask whether the body is welcome
        curl_easy_setopt(handle.get(), CURLOPT_POSTFIELDSIZE_LARGE,
                         static_cast<curl_off_t>(body->size()));
        curl_easy_setopt(handle.get(), CURLOPT_POSTFIELDS, body->empty() ? "" : body->data());
    }
    curl_easy_setopt(handle.get(), CURLOPT_HTTPHEADER, headers.get());

    HttpResponse response = connections_->perform(handle.get(), std::move(stop));
    connections_->give_back(std::move(handle));
    return response;
}

std::string url_encode(std::string_view text) {
    std::string encoded;
    for (const unsigned char byte : text) {
        const bool plain = (byte >= '0' && byte <= '9') || (byte >= 'A' && byte <= 'Z') ||
                           (byte >= 'a' && byte <= 'z') || byte == '-' || byte == '.' ||
                           byte == '_' || byte == '~';
        if (plain) {
            encoded += static_cast<char>(byte);
        } else {
            encoded += fmt::format("%{:02X}", byte);
        }
    }
    return encoded;
}

}  // namespace qv::net
