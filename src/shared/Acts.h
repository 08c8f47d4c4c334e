// Questions that name what each of their buttons does, by the language key of its caption:
//
//   const TAct act = AskAct(session.Ask, {.text = ..., .acts = {"qsComplete", "qsReplace"}, .destroys = true});
//   if (!act) return;
//   if (act == "qsReplace") ...
//
// The way out is none of the acts: whoever takes it, presses Escape or closes the box wants the command to end, and nothing
// to change. So no command can take "Cancel" for an act of its own.
#pragma once
#include "shared/Ask.h"
#include <optional>
#include <string>
#include <vector>

struct TActQuestion {
  std::string text = {};    // "|" is a line break
  std::string caption = {}; // the product's title when empty
  int picture = Picture::Question;
  std::vector<std::string> acts = {}; // one to three. Enter answers the first
  std::string leave = "qsCancel";     // caption of the way out
  bool enterLeaves = false;           // no act is begun by Enter alone
  bool destroys = false;              // the last act loses something: Enter never begins it
  bool html = false;                  // `text` is HTML; what comes from outside is escaped in it
  std::string noMoreText = {};        // text of a box "don't ask again"; none without
  bool *noMore = nullptr;             // its state, before and after. Escape leaves it as it was
  /// See TQuestion.
  std::function<bool()> isSettled = {};
};

/// What was answered: one of the question's acts, or none.
using TAct = std::optional<std::string>;

/// A button of the box for each act in turn. The way out is "No" beside a single act, else "Cancel".
struct TActButton {
  int set, result;
  const char *name;
};
inline constexpr TActButton ActButtons[] = {{Buttons::Yes, Modal::Yes, "YesBut"},
                                            {Buttons::No, Modal::No, "NoBut"},
                                            {Buttons::Abort, Modal::Abort, "AbortBut"}};

inline TQuestion BoxOf(const TActQuestion &question) {
  const bool isOne = question.acts.size() == 1;
  const TActButton leave = isOne ? ActButtons[1] : TActButton{Buttons::Cancel, Modal::Cancel, "CancelBut"};
  TQuestion box{.text = question.text,
                .caption = question.caption,
                .buttons = leave.set,
                .picture = question.picture,
                .buttonCaptions = leave.name + ("=" + question.leave),
                .defaultButton = question.enterLeaves || (question.destroys && isOne) ? leave.result : Modal::Yes,
                .destroys = question.destroys && isOne,
                .html = question.html,
                .noMoreText = question.noMoreText,
                .noMore = question.noMore && *question.noMore,
                .isSettled = question.isSettled};
  for (size_t i = 0; i < question.acts.size(); ++i) {
    box.buttons |= ActButtons[i].set;
    box.buttonCaptions += "\r\n" + (ActButtons[i].name + ("=" + question.acts[i]));
  }
  return box;
}

inline TAct ActOf(const TActQuestion &question, const TAnswer &answer) {
  if (question.noMore && !answer.closed) *question.noMore = answer.noMore;
  if (answer.closed) return std::nullopt;
  for (size_t i = 0; i < question.acts.size(); ++i)
    if (answer.button == ActButtons[i].result) return question.acts[i];
  return std::nullopt;
}

/// `asker` is a TAsk or a job.
template <class TAsker> TAct AskAct(TAsker &&asker, const TActQuestion &question) {
  return ActOf(question, asker.Ask(BoxOf(question)));
}

/// For a question with one act.
template <class TAsker>
bool ConfirmAct(TAsker &&asker, const std::string &text, const std::string &act, bool destroys = false) {
  return AskAct(asker, {.text = text, .acts = {act}, .destroys = destroys}).has_value();
}
