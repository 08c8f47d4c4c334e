/*
 * Builds a dialog of six tabs for the options of the map and hands the result to its owner. The
 * constructor makes the pages, fills the lists and only then loads the values. Colours, shading
 * and shortcuts go into options_ as soon as they change, since the previews read them from there;
 * the other controls are read when Apply runs. saved_ keeps the options as they came in, so that
 * Execute can hand them back when the dialog isn't confirmed.
 */
#include "reports/map/windows/MapOptionsForm.h"
#include "reports/map/ShortcutText.h"
#include "reports/map/windows/MapPainter.h"
#include "reports/map/windows/WindowsKeys.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "ui/ColorButton.h"
#include "ui/Look.h"
#include "ui/OkCancel.h"
#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QImage>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QRadioButton>
#include <QSignalBlocker>
#include <QSlider>
#include <QSpinBox>
#include <QTabWidget>

namespace {

constexpr int RadiusStep = 500; // metres
constexpr int LeastThumb = 50, MostThumb = 300;
constexpr QSize ShadesSize(327, 18);

// `number` is what the options store and what the row carries as its data. Code goes by it and not
// by the row, so rows may be reordered but not renumbered.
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
// These index Shortcuts.Keys, which therefore needs at least 14 entries.
constexpr TItem Actions[] = {{0, "qsMPF_sdmmZoom"}, {1, "qsMPF_sdmmSelectSingle"},  {2, "qsMPF_sdmmSelectMulti"},
                             {3, "qsMPF_sdmmMove"}, {4, "qsMPF_sdZoomPlus"},        {5, "qsMPF_sdZoomMinus"},
                             {6, "qsMPF_sdHelp"},   {13, "qsMPF_sdDeleteSelection"}};
constexpr TItem Contours[] = {{0, "qsMPF_mmFrance"}, {1, "qsMPF_mmDepartements"}, {2, "qsMPF_mmRegions"}};
constexpr TItem FocusKinds[] = {
    {0, "qsMPF_mfRgnOnly"}, {1, "qsMPF_mfRgnAndDpt"}, {2, "qsMPF_mfRgnAndDptAndDom"}, {3, "qsMPF_mfRgnAndDom"}};
constexpr TItem Positions[] = {{0, "qsMPF_MtpTopLeft"},
                               {1, "qsMPF_MtpBottomLeft"},
                               {2, "qsMPF_MtpTopRight"},
                               {3, "qsMPF_MtpBottomRight"},
                               {4, "qsMPF_MtpNone"}};
constexpr TItem ViewKinds[] = {{0, "qsMPF_vkRect"}, {1, "qsMPF_vkCircle"}};
// Stored in ShowDefinedZoom when the focus box is off. It lies just past the numbers of
// FocusKinds, so no row stands for it.
constexpr int NoFocus = 4;

// Finds the former choice again by its number, as the texts change with the language. `without`
// drops one item; -1 drops none, as no number is negative.
template <size_t Count> void Fill(QComboBox &list, const TItem (&items)[Count], int without = -1) {
  // Clearing and adding rows moves the current index. Unblocked, the handlers would run on a
  // half-filled list, and the one of actions_ would write a shortcut.
  const QSignalBlocker quiet(list);
  const QVariant chosen = list.currentData();
  list.clear();
  for (const TItem &item : items)
    if (item.number != without) list.addItem(QString::fromStdString(Loc(item.key)), item.number);
  // findData gives -1 when there was no choice yet or its row is gone; the first row is taken
  // then.
  list.setCurrentIndex(std::max(0, list.findData(chosen)));
}

/// What another version stored and this list lacks leaves it without a choice; it stays then.
void Choose(QComboBox &list, int number) { list.setCurrentIndex(list.findData(number)); }
// The counterpart of Choose. If a stored MapMode of 7 has no row, the index is -1 and Apply gets 7
// back through `present`, not the 0 that an empty QVariant would turn into.
int Chosen(const QComboBox &list, int present) {
  return list.currentIndex() < 0 ? present : list.currentData().toInt();
}

std::string HtmlColor(TColorRef color) { return ToColor(color).name().toStdString(); }

// Packs red into the lowest byte: red 255, green 128 and blue 0 give 0x0080FF. The top bit stays
// clear, so ToColor takes the result for a plain colour and not for one of the desktop.
TColorRef ColorOf(const TColorButton &button) {
  const QColor color = ColorOfHtml(button.Color());
  return static_cast<TColorRef>(color.red() | color.green() << 8 | color.blue() << 16);
}

template <class TWidget> TWidget *Named(TWidget *widget, const char *name) {
  widget->setObjectName(name);
  return widget;
}

QLabel *LabelOf(QWidget *field, const char *name) {
  const auto label = Named(new QLabel, name);
  label->setBuddy(field);
  return label;
}

TColorButton *MakeColor(const char *name) {
  const auto button = Named(new TColorButton, name);
  button->HideNone();
  return button;
}

/// Enter answers OK, wherever the focus is.
QPushButton *MakeButton(const char *name) {
  const auto button = Named(new QPushButton, name);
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

TMapOptionsForm::TMapOptionsForm(const TMapOptions &options, unsigned pages, unsigned first, TApply onApply)
    : TTradForm("MapOptionsForm"), options_(options), saved_(options),
      pages_(pages ? pages : unsigned(MapOptionsPage::All)), onApply_(std::move(onApply)),
      tabs_(Named(new QTabWidget, "OptionsPageControl")) {
  // The order has to be that of the bits in MapOptionsPage, as the loop below pairs them by
  // position. Hidden pages are made as well, because ReadOptions and Apply use the controls of all
  // six.
  QWidget *const made[] = {MakeStatsPage(), MakeMapPage(),       MakeHintsPage(),
                           MakePopupPage(), MakeShortcutsPage(), MakeThumbPage()};
  unsigned bit = 1;
  // With pages_ = 34 the second tab (2) and the sixth (32) are visible. `first` has to be a single
  // bit to match; a sum or 0 leaves the current tab to QTabWidget.
  for (QWidget *page : made) {
    tabs_->addTab(page, "");
    tabs_->setTabVisible(tabs_->count() - 1, pages_ & bit);
    if (first == bit) tabs_->setCurrentWidget(page);
    bit <<= 1;
  }
  const auto column = new QVBoxLayout(this);
  column->addWidget(tabs_);
  const TOkCancel buttons = MakeOkCancel(*this, [this] { accept(); });
  const auto apply = Named(buttons.Box->addButton("", QDialogButtonBox::ApplyRole), "ApplyButton");
  apply->setAutoDefault(false);
  connect(apply, &QPushButton::clicked, this, &TMapOptionsForm::Apply);
  column->addWidget(buttons.Box);
  // The lists come before ReadOptions: Choose can only find a number in a filled list, and Action
  // needs a current row.
  FillLists();
  TradControls();
  ReadOptions();
}

// The pages

QWidget *TMapOptionsForm::MakeStatsPage() {
  const auto page = Named(new QWidget, "StatsTabSheet");
  const auto rows = MakeRows(page);
  darken_ = Named(new QCheckBox, "DarkenCheck");
  townShade_ = MakeColor("LightenLocColorPicker");
  townShades_ = Named(new QLabel, "LightenLocPaintBox");
  rows->addRow(darken_);
  rows->addRow(LabelOf(townShade_, "LocGroupBox"), townShade_);
  rows->addRow(townShades_);
  connect(townShade_, &TColorButton::ColorChanged, this, [this] {
    options_.MapColors[MapColor::StatsTowns] = ColorOf(*townShade_);
    ShowShades();
  });
  connect(darken_, &QCheckBox::toggled, this, [this](bool darken) {
    options_.Lighten = !darken;
    ShowShades();
  });
  return page;
}

QWidget *TMapOptionsForm::MakeMapPage() {
  const auto page = Named(new QWidget, "MapTabSheet");
  const auto rows = MakeRows(page);
  elements_ = Named(new QComboBox, "MapColorTypeCombo");
  mapColor_ = MakeColor("MapColorPicker");
  const auto defaults = MakeButton("Defaultcolorsbutton");
  contours_ = Named(new QComboBox, "ContoursCombo");
  radius_ = Named(new QSlider(Qt::Horizontal), "TownRadiusTrackBar");
  radius_->setRange(1, 20);
  radius_->setPageStep(2);
  discs_ = Named(new QCheckBox, "DiscusCheck");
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
  const auto page = Named(new QWidget, "HintTabSheet");
  const auto rows = MakeRows(page);
  hintsShown_ = Named(new QCheckBox, "HintShowCheck");
  shadow_ = Named(new QCheckBox, "HintShadowCheck");
  states_ = Named(new QComboBox, "HintColorTypeCombo");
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

QWidget *TMapOptionsForm::MakePopupPage() {
  const auto page = Named(new QWidget, "PopupTabSheet");
  const auto rows = MakeRows(page);
  const auto opens = Named(new QGroupBox, "PopupOpenGroup"), holds = Named(new QGroupBox, "PopupItemsGroup");
  const auto opensRows = new QVBoxLayout(opens), holdsRows = new QVBoxLayout(holds);
  opensRows->addWidget(onThumb_ = Named(new QRadioButton, "ThumbailOnlyRadio"));
  opensRows->addWidget(onBoth_ = Named(new QRadioButton, "ThumbailAndMapRadio"));
  holdsRows->addWidget(quickZoom_ = Named(new QCheckBox, "QuickZoomCheck"));
  holdsRows->addWidget(mouseMode_ = Named(new QCheckBox, "MouseModeCheck"));
  holdsRows->addWidget(edition_ = Named(new QCheckBox, "EditionCheck"));
  holdsRows->addWidget(focus_ = Named(new QCheckBox, "FocusCheck"));
  holdsRows->addWidget(focusKinds_ = Named(new QComboBox, "FocusKindCombo"));
  rows->addRow(opens);
  rows->addRow(holds);
  // The signal comes only when the state changes, so ReadOptions sets the initial state itself.
  connect(focus_, &QCheckBox::toggled, focusKinds_, &QWidget::setEnabled);
  return page;
}

QWidget *TMapOptionsForm::MakeShortcutsPage() {
  const auto page = Named(new QWidget, "ShortcutsTabSheet");
  const auto rows = MakeRows(page);
  actions_ = Named(new QComboBox, "ShortcutDescCombo");
  shortcut_ = Named(new QLineEdit, "ShortcutEdit");
  shortcut_->setReadOnly(true);
  shortcut_->installEventFilter(this);
  const auto hint = Named(new QLabel, "ShortcutHint");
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

QWidget *TMapOptionsForm::MakeThumbPage() {
  const auto page = Named(new QWidget, "ThumbTabSheet");
  const auto rows = MakeRows(page);
  positions_ = Named(new QComboBox, "MapThumbPosCombo");
  viewKinds_ = Named(new QComboBox, "MapThumbViewKindCombo");
  thumbSize_ = Named(new QSpinBox, "ThumbSizeEdit");
  thumbSize_->setRange(LeastThumb, MostThumb);
  rows->addRow(LabelOf(positions_, "Label16"), positions_);
  rows->addRow(LabelOf(viewKinds_, "Label17"), viewKinds_);
  rows->addRow(LabelOf(thumbSize_, "Label18"), thumbSize_);
  return page;
}

// Between options and controls

void TMapOptionsForm::FillLists() {
  const bool hasStats = pages_ & MapOptionsPage::Stats; // which has the colour of towns
  // Two editors for one colour would get out of step, as the handler of mapColor_ doesn't refresh
  // townShade_.
  Fill(*elements_, Elements, hasStats ? static_cast<int>(MapColor::StatsTowns) : -1);
  Fill(*states_, States);
  Fill(*actions_, Actions);
  Fill(*contours_, Contours);
  Fill(*focusKinds_, FocusKinds);
  Fill(*positions_, Positions);
  Fill(*viewKinds_, ViewKinds);
}

// Setting darken_ can fire its handler, but that only stores what options_ already has, because
// options_ and saved_ are still equal here.
void TMapOptionsForm::ReadOptions() {
  const TMapOptions &options = saved_;
  darken_->setChecked(!options.Lighten);
  Choose(*contours_, options.DrawOptions.MapMode);
  // Rounded down to whole steps and kept to the slider's range: 2300 metres give 4, 300 give 0 and
  // thus 1. Apply repeats this calculation to see whether the slider was moved, so both have to
  // change together.
  radius_->setValue(options.DrawOptions.TownRadius / RadiusStep);
  discs_->setChecked(options.DrawOptions.ShowSelectionFilled);
  hintsShown_->setChecked(options.Hints.Active);
  shadow_->setChecked(options.Hints.Shadow);
  (options.MenuOptions.WorkMode == 0 ? onThumb_ : onBoth_)->setChecked(true);
  quickZoom_->setChecked(options.MenuOptions.ShowZoomX2);
  mouseMode_->setChecked(options.MenuOptions.ShowMouseMode);
  edition_->setChecked(options.MenuOptions.ShowSelectionEdition);
  focus_->setChecked(options.MenuOptions.ShowDefinedZoom != NoFocus);
  focusKinds_->setEnabled(focus_->isChecked());
  Choose(*focusKinds_, options.MenuOptions.ShowDefinedZoom);
  Choose(*positions_, options.ThumbOptions.Pos);
  Choose(*viewKinds_, options.ThumbOptions.ViewKind);
  thumbSize_->setValue(options.ThumbOptions.Height);
  // Called outright, because a control that already has the value sends no signal: the slider
  // starts at 1, so a radius of 500 metres wouldn't fire valueChanged.
  ShowColors();
  ShowShades();
  ShowRadius();
  WriteShortcut(options_.Shortcuts[Action()]);
}

// Colours, Lighten and shortcuts are in options_ already; this gathers the rest and passes the
// whole on. saved_ stays as it was, so giving up the dialog later also takes back what an earlier
// Apply handed out.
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
  auto &menu = options_.MenuOptions;
  menu.WorkMode = onThumb_->isChecked() ? 0 : 1;
  menu.ShowZoomX2 = quickZoom_->isChecked();
  menu.ShowMouseMode = mouseMode_->isChecked();
  menu.ShowSelectionEdition = edition_->isChecked();
  // For NoFocus the list has no row and so no choice. If the box is ticked and still no kind is
  // chosen, NoFocus stays.
  menu.ShowDefinedZoom = focus_->isChecked() ? Chosen(*focusKinds_, NoFocus) : NoFocus;
  auto &thumb = options_.ThumbOptions;
  thumb.Pos = Chosen(*positions_, thumb.Pos);
  thumb.ViewKind = Chosen(*viewKinds_, thumb.ViewKind);
  // One number feeds both sides, so the size is kept square; ReadOptions looks at the height only.
  thumb.Width = thumb.Height = thumbSize_->value();
  onApply_(options_);
}

// onApply_ runs once more after the dialog closes, whatever the answer was, so it must not be
// empty: calling an empty std::function throws.
bool TMapOptionsForm::Execute() {
  const bool confirmed = ShowModal() == Modal::Ok;
  if (confirmed) Apply();
  else onApply_(saved_);
  return confirmed;
}

// What is shown

MapColor TMapOptionsForm::Element() const { return static_cast<MapColor>(elements_->currentData().toInt()); }

// Each state has two neighbours in HintColor, the background and after it the text. State 1 gives
// 2 here, and callers add 1 to reach the text at 3.
HintColor TMapOptionsForm::StateBackground() const {
  return static_cast<HintColor>(states_->currentData().toInt() * 2);
}

MapAction TMapOptionsForm::Action() const { return static_cast<MapAction>(actions_->currentData().toInt()); }

void TMapOptionsForm::ShowColors() {
  mapColor_->SetColor(HtmlColor(options_.MapColors[Element()]));
  townShade_->SetColor(HtmlColor(options_.MapColors[MapColor::StatsTowns]));
  const HintColor background = StateBackground();
  hintBackground_->SetColor(HtmlColor(options_.HintColors[background]));
  hintText_->SetColor(HtmlColor(options_.HintColors[static_cast<HintColor>(static_cast<int>(background) + 1)]));
  ShowShades();
}

void TMapOptionsForm::ShowShades() {
  // The same call that TMapPainter makes, so the strip shows the shades that the map will have.
  const TShades shades = MakeShades(options_.MapColors[MapColor::StatsTowns], options_.Lighten);
  QImage strip(ShadesSize, QImage::Format_RGB32);
  for (int x = 0; x < strip.width(); ++x) {
    const QRgb color = ToColor(shades[static_cast<size_t>(ShadeAt(x, strip.width()))]).rgb();
    for (int y = 0; y < strip.height(); ++y) strip.setPixel(x, y, color);
  }
  townShades_->setPixmap(QPixmap::fromImage(strip));
}

void TMapOptionsForm::ShowRadius() {
  // Steps are half kilometres, which ties the 2.0 to RadiusStep: 3 becomes 1.5. An integer 2 would
  // drop the half.
  radiusText_->setText(QString::fromStdString(LocFormat("MapOptionsForm.Label10.Caption", radius_->value() / 2.0)));
}

// Fill sends no signals, so nothing else is renewed by it. The label of the radius and the text of
// the shortcut are put together in code and have to be made anew here.
void TMapOptionsForm::LanguageChanged() {
  FillLists();
  ShowRadius();
  WriteShortcut(options_.Shortcuts[Action()]);
}

// Stores and shows in one step, so the field and options_ can't drift apart. The key goes to the
// action that is chosen at the moment of the call.
void TMapOptionsForm::WriteShortcut(uint16_t shortcut) {
  options_.Shortcuts.Keys[static_cast<size_t>(Action())] = shortcut;
  shortcut_->setText(QString::fromStdString(ShortcutText(shortcut)));
}

/// The field takes every key but Tab alone, with which people leave it.
bool TMapOptionsForm::eventFilter(QObject *watched, QEvent *event) {
  // Qt sends ShortcutOverride ahead of a key press that might be a shortcut. Accepting it makes
  // the key arrive here as a KeyPress instead of setting off a menu or button.
  const bool isPress = event->type() == QEvent::KeyPress, isOverride = event->type() == QEvent::ShortcutOverride;
  if (watched != shortcut_ || (!isPress && !isOverride)) return TTradForm::eventFilter(watched, event);
  auto &key = static_cast<QKeyEvent &>(*event);
  if (key.key() == Qt::Key_Tab || key.key() == Qt::Key_Backtab) return false;
  // Accepted and, with `true` below, kept from the dialog, so Enter and Escape don't close it
  // while the field has the focus.
  event->accept();
  // During the override nothing is stored; the key press that follows does that. When ShortcutOf
  // gives 0, the key is swallowed and the former shortcut stays.
  if (const uint16_t shortcut = isPress ? ShortcutOf(key) : 0) WriteShortcut(shortcut);
  return true;
}
