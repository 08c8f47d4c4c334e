#include "ui/dialogs/ImportForm.h"
#include "ui/ClipboardOwner.h"
#include "ui_ImportForm.h"
#include <QApplication>
#include <QClipboard>
#include <QUrl>

namespace {
/// The desktop lets no program look into a browser; the address that one copied there is the next best.
QString CopiedAddress() {
  if (!ClipboardAnswers()) return {};
  const auto text = QApplication::clipboard()->text().trimmed();
  const QUrl url(text, QUrl::StrictMode);
  return url.scheme() == "http" || url.scheme() == "https" ? text : QString();
}
} // namespace

TImportForm::TImportForm(const std::string &address)
    : TTradForm("ImportForm"), ui_(std::make_unique<Ui::ImportForm>()) {
  ui_->setupUi(this);
  TradControls();
  ui_->UrlEdit->setText(QString::fromStdString(address));
  ui_->UrlEdit->selectAll();
  connect(ui_->BrowserBut, &QPushButton::clicked, this, [this] {
    const auto copied = CopiedAddress();
    copied.isEmpty() ? QApplication::beep() : ui_->UrlEdit->setText(copied);
  });
}

TImportForm::~TImportForm() = default;

std::string TImportForm::Address() const { return ui_->UrlEdit->text().trimmed().toStdString(); }
