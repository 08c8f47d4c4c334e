// Prints what a program without windows asks, and answers so that its work goes on.
#pragma once
#include "shared/Ask.h"
#include <cstdio>

class TConsoleAsk : public TAsk {
public:
  TAnswer Ask(const TQuestion &question) override {
    std::printf("%s\n", question.text.c_str());
    const bool isYes = question.buttons & Buttons::Yes;
    if (question.destroys) return {.button = isYes ? Modal::No : Modal::Cancel};
    if (question.buttonCaptions.find("NoBut=qsSendAnyway") != std::string::npos) return {.button = Modal::No};
    return {.button = isYes ? Modal::Yes : Modal::Ok};
  }
  TTextAnswer AskText(const TTextQuestion &question) override { return {.confirmed = true, .value = question.value}; }
  std::optional<int> AskChoice(const TChoiceQuestion &question) override { return question.chosen; }
  std::optional<std::string> AskFile(const TFileQuestion &) override { return std::nullopt; }
  bool AskCredentials(TCredentials &) override { return false; }
  void RunWithProgress(const std::string &, bool, const std::function<void(TProgress &)> &work) override {
    struct : TProgress {
      bool Step(int64_t, int64_t) override { return true; }
      void Say(std::string_view) override {}
    } progress;
    work(progress);
  }
};
