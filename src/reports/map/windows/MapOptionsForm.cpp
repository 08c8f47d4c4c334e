#include "reports/map/windows/MapOptionsForm.h"
#include "reports/map/ShortcutText.h"
#include "reports/map/windows/MapPainter.h"
#include "reports/map/windows/WindowsKeys.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "ui/ColorButton.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include "ui/OkCancel.h"
#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QSignalBlocker>
#include <QSlider>
#include <QTabWidget>

namespace {

constexpr int RadiusStep = 500; // metres

struct TItem {
  int number;
  const char *key;
};
constexpr TItem Elements[] = {{0, "qsMPF_mcBackground"},
                              {1, "qsMPF_mcPen"},
                              {2, "qsMPF_mcBrush"},
                              {3, "qsMPF_mcBrushSelected"},
                              {10, "qsMPF_mcExtendedTownNormal"},
                              {11, "qsMPF_mcSelectedTownActive"},
                              {12, "qsMPF_mcSelectedTown"},
                              {13, "qsMPF_mcStatsTown"}};
constexpr TItem States[] = {{0, "qsMPF_hcNormal"}, {1, "qsMPF_hcSel"}};
constexpr TItem Actions[] = {{0, "qsMPF_sdmmZoom"}, {1, "qsMPF_sdmmSelectSingle"},  {2, "qsMPF_sdmmSelectMulti"},
                             {3, "qsMPF_sdmmMove"}, {4, "qsMPF_sdZoomPlus"},        {5, "qsMPF_sdZoomMinus"},
                             {6, "qsMPF_sdHelp"},   {13, "qsMPF_sdDeleteSelection"}};
constexpr TItem Contours[] = {{0, "qsMPF_mmFrance"}, {1, "qsMPF_mmDepartements"}, {2, "qsMPF_mmRegions"}};

template <size_t Count> void Fill(QComboBox &list, const TItem (&items)[Count]) {
  const QSignalBlocker quiet(list);
  const QVariant chosen = list.currentData();
  list.clear();
  for (const TItem &item : items) list.addItem(QString::fromStdString(Loc(item.key)), item.number);
  list.setCurrentIndex(std::max(0, list.findData(chosen)));
}

/// What another version stored and this list lacks leaves it without a choice; it stays then.
void Choose(QComboBox &list, int number) { list.setCurrentIndex(list.findData(number)); }
int Chosen(const QComboBox &list, int present) {
  return list.currentIndex() < 0 ? present : list.currentData().toInt();
}

std::string HtmlColor(TColorRef color) { return ToColor(color).name().toStdString(); }

TColorRef ColorOf(const TColorButton &button) {
  const QColor color = ColorOfHtml(button.Color());
  return static_cast<TColorRef>(color.red() | color.green() << 8 | color.blue() << 16);
}

QLabel *LabelOf(QWidget *field, const char *name) {
  const auto label = Named<QLabel>(name);
  label->setBuddy(field);
  return label;
}

TColorButton *MakeColor(const char *name) {
  const auto button = Named<TColorButton>(name);
  button->HideNone();
  return button;
}

/// Enter answers OK, wherever the focus is.
QPushButton *MakeButton(const char *name) {
  const auto button = Named<QPushButton>(name);
  button->setAutoDefault(false);
  return button;
}

QFormLayout *MakeRows(QWidget *page) {
  const auto rows = new QFormLayout(page);
  rows->setContentsMargins(Space::Group, Space::Group, Space::Group, Space::Group);
  rows->setVerticalSpacing(Space::Row);
  return rows;
}

} // namespace

TMapOptionsForm::TMapOptionsForm(const TMapOptions &options, TApply onApply)
    : TTradForm("MapOptionsForm"), options_(options), saved_(options), onApply_(std::move(onApply)) {
  const auto tabs = Named<QTabWidget>("OptionsPageControl");
  for (QWidget *page : {MakeMapPage(), MakeHintsPage(), MakeShortcutsPage()}) tabs->addTab(page, "");
  const auto column = new QVBoxLayout(this);
  column->addWidget(tabs);
  const TOkCancel buttons = MakeOkCancel(*this, [this] { accept(); });
  QPushButton *apply = buttons.Box->addButton("", QDialogButtonBox::ApplyRole);
  apply->setObjectName("ApplyButton");
  apply->setAutoDefault(false);
  connect(apply, &QPushButton::clicked, this, &TMapOptionsForm::Apply);
  column->addWidget(buttons.Box);
  FillLists();
  TradControls();
  ReadOptions();
}

