// Answers what code asks, from a script: answers are given in the order they were added, and every question
// is kept for the test to look at. A question without an answer fails the test and counts as closed.
#pragma once
#include "shared/Ask.h"
#include <deque>
#include <gtest/gtest.h>

class TScriptedAsk : public TAsk {
public:
  /// What the next question is answered with: a button (Modal::Yes ...), a text, a choice or a file.
  void Answer(int button) { answers_.push_back({.button = button}); }
  void AnswerText(const std::string &text) { texts_.push_back({.confirmed = true, .value = text}); }
  void AnswerChoice(std::optional<int> choice) { choices_.push_back(choice); }
  void AnswerTicks(const std::optional<std::vector<bool>> &ticks) { ticks_.push_back(ticks); }
  void AnswerFile(const std::optional<std::string> &path) { files_.push_back(path); }
  void AnswerCredentials(const TCredentials &login) { credentials_.push_back(login); }
  void Answer(const TAnswer &answer) { answers_.push_back(answer); }
  void AnswerText(const TTextAnswer &answer) { texts_.push_back(answer); }
  /// Work with progress is told to stop at this step (1 is the first).
  void StopAtStep(int64_t step) { stopAtStep_ = step; }

  std::vector<std::string> Asked;    // the texts of all questions
  std::vector<std::string> Proposed; // what the fields for a text began with
  TTicksQuestion Ticks;              // the latest
  int Always = 0;                    // the button for questions without an answer of their own
  int Windows = 0;                   // how often work with progress was shown
  bool LeavesTicks = false;          // without an answer of their own, as somebody who closes the window
  TAsk *Progress = nullptr;          // who shows work with progress; nobody: it runs at once

  TAnswer Ask(const TQuestion &question) override {
    Asked.push_back(question.text);
    if (answers_.empty() && Always) return {.button = question.buttons == Buttons::Ok ? Modal::Ok : Always};
    if (question.buttons == Buttons::Ok && question.buttonCaptions.empty() && answers_.empty())
      return {.button = Modal::Ok};
    return Next(answers_, question.text, TAnswer{.closed = true});
  }
  TTextAnswer AskText(const TTextQuestion &question) override {
    Asked.push_back(question.text);
    Proposed.push_back(question.value);
    return Next(texts_, question.text, TTextAnswer{.value = question.value});
  }
  std::optional<int> AskChoice(const TChoiceQuestion &question) override {
    Asked.push_back(question.text);
    return Next(choices_, question.text, std::optional<int>());
  }
  std::optional<std::vector<bool>> AskTicks(const TTicksQuestion &question) override {
    Asked.push_back(question.text);
    Ticks = question;
    if (ticks_.empty() && LeavesTicks) return std::nullopt;
    return Next(ticks_, question.text, std::optional<std::vector<bool>>());
  }
  std::optional<std::string> AskFile(const TFileQuestion &question) override {
    Asked.push_back(question.kinds);
    return Next(files_, question.kinds, std::optional<std::string>());
  }
  /// Asked notes "login:" and the name that was used last; without an answer the question is given up.
  bool AskCredentials(TCredentials &credentials) override {
    Asked.push_back("login:" + credentials.userName);
    if (credentials_.empty()) return false;
    credentials = credentials_.front();
    credentials_.pop_front();
    return true;
  }
  void RunWithProgress(const std::string &caption, bool canStop,
                       const std::function<void(TProgress &)> &work) override {
    ++Windows;
    if (Progress) return Progress->RunWithProgress(caption, canStop, work);
    struct TSteps : TProgress {
      int64_t steps = 0, stopAt = 0;
      bool Step(int64_t, int64_t) override { return ++steps < stopAt || stopAt == 0; }
      void Say(std::string_view) override {}
    } progress;
    if (canStop) progress.stopAt = stopAtStep_;
    work(progress);
  }

private:
  template <class T> T Next(std::deque<T> &answers, const std::string &question, T without) {
    if (answers.empty()) {
      ADD_FAILURE() << "no answer for: " << question;
      return without;
    }
    T answer = answers.front();
    answers.pop_front();
    return answer;
  }
  std::deque<TAnswer> answers_;
  std::deque<TTextAnswer> texts_;
  std::deque<std::optional<int>> choices_;
  std::deque<std::optional<std::vector<bool>>> ticks_;
  std::deque<std::optional<std::string>> files_;
  std::deque<TCredentials> credentials_;
  int64_t stopAtStep_ = 0;
};
