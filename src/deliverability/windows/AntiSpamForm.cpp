#include "deliverability/windows/AntiSpamForm.h"
#include "base/Errors.h"
#include "data/ContentKind.h"
#include "recipients/Recipients.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "workspace/Workspace.h"
#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>

namespace {

struct TShown {
  const char *icon;
  Tone tone;
  const char *text;
};

TShown ShownFor(SpamVerdict verdict) {
  switch (verdict) {
  case SpamVerdict::NotSpam: return {"shield-check", Tone::Success, "qsLSTestIsHam"};
  case SpamVerdict::Spam: return {"shield-warning", Tone::Danger, "qsLSTestIsSpam"};
  case SpamVerdict::Unknown: break;
  }
  return {"question", Tone::Warning, "qsLSTestError"};
}

} // namespace

TFormAntiSpam::TFormAntiSpam(SpamVerdict verdict) : TTradForm("FormAntiSpam") {
  const TShown shown = ShownFor(verdict);
  setWindowTitle(QString::fromStdString(Loc("qsLSTestCaption")));

  const auto picture = new QLabel;
  picture->setObjectName("PaintBoxIcon");
  picture->setPixmap(IconPixmap(shown.icon, Size::LargeIcon, devicePixelRatioF(), shown.tone));
  const auto message = new QLabel(QString::fromStdString(Loc(shown.text)));
  message->setObjectName("LabelMessage");
  message->setWordWrap(true);
  message->setMinimumWidth(340);
  const auto ok = new QPushButton(QString::fromStdString(Loc("qsOk")));
  ok->setObjectName("OkBut");
  ok->setDefault(true);
  connect(ok, &QPushButton::clicked, this, &QDialog::accept);

  const auto upper = new QHBoxLayout;
  upper->setSpacing(Space::Group);
  upper->addWidget(picture, 0, Qt::AlignTop);
  upper->addWidget(message, 1);
  const auto all = new QVBoxLayout(this);
  all->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Group);
  all->setSpacing(Space::Page);
  all->addLayout(upper, 1);
  all->addWidget(ok, 0, Qt::AlignRight);
}

void TFormAntiSpam::Execute(TWorkspace &workspace, const TSpamTest &test) {
  const TCampaign &campaign = workspace.Campaign;
  TRow row = workspace.Recipients.GetCurrent();
  if (!row && campaign.Recipients.GetCount() > 0) row = campaign.Recipients.Get(0);
  const int email = campaign.Recipients.GetFieldByContent(ContentKind::Email);
  const std::string address(row && email >= 0 ? row.GetField(email) : std::string_view());
  SpamVerdict verdict;
  try {
    verdict = test.Judge(workspace.MessageBuilds.GetMessageStream(row, true), address);
  } catch (const ETovarelle &error) {
    // A message that can't be built can't be judged either; the person learns why.
    workspace.Ask.Tell(error.what(), Picture::Error);
    return;
  }
  TFormAntiSpam(verdict).ShowModal();
}

void AntispamCheck(TWorkspace &workspace) { TFormAntiSpam::Execute(workspace); }