// The pages

QWidget *TMapOptionsForm::MakeMapPage() {
  const auto page = Named<QWidget>("MapTabSheet");
  const auto rows = MakeRows(page);
  elements_ = Named<QComboBox>("MapColorTypeCombo");
  mapColor_ = MakeColor("MapColorPicker");
  const auto defaults = MakeButton("Defaultcolorsbutton");
  contours_ = Named<QComboBox>("ContoursCombo");
  radius_ = Named<QSlider>("TownRadiusTrackBar", Qt::Horizontal);
  radius_->setRange(1, 20);
  radius_->setPageStep(2);
  discs_ = Named<QCheckBox>("DiscusCheck");
  const auto color = new QHBoxLayout;
  color->addWidget(mapColor_);
  color->addWidget(defaults);
  color->addStretch();
  rows->addRow(LabelOf(elements_, "Label8"), elements_);
  rows->addRow("", color);
  rows->addRow(LabelOf(contours_, "Label9"), contours_);
  radiusText_ = LabelOf(radius_, "Label10");
  rows->addRow(radiusText_, radius_);
  rows->addRow(discs_);
  connect(elements_, &QComboBox::currentIndexChanged, this, &TMapOptionsForm::ShowColors);
  connect(mapColor_, &TColorButton::ColorChanged, this,
          [this] { options_.MapColors[Element()] = ColorOf(*mapColor_); });
  connect(defaults, &QPushButton::clicked, this, [this] {
    options_.MapColors.DefaultColors();
    ShowColors();
  });
  connect(radius_, &QSlider::valueChanged, this, &TMapOptionsForm::ShowRadius);
  return page;
}

QWidget *TMapOptionsForm::MakeHintsPage() {
  const auto page = Named<QWidget>("HintTabSheet");
  const auto rows = MakeRows(page);
  hintsShown_ = Named<QCheckBox>("HintShowCheck");
  shadow_ = Named<QCheckBox>("HintShadowCheck");
  states_ = Named<QComboBox>("HintColorTypeCombo");
  hintBackground_ = MakeColor("HintBgColorPicker");
  hintText_ = MakeColor("HintTxtColorPicker");
  const auto defaults = MakeButton("DefaultcolorsHintsbutton");
  rows->addRow(hintsShown_);
  rows->addRow(shadow_);
  rows->addRow(LabelOf(states_, "Label11"), states_);
  rows->addRow(LabelOf(hintBackground_, "Label12"), hintBackground_);
  rows->addRow(LabelOf(hintText_, "Label13"), hintText_);
  rows->addRow("", defaults);
  connect(states_, &QComboBox::currentIndexChanged, this, &TMapOptionsForm::ShowColors);
  // Only what was chosen changes: the other one may be a colour of the desktop.
  connect(hintBackground_, &TColorButton::ColorChanged, this,
          [this] { options_.HintColors[StateBackground()] = ColorOf(*hintBackground_); });
  connect(hintText_, &TColorButton::ColorChanged, this, [this] {
    options_.HintColors[static_cast<HintColor>(static_cast<int>(StateBackground()) + 1)] = ColorOf(*hintText_);
  });
  connect(defaults, &QPushButton::clicked, this, [this] {
    options_.HintColors.DefaultColors();
    ShowColors();
  });
  return page;
}

QWidget *TMapOptionsForm::MakeShortcutsPage() {
  const auto page = Named<QWidget>("ShortcutsTabSheet");
  const auto rows = MakeRows(page);
  actions_ = Named<QComboBox>("ShortcutDescCombo");
  shortcut_ = Named<QLineEdit>("ShortcutEdit");
  shortcut_->setReadOnly(true);
  shortcut_->installEventFilter(this);
  const auto hint = Named<QLabel>("ShortcutHint");
  hint->setWordWrap(true);
  const auto defaults = MakeButton("DefaultKeyButton");
  rows->addRow(LabelOf(actions_, "Label14"), actions_);
  rows->addRow(LabelOf(shortcut_, "Label15"), shortcut_);
  rows->addRow("", hint);
  rows->addRow("", defaults);
  connect(actions_, &QComboBox::currentIndexChanged, this, [this] { WriteShortcut(options_.Shortcuts[Action()]); });
  connect(defaults, &QPushButton::clicked, this, [this] { WriteShortcut(TShortcut::GetDefault(Action())); });
  return page;
}

