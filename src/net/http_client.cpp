#include "net/http_client.h"

#include <curl/curl.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstdlib>
#include <exception>
#include <mutex>
#include <utility>

#include "base/text.h"

namespace qv::net {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

struct CloseHandle {
    void operator()(CURL* handle) const { curl_easy_cleanup(handle); }
};
using Handle = std::unique_ptr<CURL, CloseHandle>;

struct FreeList {
    void operator()(curl_slist* list) const { curl_slist_free_all(list); }
};
using HeaderList = std::unique_ptr<curl_slist, FreeList>;

void initialize_curl() {
    static const CURLcode result = curl_global_init(CURL_GLOBAL_DEFAULT);
    if (result != CURLE_OK) throw HttpError("{}", curl_easy_strerror(result));
}

curl_socket_t open_close_on_exec_socket(void*, curlsocktype, curl_sockaddr* address) {
    return socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
}

// The hosts that need no proxy: those of the environment, whose list this one replaces, and this
// machine.
std::string hosts_without_proxy() {
    std::string hosts;
    for (const char* name : {"NO_PROXY", "no_proxy"}) {
        const char* value = std::getenv(name);
        if (value != nullptr && *value != '\0') hosts = value;
    }
    return hosts == "*" ? hosts : "localhost,127.0.0.0/8,::1," + hosts;
}

void apply_options(CURL* curl, const HttpOptions& options) {
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl, CURLOPT_QUICK_EXIT, 1L);  // do not wait for a hanging name lookup
    curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_ACCEPT_ENCODING, "");
    curl_easy_setopt(curl, CURLOPT_NOPROXY, hosts_without_proxy().c_str());
    curl_easy_setopt(curl, CURLOPT_OPENSOCKETFUNCTION, open_close_on_exec_socket);
    curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT_MS,
                     static_cast<long>(options.connect_timeout.count()));
    curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, options.redirects > 0 ? 1L : 0L);
    curl_easy_setopt(curl, CURLOPT_MAXREDIRS, static_cast<long>(options.redirects));
    if (!options.user_agent.empty()) {
        curl_easy_setopt(curl, CURLOPT_USERAGENT, options.user_agent.c_str());
    }
    if (!options.ca_certificate.empty()) {
        curl_easy_setopt(curl, CURLOPT_CAINFO, options.ca_certificate.c_str());
        curl_easy_setopt(curl, CURLOPT_CAPATH, nullptr);
    }
    if (!options.client_certificate.empty()) {
        curl_easy_setopt(curl, CURLOPT_SSLCERT, options.client_certificate.c_str());
        curl_easy_setopt(curl, CURLOPT_SSLKEY, options.client_key.c_str());
    }
}

void check_size(std::uint64_t size, std::optional<std::uint64_t> limit) {
    if (limit && size > *limit) throw ResponseTooLarge("response larger than {} bytes", *limit);
}

}  // namespace

// Idle handles, each of which keeps its connections open.
class HttpClient::HandlePool {
public:
    explicit HandlePool(HttpOptions options) : options_(std::move(options)) {}

    const HttpOptions& options() const { return options_; }

    Handle acquire() {
        const std::lock_guard lock(mutex_);
        if (idle_.empty()) {
            Handle handle(curl_easy_init());
            if (!handle) throw std::bad_alloc();
            return handle;
        }
        Handle handle = std::move(idle_.back());
        idle_.pop_back();
        return handle;
    }

    void release(Handle handle) {
        curl_easy_reset(handle.get());
        const std::lock_guard lock(mutex_);
        idle_.push_back(std::move(handle));
    }

private:
    const HttpOptions options_;
    std::mutex mutex_;
    std::vector<Handle> idle_;
};

