// Questions that name their acts, and that people can ask not to see again.
#pragma once
#include "session/Questions.h"
#include "shared/Acts.h"

/// `unasked` is what happens when the person doesn't want to see the question.
inline TAct AskUnlessNoMore(TQuestions &questions, NoMore which, const TActQuestion &question, const TAct &unasked) {
  const std::optional<int> button = questions.Ask(which, BoxOf(question));
  return button ? ActOf(question, {.button = *button}) : unasked;
}
