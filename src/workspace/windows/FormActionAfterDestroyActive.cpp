/*
 * Asks whether to start a new campaign or take an existing one, with two radio buttons and a list
 * of names. The constructor builds the box from the question, and WhichAction() shows it and turns
 * the state of the buttons into its result. Where the question allows no cancelling, there is just
 * one button and reject() keeps the box open.
 */
#include "workspace/windows/FormActionAfterDestroyActive.h"
#include "shared/Ask.h"
#include "ui/Language.h"
#include "ui/Look.h"
#include <QApplication>
#include <QComboBox>
#include <QRadioButton>
#include <QVBoxLayout>
#include <algorithm>

TFormActionAfterDestroyActive::TFormActionAfterDestroyActive(const TNewOrExisting &question)
    : TBoxForm("FormActionAfterDestroyActive", question.Caption, Picture::Question), canCancel_(question.CanCancel),
      existing_(new QRadioButton(QString::fromStdString(question.ExistingChoice))), campaigns_(new QComboBox) {
  SetText(question.Text);
  const auto fresh = new QRadioButton(QString::fromStdString(question.NewChoice));
  fresh->setObjectName("rbNewCampaign");
  fresh->setChecked(true);
  existing_->setObjectName("rbExistingCampaign");
  // Without campaigns this choice can't be made: the empty text of the list would otherwise read
  // as a new campaign.
  existing_->setEnabled(!question.Campaigns.empty());
  campaigns_->setObjectName("cbExistingCampaign");
  campaigns_->setAccessibleName(existing_->text());
  // The new campaign is chosen at first; the connection below enables the list as soon as the
  // other choice is made.
  campaigns_->setEnabled(false);
  campaigns_->setSizeAdjustPolicy(
      QComboBox::AdjustToMinimumContentsLengthWithIcon); // a name may be wider than the screen
  campaigns_->setMinimumContentsLength(40);
  QStringList campaigns;
  for (const auto &campaign : question.Campaigns) campaigns.append(QString::fromStdString(campaign));
  std::sort(campaigns.begin(), campaigns.end(), NameOrder());
  campaigns_->addItems(campaigns);
  // The index is looked up after sorting. findText() gives -1 for a name that isn't listed, and
  // the first one is taken then.
  campaigns_->setCurrentIndex(std::max(campaigns_->findText(QString::fromStdString(question.Proposed)), 0));
  connect(existing_, &QRadioButton::toggled, campaigns_, &QWidget::setEnabled);

  const auto column = new QVBoxLayout;
  column->setSpacing(Space::Near);
  for (QWidget *widget :
       {static_cast<QWidget *>(fresh), static_cast<QWidget *>(existing_), static_cast<QWidget *>(campaigns_)})
    column->addWidget(widget);
  Content()->addLayout(column);
  SetButtons(canCancel_ ? Buttons::OkCancel : Buttons::Ok, "OkBut=qsContinue");
  SetDefault(Modal::Ok);
  fresh->setFocus();
}

std::optional<std::string> TFormActionAfterDestroyActive::WhichAction() {
  if (ShowModal() != Modal::Ok) return {};
  return existing_->isChecked() ? campaigns_->currentText().toStdString() : "";
}

// Escape and the close button of the window arrive here too, so leaving out the Cancel button
// alone would not be enough.
void TFormActionAfterDestroyActive::reject() {
  if (canCancel_) TBoxForm::reject();
  else QApplication::beep();
}
