// Whole campaigns that the real service delivers, compared with what this program sends itself.
#include "campaign/CampaignFiles.h"
#include "peers/Peers.h"
#include "routing/SessionPeople.h"
#include "workspace/sending/SendFixture.h"
#include <map>
#include <regex>

using testing::AllOf;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

class PlatformSend : public SendSession {
protected:
  PlatformSend() {
    service.LetIn(disk / "data/");
    for (const char *key : {"qvservice", "qvserviceNewSession", "qvupdatedownload", "qvserviceUpdate"})
      services.Addresses["~" + std::string(key)] = service.ProgramsUrl() + "/qv/none";
    services.Addresses["~qvservice"] = service.ProgramsUrl() + "/qv/account";
    services.Addresses["~getRoutingServerDate"] = service.ProgramsUrl() + "/qv/date";
    services.ApplyCheatsHosts();
  }
  void UseRouting(bool use) {
    campaign().ChangePreferences([&](TCampaignPreferences &settings) { settings.Routing.Use = use; });
  }
  /// Until the platform has nothing left to do with the latest session.
  const TRoutingSession *WaitForEnd() {
    TRoutingSessions &sessions = workspace->RoutingSessions;
    sessions.SetShown(true);
    const auto ended = [&] {
      const bool isOver = !sessions.Items().empty() && (sessions.Items().front().Percent == 100 ||
                                                        sessions.Items().front().State == RoutingState::Stopped);
      if (!isOver) sessions.Refresh();
      return isOver;
    };
    EXPECT_TRUE(WaitUntil(ended));
    return &sessions.Items().front();
  }

  TServicePeer service{0, "[Mail]\nServer=localhost:" + std::to_string(server.Port()) + "\nRetrySeconds=1"};
};

namespace {

std::string WithoutIds(std::string message) {
  message = std::regex_replace(message, std::regex("----=_Part_[0-9_.]+"), "BOUNDARY");
  message = std::regex_replace(message, std::regex("Message-ID: <[^>]*>"), "Message-ID: <>");
  return std::regex_replace(message, std::regex("Date: [^\r]*"), "Date:");
}

std::map<std::string, std::string> ByRecipient(const std::vector<TMailServer::TMail> &mails) {
  std::map<std::string, std::string> found;
  for (const TMailServer::TMail &mail : mails) {
    EXPECT_THAT(mail.Recipients, SizeIs(1));
    EXPECT_TRUE(found.emplace(mail.Recipients.front(), WithoutIds(mail.Text)).second) << "twice";
  }
  return found;
}

} // namespace

TEST_F(PlatformSend, PeopleReceiveWhatADirectSendGives) {
  constexpr int people = 1000;
  for (const auto &[charset, word] :
       {std::pair("utf-8", "été"), {"iso-8859-1", "été"}, {"windows-1251", "лето"}, {"iso-2022-jp", "東京屋"}}) {
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    ASSERT_TRUE(workspace->Campaigns.NewCampaign(disk / "CampaignPath/" + charset + "/"));
    const std::string names[] = {word, word + std::string(" & Sons"), "O'Brien \"x\\y\"", "Anna", "50 % = [half]"};
    std::string text = "Email\tName\tTown\r\n";
    for (int i = 0; i < people; ++i)
      text += Address(i) + "\t" + names[i % 5] + " " + std::to_string(i) + "\t" + (i % 3 ? "Paris" : "Nice") + "\r\n";
    ASSERT_EQ(workspace->Recipients.ImportText(text), people);
    campaign().References.Items = {
        {"offer",
         {{"south", word + std::string(" {Name}"), false, {{true, "Town", SeekKind::Equal, "Nice"}}},
          {"north", "[N]{Town}", false, {{true, "Town", SeekKind::Equal, "Paris"}}}}}};
    campaign().Content.SetText("Hello {Name} [" + std::string(word) +
                               "]\r\n{ref_offer} http://a.example/?t={Town}\r\n");
    campaign().Content.SetSource("<html><body>{Name}, {ref_offer} <a href=\"http://shop.example/?n={Name}\">" +
                                 std::string(word) + "</a> <a href=\"http://shop.example/bye\">bye</a></body></html>");
    campaign().Content.Change([&](TMessageRecords &message) {
      message.TrackingActive = true;
      message.Links.UnsubscribeTrackedLink("http://shop.example/bye", true);
      message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = "shop@example.org";
      message.HeaderInfos.FromName = word;
      message.HeaderInfos.Subject = "News [1] for {Name}";
      message.HeaderUse.Mailer = false; // the platform has none
    });
    campaign().Content.SetProjectCharset(charset);
    campaign().ChangePreferences([&](TCampaignPreferences &settings) {
      settings.Smtp.Server = "localhost";
      settings.Smtp.Port = server.Port();
      settings.Smtp.Sender = "shop@example.org";
      settings.PauseCount = 0;
      settings.Routing.Use = false;
    });
    const size_t before = server.Mails().size();
    ASSERT_EQ(Send(), "OK") << charset << testing::PrintToString(ask.Asked);
    campaign().Reached.RazSent(list(), false);
    UseRouting(true);
    ASSERT_EQ(Send(), "OK") << charset << testing::PrintToString(ask.Asked);
    EXPECT_THAT(SentFlags(), Each("1"));
    const TRoutingSession *session = WaitForEnd();
    EXPECT_EQ(session->Recipients, people);
    EXPECT_EQ(session->Npai, 0);
    const std::vector<TMailServer::TMail> mails = server.Mails();
    ASSERT_EQ(mails.size(), before + 2 * people);
    const auto middle = mails.begin() + static_cast<ptrdiff_t>(before) + people;
    const auto direct = ByRecipient({middle - people, middle}), routed = ByRecipient({middle, mails.end()});
    ASSERT_EQ(direct.size(), routed.size());
    for (const auto &[address, message] : direct) ASSERT_EQ(routed.at(address), message) << charset;
  }
}
