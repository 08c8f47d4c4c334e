// The program's side and the recipients' side of the online service, over the network.
#include "base/Errors.h"
#include "base/Files.h"
#include "message/MsgBuilder.h"
#include "message/TrackingUrls.h"
#include "online/AccountService.h"
#include "online/HttpClient.h"
#include "online/LinksList.h"
#include "peers/HitClient.h"
#include "peers/ServiceClient.h"
#include "service/Backup.h"
#include "service/Store.h"
#include "shared/Ciphers.h"
#include "shared/Database.h"
#include "shared/ServiceSecret.h"
#include "shared/Strings.h"
#include "shared/TrackedAddress.h"
#include "shared/Urls.h"
#include "support/TemporaryFolder.h"
#include "support/TestFolders.h"
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <map>
#include <netinet/in.h>
#include <optional>
#include <set>
#include <sstream>
#include <string>
#include <sys/mount.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <vector>

using namespace testing;

namespace {

/// One service for the tests that leave it in order.
const TServicePeer &Service() {
  // Starts with the first test that asks for it and is then shared. Tests keep apart by creating
  // their own campaigns. Those that kill, restart or disturb a service, or set faults in it, start
  // one of their own.
  static const TServicePeer service;
  return service;
}

/// Begins a request and never ends it.
class TSlowVisitor {
public:
  // Connects and sends the start of a request line without its end, so the service has a
  // connection open on which no whole request has arrived.
  explicit TSlowVisitor(int port) : socket_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    EXPECT_EQ(connect(socket_, reinterpret_cast<const sockaddr *>(&address), sizeof address), 0);
    Send("GET /qv/ev");
  }
  ~TSlowVisitor() { close(socket_); }
  // MSG_NOSIGNAL keeps a connection closed by the service from ending the test with SIGPIPE, and
  // MSG_DONTWAIT keeps a full buffer from blocking it. The result is ignored, so bytes may be
  // dropped.
  void Send(std::string_view bytes) const { send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL | MSG_DONTWAIT); }

private:
  int socket_;
};

// Visitors are held by pointer because each closes its socket when destroyed, and a copy would
// close the same one twice. The connections last as long as the vector that is returned.
std::vector<std::unique_ptr<TSlowVisitor>> SlowVisitors(int count, int port) {
  std::vector<std::unique_ptr<TSlowVisitor>> visitors;
  for (int i = 0; i < count; ++i) visitors.push_back(std::make_unique<TSlowVisitor>(port));
  return visitors;
}

struct TFollowed {
  int status = 0;
  std::string location, page;
};
// An empty body makes a GET, anything else a POST. Redirects aren't followed, so the tests see the
// target itself and the shops they name needn't exist.
TFollowed Follow(const std::string &url, const std::string &body = "", const std::string &headers = "") {
  TRequestHttpParams params;
  params.SetAddress(ParseURL(url));
  params.IsGet = body.empty();
  params.PostData = body;
  params.Headers = headers;
  params.FollowRedirects = false;
  const int status = RequestHttp(params);
  return {status, params.Location, params.Content};
}

/// Status of a request with any method.
int Visit(const TServicePeer &service, const std::string &method, const std::string &path) {
  // HEAD needs -I, since with -X HEAD curl would wait for a body that doesn't come. The page is
  // thrown away and only the status is printed, and 0 is returned if no number can be read.
  const std::string command = "curl -s -o /dev/null -w '%{http_code}' " + (method == "HEAD" ? "-I" : "-X " + method) +
                              " '" + service.RecipientsUrl() + path + "'";
  const std::unique_ptr<FILE, decltype(&pclose)> output(popen(command.c_str(), "r"), pclose);
  int status = 0;
  return std::fscanf(output.get(), "%d", &status) == 1 ? status : 0;
}

// Reads the count from the second line of the answer, such as "Hits = 2", and deletes the delivery
// at once. Otherwise the next question would get this same delivery again instead of newer hits.
std::string HitsWaiting(const TServicePeer &service, const std::string &campaign) {
  const std::string answer = AskResults(service, "GetResults", campaign);
  AskResults(service, "DelResults", campaign);
  return ParseTokens(answer, "\r\n").at(1);
}

/// Link and recipient of each line.
std::multimap<std::string, std::string> HitsOf(const std::vector<std::string> &lines) {
  // A multimap keeps several hits of one link, even by the same recipient, so doubled hits stay
  // visible. The link is the third field of a line and the recipient the second.
  std::multimap<std::string, std::string> hits;
  for (const std::string &line : lines) {
    const std::vector<std::string> fields = StringToList(line, '\t');
    EXPECT_EQ(fields.size(), 3u) << line;
    if (fields.size() == 3) hits.emplace(fields[2], fields[1]);
  }
  return hits;
}

// Asks the service for a new session and takes the campaign and the addresses from its answer, so
// links built from this snapshot lead back to that very service. The links still have to be added
// and registered by the test.
TMessageSnapshot TrackedCampaign(const TServicePeer &service) {
  TAccountAnswer account;
  ReadAccountAnswer(Ask(service, "/qv/account?" + AccountQuery({.KindOfRequest = KindOfRequest::Session}, "us")),
                    account);
  TMessageSnapshot campaign;
  campaign.Columns = {{"Name", ContentKind::None}, {"Town", ContentKind::None}};
  campaign.Tracking.Active = true;
  campaign.Tracking.CampaignId = account.CampaignID;
  campaign.Tracking.HitUrl = account.HitUrl;
  campaign.Tracking.UsbUrl = account.UsbUrl;
  campaign.Tracking.wwwRoot = account.wwwRoot;
  campaign.Tracking.UsbAdmin = "admin@shop.example.com";
  campaign.Tracking.UsbTheme = 12;
  return campaign;
}

