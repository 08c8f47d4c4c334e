#include "sending/ServerSearch.h"
#include "sending/smtp/SPAM.h"
#include <condition_variable>
#include <exception>
#include <mutex>

TServerSearch FindMailServer(const TSmtpSetup &smtp, bool isKnown, std::chrono::seconds patience,
                             std::chrono::milliseconds pause, const std::stop_token &stop,
                             const std::function<void(const std::string &text, MendAt place)> &onAway) {
  TSPAM client(smtp);
  client.RetryPause = pause;
  client.OnAway = onAway;
  const std::stop_callback interrupt(stop, [&] { client.Interrupt(); });
  std::mutex mutex;
  std::condition_variable_any stopped;
  const auto end = std::chrono::steady_clock::now() + patience;
  for (;;) {
    TServerSearch result;
    if (isKnown)
      client.RefusalPatience = std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
    try {
      client.OpenSession();
      client.CloseSession();
      return {};
    } catch (const EFinalRefusal &refusal) {
      return {refusal.what(), true, refusal.Place};
    } catch (const std::exception &failure) {
      result = {failure.what(), false, PlaceOfFailure(failure)};
    }
    onAway(result.Error, result.Place);
    std::unique_lock lock(mutex);
    stopped.wait_for(lock, stop, pause, [] { return false; });
    if (stop.stop_requested() || std::chrono::steady_clock::now() >= end) return result;
  }
}
