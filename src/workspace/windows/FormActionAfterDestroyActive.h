// Asks whether to begin a new campaign or to take one that is there.
#pragma once
#include "ui/BoxForm.h"
#include "workspace/CampaignDialogs.h"
#include <optional>

class QComboBox;
class QRadioButton;

class TFormActionAfterDestroyActive : public TBoxForm {
  Q_OBJECT
public:
  explicit TFormActionAfterDestroyActive(const TNewOrExisting &question);
  /// The name of the campaign, empty for a new one, none when cancelled.
  std::optional<std::string> WhichAction();

protected:
  void reject() override;

private:
  bool canCancel_;
  QRadioButton *existing_;
  QComboBox *campaigns_;
};