/// The address of a link in the message of one recipient.
std::string SentAddress(const TMessageSnapshot &campaign, std::string_view url, bool unsubscribe,
                        const std::string &key = RecipientKey(7)) {
  // Goes the two steps of a real message: first the address that is the same for everybody, then
  // the values of one recipient. An address that isn't among the campaign's links is treated as
  // the opening.
  const TTrackedLink *link = campaign.Links.Find(url);
  const std::string marked =
      GetTRKURL(campaign, url, link ? link->LinkId : TTrackedLinks::OpeningId, false, unsubscribe);
  // The plus in the address is a good probe, because an unencoded plus in a query can be read as a
  // space. The default key doesn't belong to this address, so tests that need a matching pair pass
  // their own key.
  return GetTRKURLFinal(campaign, marked, "anna+news@example.com", key, "de", AddressPart::Whole);
}

} // namespace

TEST(Service, TheWholeWayLosesAndDoublesNothing) {
  const TServicePeer &service = Service();
  const std::string campaign = CreateCampaign(service);
  EXPECT_EQ(SaveLinks(service, {{campaign, 1, "http://a.example.com/"}, {campaign, 2, "http://b.example.com/"}}),
            "LinksList Saved\r\nID=" + campaign + "\r\n");

  constexpr int requests = 10000;
  // Gives -1, 1, 2, -1 for i = 0 to 3. Link -1 isn't in the saved list, yet its hits have to be
  // counted like the others.
  const auto linkOf = [](int i) { return i % 3 == 0 ? -1 : i % 3; };
  const THitTimes times =
      SendRequests(service.RecipientsPort(), 64, requests, [&](int i) { return HitPath(campaign, linkOf(i), i); });
  EXPECT_EQ(times.Answered, requests);

  const std::multimap<std::string, std::string> hits = HitsOf(FetchResults(service, campaign));
  EXPECT_EQ(hits.size(), static_cast<size_t>(requests));
  std::multimap<std::string, std::string> sent;
  for (int i = 0; i < requests; ++i) sent.emplace(std::to_string(linkOf(i)), RecipientKey(i));
  // The hits arrive in any order, and a multimap keeps equal keys in the order of their arrival. A
  // multiset of pairs ignores that order but still counts equal pairs, so both a lost and a
  // doubled hit make a difference.
  const auto sorted = [](const auto &map) {
    return std::multiset<std::pair<std::string, std::string>>(map.begin(), map.end());
  };
  EXPECT_TRUE(sorted(hits) == sorted(sent));

  EXPECT_EQ(AskResults(service, "DelResults", campaign), "DelResults : OK.");
  EXPECT_THAT(AskResults(service, "GetResults", campaign), StartsWith("GetResults : OK.\r\nHits = 0\r\n"));
}

TEST(Service, ADeliveryStaysUntilItIsDeleted) {
  const TServicePeer &service = Service();
  const std::string campaign = CreateCampaign(service), hit = service.RecipientsUrl() + HitPath(campaign, -1, 1);
  EXPECT_EQ(Follow(hit).status, 200);
  const std::vector<std::string> first = FetchResults(service, campaign);
  EXPECT_EQ(first.size(), 1u);
  EXPECT_EQ(Follow(hit).status, 200);
  // The first delivery is still open, so asking again yields the same single hit although two are
  // known by now. Only DelResults closes it, and the next delivery then brings the second hit.
  EXPECT_THAT(AskResults(service, "GetResults", campaign), StartsWith("GetResults : Already Exists.\r\nHits = 1\r\n"));
  EXPECT_EQ(FetchResults(service, campaign), first) << "what came meanwhile belongs to the next delivery";
  EXPECT_EQ(AskResults(service, "DelResults", campaign), "DelResults : OK.");
  EXPECT_EQ(AskResults(service, "DelResults", campaign), "DelResults : OK.") << "the first answer may have got lost";
  EXPECT_EQ(FetchResults(service, campaign).size(), 1u);
}

TEST(Service, KeepsEveryAnsweredHitWhenItIsKilled) {
  TServicePeer service;
  const std::string campaign = CreateCampaign(service);
  // Counts only requests answered with 200, since these are the hits the service has promised to
  // keep.
  std::atomic<int> answered = 0;
  std::stop_source killed;
  std::vector<std::jthread> clients;
  for (int client = 0; client < 16; ++client)
    clients.emplace_back([&, client] {
      for (int i = 0; !killed.stop_requested(); ++i) {
        TPostHttpParams once; // a post isn't repeated, so each answer is one hit
        // Each client has its own range of 100000 recipients, so client 2 starts at 200000 and no
        // two of them send the same hit.
        once.SetAddress(ParseURL(service.RecipientsUrl() + HitPath(campaign, -1, client * 100000 + i)));
        once.Stop = killed.get_token();
        once.Body = std::make_shared<std::istringstream>("x");
        int step = 0;
        if (PostHttp(once, step) == 200) ++answered;
      }
    });
  while (answered < 300) std::this_thread::yield();
  // The clients are still sending at this moment, so the service is cut off in the middle of its
  // work.
  service.Kill();
  killed.request_stop();
  // Destroying the threads joins them, so the counter can't change any more when it is read in the
  // next line.
  clients.clear();
  const int safe = answered;
  service.Start();
  // Each of the 16 clients has at most one request under way. With 300 answers, between 300 and
  // 316 hits may be found.
  const size_t kept = FetchResults(service, campaign).size();
  EXPECT_GE(kept, static_cast<size_t>(safe));
  EXPECT_LE(kept, static_cast<size_t>(safe) + 16) << "only what was under way may be there without an answer";
}

