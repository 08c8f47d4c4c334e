/*
 * Runs a dialog around a web page, in which a button either ends it with the result 1, 2 or 3 or
 * opens an address that the page gave to it. ShowTrackingForm gets texts, address and box from
 * ServicePageMode, shows the form and stores what a ticked box means. The page changes the buttons
 * through a script object, but each result stays tied to the index in buttons_. The object must be
 * there before the page runs, so loading is the constructor's last step.
 */
#include "sending/windows/ShowTracking.h"
#include "sending/SendDialogs.h"
#include "session/TrackingSettings.h"
#include "shared/Loc.h"
#include "shared/Programs.h"
#include "shared/Strings.h"
#include "ui/Look.h"
#include "ui/PostOnce.h"
#include "ui/RichText.h"
#include "workspace/Workspace.h"
#include <QCheckBox>
#include <QHBoxLayout>
#include <QPushButton>
#include <QShortcut>
#include <QWebEngineProfile>
#include <algorithm>

namespace {

// Both lists share their index with buttons_ and mode.Buttons: "abort" is BtnAbort, has the third
// text and gives the result 3. A new order has to be made in all of them.
constexpr const char *ButtonNames[] = {"ok", "cancel", "abort"};
constexpr const char *ComponentNames[] = {"BtnGoAhead", "btnCancel", "BtnAbort"};
constexpr int GoOn = 1, Stop = 3; // results

bool IsWebAddress(const std::string &address) {
  return BeginsNoCase(address, "http://") || BeginsNoCase(address, "https://");
}

} // namespace

TfShowTracking::TfShowTracking(const TServicePageMode &mode)
    : TTradForm("ShowTracking"), mode_(mode.Number), browser_(new TIE4WebBrowser(PageKind::Service)),
      noMore_(new QCheckBox), row_(new QWidget) {
  setWindowTitle(QString::fromStdString(ProductTitle()));
  browser_->setObjectName("Browser");
  browser_->OnContextMenu = [](const QPoint &) -> QMenu * { return nullptr; };
  connect(browser_, &TIE4WebBrowser::LinkClicked, this, [](const QString &address) {
    if (IsWebAddress(address.toStdString())) BrowseUrl(address.toStdString());
  });
  AddMethods(mode);
  for (size_t i = 0; i < buttons_.size(); ++i) {
    TButton &button = buttons_[i];
    button.widget = new QPushButton(row_);
    button.widget->setObjectName(ComponentNames[i]);
    button.widget->setDefault(i == 0);
    button.widget->setAutoDefault(i == 0);
    button.position = static_cast<int>(i);
    const std::string &text = mode.Buttons[i];
    if (!text.empty()) button.widget->setText(QString::fromStdString(Loc(text)));
    button.widget->setVisible(!text.empty());
    connect(button.widget, &QPushButton::clicked, this, [this, i] { BtnClick(buttons_[i], static_cast<int>(i) + 1); });
  }
  noMore_->setObjectName("NoMoreCb");
  noMore_->setText(QString::fromStdString(mode.NoMoreText.empty() ? "" : Loc(mode.NoMoreText)));
  noMore_->setVisible(!mode.NoMoreText.empty());
  const auto below = new QVBoxLayout;
  below->setContentsMargins(Space::Group, 0, Space::Group, Space::Group);
  below->addWidget(noMore_);
  below->addWidget(row_);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->addWidget(browser_, 1);
  column->addLayout(below);
  resize(560, 420);
  CalcButtonsPos();
  TradControls();
  row_->setFocusPolicy(Qt::StrongFocus);
  row_->setFocus(); // keys are the dialog's until somebody clicks into the page
  // Escape has to close the dialog even while the web page has the focus and gets the keys.
  connect(new QShortcut(QKeySequence::Cancel, this), &QShortcut::activated, this, &QDialog::reject);
  // The service speaks the language of the program.
  const std::string language = InterfaceLanguage();
  browser_->page()->profile()->setHttpAcceptLanguage(QString::fromStdString(std::string(CommonLanguageCode(language))));
  // Without an accepted answer of the account its addresses are empty; the page then stays blank
  // and the buttons still work.
  if (IsWebAddress(mode.Address)) browser_->Navigate2(mode.Address);
  else browser_->ShowHtml("");
}

