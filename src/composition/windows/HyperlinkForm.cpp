/*
 * Lets a person edit a link through a THyperlinkEdit that holds the state and the rules, while the
 * form only passes input on and shows the outcome. Every input goes the same way: a handler
 * changes link_, then Show() sets all controls from it, so one change can enable, disable or tick
 * others. OK runs a few last checks, which may keep the form open.
 */
#include "composition/windows/HyperlinkForm.h"
#include "shared/Acts.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "ui_HyperlinkForm.h"
#include <QLineEdit>
#include <QSignalBlocker>

// `link` is changed while people type, also if they cancel later, so its result counts only after
// OK. It and `ask` must outlive the form.
THyperlinkForm::THyperlinkForm(THyperlinkEdit &link, const std::vector<std::string> &known,
                               const std::string &servicePage, TAsk &ask)
    : TTradForm("HyperlinkForm"), ui_(std::make_unique<Ui::HyperlinkForm>()), link_(link), servicePage_(servicePage),
      ask_(ask) {
  ui_->setupUi(this);
  ui_->EditUrl->setCompleter(nullptr); // Enter would take the longer address of another link
  // The first entry added to an empty list also becomes its text. The handlers are connected
  // further down, so this does not reach link_, and Show(true) then puts in the right text.
  for (const std::string &address : known) ui_->EditUrl->addItem(QString::fromStdString(address));
  TradControls();
  FillKinds();
  Show(true);
  (ui_->EditUrl->isEnabled() ? static_cast<QWidget *>(ui_->EditUrl) : ui_->cbTrackLink)->setFocus();

  connect(ui_->EditUrl, &QComboBox::editTextChanged, this, [this](const QString &text) {
    link_.Type(text.toStdString());
    // Writing the text back on each key would throw the cursor to the end.
    Show(false);
  });
  // `activated` comes only from a person's choice, so setCurrentIndex in Show() does not call this
  // again.
  connect(ui_->ComboBoxType, &QComboBox::activated, this, [this](int kind) {
    link_.ChooseKind(static_cast<size_t>(kind));
    Show(true);
  });
  connect(ui_->cbTrackLink, &QCheckBox::clicked, this, [this](bool on) {
    link_.Track(on);
    Show(true);
  });
  connect(ui_->cbUSB, &QCheckBox::clicked, this, [this](bool on) {
    link_.Unsubscribe(on);
    Show(true);
  });
}

THyperlinkForm::~THyperlinkForm() = default;

void THyperlinkForm::LanguageChanged() {
  FillKinds();
  Show(true);
}

void THyperlinkForm::FillKinds() {
  const QSignalBlocker quiet(ui_->ComboBoxType);
  ui_->ComboBoxType->clear();
  // Entries stand in the order of LinkKinds(), because the index is passed to ChooseKind and comes
  // back from Kind().
  for (const TLinkKind &kind : LinkKinds())
    ui_->ComboBoxType->addItem(
        QString::fromStdString(kind.Prefix.empty() ? Loc("qsOtherCaption") : std::string(kind.Prefix)));
}

void THyperlinkForm::Show(bool withText) {
  const bool isOwn = !link_.ShowsServicePage();
  if (withText) {
    // Without this the new text would go to link_.Type(), and the description of the service page
    // would be taken for a typed address.
    const QSignalBlocker quiet(ui_->EditUrl);
    ui_->EditUrl->setEditText(
        QString::fromStdString(isOwn ? link_.Typed() : Loc("qsHitUnsubscribe") + " (" + servicePage_ + ")"));
    // The service page's text shows its beginning; an own address is ready to be continued at its
    // end.
    ui_->EditUrl->lineEdit()->setCursorPosition(isOwn ? static_cast<int>(ui_->EditUrl->currentText().size()) : 0);
  }
  ui_->ComboBoxType->setCurrentIndex(static_cast<int>(link_.Kind()));
  for (QWidget *widget : std::initializer_list<QWidget *>{ui_->EditUrl, ui_->ComboBoxType, ui_->Label1, ui_->Label2})
    widget->setEnabled(isOwn);
  ui_->cbTrackLink->setEnabled(link_.CanTrack());
  ui_->cbTrackLink->setChecked(link_.Tracked());
  // Unsubscribing is offered only for a tracked link.
  ui_->cbUSB->setEnabled(link_.Tracked());
  ui_->cbUSB->setChecked(link_.Unsubscribes());
}

void THyperlinkForm::accept() {
  if (link_.IsLocalFile()) return ask_.Tell(Loc("qsLinkToLocalFile"), Picture::Stopped);
  if (link_.LeadsNowhere()) return ask_.Tell(Loc("qsUnsubscribeLinkWithoutAddress"), Picture::Stopped);
  if (const std::string other = link_.OtherUnsubscribeLink(); !other.empty()) {
    const TAct act = AskAct(ask_, {.text = LocFormat("qsTrackingUSBOtherLink", other),
                                   .caption = Loc("qsDialogCaptionAttention"),
                                   .acts = {"qsReplace", "qsKeepCurrentLink"}});
    // Closing the question without an answer leads back to the form with nothing changed.
    if (!act) return;
    // The other link stays the one for unsubscribing, so this link gives up the role and the form
    // still closes with OK.
    if (act == "qsKeepCurrentLink") link_.Unsubscribe(false);
  }
  TTradForm::accept();
}
