// Questions that people can ask not to see again. Whether they did is known here alone.
//
//   const std::optional<int> button = session.Questions.Ask(NoMore::SaveAs, {.text = ..., .noMoreText = ...});
#pragma once
#include "shared/Ask.h"
#include <optional>

class TSession;

enum class NoMore {
  SaveAs,            // a copy begins as a new campaign
  TextVersion,       // the text version is still the example's
  SenderDomain,      // the header page can mend the sender's domain
  RoutingInstead,    // a send could go through the routing platform
  RoutingSwitchedOff // what the platform offers, when people leave it
};

class TQuestions {
public:
  explicit TQuestions(TSession &session) : session_(session) {}
  /// The button; none when the person doesn't want to see the question. Its text for the box "don't ask again" may be
  /// left out. Closing the box changes nothing.
  std::optional<int> Ask(NoMore which, TQuestion question);
  bool IsWanted(NoMore which) const;
  /// For questions that have a window of their own. A file that can't be written leaves it to this run.
  void AskNoMore(NoMore which);
  bool AreSomeOff() const;
  /// Throws EFileError.
  void AskAllAgain();

private:
  TSession &session_;
};
