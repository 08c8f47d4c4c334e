// Fills the open campaign with made-up results, for developers.
#pragma once
#include "ui/TradForm.h"

class QCheckBox;
class QListWidget;
class TNumberEdit;
class TWorkspace;

class TFormDevTools : public TTradForm {
  Q_OBJECT
public:
  explicit TFormDevTools(TWorkspace &workspace);

private:
  // Appends its row to the form layout, which must exist by then; a value outside the range is
  // clamped by the spin box.
  TNumberEdit *AddNumber(const char *name, int least, int most, int value);
  void LoadTrackingLink();
  std::vector<int32_t> CheckedLinks() const;
  void BtnClick();
  void GenerateTracking();
  TWorkspace &workspace_;
  // The last two are coupled: least_ stays at or below most_.
  TNumberEdit *recipients_, *days_, *most_, *least_;
  QListWidget *links_;
};

void ShowDevTools(TWorkspace &workspace);
