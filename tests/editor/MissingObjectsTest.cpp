/*
 * Sets the source of an open campaign again and again and watches which of the named objects are
 * requested from a local server, kept in the campaign's cache or given up. Setting the source is
 * what starts the fetching; it goes on in the background, so the test waits for the signals and
 * requests it expects. Both counts run on through the whole test, and each step relies on the
 * totals of the one before.
 */
#include "editor/MissingObjects.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "online/LocalServers.h"
#include "peers/RawServer.h"
#include "support/TestSession.h"
#include "support/WaitUntil.h"
#include <gmock/gmock.h>

namespace {

TEST(MissingObjects, AreFetchedOnceAndKeptInTheCampaign) {
  // The path decides the answer: "/gone" gives a 404, "/pay" a table of wages, anything else the
  // start of a GIF.
  TRawServer server([](TRawServer::TConnection &connection, const std::string &request) {
    const bool isThere = request.find("/gone") == std::string::npos,
               isTable = request.find("/pay") != std::string::npos;
    connection.Send(isThere ? TRawServer::Ok(isTable ? "Name;Pay\nAnna;3000\n" : "GIF89a")
                            : "HTTP/1.1 404 Gone\r\nContent-Length: 0\r\n\r\n");
  });
  TTestSession session;
  TInternetContext internet;
  TMissingObjects missing(session, internet);
  int fetched = 0;
  QObject::connect(&missing, &TMissingObjects::Fetched, [&] { ++fetched; });
  TCampaignDocument campaign;
  campaign.Folder = campaign.Content.CampaignFolder = session.Disk / "Spring/";
  MakeCampaignFolders(campaign.Folder);
  campaign.Content.SetSourceUrl(server.Address("/page"));
  NoteTakenPage(server.Address("/page"));
  session.Campaign.Open(std::move(campaign), false);

  std::string html = "<img src='" + server.Address("/gone") + "'>";
  for (int i = 0; i < 6; ++i) html += "<img src='" + server.Address("/" + std::to_string(i)) + "'>";
  TMessageContent &content = session.Campaign.Content;
  content.SetSource(html);
  // Seven requests but six signals, as the missing picture is asked for without being fetched.
  // Both are awaited, since the answer for the missing one may come last.
  EXPECT_TRUE(WaitUntil([&] { return fetched == 6 && server.Requests().size() == 7; }, 10000)) << fetched;
  EXPECT_EQ(ReadFile(content.CacheFile(server.Address("/3"))), "GIF89a");
  EXPECT_THAT(content.MissingObjects(), testing::ElementsAre(server.Address("/gone")));
  content.SetSource(html + "<img src='" + server.Address("/new") + "'>");
  EXPECT_TRUE(WaitUntil([&] { return fetched == 7; }, 10000));
  // Seven from before and one for the new picture; another try for "/gone" would make nine.
  EXPECT_EQ(server.Requests().size(), 8u) << "what can't be had isn't asked for again";
  content.SetSource(html + "<img src='" + server.Address("/pay.csv") + "'><img src='" + server.Address("/last") + "'>");
  // Two more requests but only one more signal: the table is asked for, then not kept, although
  // the server delivers it.
  EXPECT_TRUE(WaitUntil([&] { return fetched == 8 && server.Requests().size() == 10; }, 10000));
  EXPECT_FALSE(FileExists(content.CacheFile(server.Address("/pay.csv")))) << "it would leave with the message";

  content.SetSource("<p>words</p>");
  // The picture has left the source and its file is deleted. Named again below, it is fetched
  // anew, so an earlier success doesn't count once the file is missing.
  DeleteFile(content.CacheFile(server.Address("/3"))); // as saving does
  content.SetSource("<img src='" + server.Address("/3") + "'>");
  EXPECT_TRUE(WaitUntil([&] { return fetched == 9; }, 10000));
  // "/gone" is no longer reported, as the source doesn't name it any more.
  EXPECT_TRUE(content.MissingObjects().empty());
}

} // namespace
