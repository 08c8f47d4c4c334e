/*
 * Keeps one fault for each route under a lock and applies it around the route's real handler.
 * Answer takes the fault, waits, lets the handler do its whole work and only then spoils the
 * response, so what the handler has changed stays changed although the caller sees a failure. A
 * cut works through a content provider that gives up early.
 */
#include "service/Faults.h"
#include "shared/Strings.h"
#include <algorithm>
#include <chrono>
#include <thread>

namespace {

/// Hands on the first bytes of what `provider` gives, then breaks the connection.
httplib::ContentProvider CutProvider(httplib::ContentProvider provider, size_t bytes) {
  // `left` lives on between the calls. With 10 bytes and pieces of 6 and 8, first 6 and then 4 go
  // out; `left` is 0 then, and the false result makes httplib break off.
  return [provider = std::move(provider), left = bytes](size_t offset, size_t length, httplib::DataSink &sink) mutable {
    httplib::DataSink cut;
    bool ended = false;
    cut.write = [&](const char *data, size_t size) {
      size = std::min(size, left);
      left -= size;
      return sink.write(data, size);
    };
    cut.done = [&] { ended = true; };
    cut.is_writable = sink.is_writable;
    return provider(offset, length, cut) && !ended && left > 0;
  };
}

void CutAnswer(httplib::Response &response, size_t bytes) {
  if (!response.content_provider_) {
    const std::string body = std::move(response.body);
    response.body.clear();
    const std::string type = response.get_header_value("Content-Type");
    response.headers.erase("Content-Type");
    // One byte more is promised than there is. At the offset behind the body the provider returns
    // false, so the connection breaks even when the cut is larger than the body.
    response.set_content_provider(body.size() + 1, type, [body](size_t offset, size_t, httplib::DataSink &sink) {
      return offset < body.size() && sink.write(body.data() + offset, body.size() - offset);
    });
  }
  response.content_provider_ = CutProvider(std::move(response.content_provider_), bytes);
}

} // namespace

void TFaults::Set(const httplib::Request &request) {
  TFault fault;
  fault.status = static_cast<int>(converttoint(request.get_param_value("status")));
  fault.delay = static_cast<int>(converttoint(request.get_param_value("delay")));
  if (request.has_param("cut")) fault.cut = static_cast<size_t>(converttoint(request.get_param_value("cut")));
  if (request.has_param("content")) fault.content = request.get_param_value("content");
  if (request.has_param("times")) fault.times = static_cast<int>(converttoint(request.get_param_value("times")));
  const std::lock_guard lock(mutex_);
  faults_[request.get_param_value("route")] = fault;
}

std::optional<TFaults::TFault> TFaults::Take(const std::string &route) {
  const std::lock_guard lock(mutex_);
  const auto found = faults_.find(route);
  // A fault that is used up stays in the map with 0 and counts as none until Set replaces it.
  if (found == faults_.end() || found->second.times <= 0) return std::nullopt;
  --found->second.times;
  return found->second;
}

void TFaults::Answer(const std::string &route, const httplib::Server::Handler &handler, const httplib::Request &request,
                     httplib::Response &response) {
  const std::optional<TFault> fault = Take(route);
  if (fault) std::this_thread::sleep_for(std::chrono::milliseconds(fault->delay));
  handler(request, response);
  if (!fault) return;
  // The new content comes first, since emptying the response would also undo a cut or a status.
  if (fault->content) {
    response = {};
    response.set_content(*fault->content, "text/plain");
  }
  if (fault->cut) CutAnswer(response, *fault->cut);
  if (fault->status != 0) response.status = fault->status;
}
