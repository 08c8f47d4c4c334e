/*
 * Shows a button for each source of recipients that the caller's function doesn't hide, and
 * returns the chosen one as the dialog's result. The same function is asked twice: while the
 * buttons are made and again at the click. Run turns the result back into a source.
 */
#include "exchange/sheets/windows/DestSrcForm.h"
#include "exchange/sheets/windows/SourceButton.h"
#include "shared/Loc.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "ui/PostOnce.h"
#include <QApplication>
#include <QDialogButtonBox>
#include <QPushButton>
#include <QVBoxLayout>

namespace {

struct TEntry {
  RecipientSource Source;
  const char *Name, *Icon;
};
// The buttons stand in this order.
constexpr TEntry Entries[] = {{RecipientSource::Text, "LinkText", "file-csv"},
                              {RecipientSource::Sql, "LinkSQL", "file-sql"},
                              {RecipientSource::Database, "LinkDB", "file-xls"},
                              {RecipientSource::AddressBook, "LinkWab", "address-book"},
                              {RecipientSource::WindowsContacts, "LinkWindowsContacts", "address-book-tabs"},
                              {RecipientSource::Outlook, "LinkOutlook", "envelope-simple"},
                              {RecipientSource::Archive, "LinkArchive", "archive"},
                              {RecipientSource::WebAddresses, "LinkVessolina", "globe-simple"},
                              {RecipientSource::Crm, "LinkCRM", "users-three"},
                              {RecipientSource::Campaign, "LinkCampaign", "folder-user"},
                              {RecipientSource::MailingLists, "LinkMailingLists", "cloud-arrow-down"},
                              {RecipientSource::PopBounces, "LinkPOP", "mailbox"},
                              {RecipientSource::OutlookBounces, "LinkOutlookBounces", "folders"},
                              {RecipientSource::FileBounces, "LinkEML", "envelope-simple-open"}};

} // namespace

// offerOf_ is kept for Choose, so whatever the function refers to must live as long as the form;
// with the other constructor that is the TListSources.
TDestSrcForm::TDestSrcForm(TOfferOf offerOf) : TTradForm("DestSrcForm"), offerOf_(std::move(offerOf)) {
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Page);
  column->setSpacing(Space::Tight);
  AddEntries(*column);
  column->addSpacing(Space::Row);
  const auto buttons = new QDialogButtonBox;
  const auto cancel = buttons->addButton("", QDialogButtonBox::RejectRole);
  cancel->setObjectName("BtnCancel");
  connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
  column->addWidget(buttons);
  TradControls();
}

void TDestSrcForm::AddEntries(QVBoxLayout &column) {
  for (const TEntry &entry : Entries) {
    const Offer offer = offerOf_(entry.Source);
    // Hidden sources get no button, others that aren't open a disabled one.
    if (offer == Offer::Hidden) continue;
    const auto button = new TSourceButton(entry.Name, entry.Icon);
    // Outlook tells what to do instead.
    button->setEnabled(offer == Offer::Open || entry.Source == RecipientSource::Outlook);
    connect(button, &QPushButton::clicked, this, [this, source = entry.Source] { Choose(source); });
    column.addWidget(button);
  }
}

void TDestSrcForm::Choose(RecipientSource source) {
  // Asked again, since the offer may have changed while the form was open. Only an open source
  // closes it; otherwise a message follows and the form stays.
  if (offerOf_(source) == Offer::Open) return done(static_cast<int>(source));
  PostOnce(this, "tell", [] {
    QApplication::beep();
    ModalMessage(Loc("qsOutlookError") + "||" + Loc("qsOutlookContactsAsText"), Loc("qsDialogCaptionAttention"));
  });
}

// QDialog gives 0 when it is rejected. This needs Text to be the lowest source and above 0, or
// giving up would pass for a choice.
std::optional<RecipientSource> TDestSrcForm::Run() {
  const int result = ShowModal();
  return result < static_cast<int>(RecipientSource::Text) ? std::nullopt
                                                          : std::optional(static_cast<RecipientSource>(result));
}
