// Campaigns made by chance, each sent to five people in both ways: by a mail server and by the platform. Every mail is
// compared with one that a second, plain builder makes: it knows for each piece of the message what a person reads there.
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "message/DataLines.h"
#include "message/MsgBuilder.h"
#include "sending/MailRun.h"
#include "service/MergeMessage.h"
#include "shared/Loc.h"
#include "support/MailServer.h"
#include "support/TemporaryFolder.h"
#include <cstdlib>
#include <future>
#include <gmime/gmime.h>
#include <gmock/gmock.h>
#include <map>
#include <random>

namespace {

struct TPerson {
  std::string Email, Name, City;
};
// The addresses must differ, since mails are filed by them. The cities cover a match, a second
// match, the first one in small letters, an empty field and a city that no rule names; the accent
// in one name shows whether encodings survive.
const std::vector<TPerson> People = {{"ann@x.example", "Ann", "Cologne"},
                                     {"ben@x.example", "Ben", "Bonn"},
                                     {"zoe@x.example", "Zoé", "cologne"},
                                     {"dan@x.example", "Dan", ""},
                                     {"eve@x.example", "Eve", "Paris"}};

/// What stands in the message, and what a person reads there.
struct TPiece {
  std::string Written;
  // The expected text, worked out without the code under test.
  std::function<std::string(const TPerson &)> Read;
};

// The text is captured by value, because the piece outlives the argument.
TPiece Same(const std::string &text) {
  return {text, [text](const TPerson &) { return text; }};
}

// Wraps both sides alike and copies the piece, so the results can be nested and outlive their
// parts.
TPiece Around(const std::string &before, const TPiece &piece, const std::string &after) {
  return {before + piece.Written + after, [=](const TPerson &person) { return before + piece.Read(person) + after; }};
}

// These four stand before Pieces because Around copies them while that list is being built.
const TPiece Name = {"{First name}", [](const TPerson &person) { return person.Name; }};
const TPiece City = {"{City}", [](const TPerson &person) { return person.City; }};
// The rules below compare without regard to case, so Zoé from "cologne" is invited as Ann is. Dan
// and Eve match no rule and read nothing here.
const TPiece Near = {"{ref_near}", [](const TPerson &person) {
                       return person.City == "Cologne" || person.City == "cologne" ? "Come, " + person.Name + "!"
                              : person.City == "Bonn"                              ? std::string("Take the train.")
                                                                                   : std::string();
                     }};
// Inside a link the name must be percent-encoded as UTF-8: é becomes %C3%A9.
const TPiece NameInLink = {"{First name}",
                           [](const TPerson &person) { return person.Name == "Zoé" ? "Zo%C3%A9" : person.Name; }};

/// For the HTML version; those for all texts come first.
const std::vector<TPiece> Pieces = {Same("News. "),
                                    Same("{unknown} "),
                                    Around("Dear ", Name, ", "),
                                    Around("In ", City, "? "),
                                    Near,
                                    Around("<a href=\"http://shop.example/?n=", NameInLink, "\">Shop</a>"),
                                    Around("<!--[if mso]><b>", Name, "</b><![endif]-->"),
                                    Around("<!--[if !mso]><!-->", Name, "<!--<![endif]-->"),
                                    {"<!-- {First name} -->", [](const TPerson &) { return ""; }},
                                    Around("<style>p:after{content:\"", Name, "\"}</style>")};
// Counts the pieces at the head of the list that suit plain text. The first two read alike for
// everybody, and Some relies on that too, so a new piece must not be put among them without
// changing these numbers.
constexpr size_t PlainPieces = 5;

// Draws a whole campaign from its seed, writing the message and what it should read like side by
// side. The order of the draws decides what a seed yields: one more call of Chance changes what
// comes after it, and a reported seed then stands for another campaign.
struct TCampaignByChance {
  TMessageSnapshot Message;
  TPiece To, Subject, Html, Text;
  std::map<std::string, std::string> Files; // attached

