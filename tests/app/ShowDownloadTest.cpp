/*
 * Holds a download halfway to see that its window can't be closed until it ends. The local server
 * sends one byte of three and waits for goesOn while the test tries Escape and close and looks at
 * the button; then the flag is set and the rest follows.
 */
#include "app/ShowDownload.h"
#include "RunningProgram.h"
#include "online/Updates.h"
#include "support/ScriptedServer.h"
#include "support/TestSession.h"
#include <QPushButton>
#include <atomic>

TEST_F(TProgramTest, ADownloadIsNotClosedBeforeItsEnd) {
  std::atomic<bool> goesOn = false;
  TScriptedServer server([&](TScriptedServer::TConnection &connection, int) {
    for (std::string line = connection.ReadLine(); line != "\r\n" && !line.empty();) line = connection.ReadLine();
    connection.Write("HTTP/1.1 200 OK\r\nContent-Length: 3\r\nConnection: close\r\n\r\na");
    // Blocks only while the flag is false, so a flag set earlier isn't missed.
    goesOn.wait(false);
    connection.Write("bc");
  });
  TTestSession session;
  TfShowDownload form(session,
                      {"9", "http://127.0.0.1:" + std::to_string(server.Port()) + "/new.deb", std::string(64, '0')});
  form.show();
  Press(form, Qt::Key_Escape);
  EXPECT_FALSE(form.close());
  EXPECT_TRUE(form.isVisible());
  EXPECT_FALSE(form.findChild<QPushButton *>("CloseBtn")->isEnabled());
  goesOn = true;
  goesOn.notify_all();
  EXPECT_TRUE(WaitUntil([&] { return !form.IsDownloading(); }));
  EXPECT_TRUE(form.close());
}