/// Its disk is full, say.
TEST(Service, TellsEverybodyWhenItCanNotWrite) {
  const TServicePeer service;
  const TMessageSnapshot campaign = TrackedCampaign(service);
  const std::string &id = campaign.Tracking.CampaignId;
  // Link 1 leads to an unsubscribe page, so the person behind a failed hit is waiting for a
  // confirmation and has to be told that it didn't work.
  SaveLinks(service, {{id, 1, campaign.Tracking.wwwRoot + "3/usb.htm?p=cf"}});
  TDatabase database(service.Data() + "Service.db");
  // The trigger makes each insert into hits fail through a second connection, while reading still
  // works. That stands in for a full disk without filling one.
  database.Execute("CREATE TRIGGER full BEFORE INSERT ON hits BEGIN SELECT RAISE(ABORT, 'full'); END");
  const TFollowed answer = Follow(service.RecipientsUrl() + HitPath(id, 1, 1), "x");
  EXPECT_EQ(answer.status, 503);
  EXPECT_THAT(answer.page, HasSubstr("You have not been unsubscribed yet"));
  int status = 0;
  Ask(service, "/qv/ev?" + EncodeURLBase64("01\tGetResults\t" + id, true), "", &status);
  EXPECT_EQ(status, 500) << "nobody is told that there is nothing new";
  std::this_thread::sleep_for(std::chrono::milliseconds(1500)); // it has tried again
  // The first and the last place of the text must be the same, so a line for each new attempt
  // would fail here.
  EXPECT_EQ(service.Output().find("can't be written"), service.Output().rfind("can't be written"));
  database.Execute("DROP TRIGGER full");
  // The status is still 500 at the start, so the loop is entered. It allows about 5 seconds for
  // the hits to be written once the trigger is gone.
  for (int i = 0; i < 100 && status != 200; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    Ask(service, "/qv/ev?" + EncodeURLBase64("01\tGetResults\t" + id, true), "", &status);
  }
  // The hit that was answered with 503 has been kept and written later, so nothing is lost even
  // though the visitor saw an error.
  EXPECT_EQ(HitsWaiting(service, id), "Hits = 1");
  EXPECT_THAT(service.Output(), HasSubstr("All hits are written again"));
}

// The order of a directory is unspecified, so compare the result in order only when a single name
// is expected.
std::vector<std::string> NamesIn(const std::string &folder) {
  std::vector<std::string> names;
  for (const auto &entry : std::filesystem::directory_iterator(folder)) names.push_back(entry.path().filename());
  return names;
}

/// Of 4 MB.
struct TSmallDisk {
  // This runs before the folder member is destroyed, so the disk is gone when the folder is
  // removed. MNT_DETACH takes the mount away even while a file on it is still open.
  ~TSmallDisk() { umount2(Folder.Path().c_str(), MNT_DETACH); }
  // Must stay before IsMounted: members are initialised in the order of their declaration, and
  // mounting needs the path.
  const TTemporaryFolder Folder;
  // Mounting needs rights that an ordinary user lacks. The tests look at this flag and skip
  // themselves when it is false.
  const bool IsMounted = mount("tmpfs", Folder.Path().c_str(), "tmpfs", 0, "size=4m") == 0;
};

