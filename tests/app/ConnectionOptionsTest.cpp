/*
 * Fills in the connection page as a person would and checks what the workspace, the options file
 * and a later page make of it. Check() comes first and may refuse with a question, for which an
 * answer is laid ready beforehand; Apply() then puts the values into use.
 */
#include "../workspace/ScriptedDialogs.h"
#include "base/Files.h"
#include "online/TrackingActions.h"
#include "shared/Loc.h"
#include "shared/ServiceSecret.h"
#include "shared/Services.h"
#include "support/Person.h"
#include "support/ScriptedAsk.h"
#include "support/ScriptedServer.h"
#include "support/TemporaryFolder.h"
#include "support/WaitUntil.h"
#include "workspace/Workspace.h"
#include "workspace/windows/ConnectionOptionsPage.h"
#include <QLineEdit>

class ConnectionOptions : public testing::Test {
protected:
  const TTemporaryFolder folder;
  TSettings settings{folder / "settings"};
  TScriptedAsk ask;
  TScriptedDialogs dialogs;
  TWorkspace workspace{WithData(folder / "data/"), ask, dialogs};

private:
  // Runs while the workspace is being initialised, so the path is in the settings before the
  // workspace gets them. The settings, the ask and the dialogs must stay declared above the
  // workspace, as members are initialised in that order.
  TSettings &WithData(const std::string &place) {
    settings.Write("\\Paths", "AppData", place);
    return settings;
  }
};

TEST_F(ConnectionOptions, TheKeyOfAServiceElsewhereIsPasted) {
  const std::string own = workspace.Tracking.Secret(), other = NewSecretName();
  TConnectionOptionsPage page(workspace);
  page.Apply();
  EXPECT_EQ(workspace.Tracking.Secret(), own) << "nothing was changed";
  const auto key = page.findChild<QLineEdit *>("ServiceKey");
  key->setText(QString::fromStdString(other.substr(1)));
  ask.Answer(Modal::Ok);
  EXPECT_FALSE(page.Check()) << "it was cut";
  // A blank before and a line break after, as come along with a pasted text, are dropped: the
  // stored key equals the bare one.
  key->setText(QString::fromStdString(" " + other + "\n"));
  EXPECT_TRUE(page.Check());
  page.Apply();
  EXPECT_EQ(workspace.Tracking.Secret(), other);
  TConnectionOptionsPage later(workspace); // the service may not have answered yet
  EXPECT_EQ(later.findChild<QLineEdit *>("ServiceKey")->text().toStdString(), other);
}

TEST_F(ConnectionOptions, AKeyThatTheServiceRefusesIsTold) {
  const TScriptedServer service([](TScriptedServer::TConnection &connection, int) {
    // Reads up to a line of at most two characters, such as the bare CR LF that ends the head of a
    // request, before the refusal is sent.
    while (connection.ReadLine().size() > 2) {
    }
    connection.Write("HTTP/1.1 403 No\r\nContent-Length: 0\r\nConnection: close\r\n\r\n");
  });
  TCheats cheats;
  cheats.Activated = true;
  cheats.Addresses["~qvservice"] = "http://127.0.0.1:" + std::to_string(service.Port()) + "/account";
  cheats.ApplyCheatsHosts();
  {
    // The page is gone at the end of this block, before the refusal is waited for, so the question
    // must not depend on it.
    TConnectionOptionsPage page(workspace);
    TypeInto(page, "ServiceKey", NewSecretName().c_str());
    EXPECT_TRUE(page.Check());
    page.Apply();
  }
  ask.Answer(Modal::Ok);
  EXPECT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); }));
  EXPECT_EQ(ask.Asked, std::vector{Loc("qsServiceKeyRefused")});
  TCheats().ApplyCheatsHosts();
}

TEST_F(ConnectionOptions, TheProxysLoginIsStoredEncipheredAndHoldsAtOnce) {
  ForcePath(folder / "data/");
  workspace.ReadOptionsAffichage();
  TProxyAuthenticate::Accept({"given", "x"}); // when a request was refused
  {
    TConnectionOptionsPage page(workspace);
    page.show();
    EXPECT_FALSE(Find(page, "ProxyLogin")->isEnabled());
    Click(page, "ProxyActive");
    ask.Answer(Modal::Ok);
    EXPECT_FALSE(page.Check()) << "a login without a name";
    TypeInto(page, "ProxyLogin", "worker");
    TypeInto(page, "ProxyPassword", "secret");
    TypeInto(page, "TimeOut", "20");
    EXPECT_TRUE(page.Check());
    page.Apply();
  }
  const std::string options = ReadFile(folder / "data/Options.Ini");
  EXPECT_NE(options.find("Login=worker"), std::string::npos);
  EXPECT_EQ(options.find("secret"), std::string::npos);
  EXPECT_EQ(TProxyAuthenticate::InitProxyAuthenticate(folder / "data/").Authenticate().password, "secret");
  workspace.ReadOptionsAffichage();
  // The page takes seconds and the workspace keeps milliseconds: 20 becomes 20'000 once the
  // options are read again.
  EXPECT_EQ(workspace.Options.TimeOut_Com, 20'000);
}
