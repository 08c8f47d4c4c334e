// The whole way of a followed campaign: registered at the online service, its messages built, read by a mail program
// that isn't ours, every link followed over the network, and the results fetched.
#include "base/Files.h"
#include "message/MsgBuilder.h"
#include "online/LinksList.h"
#include "online/LocalServers.h"
#include "online/TrackingActions.h"
#include "peers/ServiceClient.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "support/ScriptedAsk.h"
#include "support/TestFolders.h"
#include "support/WaitUntil.h"
#include "workspace/ScriptedDialogs.h"
#include "workspace/Workspace.h"
#include <cstdlib>
#include <gmock/gmock.h>
#include <map>
#include <sstream>

using namespace testing;

namespace {

struct TPerson {
  std::string email, name, town;
};

// The values collide with the syntax they are put into: "&", "#", "+", "%", "?" and ";" mean
// something in a URL, quotes could end an HTML attribute, "/" splits a path, "{Name}" as a town
// looks like a field, and "copy" and "lt" are names of HTML entities. One person has empty cells.
const std::vector<TPerson> people = {
    {"zoe@example.com", "Zoé & Co + #1", "Aix en Provence"},
    {"Max.Muster+news@example.com", "50% \"off\" = 'gut'?", "Köln/Süd"},
    {"o'neil@example.com", "a&b;c;d", "{Name}"},
    {"x@example.com", "", ""},
    {"y@example.com", "copy", "lt"},
};

// MakeCampaign stores it as a global variable and Filled expects it, so both sides change
// together.
const std::string offer = "A&B #1 + 2";

/// Name and address of the links; the names are their ids in the page.
const std::vector<std::pair<std::string, std::string>> links = {
    {"fields", "http://shop.example.com/{Town}/offer?n={Name}&price=5#top"},
    {"plain", "https://shop.example.com/a?b=1&copy=2"},
    {"variable", "http://shop.example.com/{*offer}?x=1"},
    {"whole", "http://shop.example.com/?who={Email}"},
    {"bye", "http://shop.example.com/bye?e={Email}"},
};

std::string Filled(const std::string &text, const TPerson &person) {
  std::string filled;
  for (size_t from = 0; from < text.size();) {
    // With no further "{", open becomes the size of the text: the rest is copied and the loop ends
    // before close is used.
    const size_t open = std::min(text.find('{', from), text.size()), close = text.find('}', open);
    filled += text.substr(from, open - from);
    if (open == text.size()) break;
    const std::string field = text.substr(open + 1, close - open - 1);
    filled += field == "*offer" ? offer : field == "Name" ? person.name : field == "Town" ? person.town : person.email;
    from = close + 1;
  }
  return filled;
}

/// The path is UTF-8 in every message; the charset of the message holds behind the "?".
std::string DecodedAddress(const std::string &address, const char *charset) {
  // The split comes before the decoding, since an encoded "?" would afterwards look like the start
  // of the query. Without a "?" the whole address counts as path.
  const size_t query = std::min(address.find('?'), address.size());
  return HTTPDecode(address.substr(0, query), true) +
         DecodeText(HTTPDecode(address.substr(query), true), GetCodepageFromCharset(charset));
}

} // namespace

// The parameters are the kind of unsubscribing, whether link separators are corrected, and the
// charset. A test calls MakeCampaign, Register and BuildMessages in this order: the campaign has
// to exist before its links are listed, and the messages need the tracking id that Register
// stores.
class FollowedCampaign : public TestWithParam<std::tuple<UnsubscribeKind, bool, const char *>> {
protected:
  FollowedCampaign() : settings(disk / "settings") {
    settings.Write("\\Paths", "AppData", disk / "data/");
    service.LetIn(disk / "data/");
    // The workspace is optional so that it can be built here, after the path of its data is
    // written; as a plain member it would be built before this body runs.
    workspace.emplace(settings, ask, dialogs);
    TCheats cheats;
    cheats.Activated = true;
    cheats.Addresses["~qvservice"] = service.ProgramsUrl() + "/qv/account";
    TLocalServers::AllowInTests(service.RecipientsUrl());
    cheats.ApplyCheatsHosts();
  }
  // The redirected hosts outlive the constructor's local cheats, so default ones are applied for
  // the next test.
  ~FollowedCampaign() override { TCheats().ApplyCheatsHosts(); }