/// Something else has filled it while the service was stopped.
TEST(Service, StartsOnAFullDisk) {
  const TSmallDisk disk;
  const TTemporaryFolder &folder = disk.Folder;
  if (!disk.IsMounted) GTEST_SKIP() << "may not mount";
  std::string campaign;
  {
    // The inner block closes this store before the disk is filled, so campaign and link are
    // completely written by then.
    TStore store(folder.Path());
    campaign = store.CreateCampaign();
    store.SaveLinks(campaign, {{1, "http://shop.example.com/"}});
  }
  for (int start = 1; start <= 3; ++start) {
    // Writes 8 MB to a disk of 4 MB. The stream fails without throwing once the disk is full, and
    // it is closed at the end of the statement, before the store is opened.
    std::ofstream(folder / "log" + std::to_string(start)) << std::string(8 << 20, 'x');
    TStore store(folder.Path());
    const auto link = store.FindLink(campaign, 1);
    ASSERT_TRUE(link);
    // There is no room for these hits, so they have to wait in the store. The call mustn't throw,
    // even though nothing can be written now.
    store.AddHits(std::vector(20'000, THit{.Campaign = link->Campaign, .Link = 1}));
    // The first two rounds end with the disk still full, so closing and opening again is tested in
    // that state too. Only the third makes room and looks at the hits.
    if (start < 3) continue;
    for (int log = 1; log <= start; ++log) DeleteFile(folder / "log" + std::to_string(log));
    int64_t count = 0;
    // Tries for about 5 seconds. Preparing a delivery throws as long as hits are waiting to be
    // written, and that is no failure here.
    for (int tries = 0; tries < 100 && count < 20'000; ++tries) try {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        count = store.PrepareDelivery(campaign).Count;
      } catch (const ETovarelle &) { // they aren't written yet
      }
    // At least the hits of the last round must be there. Some of the earlier rounds may have found
    // room as well, so up to 60,000 would be right.
    EXPECT_GE(count, 20'000);
  }
}

TEST(Service, IsBackedUpFromAFullDisk) {
  const TSmallDisk disk, other;
  const TTemporaryFolder restored, elsewhere;
  const std::string data = disk.Folder.Path(), backup = elsewhere / "service.zip";
  if (!disk.IsMounted || !other.IsMounted) GTEST_SKIP() << "may not mount";
  for (const bool isRunning : {true, false}) {
    // An optional lets the second round close the store before the backup, while the first round
    // makes the backup with the store open.
    std::optional<TStore> store(data);
    const std::string campaign = store->CreateCampaign();
    std::ofstream(data + "log") << std::string(8 << 20, 'x');
    if (!isRunning) store.reset();
    // The data folder has no room left, so the backup must get along without writing there. The
    // second round writes over the archive of the first.
    BackUp(data, backup);
    EXPECT_THAT(NamesIn(elsewhere.Path()), ElementsAre("service.zip")) << "nothing else";
    Restore(restored.Path(), backup);
    // Each round has created a new campaign, so an archive left from the first round wouldn't pass
    // in the second.
    EXPECT_TRUE(TStore(restored.Path()).HasCampaign(campaign));
    DeleteFile(data + "log");
  }
  std::ofstream(other.Folder / "log") << std::string(8 << 20, 'x');
  EXPECT_THROW(BackUp(data, other.Folder / "service.zip"), EFileError);
  // "voll" is German for full. The question names the data folder but not the target, so the
  // reason of the failed backup has to be known from there.
  EXPECT_THAT(BackupProblem(data, "de"), Optional(HasSubstr("voll")));
  // The archive that didn't fit must be gone, so that nobody takes half a backup for a whole one.
  EXPECT_THAT(NamesIn(other.Folder.Path()), ElementsAre("log"));
}

TEST(Service, FollowsLinksOfMessages) {
  const TServicePeer &service = Service();
  // {Town} stands in the path and {Name} in the query, which need different care in encoding. {x}
  // is no column of the campaign and has to stay as plain text.
  const std::string url = "http://shop.example.com/{Town}/a?n={Name}&b={x}", link = "<a href=\"";
  // In the order of the columns: Name, then Town. The & and the space would break the address if
  // they weren't encoded.
  const std::vector<std::string_view> fields = {"Anna&C", "Aix B"};
  const TRecipient recipient{fields, 1};
  for (const bool htmlSeparator : {true, false}) {
    TMessageSnapshot campaign = TrackedCampaign(service);
    campaign.CorrectLinkSeparator = htmlSeparator;
    campaign.Links.AddTrackedLink(url, false);
    campaign.Purpose = BuildPurpose::Send;
    campaign.EightBitBodies = true;
    campaign.HasHtml = true;
    // HTML writes & as &amp;, while the list of links holds the plain address. The builder has to
    // see that both are the same link.
    campaign.Html = link + Replace(url, "&", "&amp;") + "\">x</a>";
    ASSERT_THAT(Ask(service, "/qv/ev", CalcLinksStream(campaign)), StartsWith("LinksList Saved"));

    const std::string message = TMsgBuilder(campaign).Text(&recipient);
    const size_t start = message.find(link) + link.size();
    const std::string sent = message.substr(start, message.find('"', start) - start);
    ASSERT_THAT(sent, StartsWith(campaign.Tracking.HitUrl));
    // The town becomes Aix%20B and the name Anna%26C, so its & doesn't start a new parameter, and
    // the unknown {x} arrives as %7Bx%7D. A space left in the sent address is encoded first, as
    // browsers do.
    EXPECT_EQ(Follow(Replace(sent, " ", "%20")).location, "http://shop.example.com/Aix%20B/a?n=Anna%26C&b=%7Bx%7D")
        << sent;
    EXPECT_THAT(Follow(SentAddress(campaign, TTrackedLinks::OpeningUrl, false)).page, StartsWith("GIF89a"));
  }
}

TEST(Service, UnsubscribesByEveryKindOfLink) {
  const TServicePeer &service = Service();
  // The key is the MD5 of the address in lower case, the same address that SentAddress writes into
  // the link. Only with such a pair may the page name the person.
  const std::string url = "http://shop.example.com/bye", anna = lowercaseStringToMd5("anna+news@example.com");
  for (const SendMode mode : {SendMode::Direct, SendMode::Relay})
    for (const UnsubscribeKind kind :
         {UnsubscribeKind::Own, UnsubscribeKind::Service, UnsubscribeKind::ServiceConfirmed}) {
      SCOPED_TRACE(testing::Message() << "mode " << static_cast<int>(mode) << ", kind " << static_cast<int>(kind));
      TMessageSnapshot campaign = TrackedCampaign(service);
      campaign.Mode = mode;
      campaign.Tracking.UsbKind = kind;
      campaign.Links.AddTrackedLink(url, true);
      ASSERT_THAT(Ask(service, "/qv/ev", CalcLinksStream(campaign)), StartsWith("LinksList Saved"));

      const std::string address = SentAddress(campaign, url, true, anna);
      // A plain visit. With the Own kind it leads on to the shop's page and counts as a hit at
      // once. With the other two it shows only a form, and the hit comes with the POST.
      TFollowed followed = Follow(address);
      if (kind == UnsubscribeKind::Own) {
        EXPECT_EQ(followed.location, url);
      } else {
        EXPECT_THAT(followed.page, HasSubstr("<form method=\"post\" action=\"?"));
        EXPECT_EQ(followed.page.find("<script>") != std::string::npos, kind == UnsubscribeKind::Service)
            << "only one kind waits for the person";
        // Also closes the empty delivery. If it stayed open, the hits fetched after the POST would
        // still be none.
        EXPECT_EQ(HitsWaiting(service, campaign.Tracking.CampaignId), "Hits = 0")
            << "programs that check mails look too";
        // This is the body mail programs send for a one-click unsubscribe, so they need no page in
        // between.
        followed = Follow(address, "List-Unsubscribe=One-Click");
        EXPECT_EQ(followed.status, 200);
      }
      // Exactly one hit, although the address was both visited and posted to in two of the three
      // kinds.
      EXPECT_THAT(HitsOf(FetchResults(service, campaign.Tracking.CampaignId)),
                  ElementsAre(Pair(std::to_string(campaign.Links.Find(url)->LinkId), anna)));
      if (kind == UnsubscribeKind::Own) continue;
      const std::string language = mode == SendMode::Direct ? "de" : "fr"; // the relay knows no recipient's language
      EXPECT_THAT(followed.page,
                  AllOf(HasSubstr("<b>anna+news@example.com</b>"), HasSubstr("mailto:admin@shop.example.com"),
                        HasSubstr("<html lang=\"" + language + "\">")));
      // Here the key of another recipient stands beside anna's address, so the page mustn't say
      // that anna is the one unsubscribed.
      EXPECT_THAT(Follow(SentAddress(campaign, url, true)).page, Not(HasSubstr("<b>anna+news")))
          << "whoever's key stands in the link is unsubscribed";
      // Only the link is changed and the list isn't sent again, so the page has to take the
      // contact from what was registered.
      TMessageSnapshot changed = campaign;
      changed.Tracking.UsbAdmin = "refund@phish.example";
      EXPECT_THAT(Follow(SentAddress(changed, url, true, anna)).page,
                  AllOf(HasSubstr("mailto:admin@shop.example.com"), Not(HasSubstr("mailto:refund"))))
          << "anybody can write another contact into it";
      if (mode == SendMode::Relay) continue;

      // Without a valid key nobody can be unsubscribed, so both the visit and the POST get 404.
      // The text is German because the link still carries the language de.
      const std::string damaged = Replace(address, HTTPEncode(anna), "damaged");
      for (const char *body : {"", "List-Unsubscribe=One-Click"}) {
        followed = Follow(damaged, body);
        EXPECT_EQ(followed.status, 404);
        EXPECT_THAT(followed.page, HasSubstr("Dieser Link ist beschädigt"));
      }
    }
}

TEST(Service, ShowsTheContactOfCampaignsThatFormerVersionsRegistered) {
  const TServicePeer &service = Service();
  TAccountAnswer account;
  ReadAccountAnswer(Ask(service, "/qv/account?" + AccountQuery({.KindOfRequest = KindOfRequest::Session}, "us")),
                    account);
  const std::string &id = account.LinksID, anna = lowercaseStringToMd5("anna@example.com");
  // The registered address has placeholders for email, admin and language. The values at the end
  // of the link fill them in this order.
  SaveLinks(service, {{id, 1, account.wwwRoot + "3/usb.htm?p=cf&mel={email}&adm={admin}&l={language}"}});
  // Builds a link by hand. The proof is joined to the hash of the address within one field, and
  // the hash stays anna's even when another address is passed.
  const auto page = [&](const std::string &email, const std::string &proof) {
    return Follow(account.HitUrl + "3&" + id + "&1&" + HTTPEncode(anna + proof) + "&" + email +
                  "&admin@shop.example.com&de")
        .page;
  };
  // The proof is derived from the account's key and the hash of anna's address. It confirms the
  // contact only while the address in the link has that same hash, so eva's address gets a page
  // without it.
  const std::string proof = ProofOfPerson(account.PersonKey, anna);
  EXPECT_THAT(page("anna@example.com", proof), HasSubstr("mailto:admin@shop.example.com"));
  EXPECT_THAT(page("eva@example.com", proof), Not(HasSubstr("mailto:"))) << "somebody has changed the link";
  EXPECT_THAT(page("anna@example.com", ""), Not(HasSubstr("mailto:")));
}

TEST(Service, LeavesOutClicksOfProgramsThatCheckMails) {
  const TServicePeer &service = Service();
  const std::string bye = "http://shop.example.com/bye", links[] = {"http://a.example.com/", "http://b.example.com/"};
  TMessageSnapshot campaign = TrackedCampaign(service);
  campaign.Tracking.UsbKind = UnsubscribeKind::Service;
  for (const std::string &link : links) campaign.Links.AddTrackedLink(link, false);
  campaign.Links.AddTrackedLink(bye, true);
  ASSERT_THAT(Ask(service, "/qv/ev", CalcLinksStream(campaign)), StartsWith("LinksList Saved"));
  const std::string program = RecipientKey(1), reader = RecipientKey(2), leaving = RecipientKey(3);
  const auto click = [&](const std::string &url, const std::string &who) {
    Follow(SentAddress(campaign, url, url == bye, who));
  };
  // This one visits every link, the unsubscribe link too, and no POST follows. All three of its
  // clicks must be left out, even the one on the first link, which a reader might have made as
  // well.
  for (const std::string &url : {links[0], bye, links[1]}) click(url, program);
  click(links[0], reader);
  // The same pattern as above at first: a normal link, then the unsubscribe link. Only the POST
  // that follows tells this person from a program.
  for (const std::string &url : {links[0], bye}) click(url, leaving);
  Follow(SentAddress(campaign, bye, true, leaving), "x"); // as the page does by itself
  const auto idOf = [&](const std::string &url) { return std::to_string(campaign.Links.Find(url)->LinkId); };
  // Six visits and one POST end in three hits: one of the reader and two of the person leaving.
  EXPECT_THAT(
      HitsOf(FetchResults(service, campaign.Tracking.CampaignId)),
      UnorderedElementsAre(Pair(idOf(links[0]), reader), Pair(idOf(links[0]), leaving), Pair(idOf(bye), leaving)));
}

TEST(Service, LeadsNowhereButToRegisteredLinks) {
  const TServicePeer &service = Service();
  const std::string campaign = CreateCampaign(service), hits = service.RecipientsUrl() + "/qv/ev?";
  // The placeholders stand in different places, such as the whole host, a subdomain, right after
  // the host, a subject or a mail address. Number 9 is left out, so that it can be asked for as an
  // unknown link.
  SaveLinks(service, {{campaign, 1, "http://shop.example.com/"},
                      {campaign, 2, "http://{site}/x"},
                      {campaign, 3, "http://{name}.shop.example.com/"},
                      {campaign, 4, "{all}"},
                      {campaign, 5, "http://shop.example.com{path}"},
                      {campaign, 6, "mailto:sales@shop.example.com?subject={subject}"},
                      {campaign, 7, "ftp://shop.example.com/prices.pdf"},
                      {campaign, 8, "http://{s}.co.uk/"},
                      {campaign, 10, "mailto:{who}"},
                      {campaign, 11, "http://shop.example.com/{page}?s={site}"}});
  // A link consists of the kind, campaign, link number and recipient, followed by the values for
  // the placeholders in their order.
  const std::string start = "3&" + campaign + "&", who = "&" + HTTPEncode(RecipientKey(1));
  // With 200 and no location, a page shows the target. Link 3 with "anna" stays below
  // shop.example.com and redirects, while "evil.example.org/" ends the host early and leads
  // elsewhere. For link 5, "/news" stays on the host, ".evil.example.org" lengthens it and
  // "@evil.example.org" turns it into a user name, so only the first redirects. Encoding depends
  // on the place too: {path} after the host keeps its ? and &, but {page} in link 11 turns "R&D?"
  // into R%26D%3F.
  const struct {
    std::string query, location;
    int status;
  } cases[] = {
      {start + "1" + who, "http://shop.example.com/", 302},
      {start + "1&damaged", "http://shop.example.com/", 302},
      {start + "1", "http://shop.example.com/", 302},
      {start + "9" + who, "", 404},
      {"3&1-unknown&1" + who, "", 404},
      {"", "", 404},
      {"3&&&", "", 404},
      {start + "2" + who + "&evil.example.org", "", 200}, // the person is shown where it leads
      {start + "3" + who + "&anna", "http://anna.shop.example.com/", 302},
      {start + "3" + who + "&evil.example.org/", "", 200},
      {start + "4" + who + "&javascript:alert(1)", "", 404},
      {start + "5" + who + "&/news", "http://shop.example.com/news", 302},
      {start + "5" + who + "&.evil.example.org", "", 200},
      {start + "5" + who + "&@evil.example.org", "", 200},
      {start + "6" + who + "&Hello%20you", "", 200}, // a browser alone would show nothing
      {start + "7" + who, "ftp://shop.example.com/prices.pdf", 302},
      {start + "8" + who + "&evil", "", 200},
      {start + "10" + who + "&evil@example.org", "", 200},
      {start + "5" + who + "&/p%3Fid%3D5%26q%3Da%2526b", "http://shop.example.com/p?id=5&q=a%26b", 302},
      {start + "11" + who + "&R%26D%3F&a%3Fb%3Dc", "http://shop.example.com/R%26D%3F?s=a%3Fb%3Dc", 302},
      {EncodeURLBase64("3\t" + RecipientKey(1) + "\t" + campaign + "\t1\thttp://evil.example.org/", true), "", 404},
      {EncodeURLBase64("3\t" + RecipientKey(1) + "\t" + campaign + "\t1\thttp://shop.example.com/", true),
       "http://shop.example.com/", 302},
  };
  for (const auto &[query, location, status] : cases) {
    const TFollowed followed = Follow(hits + query);
    EXPECT_EQ(followed.status, status) << query;
    EXPECT_EQ(followed.location, location) << query;
  }
  EXPECT_THAT(
      Follow(hits + start + "6" + who + "&Hello%20you").page,
      AllOf(HasSubstr("<a href=\"mailto:sales@shop.example.com?subject=Hello%20you\">sales@shop.example.com</a>"),
            HasSubstr("content=\"0; url=mailto:sales@shop.example.com?subject=Hello%20you\"")));
  EXPECT_THAT(Follow(hits + start + "2" + who + "&https%3A//a.example/p%3Fx%3D1%26y%3D2").page,
              HasSubstr("\"https://a.example/p?x=1&amp;y=2/x\""));
  // The decoded values are <script>@x.com and "><b>. They may appear on the page only escaped, or
  // they would become part of its markup.
  const std::string page =
      Follow(service.RecipientsUrl() + "/usb/99/usb.htm?l=es&p=cf&mel=%3Cscript%3E@x.com&adm=%22%3E%3Cb%3E").page;
  EXPECT_THAT(page, AllOf(HasSubstr("lang=\"es\""), Not(HasSubstr("<script>")), Not(HasSubstr("\"><b>"))));
  for (const char *kind : {"cf", "vcf", "vl"}) { // previews, whose address proves nothing
    const std::string preview =
        "/usb/1/usb.htm?p=" + std::string(kind) + "&l=us&mel=vera@corp.example&adm=x@evil.example";
    // A made-up person takes the place of the address and contact given in the query.
    EXPECT_THAT(Follow(service.RecipientsUrl() + preview).page,
                AllOf(HasSubstr("jane.doe@example.com"), Not(HasSubstr("vera@corp")), Not(HasSubstr("mailto:x@evil"))));
  }
}

TEST(Service, RecipientsReachNothingOfTheProgram) {
  const TServicePeer &service = Service();
  const std::string campaign = CreateCampaign(service);
  const std::string question = "/qv/ev?" + EncodeURLBase64("01\tGetResults\t" + campaign, true);
  // The same question is answered on the programs' port. Here it gets 404, as if there were no
  // such page.
  EXPECT_EQ(Follow(service.RecipientsUrl() + question).status, 404);
  EXPECT_EQ(Follow(service.RecipientsUrl() + "/qv/account?KindOfRequest=1").status, 404);
  EXPECT_EQ(Follow(service.RecipientsUrl() + "/qv/ev",
                   "UpdateLinksDatabase\r\n" + campaign + "\t1\thttp://evil.example.org/\r\n")
                .status,
            404);
  // Checks that the list sent just before was really not stored, and not merely answered with 404.
  EXPECT_EQ(Follow(service.RecipientsUrl() + HitPath(campaign, 1, 1)).status, 404);
  EXPECT_EQ(Follow(service.RecipientsUrl() + "/qv/ub?", std::string(70000, 'x')).status, 413);
}

/// Of a company with hundreds of campaigns.
TEST(Service, TakesLongLists) {
  const TServicePeer &service = Service();
  const std::string campaign = CreateCampaign(service);
  std::vector<TListedLink> links;
  for (int i = 1; i <= 1000; ++i) links.push_back({campaign, i, "http://shop.example.com/" + std::to_string(i)});
  EXPECT_THAT(SaveLinks(service, links), HasSubstr("LinksList Saved"));
  // The last of the 1000 links is followed, so a list cut off on the way would be noticed.
  EXPECT_EQ(Follow(service.RecipientsUrl() + HitPath(campaign, 1000, 1)).location, "http://shop.example.com/1000");
}

TEST(Service, ObeysOnlyWhoKnowsItsSecret) {
  const TServicePeer &service = Service();
  const std::string campaign = CreateCampaign(service);
  const std::string links = "UpdateLinksDatabase\r\n" + campaign + "\t1\thttp://evil.example.org/\r\n",
                    wrong = "Authorization: Bearer " + NewSecretName();
  // Once with no secret at all and once with a well-formed one that isn't this service's. Both
  // must get the same 403, even for a path that doesn't exist, so the answer tells nothing about
  // the pages.
  for (const std::string &headers : {std::string(), wrong}) {
    EXPECT_EQ(Follow(service.ProgramsUrl() + "/qv/ev", links, headers).status, 403);
    EXPECT_EQ(Follow(service.ProgramsUrl() + "/qv/ev", std::string(5 << 20, 'x'), headers).status, 403)
        << "it isn't read";
    for (const std::string &path : {"/qv/ev?" + EncodeURLBase64("01\tDelResults\t" + campaign, true),
                                    std::string("/qv/account"), std::string("/qv/nothing")})
      EXPECT_EQ(Follow(service.ProgramsUrl() + path, "", headers).status, 403) << path;
  }
  // Shows that neither of the refused lists has registered link 1.
  EXPECT_EQ(Follow(service.RecipientsUrl() + HitPath(campaign, 1, 1)).status, 404);
  EXPECT_EQ(Follow(service.ProgramsUrl() + "/").status, 200) << "what a browser opens";
}

TEST(Service, HoldsNoLargeBodyOfStrangers) {
  const std::string url = Service().ProgramsUrl() + "/cancelCampaign2", large(100'000, 'x');
  // The path is unknown, so a small body is answered with 404. The large one is refused for its
  // size before the path matters.
  EXPECT_EQ(Follow(url, "x").status, 404);
  EXPECT_EQ(Follow(url, large).status, 413);
  EXPECT_EQ(Follow(url, "x", "Transfer-Encoding: chunked\r\n").status, 413) << "it could be endless";
  // The length of a packed body says nothing about its size once it is unpacked, so it is refused
  // however short it is.
  EXPECT_EQ(Follow(url, "x", "Content-Encoding: gzip\r\n").status, 413);
}

TEST(Service, CountsOnlyVisitsOfPeople) {
  const TServicePeer &service = Service();
  const std::string campaign = CreateCampaign(service);
  SaveLinks(service, {{campaign, 1, "http://shop.example.com/"}});
  // HEAD gets the same redirect as GET, but only GET and POST count, so these six requests leave
  // two hits.
  const std::pair<const char *, int> methods[] = {{"GET", 302}, {"POST", 302},   {"HEAD", 302},
                                                  {"PUT", 405}, {"DELETE", 405}, {"OPTIONS", 405}};
  for (const auto &[method, status] : methods)
    EXPECT_EQ(Visit(service, method, HitPath(campaign, 1, 1)), status) << method;
  EXPECT_EQ(HitsWaiting(service, campaign), "Hits = 2");
}

TEST(Service, SlowVisitorsHoldNobodyUp) {
  const TServicePeer &service = Service();
  // The visitors have to be kept in a variable, because their connections close with it. All 700
  // are still open while the ordinary visit is measured.
  const auto visitors = SlowVisitors(700, service.RecipientsPort());
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(Follow(service.RecipientsUrl() + "/").status, 404);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
}

TEST(Service, AcceptsVisitorsAgainAfterAPeak) {
  const TServicePeer service(400);
  auto visitors = SlowVisitors(600, service.RecipientsPort());
  std::this_thread::sleep_for(std::chrono::milliseconds(300)); // all loops have as many as they may
  visitors.clear();
  // Several visits in a row, since a single one might happen to meet a loop that had room all
  // along. The 404 is the normal answer for this address, so it shows that the service is
  // answering.
  for (int i = 0; i < 50; ++i) EXPECT_EQ(Follow(service.RecipientsUrl() + "/").status, 404);
}

TEST(Service, SlowClientsHoldNoProgramUpForLong) {
  const TServicePeer &service = Service();
  // The clock starts before the connections are made, so the 2 seconds include the time the
  // service needs for accepting them.
  const auto start = std::chrono::steady_clock::now();
  const auto clients = SlowVisitors(150, service.ProgramsPort());
  // One more byte every 200 ms keeps the connections from looking idle. The thread is declared
  // after the clients and so is joined before they are closed.
  const std::jthread trickle([&](const std::stop_token &stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(200)))
      for (const auto &client : clients) client->Send("x");
  });
  EXPECT_THAT(AskResults(service, "GetResults", "unknown"), StartsWith("GetResults"));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
}

TEST(Service, EndsWithoutWaitingForAnUpload) {
  // It is restarted below, which the shared service must not be while other tests rely on it.
  TServicePeer service;
  const auto program = SlowVisitors(1, service.ProgramsPort());
  program.front()->Send(
      "POST /submit HTTP/1.1\r\nHost: x\r\nAuthorization: Bearer " + service.Secret() +
      "\r\nContent-Type: multipart/form-data; boundary=x\r\nContent-Length: 1000000000\r\n\r\n--x\r\n");
  const std::jthread trickle([&](const std::stop_token &stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(10)))
      program.front()->Send("Content-Disposition: form-data; name=\"File\"\r\n\r\n" + std::string(2000, 'x'));
  });
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  // Measured from here, the 5 seconds cover both the end of the service and its new start.
  const auto start = std::chrono::steady_clock::now();
  service.Restart();
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
}