// One request on a handle from the pool.
class HttpClient::Transfer {
public:
    Transfer(HandlePool& pool, const std::string& url, std::stop_token stop, Timeout timeout)
        : pool_(pool), handle_(pool.acquire()), stop_(std::move(stop)) {
        apply_options(handle_.get(), pool.options());
        set(CURLOPT_URL, url.c_str());
        set(CURLOPT_TIMEOUT_MS,
            static_cast<long>(timeout.value_or(pool.options().timeout).count()));
        for (const std::string& header : pool.options().headers) add_header(header);
    }
    ~Transfer() { pool_.release(std::move(handle_)); }

    template <class Value>
    void set(CURLoption option, Value value) {
        curl_easy_setopt(handle_.get(), option, value);
    }

    void add_header(const std::string& header) {
        curl_slist* extended = curl_slist_append(headers_.get(), header.c_str());
        if (extended == nullptr) throw std::bad_alloc();
        if (!headers_) headers_.reset(extended);
    }

    // Runs the request and collects the body.
    HttpResponse fetch() {
        std::string body;
        perform([&](std::string_view chunk) {
            check_size(body.size() + chunk.size(), pool_.options().size_limit);
            body += chunk;
            return true;
        });
        HttpResponse response = response_head();
        response.body = std::move(body);
        return response;
    }

    // Runs the request without following redirects.
    HttpResponse stream(const Sink& sink, const DownloadOptions& options) {
        set(CURLOPT_FOLLOWLOCATION, 0L);
        set(CURLOPT_ACCEPT_ENCODING, nullptr);  // Content-Length must count the bytes delivered
        set(CURLOPT_LOW_SPEED_LIMIT, 1L);
        set(CURLOPT_LOW_SPEED_TIME, static_cast<long>(options.stall_timeout.count()));
        streaming_ = true;

        std::optional<HttpResponse> response;
        const auto accept_response = [&] {
            response = response_head();
            if (!response->ok()) return;
            if (options.on_response) options.on_response(*response);
            check_size(response->content_length().value_or(0), options.size_limit);
        };
        std::uint64_t received = 0;
        perform([&](std::string_view chunk) {
            if (!response) accept_response();
            // libcurl reports a redirect's target only after its body has been read.
            if (!response->ok()) return response->status / 100 == 3;
            received += chunk.size();
            check_size(received, options.size_limit);
            sink(chunk);
            if (options.on_progress) options.on_progress(received, response->content_length());
            return true;
        });
        if (!response) accept_response();  // the body was empty
        return std::move(*response);
    }

    // The absolute URL that the response redirects to, if any.
    std::optional<std::string> redirect_target() const {
        const char* url = nullptr;
        curl_easy_getinfo(handle_.get(), CURLINFO_REDIRECT_URL, &url);
        return url != nullptr ? std::optional<std::string>(url) : std::nullopt;
    }

private:
    // Returns false to skip the rest of the body.
    using ChunkHandler = std::function<bool(std::string_view)>;

    void perform(ChunkHandler on_chunk) {
        on_chunk_ = std::move(on_chunk);
        set(CURLOPT_HTTPHEADER, headers_.get());
        set(CURLOPT_ERRORBUFFER, error_details_);
        set(CURLOPT_WRITEFUNCTION, write_callback);
        set(CURLOPT_WRITEDATA, this);
        set(CURLOPT_NOPROGRESS, 0L);
        set(CURLOPT_XFERINFOFUNCTION, progress_callback);
        set(CURLOPT_XFERINFODATA, this);

        const CURLcode result = curl_easy_perform(handle_.get());
        if (callback_error_) std::rethrow_exception(callback_error_);
        if (result == CURLE_OK || body_skipped_) return;
        if (streaming_ && response_head().ok()) throw DownloadInterrupted(error_text(result));
        throw HttpError(error_text(result));
    }

    std::string error_text(CURLcode result) const {
        if (result == CURLE_ABORTED_BY_CALLBACK) return "stopped";
        const bool show_details = error_details_[0] != '\0' && !pool_.options().is_address_secret;
        return show_details ? error_details_ : curl_easy_strerror(result);
    }