  void MakeCampaign(UnsubscribeKind kind, bool correctSeparator, const char *charset) {
    TCampaign &campaign = workspace->Campaign;
    workspace->Options.CorrectHTMLLinksSep = campaign.Content.CorrectHtmlLinksSep = correctSeparator;
    campaign.Content.SetProjectCharset(charset);
    std::string html = "<html><body>";
    for (const auto &[name, url] : links) { // people write their quotes as they like
      const std::string quote = name == "fields" ? "'" : name == "whole" ? "" : "\"";
      // The quotes differ on purpose: single for "fields", whose name value may hold a single
      // quote itself, none for "whole", double for the others. "&amp;" keeps a mail program from
      // reading "&copy" in "plain" as an entity.
      html += "<a id=" + name + " href=" + quote + Replace(url, "&", "&amp;") + quote + ">{Name}</a>";
    }
    campaign.Content.SetSource(html + "</body></html>");
    // Takes the last entry of the links, which has to remain "bye", as the test expects the
    // unsubscribe page under that name.
    campaign.Content.Change(
        [&](TMessageRecords &message) { message.Links.UnsubscribeTrackedLink(links.back().second, true); });
    // The columns stand in the order in which BuildMessages lists the fields of a person: email,
    // name, town.
    campaign.Recipients.InsertColumn(-1, FieldType::Str, ContentKind::Email, "Email");
    campaign.Recipients.InsertColumn(-1, FieldType::Str, ContentKind::LastName, "Name");
    campaign.Recipients.InsertColumn(-1, FieldType::Str, ContentKind::City, "Town");
    campaign.ChangePreferences([&](TCampaignPreferences &settings) {
      settings.GlobalVars = {"offer=" + offer};
      settings.Tracking.UnsubscribeKind = static_cast<int>(kind);
      settings.Tracking.UnsubscribeAdmin = "shop@example.com";
    });
  }

  // Turns a request with a callback into a plain call: start gets the callback, and the wait goes
  // on until it has stored an answer. The checks are EXPECT, because ASSERT can't be used in a
  // function that returns a value.
  TTrackingAnswer Await(const std::function<TJobHandle(TTrackingActions::TOnEnd)> &start) {
    std::optional<TTrackingAnswer> answer;
    const TJobHandle request = start([&](const TTrackingAnswer &told) { answer = told; });
    EXPECT_TRUE(WaitUntil([&] { return answer.has_value(); }));
    EXPECT_EQ(answer->Result, TrackingResult::Done) << answer->LastStatus << answer->LastErrorText;
    return *answer;
  }

  /// As before a send: the campaign gets its session, then the service its links.
  void Register() {
    TTrackingActions &tracking = workspace->Tracking;
    Await([&](auto onEnd) { return tracking.CheckRegister({.KindOfRequest = KindOfRequest::Session}, onEnd); });
    // The id has to be in the preferences before the snapshots for the links list and the messages
    // are taken; the test also fetches the results by it.
    workspace->Campaign.ChangePreferences(
        [&](TCampaignPreferences &settings) { settings.Tracking.Id = workspace->Account.CampaignID; });
    const TUrlParts results = ParseURL(workspace->Account.GetUrl);
    const std::string list = CalcLinksStream(workspace->Snapshot(BuildPurpose::Send));
    const TTrackingAnswer posted = Await([&](auto onEnd) {
      return tracking.HttpPost({.Host = results.Host,
                                .Port = results.Port,
                                .Path = "/qv/ev",
                                .Body = std::make_shared<std::istringstream>(list)},
                               onEnd);
    });
    ASSERT_THAT(posted.AnswerText, StartsWith("LinksList Saved"));
  }

  static TPerson Person(int number) {
    TPerson person = people[static_cast<size_t>(number) % people.size()];
    person.email = std::to_string(number) + person.email;
    return person;
  }

  void BuildMessages(int count) {
    ForcePath(disk / "mail/");
    TMsgBuilder builder(workspace->Snapshot(BuildPurpose::Send));
    for (int i = 0; i < count; ++i) {
      const TPerson person = Person(i);
      // These are views into person, which therefore has to live until the text is built.
      const std::string_view fields[] = {person.email, person.name, person.town};
      const TRecipient recipient{fields, i + 1};
      WriteFile(disk / ("mail/" + std::to_string(i) + ".eml"), builder.Text(&recipient));
    }
  }

