#include "ui/dialogs/TextReplaceForm.h"
#include "shared/Loc.h"
#include "ui_TextReplaceForm.h"

TTextReplaceForm::TTextReplaceForm(TMode mode, const std::string &old)
    : TTradForm("TextReplaceForm"), ui_(std::make_unique<Ui::TextReplaceForm>()), mode_(mode) {
  ui_->setupUi(this);
  TradControls();
  LanguageChanged();
  ui_->OldLabel->setVisible(mode == Replace);
  ui_->OldEdit->setVisible(mode == Replace);
  ui_->OldEdit->setPlainText(QString::fromStdString(old));
  ui_->NewEdit->setPlainText(QString::fromStdString(mode == Replace ? old : ""));
  ui_->NewEdit->setFocus();
}

TTextReplaceForm::~TTextReplaceForm() = default;

void TTextReplaceForm::LanguageChanged() {
  setWindowTitle(QString::fromStdString(Loc(mode_ == Replace ? "qsReplaceText" : "qsInsertText")));
}

std::string TTextReplaceForm::NewText() const { return ui_->NewEdit->toPlainText().toStdString(); }
