/*
 * Edits a copy of a signature and hands it back when the person confirms it. The name stands in a
 * line edit, the HTML and the text version in TContentTabs, which gives them out when accept()
 * asks. accept() checks the name, settles the text version and stores the result in `signature_`;
 * until then that holds the signature as it was before.
 */
#include "contents/windows/ContentEdit.h"
#include "contents/windows/ContentTabs.h"
#include "message/TextOfHtml.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "workspace/Workspace.h"
#include <QApplication>
#include <QDialogButtonBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

TContentEdit::TContentEdit(TWorkspace &workspace, const TSignature &signature)
    : TTradForm("ContentEdit"), workspace_(workspace), signature_(signature), name_(new QLineEdit),
      tabs_(new TContentTabs(workspace, TContentTabs::Kind::Signature)) {
  const auto picture = new QLabel, label = new QLabel;
  picture->setPixmap(Icon("signature", Tone::Accent).pixmap(Size::Icon));
  label->setObjectName("LabelName");
  label->setBuddy(name_);
  name_->setObjectName("EdNameContent");
  name_->setText(QString::fromStdString(signature.Name));
  const auto row = new QHBoxLayout;
  row->setSpacing(Space::Near);
  row->addWidget(picture);
  row->addWidget(label);
  row->addWidget(name_, 1);
  const auto buttons = new QDialogButtonBox;
  buttons->addButton("", QDialogButtonBox::AcceptRole)->setObjectName("OkBut");
  buttons->addButton("", QDialogButtonBox::RejectRole)->setObjectName("CancelBut");
  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Row);
  column->addLayout(row);
  column->addWidget(tabs_, 1);
  column->addWidget(buttons);
  resize(760, 520);
  TradControls();
  connect(buttons, &QDialogButtonBox::accepted, this, &TContentEdit::accept);
  connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
  tabs_->Show(signature.Html, signature.Text);
  name_->setFocus();
  setProperty("KeepsWords", true); // until OK: who logs out is asked to press it first
}

// The dialog stays open after this, with the cursor in the name, as both reasons for refusing
// concern it.
void TContentEdit::Refuse(const char *why) {
  QApplication::beep();
  workspace_.Ask.Ask({.text = Loc(why), .caption = Loc("qsDialogCaptionAttention"), .picture = Picture::Stopped});
  name_->setFocus();
}

void TContentEdit::accept() {
  const std::string name = Trim(name_->text().toStdString()), owner = workspace_.Signatures.GetSignatureIDByName(name);
  if (name.empty()) return Refuse("qsSignatureAddMissed");
  // The name may belong to this signature itself, or saving it under its old name would be
  // refused.
  if (!owner.empty() && owner != signature_.Id) return Refuse("qsSignatureSameNameExists");
  // Line ends are made alike on both sides, as a mere difference between them would make the
  // comparison below fail.
  const auto withLineFeeds = [](const std::string &text) { return Replace(text, "\r\n", "\n"); };
  const std::string html = withLineFeeds(tabs_->Html());
  std::string text = withLineFeeds(tabs_->Text());
  // Who writes only how it looks wants the same to be read by everybody.
  const auto textOf = [&](const std::string &source) { return withLineFeeds(TextOfContent(source)); };
  // An empty text version, or one that just repeats the former HTML, follows the new HTML. If
  // "<b>Ann</b>" becomes "<b>Ann Lee</b>", the text "Ann" becomes "Ann Lee", while "Ann, Sales"
  // stays. This needs the former HTML, so `signature_` is replaced afterwards.
  if (TrimView(text).empty() || text == textOf(signature_.Html)) text = textOf(html);
  signature_ = {signature_.Id, name, html, text};
  TTradForm::accept();
}

// The caller's signature is left alone unless OK was pressed.
bool EditContent(TWorkspace &workspace, TSignature &signature) {
  TContentEdit form(workspace, signature);
  if (form.ShowModal() != Modal::Ok) return false;
  signature = form.Signature();
  return true;
}
