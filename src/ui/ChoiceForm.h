// Asks for one of several choices, the first of which may have a list beside it. Many choices are a list themselves.
#pragma once
#include "shared/Ask.h"
#include "ui/BoxForm.h"
#include <optional>

class QButtonGroup;
class QComboBox;
class QVBoxLayout;

class TChoiceForm : public TBoxForm {
  Q_OBJECT
public:
  explicit TChoiceForm(const TChoiceQuestion &question, int buttons = Buttons::OkCancel,
                       const std::vector<std::string> &items = {});
  std::optional<int> Run();
  /// The entry chosen in the list; -1 without one.
  int ChosenItem() const;

private:
  QComboBox *MakeList(const std::vector<std::string> &items);
  void AddButtons(QVBoxLayout &column, const TChoiceQuestion &question, const std::vector<std::string> &items);
  QButtonGroup *choices_;
  QComboBox *items_ = nullptr;
};
