// Tells what filters will think of the open message.
#pragma once
#include "deliverability/SpamTest.h"
#include "ui/TradForm.h"

class TWorkspace;

class TFormAntiSpam : public TTradForm {
  Q_OBJECT
public:
  explicit TFormAntiSpam(SpamVerdict verdict);

  /// Judges the message of the current recipient, or else of the first one, and shows the verdict.
  static void Execute(TWorkspace &workspace, const TSpamTest &test = TSpamTest());
};

/// The command of the tool bars.
void AntispamCheck(TWorkspace &workspace);
