// "Preferences of the map": colours, labels and shortcuts. It edits a copy; the owner is told with each "Apply" and with
// OK, and once more, with the options from before, when the person gives it up.
#pragma once
#include "reports/map/MapOptions.h"
#include "ui/TradForm.h"
#include <functional>

class QCheckBox;
class QComboBox;
class QLabel;
class QLineEdit;
class QSlider;
class TColorButton;

class TMapOptionsForm : public TTradForm {
  Q_OBJECT
public:
  using TApply = std::function<void(const TMapOptions &options)>;
  TMapOptionsForm(const TMapOptions &options, TApply onApply);
  /// True when it was closed with OK.
  bool Execute();

protected:
  void LanguageChanged() override;
  bool eventFilter(QObject *watched, QEvent *event) override;

private:
  QWidget *MakeMapPage();
  QWidget *MakeHintsPage();
  QWidget *MakeShortcutsPage();
  void FillLists();
  void ReadOptions();
  /// The controls into the options, which the owner gets.
  void Apply();
  void ShowColors();
  void ShowRadius();
  void WriteShortcut(uint16_t shortcut);
  MapColor Element() const;
  HintColor StateBackground() const;
  MapAction Action() const;

  TMapOptions options_;
  const TMapOptions saved_;
  const TApply onApply_;

  QCheckBox *discs_, *hintsShown_, *shadow_;
  TColorButton *mapColor_, *hintBackground_, *hintText_;
  QLabel *radiusText_;
  QComboBox *elements_, *contours_, *states_, *actions_;
  QSlider *radius_;
  QLineEdit *shortcut_;
};