// isHidden tells whether the box itself was hidden. isVisible would be false for every box here,
// as ShowTrackingForm asks after the dialog has closed.
bool TfShowTracking::IsNoMoreTicked() const { return !noMore_->isHidden() && noMore_->isChecked(); }

void TfShowTracking::AddMethods(const TServicePageMode &mode) {
  const auto external = std::make_shared<TIEExternalAutoObject>();
  for (const char *number : {"1", "2", "3", "4", "5"})
    external->AddProperty(std::string("p") + number, [number] { return std::string("test") + number; });
  // The getter keeps its own copy, since the mode is a temporary in ShowTrackingForm and gone when
  // the page asks.
  for (const auto &[name, value] : mode.Properties) external->AddProperty(name, [value = value] { return value; });
  external->AddMethod("loc", [](TPageCall &call) { return Loc(call[0].Text()); });
  external->AddMethod("canscroll", [this](TPageCall &call) -> TPageValue {
    const std::string overflow = call[0].Flag() ? "auto" : "hidden";
    // The script runs only after this call has returned to the page: canscroll(true) gives "auto"
    // at once, and the style follows.
    QTimer::singleShot(0, browser_,
                       [this, overflow] { browser_->RunScript("document.body.style.overflow = '" + overflow + "'"); });
    return overflow;
  });
  external->AddMethod("btnlabel",
                      [this](TPageCall &call) { return BtnLabel(call[0].Text(), call[1].Text(), call[2].Flag()); });
  external->AddMethod("btnposfromleft",
                      [this](TPageCall &call) { return BtnPosFromLeft(call[0].Text(), call[1].Integer()); });
  external->AddMethod("btnaction", [this](TPageCall &call) { return BtnAction(call[0].Text(), call[1].Text()); });
  external->AddMethod("btnvisible", [this](TPageCall &call) { return BtnVisible(call[0].Text(), call[1].Flag()); });
  browser_->SetExternal(external);
}

TfShowTracking::TButton *TfShowTracking::Find(const std::string &name) {
  for (size_t i = 0; i < buttons_.size(); ++i)
    if (EqualNoCase(ButtonNames[i], name)) return &buttons_[i];
  return nullptr;
}

bool TfShowTracking::BtnLabel(const std::string &name, const std::string &text, bool localise) {
  TButton *button = Find(name);
  if (!button) return false;
  // Qt takes a single & in a button text as the mark of a shortcut key, so "A & B" is set as "A &&
  // B" to show as written.
  button->widget->setText(QString::fromStdString(localise ? Loc(text) : text).replace("&", "&&"));
  return true;
}

bool TfShowTracking::BtnPosFromLeft(const std::string &name, int position) {
  TButton *button = Find(name);
  if (!button) return false;
  // The other positions stay as they are. Starting from 0, 1, 2, "abort" at 0 gives ok, abort,
  // cancel, because equal positions keep the order of buttons_; -1 would put it first.
  button->position = position;
  CalcButtonsPos();
  return true;
}

bool TfShowTracking::BtnAction(const std::string &name, const std::string &address) {
  TButton *button = Find(name);
  // An empty address is allowed: it takes the action away, and the button closes the dialog again.
  // A refused address leaves the earlier action in place.
  if (!button || (!address.empty() && !IsWebAddress(address))) return false;
  button->action = address;
  button->widget->setToolTip(PlainTip(QString::fromStdString(address)));
  return true;
}

bool TfShowTracking::BtnVisible(const std::string &name, bool visible) {
  TButton *button = Find(name);
  if (!button) return false;
  button->widget->setVisible(visible);
  return true;
}