  TCampaignByChance(unsigned seed, const std::string &folder) : random_(seed) {
    random_.discard(100); // the first ones of neighbouring seeds are alike
    isSame_ = Chance(3) == 0;
    Message.CampaignFolder = folder;
    Message.Columns = {{"Email", ContentKind::Email}, {"First name"}, {"City"}};
    const auto rule = [](const char *city) { return TRegle{true, "City", SeekKind::Equal, city}; };
    Message.References =
        std::make_shared<TReferences>(TReferences{{{"near",
                                                    {{"here", "Come, {First name}!", false, {rule("Cologne")}},
                                                     {"beside", "Take the train.", false, {rule("Bonn")}}}}}});
    // A campaign for everybody needs a fixed address here, since a personal To line would make
    // each mail different and nothing could be shared.
    To = isSame_ || Chance(2) ? Same("all@shop.example")
                              : TPiece{" <{Email}>", [](const TPerson &person) { return person.Email; }};
    Subject = isSame_ || Chance(2) ? Same("News") : Around("News for ", Name, "");
    Text = Some(PlainPieces);
    Message.HasHtml = Chance(3) != 0;
    Html = Some(Pieces.size());
    // Drawn for shared campaigns as well. Half of all campaigns have no signature, and half of the
    // signatures contain the name, which makes even an otherwise common message personal.
    const TPiece signature = Chance(2) ? Same("") : Around("Thank you", Chance(2) ? Same("") : Name, "!");
    Message.Text = Text.Written + "\r\n";
    Message.Html = "<html><body>" + Html.Written + "</body></html>";
    if (!signature.Written.empty()) {
      Message.Signature = {signature.Written, signature.Written};
      // Written may stay empty, as the message has taken its text above and just Read is needed
      // from here on. The initialised capture copies the old piece; a reference to Html would make
      // the new function call itself without end.
      Html = {"", [html = Html, signature](const TPerson &person) {
                return html.Read(person) + signature.Read(person) + "\r\n";
              }};
      Text = {"", [text = Text, signature](const TPerson &person) {
                return text.Read(person) + "\r\n" + signature.Read(person);
              }};
    }
    // Comes after the signature, which is expected inside the body.
    Html = Around("<html><body>", Html, "</body></html>");
    Message.HeaderLines = {{"From", "<shop@x.example>"}, {"To", To.Written}, {"Subject", Subject.Written}};
    Message.EightBitBodies = Chance(2) == 0;
    // An attachment goes out as it is, so its placeholder must reach the reader unfilled.
    if (Chance(3) == 0) Attach("a.txt", "For everybody: {First name}\r\n");
  }

private:
  // Takes the remainder of the raw number, so a seed gives the same campaign with any standard
  // library; the standard's distributions may differ between them.
  unsigned Chance(unsigned sides) { return unsigned(random_() % sides); }
  TPiece Some(size_t pieces) {
    TPiece all = Same("");
    // One to four pieces, and the same one may come twice. Each step captures copies of the chain
    // so far, not references to the loop's variables.
    for (unsigned left = 1 + Chance(4); left > 0; --left) {
      const TPiece &next = Pieces[Chance(isSame_ ? 2 : unsigned(pieces))];
      all = {all.Written + next.Written,
             [all, next](const TPerson &person) { return all.Read(person) + next.Read(person); }};
    }
    return all;
  }
  void Attach(const std::string &name, const std::string &text) {
    const std::string path = Message.CampaignFolder + CampaignFolder::Attached + name;
    WriteFile(path, text);
    Message.Attachments = {path};
    Files[name] = text;
  }
  std::mt19937 random_;
  bool isSame_ = false; // for everybody, but perhaps for its signature
};

/// A mail as its reader sees it.
struct TReadMail {
  std::string To, Subject, Html, Text;
  std::map<std::string, std::string> Files;
  bool operator==(const TReadMail &) const = default;
  friend void PrintTo(const TReadMail &mail, std::ostream *out) {
    *out << "To: " << mail.To << "\nSubject: " << mail.Subject << "\n" << mail.Text << "\n" << mail.Html;
  }
};

// How many line breaks close a text is nothing a reader sees, so they don't count in the
// comparison.
std::string Trimmed(std::string text) {
  while (text.ends_with('\n') || text.ends_with('\r')) text.pop_back();
  return text;
}

TReadMail Read(const std::string &mail) {
  GMimeStream *stream = g_mime_stream_mem_new_with_buffer(mail.data(), mail.size());
  GMimeParser *parser = g_mime_parser_new_with_stream(stream);
  GMimeMessage *message = g_mime_parser_construct_message(parser, nullptr);
  TReadMail read;
  char *to = internet_address_list_to_string(g_mime_message_get_to(message), nullptr, false);
  read.To = to ? to : "";
  g_free(to);
  read.Subject = g_mime_message_get_subject(message);
  GMimePartIter *place = g_mime_part_iter_new(g_mime_message_get_mime_part(message));
  do {
    GMimeObject *part = g_mime_part_iter_get_current(place);
    // In a do loop this jumps to the condition, so the iterator still moves on past containers
    // such as multiparts.
    if (!GMIME_IS_PART(part)) continue;
    GMimeStream *content = g_mime_stream_mem_new();
    // Writes the content decoded, so a body compares equal whether it travelled as 8 bit or in a
    // transfer encoding.
    g_mime_data_wrapper_write_to_stream(g_mime_part_get_content(GMIME_PART(part)), content);
    const GByteArray *bytes = g_mime_stream_mem_get_byte_array(GMIME_STREAM_MEM(content));
    // Copied now, because the bytes belong to the stream that is released below.
    const std::string text(reinterpret_cast<const char *>(bytes->data), bytes->len);
    const char *file = g_mime_part_get_filename(GMIME_PART(part));
    if (file) read.Files[file] = text;
    else if (g_mime_content_type_is_type(g_mime_object_get_content_type(part), "text", "html"))
      read.Html = Trimmed(text);
    else read.Text = Trimmed(text);
    g_object_unref(content);
  } while (g_mime_part_iter_next(place));
  g_mime_part_iter_free(place);
  for (gpointer object : {gpointer(message), gpointer(parser), gpointer(stream)}) g_object_unref(object);
  return read;
}

TReadMail Expected(const TCampaignByChance &campaign, const TPerson &person) {
  std::string text = campaign.Text.Read(person);
  // Where the reference is the whole text, its line vanishes with it for those it says nothing to.
  // With a signature Dan's text would read "\r\nThank you!"; the break is cut and "Thank you!"
  // remains.
  const bool hasOwnLine = campaign.Message.Text == Near.Written + "\r\n"; // which goes with its text
  if (hasOwnLine && text.starts_with("\r\n")) text.erase(0, 2);
  return {.To = campaign.To.Read(person),
          .Subject = campaign.Subject.Read(person),
          .Html = campaign.Message.HasHtml ? campaign.Html.Read(person) : "",
          .Text = Trimmed(text),
          .Files = campaign.Files};
}

/// By address; somebody who got two mails is missing.
using TMails = std::map<std::string, TReadMail>;

// Sends the campaign through a real run to a local server and files the mails by envelope address.
// The flag becomes true when one mail had several recipients, which shows that the run used a
// common message.
TMails ByMailServer(const TCampaignByChance &campaign, bool &isShared) {
  TMailServer server;
  TMailPlan plan;
  plan.CampaignFolder = campaign.Message.CampaignFolder;
  plan.Message = campaign.Message;
  std::string list = "Email\tFirst name\tCity\r\n";
  // The fields stand in the order of the message's columns.
  for (const TPerson &person : People) list += person.Email + "\t" + person.Name + "\t" + person.City + "\r\n";
  plan.Recipients.SetSplit('\t');
  plan.Recipients.LoadFromText(list);
  plan.Smtp.Server = "localhost";
  plan.Smtp.Port = server.Port();
  plan.Maximum = int(People.size());
  plan.IsTest = false;
  plan.WriteJournal = false;
  plan.Record = RecordPlacesOf(plan.CampaignFolder, NewRecordId());
  EXPECT_EQ(TMailRun(std::move(plan)).Run(), "OK");
  TMails mails;
  for (const TMailServer::TMail &mail : server.Mails()) {
    isShared |= mail.Recipients.size() > 1;
    for (const std::string &address : mail.Recipients)
      if (!mails.emplace(address, Read(mail.Text)).second) mails.erase(address);
  }
  return mails;
}

// Goes the other way round: the builder saves one message with its fields still open, TDataLines
// writes a line of data per person, and TMergeMessage fills the message from each line as the
// platform would.
TMails ByPlatform(const TCampaignByChance &campaign) {
  TMessageSnapshot message = campaign.Message;
  message.Mode = SendMode::Routing;
  const std::string recipients = message.CampaignFolder + "Recipients.txt", file = message.CampaignFolder + "all.eml";
  TMsgBuilder builder(message, {.Html = message.HasHtml, .RecipientsFile = recipients});
  const TDataLines lines(builder.Campaign(), builder.Usage(), '\t');
  std::vector<std::string> written(People.size());
  std::string text = lines.GetFirstLine() + "\r\n";
  for (size_t i = 0; i < People.size(); ++i) {
    const std::vector<std::string_view> fields = {People[i].Email, People[i].Name, People[i].City};
    lines.Getline({fields, int(i) + 1}, written[i]);
    text += written[i] + "\r\n";
  }
  WriteFile(recipients, text);
  builder.SaveToFile(file);
  TMergeMessage platform(file);
  // The names of the columns have to be known before a line can be filled in.
  platform.SetColumns(lines.GetFirstLine());
  TMails mails;
  TBuiltMessage filled;
  for (size_t i = 0; i < People.size(); ++i) {
    platform.Fill(written[i], filled);
    mails[People[i].Email] = Read(filled.Text());
  }
  return mails;
}

struct TSent {
  unsigned Seed;
  TMails Expected, Direct, Platform;
  bool IsShared = false;
};

// Each campaign has its own folder and server, so several can run side by side. The folders must
// exist before the campaign is made, since its constructor may write an attachment.
TSent SendBothWays(unsigned seed, const std::string &folder) {
  for (const char *part : {"Recipients/", "Html/", CampaignFolder::Attached}) ForcePath(folder + part);
  WriteFile(folder + CampaignFile::Html, ""); // else somebody has deleted the campaign
  const TCampaignByChance campaign(seed, folder);
  TSent sent{.Seed = seed};
  for (const TPerson &person : People) sent.Expected[person.Email] = Expected(campaign, person);
  sent.Direct = ByMailServer(campaign, sent.IsShared);
  sent.Platform = ByPlatform(campaign);
  return sent;
}

} // namespace