    HttpResponse response_head() const {
        long status = 0;
        curl_easy_getinfo(handle_.get(), CURLINFO_RESPONSE_CODE, &status);
        HttpResponse response{.status = static_cast<int>(status), .body = {}};
        curl_header* header = nullptr;
        while ((header = curl_easy_nextheader(handle_.get(), CURLH_HEADER, -1, header))) {
            response.headers.push_back({header->name, header->value});
        }
        return response;
    }

    // Exceptions must not unwind through libcurl.
    static std::size_t write_callback(char* data, std::size_t, std::size_t size, void* user) {
        auto& self = *static_cast<Transfer*>(user);
        try {
            if (self.on_chunk_({data, size})) return size;
            self.body_skipped_ = true;
        } catch (...) {
            self.callback_error_ = std::current_exception();
        }
        return CURL_WRITEFUNC_ERROR;
    }

    static int progress_callback(void* user, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
        return static_cast<Transfer*>(user)->stop_.stop_requested() ? 1 : 0;
    }

    HandlePool& pool_;
    Handle handle_;
    std::stop_token stop_;
    HeaderList headers_;
    ChunkHandler on_chunk_;
    std::exception_ptr callback_error_;
    bool streaming_ = false;
    bool body_skipped_ = false;
    char error_details_[CURL_ERROR_SIZE] = "";
};

std::string_view HttpResponse::header(std::string_view name) const {
    return find_header(headers, name);
}

std::optional<std::uint64_t> HttpResponse::content_length() const {
    return parse_number<std::uint64_t>(header("Content-Length"));
}

std::string HttpResponse::status_text() const {
    return fmt::format("{} {}", status, reason_phrase(status));
}

HttpClient::HttpClient(HttpOptions options) {
    initialize_curl();
    pool_ = std::make_unique<HandlePool>(std::move(options));
}

HttpClient::~HttpClient() = default;
HttpClient::HttpClient(HttpClient&&) noexcept = default;
HttpClient& HttpClient::operator=(HttpClient&&) noexcept = default;

HttpResponse HttpClient::get(const std::string& url, std::stop_token stop, Timeout timeout) const {
    return Transfer(*pool_, url, std::move(stop), timeout).fetch();
}

HttpResponse HttpClient::head(const std::string& url, std::stop_token stop, Timeout timeout) const {
    Transfer transfer(*pool_, url, std::move(stop), timeout);
    transfer.set(CURLOPT_NOBODY, 1L);
    return transfer.fetch();
}

HttpResponse HttpClient::post(const std::string& url, std::string_view body,
                              std::string_view content_type, std::stop_token stop,
                              Timeout timeout) const {
    Transfer transfer(*pool_, url, std::move(stop), timeout);
    transfer.add_header(fmt::format("Content-Type: {}", content_type));
    transfer.add_header("Expect:");  // saves the round trip for "100 Continue"
    transfer.set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body.size()));
    transfer.set(CURLOPT_POSTFIELDS, body.empty() ? "" : body.data());
    return transfer.fetch();
}

HttpResponse HttpClient::download(const std::string& url, const Sink& sink,
                                  const DownloadOptions& options) const {
    const auto deadline = steady_clock::now() + pool_->options().timeout;
    const int redirect_limit = pool_->options().redirects;
    std::string current = url;
    for (int redirects = 0;; ++redirects) {
        const auto remaining = std::chrono::ceil<milliseconds>(deadline - steady_clock::now());
        Transfer transfer(*pool_, current, options.stop, std::max(remaining, milliseconds(1)));
        HttpResponse response = transfer.stream(sink, options);

        std::optional<std::string> target = transfer.redirect_target();
        if (!target || redirect_limit == 0) return response;
        if (redirects == redirect_limit) throw HttpError("more than {} redirects", redirect_limit);
        if (options.on_redirect) options.on_redirect(*target);
        current = std::move(*target);
    }
}

}  // namespace qv::net