/// At the right, in the order of their positions; hidden ones leave no gap.
void TfShowTracking::CalcButtonsPos() {
  // A widget takes a new layout only when it has none. Deleting the old one leaves the buttons
  // alive, as they belong to row_.
  delete row_->layout();
  const auto layout = new QHBoxLayout(row_);
  layout->setContentsMargins(0, 0, 0, 0);
  layout->setSpacing(Space::Near);
  layout->addStretch();
  std::array<const TButton *, 3> order{&buttons_[0], &buttons_[1], &buttons_[2]};
  std::stable_sort(order.begin(), order.end(),
                   [](const TButton *a, const TButton *b) { return a->position < b->position; });
  for (const TButton *button : order) layout->addWidget(button->widget);
}

void TfShowTracking::BtnClick(const TButton &button, int result) {
  if (button.action.empty()) return done(result);
  BrowseUrl(button.action);
  // In these two modes opening the address also ends the dialog with Stop, whichever button it
  // was: "ok" with an address gives 3, not 1. In other modes the dialog stays open for a choice.
  const bool closes =
      mode_ == static_cast<int>(ServicePage::CantTrack) || mode_ == static_cast<int>(ServicePage::CantRoute);
  if (closes) done(Stop);
}

TServicePageMode ServicePageMode(const TWorkspace &workspace, int number, const std::string &address) {
  const TAccountAnswer &account = workspace.Account;
  const bool isRendering = workspace.Flags.GetAppFlag(AppFlag::PreviewSend);
  const auto mode = [&]() -> TServicePageMode {
    // The position of a text decides its result, so callers have to read the result by mode:
    // "qsCancel" gives 2 in mode 2 but 3 in mode 3. Texts left out are empty and hide their
    // buttons, as in mode 1.
    switch (number) {
    case 1: return {1, account.ComUrl, {"qsGoAheadSend"}};
    case 2: return {2, account.ComUrl, {"qsGoAheadSend", "qsCancel"}};
    case 3:
      return {3, account.ComUrlTracking, {"qsSendNoTracking", "qsDiscoverTracking", "qsCancel"}, "qsNoMoreTracking"};
    case 4: return {4, account.ComUrlTracking, {"qsGoAheadSend"}};
    case 5: return {5, account.ComUrlTracking, {"qsSendNoTracking", "qsDiscoverTracking", "qsUseTracking"}};
    case 7:
      if (isRendering) return {7, account.ComUrlRouting, {"", "qsDiscoverPreview", "qsCancel"}};
      return {7, account.ComUrlRouting, {"qsSendNoRouting", "qsDiscoverRouting", "qsCancel"}};
    case 8: return {8, account.ComUrlRouting, {"qsGoAheadSend"}};
    case 10: return {10, LocUrl("~SMTPCantTrack"), {"qsSendWithKDW", "qsSendNoTracking", "qsClose"}};
    case 11:
      return {11,
              LocUrl("~ActionSMTPPromoteKDZ"),
              {"qsSendWithKDW", "qsDiscoverRouting", "qsClose"},
              "msgform.NoMoreCb.Caption"};
    case 12: return {12, LocUrl("~ActionGoogleAnalytics"), {"qsSendNoAnalytics", "qsDiscoverAnalytics", "qsCancel"}};
    // Other numbers have no page of their own; it is blank unless the caller gives an address.
    default: return {number, "", {"qsGoAheadSend", "qsCancel"}};
    }
  }();
  TServicePageMode shown = mode;
  if (!address.empty()) shown.Address = address;
  return shown;
}

int ShowTrackingForm(TWorkspace &workspace, int number, const std::string &address) {
  TfShowTracking form(ServicePageMode(workspace, number, address));
  const int result = form.ShowModal();
  if (!form.IsNoMoreTicked()) return result;
  // This box counts only together with the first button: ticked and then cancelled, it changes
  // nothing. The one for RoutingSwitchedOff counts with every result.
  if (number == static_cast<int>(ServicePage::CantTrack) && result == GoOn) {
    TTrackingSettings(workspace).SetTrackingState(false);
    workspace.Program.NoMoreTrackingAsk = true;
  }
  if (number == static_cast<int>(ServicePage::RoutingSwitchedOff))
    workspace.Questions.AskNoMore(NoMore::RoutingSwitchedOff);
  return result;
}
