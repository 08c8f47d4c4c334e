// Asks the person with the program's message boxes. Calls from a worker wait while the interface thread asks.
#pragma once
#include "shared/Ask.h"
#include "ui/WaitForm.h"

class TBoxAsk : public TAsk {
public:
  TAnswer Ask(const TQuestion &question) override;
  TTextAnswer AskText(const TTextQuestion &question) override;
  std::optional<int> AskChoice(const TChoiceQuestion &question) override;
  std::optional<std::vector<bool>> AskTicks(const TTicksQuestion &question) override;
  std::optional<std::string> AskFile(const TFileQuestion &question) override;
  bool AskCredentials(TCredentials &credentials) override;
  void RunWithProgress(const std::string &caption, bool canStop, const std::function<void(TProgress &)> &work) override;
};
