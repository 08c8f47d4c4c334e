/*
 * Lets the program fetch its work options from a local server, whose first answer is a foreign
 * HTML page and whose later ones are real options. The page must change nothing and must not use
 * up the day's fetch; once the options came, a further start makes no connection.
 */
#include "workspace/WorkOptionsDownload.h"
#include "RunningProgram.h"
#include "base/Files.h"
#include "shared/Dates.h"
#include "shared/Services.h"
#include "support/ScriptedServer.h"

TEST_F(TProgramTest, WorkOptionsAreFetchedOnceADay) {
  std::string asked;
  TScriptedServer server([&](TScriptedServer::TConnection &connection, int number) {
    asked = connection.ReadLine();
    // Reads the headers up to the blank line, which is a carriage return and a line feed and thus
    // 2 characters long.
    while (connection.ReadLine().size() > 2) {
    }
    const std::string body = number == 0 ? "<html>Sign in to this network</html>" : "[General]\r\nMaxSubstField=2\r\n";
    connection.Write("HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " + std::to_string(body.size()) +
                     "\r\n\r\n" + body);
  });
  TPerson person;
  person.Then([](QWidget &question) { Press(question, Qt::Key_Return); });
  TRunningProgram program;
  auto &workspace = program.Workspace;
  workspace.Cheats.Activated = true;
  workspace.Cheats.Addresses["~qvupdatedownload"] = "http://127.0.0.1:" + std::to_string(server.Port()) + "/download/";
  workspace.Cheats.ApplyCheatsHosts();

  TWorkOptionsDownload download(workspace);
  const auto fetch = [&] {
    download.Start();
    EXPECT_TRUE(WaitUntil([&] { return !download.Running(); }));
  };
  fetch();
  EXPECT_EQ(workspace.Options.MaxSubstField, 256) << "another page came";
  fetch();
  EXPECT_EQ(workspace.Options.MaxSubstField, 1024);
  EXPECT_TRUE(asked.starts_with("GET /download/?qv/addons/WorkOptions.ini")) << asked;
  fetch();
  // Three starts but two connections: the third had the options of the day already.
  EXPECT_EQ(server.Connections(), 2);
  workspace.Cheats.Activated = false;
  workspace.Cheats.ApplyCheatsHosts();
}
