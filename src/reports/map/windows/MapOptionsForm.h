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
class QRadioButton;
class QSlider;
class QSpinBox;
class QTabWidget;
class TColorButton;

/// Pages of the dialog, added up.
struct MapOptionsPage {
  enum : unsigned { Stats = 1, Map = 2, Hints = 4, Popup = 8, Shortcuts = 16, Thumb = 32, All = 63 };
};

class TMapOptionsForm : public TTradForm {
  Q_OBJECT
public:
  using TApply = std::function<void(const TMapOptions &options)>;
  /// 0 pages stand for all. `first` is the page that is seen first.
  TMapOptionsForm(const TMapOptions &options, unsigned pages, unsigned first, TApply onApply);
  /// True when it was closed with OK.
  bool Execute();

protected:
  void LanguageChanged() override;
  bool eventFilter(QObject *watched, QEvent *event) override;

private:
  QWidget *MakeStatsPage();
  QWidget *MakeMapPage();
  QWidget *MakeHintsPage();
  QWidget *MakePopupPage();
  QWidget *MakeShortcutsPage();
  QWidget *MakeThumbPage();
  void FillLists();
  void ReadOptions();
  /// The controls into the options, which the owner gets.
  void Apply();
  void ShowColors();
  void ShowShades();
  void ShowRadius();
  void WriteShortcut(uint16_t shortcut);
  MapColor Element() const;
  HintColor StateBackground() const;
  MapAction Action() const;

  TMapOptions options_;
  const TMapOptions saved_;
  const unsigned pages_;
  const TApply onApply_;

  QTabWidget *tabs_;
  QCheckBox *darken_, *discs_, *hintsShown_, *shadow_, *quickZoom_, *mouseMode_, *edition_, *focus_;
  TColorButton *townShade_, *mapColor_, *hintBackground_, *hintText_;
  QLabel *townShades_, *radiusText_;
  QComboBox *elements_, *contours_, *states_, *focusKinds_, *actions_, *positions_, *viewKinds_;
  QSlider *radius_;
  QRadioButton *onThumb_, *onBoth_;
  QLineEdit *shortcut_;
  QSpinBox *thumbSize_;
};
