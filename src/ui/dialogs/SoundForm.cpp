#include "ui/dialogs/SoundForm.h"
#include "ui/FileDialogs.h"
#include "ui_SoundForm.h"

TSoundForm::TSoundForm(const std::string &address, const std::string &folder)
    : TTradForm("SoundForm"), ui_(std::make_unique<Ui::SoundForm>()) {
  ui_->setupUi(this);
  TradControls();
  ui_->SoundUrl->setText(QString::fromStdString(address));
  connect(ui_->BrowseBut, &QPushButton::clicked, this, [this, folder] {
    if (const auto file = OpenFileSelect(this, "snd,all", folder))
      ui_->SoundUrl->setText(QString::fromStdString(*file));
  });
}

TSoundForm::~TSoundForm() = default;

std::string TSoundForm::Address() const { return ui_->SoundUrl->text().trimmed().toStdString(); }
