// Tells what filters will think of the open message, and what its writer can change.
#pragma once
#include "deliverability/SpamTest.h"
#include "ui/TradForm.h"
#include <vector>

class TWorkspace;

class TFormAntiSpam : public TTradForm {
  Q_OBJECT
public:
  /// `reasons`: sentences, the heaviest first.
  TFormAntiSpam(SpamVerdict verdict, const std::vector<std::string> &reasons);

  /// Judges the message of the current recipient, or else of the first one, and shows the verdict.
  static void Execute(TWorkspace &workspace, const TSpamTest &test = TSpamTest());

private:
  QWidget *Reasons(SpamVerdict verdict, const std::vector<std::string> &reasons);
};

/// The command of the tool bars.
void AntispamCheck(TWorkspace &workspace);