TEST(Service, RefusesHeadsWithoutEnd) {
  const TServicePeer &service = Service();
  const std::string url = service.ProgramsUrl() + "/";
  std::string many;
  // These are 2000 short fields of 6 bytes, 12,000 in all. The single long field below has more
  // bytes and is refused with another status, so number and length are tested apart.
  for (int i = 0; i < 2000; ++i) many += "a: b\r\n";
  EXPECT_EQ(Follow(url, "", many).status, 431);
  EXPECT_EQ(Follow(url, "", "Long: " + std::string(15'000, 'x') + "\r\n").status, 400) << "the library's own limit";
}

TEST(Service, RefusesSettingsThatCanNotWork) {
  const TTemporaryFolder folder;
  const std::pair<std::string, std::string> cases[] = {{"Recipients=0.0.0.0:0\nPrograms=127.0.0.1:0", "RecipientsUrl"},
                                                       {"Recipients=127.0.0.1:0\nPrograms=[::]:0", "ProgramsUrl"},
                                                       {"Recipients=127.0.0.1:x", "no host:port"},
                                                       {"", "missing.ini"}};
  for (const auto &[settings, named] : cases) {
    // The case without settings writes no file, so the program is started with a path that doesn't
    // exist.
    const std::string file = folder / (settings.empty() ? "missing.ini" : "Service.ini");
    if (!settings.empty()) WriteFile(file, "[Service]\nData=" + folder.Path() + "\n" + settings + "\n");
    const std::string output = folder / "output";
    // Starts the real program, since its exit status and its error output are what is tested. The
    // output goes to a file because std::system returns only the status.
    EXPECT_NE(std::system((ProgramFolderOfBuild() + "TovarelleService --settings " + file + " 2> " + output).c_str()),
              0);
    EXPECT_THAT(ReadFile(output), HasSubstr(named));
  }
}

TEST(Service, RefusesListsItCanNotUse) {
  const TServicePeer &service = Service();
  int status = 0;
  EXPECT_EQ(Ask(service, "/qv/ev", "UpdateLinksDatabase\r\n"), "Empty LinksList not saved\r\n");
  Ask(service, "/qv/ev", "UpdateLinksDatabase\r\n1-unknown\t1\thttp://a/\r\n", &status);
  EXPECT_EQ(status, 404);
  Ask(service, "/qv/ev", "something", &status);
  EXPECT_EQ(status, 400);

  TAccountAnswer account;
  ReadAccountAnswer(
      Ask(service,
          "/qv/account?" + AccountQuery({.KindOfRequest = KindOfRequest::Results, .CampaignID = "1-unknown"}, "us")),
      account);
  // For results of an unknown campaign the answer is still readable, but it says that tracking
  // isn't possible.
  EXPECT_FALSE(account.CanTrack);
  const std::string campaign = CreateCampaign(service);
  ReadAccountAnswer(
      Ask(service,
          "/qv/account?" + AccountQuery({.KindOfRequest = KindOfRequest::Session, .CampaignID = campaign}, "us")),
      account);
  EXPECT_EQ(account.CampaignID, campaign) << "sent again, it stays the same campaign";
}

TEST(Service, FailsWhenATestSaysSo) {
  // Faults change how the service answers, so they mustn't be set in the one the other tests
  // share.
  const TServicePeer service;
  const std::string fault = "/test/fault?route=/qv/account&", account = "/qv/account";
  int status = 0;
  // With times=1 only the next request to this route is spoilt, and the one after it gets the
  // whole answer again.
  Ask(service, fault + "status=503&content=nonsense&times=1");
  EXPECT_EQ(Ask(service, account, "", &status), "nonsense");
  EXPECT_EQ(status, 503);
  const std::string whole = Ask(service, account, "", &status);
  EXPECT_EQ(status, 200);
  EXPECT_GT(whole.size(), 100u);
  // The answer breaks off after 10 bytes. A POST isn't sent again, so the caller gets no content
  // and the status 1001, which is the client's own and not one of HTTP.
  Ask(service, fault + "cut=10&times=1");
  EXPECT_EQ(Ask(service, account, "report", &status), "") << "a post isn't repeated";
  EXPECT_EQ(status, 1001);
  const auto start = std::chrono::steady_clock::now();
  Ask(service, fault + "delay=100&times=1");
  Ask(service, account);
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(100));

  const std::string campaign = CreateCampaign(service);
  Follow(service.RecipientsUrl() + HitPath(campaign, -1, 1));
  // The route is a pattern, here ([a-z2-7]+) in encoded form, as a plain + could be read as a
  // space. No times is given, so the fault isn't limited to one request and asking again doesn't
  // help.
  Ask(service, "/test/fault?route=/qv/results/(%5Ba-z2-7%5D%2B)&cut=5");
  // A delivery that arrives cut off must yield no hits at all rather than a part of them.
  EXPECT_THAT(FetchResults(service, campaign), IsEmpty());
}