TEST(EveryMail, IsWhatThatPersonWasMeantToRead) {
  g_mime_init();
  SetLanguage("us");
  LoadLanguage();
  const TTemporaryFolder folder;
  const char *wanted = std::getenv("CAMPAIGNS"); // more of them than each test run has time for
  // Campaigns run in whole rounds of twenty with seeds from 1: a wish for 30 gives 40. Text that
  // isn't a number counts as 0, nothing runs, and the last check fails.
  const unsigned campaigns = wanted ? unsigned(std::atoi(wanted)) : 100, atOnce = 20;
  int shared = 0;
  for (unsigned done = 0; done < campaigns && !HasFailure(); done += atOnce) {
    std::vector<std::future<TSent>> sent; // runs mostly wait
    for (unsigned seed = done + 1; seed <= done + atOnce; ++seed)
      sent.push_back(std::async(std::launch::async, SendBothWays, seed, folder / (std::to_string(seed) + "/")));
    for (std::future<TSent> &each : sent) {
      const TSent campaign = each.get();
      shared += campaign.IsShared;
      for (const TPerson &person : People)
        for (const auto &[way, mails] :
             {std::pair("mail server", &campaign.Direct), {"platform", &campaign.Platform}}) {
          SCOPED_TRACE(testing::Message() << "campaign " << campaign.Seed << ", " << person.Email << ", " << way);
          // Stops here because at() below would throw for somebody who is missing.
          ASSERT_TRUE(mails->contains(person.Email));
          EXPECT_EQ(mails->at(person.Email), campaign.Expected.at(person.Email));
        }
    }
  }
  // With 100 campaigns more than five must have used a common message; otherwise the comparison
  // would hardly have touched that way of sending.
  EXPECT_GT(shared, int(campaigns / 20)) << "some have one message for all";
}
