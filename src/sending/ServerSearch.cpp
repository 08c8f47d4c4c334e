/*
 * Opens and closes a session with the mail server until that works, a final refusal comes,
 * patience ends or a stop is requested. Between tries it waits, and `onAway` hears before each
 * pause how long is left.
 */
#include "sending/ServerSearch.h"
#include "sending/smtp/SPAM.h"
#include "sending/smtp/ServerAnswer.h"
#include <algorithm>
#include <condition_variable>
#include <exception>
#include <mutex>

/// A server that takes no login for so long won't take one tonight, and may lock the account.
static constexpr std::chrono::minutes MostRefused{10};

TServerSearch FindMailServer(const TSmtpSetup &smtp, bool isKnown, std::chrono::seconds patience,
                             std::chrono::milliseconds pause, const std::stop_token &stop,
                             const std::function<void(const std::string &text, MendAt place)> &onAway) {
  TSPAM client(smtp);
  client.RetryPause = pause;
  client.OnAway = onAway;
  // A stop breaks off a try under way too: the wait below heeds the token only between tries.
  const std::stop_callback interrupt(stop, [&] { client.Interrupt(); });
  std::mutex mutex;
  std::condition_variable_any stopped;
  const auto end = std::chrono::steady_clock::now() + patience;
  for (int pauses = 1;; pauses = std::min(2 * pauses, TSPAM::RefusalPauses)) {
    TServerSearch result;
    // Reckoned anew for each try: with 25 minutes left the client may bear refusals for 10, with 3
    // left for 3.
    if (isKnown)
      client.RefusalPatience = std::min<std::chrono::milliseconds>(
          MostRefused, std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now()));
    try {
      client.OpenSession();
      client.CloseSession();
      return {.WasAway = pauses > 1};
    } catch (const EFinalRefusal &refusal) {
      return {refusal.what(), true, refusal.Place};
    } catch (const std::exception &failure) {
      result = {failure.what(), false, PlaceOfFailure(failure)};
    }
    // With a pause of 30 seconds and a RefusalPauses of at least 4, the third failure is followed
    // by 120, 90, 60 and 30 seconds to go.
    for (int left = pauses; left > 0; --left) {
      const std::string words = client.AsksForTime();
      onAway(words.empty() ? TellNextTry(result.Error, left * pause) : TellRetry(words, left * pause), result.Place);
      std::unique_lock lock(mutex);
      stopped.wait_for(lock, stop, pause, [] { return false; });
      // Asked after each pause, so there is at least one try, and the caller gets the latest
      // failure.
      if (stop.stop_requested() || std::chrono::steady_clock::now() >= end) return result;
    }
  }
}
