// Makes routes fail on purpose, so that tests see how the program takes it. Only a service that was started with
// --test-faults has this: GET /test/fault?route=/qv/account&status=500&delay=200&cut=10&content=nonsense&times=3
#pragma once
#include <httplib.h>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

class TFaults {
public:
  /// Reads a fault; one without any effect mends the route.
  void Set(const httplib::Request &request);
  /// Runs the handler, and spoils its answer when the route is to fail.
  void Answer(const std::string &route, const httplib::Server::Handler &handler, const httplib::Request &request,
              httplib::Response &response);

  struct TFault {
    int status = 0, delay = 0; // delay in milliseconds, before anything is done
    std::optional<size_t> cut; // the connection breaks after so many bytes of the body
    std::optional<std::string> content;
    int times = 1'000'000'000;
  };
  /// The fault of a route; it is used up by that.
  std::optional<TFault> Take(const std::string &route);

private:
  std::mutex mutex_;
  std::unordered_map<std::string, TFault> faults_;
};
