#include "net/http_server.h"

#include <sys/resource.h>
#include <sys/socket.h>

#include <algorithm>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/steady_timer.hpp>
#include <cerrno>
#include <future>
#include <thread>
#include <vector>

#include "base/error.h"
#include "base/log.h"
#include "base/thread.h"
#include "net/listen.h"
#include "net/loop.h"

namespace qv::net {
namespace {

using Guard = asio::executor_work_guard<asio::io_context::executor_type>;

// A loop and the thread that runs it.
struct LoopThread {
    explicit LoopThread(const std::string& name)
        : loop(std::make_shared<Loop>()),
          guard(loop->context.get_executor()),
          sweep(loop->context) {
        thread = start_thread(name, [loop = loop](std::stop_token) { loop->run(); });
        run([this] { schedule_sweep(); });
    }

    ~LoopThread() {
        close();
        guard.reset();
        thread.join();
    }

    // Closes every connection. None may be added afterwards.
    void close() {
        run([this] {
            closing = true;
            sweep.cancel();
            loop->close_all();
        });
    }

    void schedule_sweep() {
        sweep.expires_after(std::chrono::seconds(1));
        sweep.async_wait([this](boost::system::error_code) {
            if (closing) return;
            schedule_sweep();
            loop->close_overdue();
        });
    }

    // Runs the function on the loop's thread and waits for it.
    template <class Task>
    void run(Task task) {
        std::packaged_task<void()> job(std::move(task));
        std::future<void> done = job.get_future();
        asio::post(loop->context, [job = std::move(job)]() mutable { job(); });
        done.get();
    }

    std::shared_ptr<Loop> loop;
    Guard guard;
    asio::steady_timer sweep;
    bool closing = false;
    std::jthread thread;
};

// A master has two servers; together they leave a quarter of the descriptors to everything else.
std::shared_ptr<ConnectionLimiter> make_limiter(const ServerOptions& options) {
    return std::make_shared<ConnectionLimiter>(ConnectionLimiter::Limits{
        .connections = std::min(options.connection_limit, raise_descriptor_limit() / 8 * 3),
        .handshakes = options.handshake_limit,
        .buffered_bytes = std::max(options.buffer_limit, options.body_limit)});
}

tcp protocol_of(int descriptor) {
    int family = AF_INET;
    socklen_t size = sizeof(family);
    getsockopt(descriptor, SOL_SOCKET, SO_DOMAIN, &family, &size);
    return family == AF_INET6 ? tcp::v6() : tcp::v4();
}

}  // namespace

std::size_t raise_descriptor_limit() {
    rlimit limit{};
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0) throw Error(system_error_text(errno));
    const rlimit raised{limit.rlim_max, limit.rlim_max};
    return setrlimit(RLIMIT_NOFILE, &raised) == 0 ? raised.rlim_cur : limit.rlim_cur;
}

struct HttpServer::Running {
    Running(ServerOptions options, Handler handler);
    ~Running();

    void wait_for_connections();
    void accept_waiting();
    bool accept_one(std::unique_ptr<ConnectionLimiter::Slot> slot);
    void retry_after(std::chrono::milliseconds delay);

    Service service;
    const std::shared_ptr<ConnectionLimiter> limiter = make_limiter(service.options);
    std::vector<std::unique_ptr<LoopThread>> loops;  // the first one accepts
    std::optional<tcp::acceptor> acceptor;
    std::optional<asio::steady_timer> retry;
    std::size_t next_loop = 0;
};

HttpServer::Running::Running(ServerOptions options, Handler handler)
    : service(std::move(options), std::move(handler)) {
    Descriptor socket = bind_reuse(service.options.address, AbsentAddress::await);
    const unsigned threads = std::clamp(std::thread::hardware_concurrency() / 2, 1U, 4U);
    for (unsigned i = 0; i < threads; ++i) {
        loops.push_back(std::make_unique<LoopThread>(service.options.name + "-io"));
    }
    asio::io_context& context = loops.front()->loop->context;
    const tcp protocol = protocol_of(socket.get());
    acceptor.emplace(context, protocol, socket.release());
    retry.emplace(context);
    loops.front()->run([this] { wait_for_connections(); });
}

// The order matters: stop accepting, close the connections, wait for the handlers, end the loops.
HttpServer::Running::~Running() {
    loops.front()->run([this] {
        acceptor->close();
        retry->cancel();
    });
    for (const auto& loop_thread : loops) loop_thread->close();
    service.stop.request_stop();
    service.pool.reset();
}

void HttpServer::Running::wait_for_connections() {
    acceptor->async_wait(tcp::acceptor::wait_read, [this](boost::system::error_code error) {
        if (!error) accept_waiting();
    });
}

void HttpServer::Running::accept_waiting() {
    try {
        while (acceptor->is_open()) {
            auto slot = limiter->reserve();
            if (!slot) return retry_after(std::chrono::milliseconds(1));
            if (!accept_one(std::move(slot))) return wait_for_connections();
        }
    } catch (const std::exception& error) {
        log::warn("Cannot accept connections for the moment", {{"error", error.what()}});
        retry_after(std::chrono::milliseconds(200));
    }
}

// Returns false when no connection is pending.
bool HttpServer::Running::accept_one(std::unique_ptr<ConnectionLimiter::Slot> slot) {
    Descriptor descriptor(
        accept4(acceptor->native_handle(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
    if (!descriptor) {
        if (errno == EAGAIN) return false;
        if (errno == ECONNABORTED || errno == EINTR) return true;  // affects one connection only
        throw Error(system_error_text(errno));
    }
    const auto& loop = loops[next_loop++ % loops.size()]->loop;
    TcpSocket socket(loop->context, protocol_of(descriptor.get()), descriptor.get());
    descriptor.release();
    asio::post(loop->context,
               [this, loop, socket = std::move(socket), slot = std::move(slot)]() mutable {
                   serve(std::move(socket), std::move(slot), service, loop);
               });
    return true;
}

void HttpServer::Running::retry_after(std::chrono::milliseconds delay) {
    retry->expires_after(delay);
    retry->async_wait([this](boost::system::error_code error) {
        if (!error) accept_waiting();
    });
}

HttpServer::HttpServer(ServerOptions options, Handler handler)
    : running_(std::make_unique<Running>(std::move(options), std::move(handler))) {}

HttpServer::~HttpServer() = default;

std::uint16_t HttpServer::port() const {
    return running_->acceptor->local_endpoint().port();
}

}  // namespace qv::net
