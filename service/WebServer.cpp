#include "service/WebServer.h"
#include "service/ListeningSocket.h"
#include <fmt/format.h>

namespace {
// A connection keeps its thread while it is open, so idle ones are closed soon.
constexpr size_t threads = 32;
constexpr int idleSeconds = 2, readSeconds = 10, requestsOfOneConnection = 1000;
} // namespace

TWebServer::TWebServer(size_t largestBody, TFaults *faults) : faults_(faults) {
  Server.new_task_queue = [] { return new httplib::ThreadPool(threads); };
  Server.set_tcp_nodelay(true);
  Server.set_keep_alive_timeout(idleSeconds);
  Server.set_keep_alive_max_count(requestsOfOneConnection);
  Server.set_read_timeout(readSeconds);
  Server.set_write_timeout(readSeconds);
  Server.set_payload_max_length(largestBody);
  Server.set_exception_handler(
      [](const httplib::Request &request, httplib::Response &response, std::exception_ptr thrown) {
        try {
          std::rethrow_exception(thrown);
        } catch (const std::exception &error) {
          fmt::print(stderr, "{}: {}\n", request.path, error.what());
        }
        response.status = 500;
      });
}

void TWebServer::Route(const std::string &method, const std::string &path, httplib::Server::Handler handler) {
  if (faults_)
    handler = [faults = faults_, path, plain = std::move(handler)](const httplib::Request &request,
                                                                   httplib::Response &response) {
      faults->Answer(path, plain, request, response);
    };
  if (method == "GET") Server.Get(path, std::move(handler));
  else Server.Post(path, std::move(handler));
}

int TWebServer::Start(TListenAddress address) {
  Server.Take(OpenListeningSocket(address));
  thread_ = std::thread([this] { Server.listen_after_bind(); });
  return address.Port;
}

void TWebServer::Stop() {
  if (!thread_.joinable()) return;
  while (!Server.is_running()) std::this_thread::yield(); // stop() before that would do nothing
  Server.stop();
  thread_.join();
}
