#include "RunningProgram.h"
#include "shared/ServiceSecret.h"
#include "workspace/windows/ConnectionOptionsPage.h"
#include <QCheckBox>
#include <QLineEdit>
#include <QSpinBox>

TEST_F(TProgramTest, TheKeyOfAServiceElsewhereIsPastedIntoTheOptions) {
  TSettings settings(SettingsFile());
  TBoxAsk ask;
  TCampaignWindows dialogs;
  TWorkspace workspace(settings, ask, dialogs);
  const std::string own = workspace.Tracking.Secret(), other = NewSecretName();
  EXPECT_TRUE(IsServiceSecret(own));

  TConnectionOptionsPage page(workspace);
  page.Apply();
  EXPECT_EQ(workspace.Tracking.Secret(), own) << "nothing was changed";
  page.findChild<QLineEdit *>("ServiceKey")->setText(QString::fromStdString(" " + other + "\n"));
  page.findChild<QCheckBox *>("ProxyActive")->setChecked(true);
  page.findChild<QLineEdit *>("ProxyLogin")->setText("me");
  page.findChild<QLineEdit *>("ProxyPassword")->setText("secret");
  page.findChild<QSpinBox *>("TimeOut")->setValue(20);
  EXPECT_TRUE(page.Check());
  page.Apply();
  workspace.ReadOptionsAffichage();
  EXPECT_EQ(workspace.Tracking.Secret(), other);
  EXPECT_EQ(workspace.Options.TimeOut_Com, 20000);
  EXPECT_EQ(TProxyAuthenticate::InitProxyAuthenticate(workspace.Folders.ApplicationData()).Authenticate().password,
            "secret");
}
