#include "deliverability/windows/AntiSpamForm.h"
#include "shared/Loc.h"
#include "support/SampleWorkspace.h"
#include "support/ScriptedAsk.h"
#include <QApplication>
#include <QLabel>
#include <QPushButton>
#include <QTimer>
#include <gmock/gmock.h>

namespace {

/// What the window that opens next says; it is closed with its button.
std::string TextShownBy(const std::function<void()> &command) {
  std::string text;
  QTimer::singleShot(0, [&] {
    const QWidget *window = QApplication::activeModalWidget();
    text = window->findChild<QLabel *>("LabelMessage")->text().toStdString();
    window->findChild<QPushButton *>("OkBut")->click();
  });
  command();
  return text;
}

TEST(AntiSpamForm, SaysThatTheSampleCampaignPassesInEachLanguage) {
  for (const auto language : {"fr", "us", "de", "es"}) {
    SCOPED_TRACE(language);
    SetLanguage(language);
    ASSERT_TRUE(LoadLanguage());
    TScriptedAsk ask;
    TSampleWorkspace sample(ask);
    TWorkspace &workspace = sample.Workspace;
    EXPECT_EQ(TextShownBy([&] { AntispamCheck(workspace); }), Loc("qsLSTestIsHam"));
    EXPECT_EQ(TextShownBy([&] { TFormAntiSpam::Execute(workspace, TSpamTest(sample.Home / "missing.so")); }),
              Loc("qsLSTestError"));
  }
}

TEST(SpamTest, FindsSpamAndTellsFailures) {
  const TSpamTest test;
  const std::string header = "From: a@lottery.example\r\nTo: b@example.com\r\nSubject: FREE VIAGRA!!! $$$\r\n\r\n";
  const TSpamOpinion spam =
      test.Judge(header + "Viagra and Cialis without prescription. Make money fast, click here to order now.\r\n",
                 "b@example.com");
  EXPECT_EQ(spam.Verdict, SpamVerdict::Spam);
  EXPECT_FALSE(spam.Cause.empty());
  EXPECT_EQ(test.Judge("", "b@example.com").Verdict, SpamVerdict::Unknown);
}

} // namespace
