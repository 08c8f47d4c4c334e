#include "ui/dialogs/ImgReplaceForm.h"
#include "ui/FileDialogs.h"
#include "ui_ImgReplaceForm.h"

TImgReplaceForm::TImgReplaceForm(const std::string &oldAddress, const std::string &folder)
    : TTradForm("ImgReplaceForm"), ui_(std::make_unique<Ui::ImgReplaceForm>()) {
  ui_->setupUi(this);
  TradControls();
  ui_->OldEdit->setText(QString::fromStdString(oldAddress));
  ui_->SizeCb->setChecked(true);
  ui_->NewEdit->setFocus();
  connect(ui_->BrowseBut, &QPushButton::clicked, this, [this, folder] {
    if (const auto file = OpenFileSelect(this, "img,all", folder)) ui_->NewEdit->setText(QString::fromStdString(*file));
  });
}

TImgReplaceForm::~TImgReplaceForm() = default;

std::string TImgReplaceForm::NewAddress() const { return ui_->NewEdit->text().trimmed().toStdString(); }

bool TImgReplaceForm::KeepsSize() const { return ui_->SizeCb->isChecked(); }