  // Members are destroyed in reverse order: the workspace goes before the settings, ask and
  // dialogs it was given, and the folder goes last.
  TTemporaryFolder disk;
  const TServicePeer service;
  TSettings settings;
  TScriptedAsk ask;
  TScriptedDialogs dialogs;
  std::optional<TWorkspace> workspace;
};

TEST_P(FollowedCampaign, EveryClickCountsForItsRecipientAndLeadsToItsPage) {
  const auto &[kind, correctSeparator, charset] = GetParam();
  const char *wanted = std::getenv("RECIPIENTS");
  // Without RECIPIENTS each of the five people gets one message; a larger number goes round the
  // list again.
  const int count = wanted ? std::atoi(wanted) : static_cast<int>(people.size());
  MakeCampaign(kind, correctSeparator, charset);
  Register();
  BuildMessages(count);
  const std::string followed = disk / "followed";
  ASSERT_EQ(std::system(("python3 '" + TestData("follow_links.py") + "' '" + disk.Path() + "mail' " +
                         service.RecipientsUrl() + " > '" + followed + "'")
                            .c_str()),
            0);

  const bool hasHeader = kind != UnsubscribeKind::None;
  const bool servicePage = kind == UnsubscribeKind::Service || kind == UnsubscribeKind::ServiceConfirmed;
  const TTrackedLinks &tracked = workspace->Campaign.Content.Links;
  std::map<std::string, int> expected;
  size_t lines = 0;
  for (const std::string &line : ParseTokens(ReadFile(followed), "\n")) {
    const std::vector<std::string> fields = StringToList(line, '\t');
    ASSERT_EQ(fields.size(), 4u) << line;
    const TPerson person = Person(std::atoi(fields[0].c_str()));
    // The link in the header is the same unsubscribe link as "bye" in the page, so both count
    // under one id.
    const std::string name = fields[1] == "header" ? "bye" : fields[1];
    int32_t id = TTrackedLinks::OpeningId;
    if (name == "picture") {
      EXPECT_EQ(fields[3], "GIF");
    } else {
      const std::string url =
          std::find_if(links.begin(), links.end(), [&](const auto &link) { return link.first == name; })->second;
      // Looked up with its fields unfilled, so one id holds for all recipients.
      id = tracked.Find(url)->LinkId;
      // With the service's kinds the unsubscribe link ends on a page that names the recipient and
      // the shop's address; otherwise it leads to the filled address like any other link.
      if (name == "bye" && servicePage)
        EXPECT_THAT(fields[3], AllOf(HasSubstr(person.email), HasSubstr("shop@example.com"))) << line;
      else EXPECT_EQ(DecodedAddress(fields[3], charset), Filled(url, person)) << line;
    }
    ++expected[std::to_string(id) + " " + lowercaseStringToMd5(person.email)];
    ++lines;
  }
  // Five links, the picture and perhaps the header: five messages give 35 lines, or 30 with
  // UnsubscribeKind::None.
  EXPECT_EQ(lines, static_cast<size_t>(count) * (links.size() + 1 + hasHeader));

  // Comparing whole maps finds lost, doubled and wrongly assigned clicks alike. With a header
  // link, "bye" stands at 2 for each recipient.
  std::map<std::string, int> counted;
  for (const std::string &line : FetchResults(service, workspace->Campaign.Preferences.Tracking.Id)) {
    const std::vector<std::string> fields = StringToList(line, '\t');
    ++counted[fields.at(2) + " " + fields.at(1)];
  }
  EXPECT_TRUE(counted == expected) << PrintToString(counted).substr(0, 2000) << "\n"
                                   << PrintToString(expected).substr(0, 2000);
}

// Each kind but None runs with both separator settings, and Own and Service also with both
// charsets, in which "é" and "ö" are different bytes.
INSTANTIATE_TEST_SUITE_P(Kinds, FollowedCampaign,
                         Values(std::tuple(UnsubscribeKind::Own, true, "UTF-8"),
                                std::tuple(UnsubscribeKind::Own, false, "iso-8859-1"),
                                std::tuple(UnsubscribeKind::Service, true, "iso-8859-1"),
                                std::tuple(UnsubscribeKind::Service, false, "UTF-8"),
                                std::tuple(UnsubscribeKind::ServiceConfirmed, true, "UTF-8"),
                                std::tuple(UnsubscribeKind::ServiceConfirmed, false, "UTF-8"),
                                std::tuple(UnsubscribeKind::None, true, "UTF-8")));
