#include "deliverability/windows/AntiSpamForm.h"
#include "base/Errors.h"
#include "data/ContentKind.h"
#include "deliverability/SpamReasons.h"
#include "recipients/Recipients.h"
#include "sending/MessageAsSent.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "workspace/Workspace.h"
#include <QGridLayout>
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

constexpr int TextWidth = 440;

TShown ShownFor(SpamVerdict verdict) {
  switch (verdict) {
  case SpamVerdict::NotSpam: return {"shield-check", Tone::Success, "qsLSTestIsHam"};
  case SpamVerdict::Spam: return {"shield-warning", Tone::Danger, "qsLSTestIsSpam"};
  case SpamVerdict::Unknown: break;
  }
  return {"question", Tone::Warning, "qsLSTestError"};
}

} // namespace

TFormAntiSpam::TFormAntiSpam(SpamVerdict verdict, const std::vector<std::string> &reasons) : TTradForm("FormAntiSpam") {
  const TShown shown = ShownFor(verdict);
  setWindowTitle(QString::fromStdString(Loc("qsLSTestCaption")));

  const auto picture = new QLabel;
  picture->setObjectName("PaintBoxIcon");
  picture->setPixmap(IconPixmap(shown.icon, Size::LargeIcon, devicePixelRatioF(), shown.tone));
  const auto message = new QLabel(QString::fromStdString(Loc(shown.text)));
  message->setObjectName("LabelMessage");
  message->setWordWrap(true);
  message->setMinimumWidth(TextWidth);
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
  all->addLayout(upper);
  if (verdict == SpamVerdict::Spam || !reasons.empty()) all->addWidget(Reasons(verdict, reasons), 1);
  all->addWidget(ok, 0, Qt::AlignRight);
}

QWidget *TFormAntiSpam::Reasons(SpamVerdict verdict, const std::vector<std::string> &reasons) {
  const auto list = new QWidget;
  list->setObjectName("Reasons");
  const auto lines = new QGridLayout(list);
  lines->setContentsMargins(0, 0, 0, 0);
  lines->setHorizontalSpacing(Space::Near);
  lines->setVerticalSpacing(Space::Near);
  lines->setColumnStretch(1, 1);
  const auto title =
      new QLabel(QString::fromStdString(Loc(verdict == SpamVerdict::Spam ? "qsLSTestWhy" : "qsLSTestBetter")));
  title->setFont(Face(Type::Strong));
  lines->addWidget(title, 0, 0, 1, 2);
  const auto add = [&](const std::string &text) {
    const int row = lines->rowCount();
    const auto sentence = new QLabel(QString::fromStdString(text));
    sentence->setTextFormat(Qt::PlainText);
    sentence->setWordWrap(true);
    sentence->setMinimumWidth(TextWidth);
    lines->addWidget(new QLabel(QString(QChar(0x2022))), row, 0, Qt::AlignTop);
    lines->addWidget(sentence, row, 1);
  };
  for (const std::string &reason : reasons) add(reason);
  if (reasons.empty()) add(Loc("qsLSTestOther"));
  return list;
}

void TFormAntiSpam::Execute(TWorkspace &workspace, const TSpamTest &test) {
  const TCampaign &campaign = workspace.Campaign;
  TRow row = workspace.Recipients.GetCurrent();
  if (!row && campaign.Recipients.GetCount() > 0) row = campaign.Recipients.Get(0);
  const int email = campaign.Recipients.GetFieldByContent(ContentKind::Email);
  const std::string address(row && email >= 0 ? row.GetField(email) : std::string_view());
  std::string message;
  try {
    message = MessageAsSent(workspace, row);
  } catch (const ETovarelle &error) {
    // A message that can't be built can't be judged either; the person learns why.
    workspace.Ask.Tell(error.what(), Picture::Error);
    return;
  }
  const TSpamOpinion opinion = test.Judge(message, address);
  TFormAntiSpam(opinion.Verdict, SpamReasons(opinion.Cause, message)).ShowModal();
}

void AntispamCheck(TWorkspace &workspace) { TFormAntiSpam::Execute(workspace); }