// Between options and controls

void TMapOptionsForm::FillLists() {
  Fill(*elements_, Elements);
  Fill(*states_, States);
  Fill(*actions_, Actions);
  Fill(*contours_, Contours);
}

void TMapOptionsForm::ReadOptions() {
  const TMapOptions &options = saved_;
  Choose(*contours_, options.DrawOptions.MapMode);
  radius_->setValue(options.DrawOptions.TownRadius / RadiusStep);
  discs_->setChecked(options.DrawOptions.ShowSelectionFilled);
  hintsShown_->setChecked(options.Hints.Active);
  shadow_->setChecked(options.Hints.Shadow);
  ShowColors();
  ShowRadius();
  WriteShortcut(options_.Shortcuts[Action()]);
}

void TMapOptionsForm::Apply() {
  auto &draw = options_.DrawOptions;
  draw.MapMode = Chosen(*contours_, draw.MapMode);
  // The slider has only some lengths: one that it can't show stays until it is moved.
  if (radius_->value() !=
      std::clamp(saved_.DrawOptions.TownRadius / RadiusStep, radius_->minimum(), radius_->maximum()))
    draw.TownRadius = radius_->value() * RadiusStep;
  else draw.TownRadius = saved_.DrawOptions.TownRadius;
  draw.ShowSelectionFilled = discs_->isChecked();
  options_.Hints = {hintsShown_->isChecked(), shadow_->isChecked()};
  onApply_(options_);
}

bool TMapOptionsForm::Execute() {
  const bool confirmed = ShowModal() == Modal::Ok;
  if (confirmed) Apply();
  else onApply_(saved_);
  return confirmed;
}

// What is shown

MapColor TMapOptionsForm::Element() const { return static_cast<MapColor>(elements_->currentData().toInt()); }

HintColor TMapOptionsForm::StateBackground() const {
  return static_cast<HintColor>(states_->currentData().toInt() * 2);
}

MapAction TMapOptionsForm::Action() const { return static_cast<MapAction>(actions_->currentData().toInt()); }

void TMapOptionsForm::ShowColors() {
  mapColor_->SetColor(HtmlColor(options_.MapColors[Element()]));
  const HintColor background = StateBackground();
  hintBackground_->SetColor(HtmlColor(options_.HintColors[background]));
  hintText_->SetColor(HtmlColor(options_.HintColors[static_cast<HintColor>(static_cast<int>(background) + 1)]));
}

void TMapOptionsForm::ShowRadius() {
  radiusText_->setText(QString::fromStdString(LocFormat("MapOptionsForm.Label10.Caption", radius_->value() / 2.0)));
}

void TMapOptionsForm::LanguageChanged() {
  FillLists();
  ShowRadius();
  WriteShortcut(options_.Shortcuts[Action()]);
}

void TMapOptionsForm::WriteShortcut(uint16_t shortcut) {
  options_.Shortcuts.Keys[static_cast<size_t>(Action())] = shortcut;
  shortcut_->setText(QString::fromStdString(ShortcutText(shortcut)));
}

/// The field takes every key but Tab alone, with which people leave it.
bool TMapOptionsForm::eventFilter(QObject *watched, QEvent *event) {
  const bool isPress = event->type() == QEvent::KeyPress, isOverride = event->type() == QEvent::ShortcutOverride;
  if (watched != shortcut_ || (!isPress && !isOverride)) return TTradForm::eventFilter(watched, event);
  auto &key = static_cast<QKeyEvent &>(*event);
  if (key.key() == Qt::Key_Tab || key.key() == Qt::Key_Backtab) return false;
  event->accept();
  if (const uint16_t shortcut = isPress ? ShortcutOf(key) : 0) WriteShortcut(shortcut);
  return true;
}
