// What the platform fills in is what the program would have sent itself, byte for byte but for ids, dates and boundaries.
#include "service/MergeMessage.h"
#include "base/Files.h"
#include "message/DataLines.h"
#include "message/MsgBuilder.h"
#include "shared/Strings.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>
#include <regex>

namespace {

// Both messages are built separately, so these parts differ by nature. The boundary is replaced in
// the header and in the body alike, and the date up to the end of its line.
std::string WithoutIds(std::string message) {
  message = std::regex_replace(message, std::regex("----=_Part_[0-9_.]+"), "BOUNDARY");
  message = std::regex_replace(message, std::regex("Message-ID: <[^>]*>"), "Message-ID: <>");
  return std::regex_replace(message, std::regex("Date: [^\r]*"), "Date:");
}

/// `word`: in letters that the charset has.
TMessageSnapshot Campaign(const std::string &charset, const std::string &word) {
  // One campaign that brings the difficult cases together: fields in headers, text, links and
  // references, square brackets beside them, and names with letters outside ASCII.
  TMessageSnapshot campaign;
  campaign.Charset = charset;
  campaign.HeaderLines = {{"From", "Boutique [" + word + "] <shop@x.fr>"},
                          {"To", "{Prénom} <{Email}>"},
                          {"Subject", "[Promo] {Prénom}, {ref_offre} -{Remise}"},
                          {"Date", "{$DATE}"},
                          {"Mime-Version", "1.0"},
                          {"Organization", word + " [Nord] {Ville}"},
                          {"List-Unsubscribe", "{$List-Unsubscribe}"}};
  campaign.Columns = {{"Email", ContentKind::Email},
                      {"Prénom", ContentKind::FirstName},
                      {"MD5", ContentKind::Md5},
                      {"Ville", ContentKind::City},
                      {"Remise"},
                      {"Page", ContentKind::Url}};
  // "offre" has one text for Paris and one for elsewhere, and the second contains {ref_fin}, so a
  // reference is also filled inside another one.
  campaign.References = std::make_shared<TReferences>(
      TReferences{{{"offre",
                    {{"Paris", "{Ville} [20 %]", false, {{true, "Ville", SeekKind::Equal, "Paris"}}},
                     {"autre part", word + "{ref_fin}", false, {{true, "Ville", SeekKind::NotEqual, "Paris"}}}}},
                   {"fin", {{"x", "FIN", false, {{true, "Prénom", SeekKind::Contains, "o"}}}}}}});
  // The lone dot would end a mail in SMTP if it were sent as it is. Beside it stand an equals sign
  // at a line end, fields inside a link and a field that no column has.
  campaign.Text = "Bonjour {Prénom} [de] {Ville}=\r\n.\r\n{ref_offre} http://a.fr/?v={Ville}&p={Prénom} {unknown} "
                  "{$calclng} [{Remise}]\r\n";
  campaign.HasHtml = true;
  campaign.Html = "<html><body><p>{Prénom} {ref_offre}</p><a href=\"http://a.fr/?n={Prénom}&m={Email}\">a</a>"
                  "<a href=\"{Page}\">[b]</a><a href=\"http://b.fr/{Ville}/{ref_fin}\">{Remise}</a>"
                  "<a href=\"http://bye.fr/\">bye</a><a href='http://c.fr/?{md5}'>é</a></body></html>";
  campaign.Purpose = BuildPurpose::Send;
  campaign.Tracking = {
      .Active = true, .CampaignId = "CID", .HitUrl = "http://hit/qv/ev?", .UsbUrl = "http://hit/qv/ub?"};
  campaign.Tracking.UsbAdmin = "adm@x.fr";
  campaign.Tracking.UsbKind = UnsubscribeKind::Service;
  campaign.Links.TrackedLinksClear(true);
  // These two addresses are written exactly as in the links of the HTML above.
  campaign.Links.AddTrackedLink("http://a.fr/?n={Prénom}&m={Email}", false);
  campaign.Links.AddTrackedLink("http://bye.fr/", true);
  campaign.Signature = {"<b>[Shop]</b>", "[Shop] {Ville}"};
  return campaign;
}

// The values follow the order of Columns. They hold what may break an encoding: quotes,
// backslashes, a name too long for one header line, empty fields, letters that the charset lacks,
// and a value "{Ville}" that has to stay as it is instead of being filled in again.
const std::vector<std::vector<std::string_view>> People = {
    {"zoe@x.fr", "Zoé", "abcdefghijklmnopqrst/+", "Paris", "\"5\\7\"=", "http://p.fr/?a=1&b=2"},
    {"jo+tag@x.fr", "Jo", "", "Łódź", "50 %", "http://p.fr/a b"},
    {"o'b=1@x.fr", "François-Xavier Montmorency-Beauregard de la Tour d'Auvergne", "", "Aix & Nice", "[x]", "%!a&b"},
    {"d@x.fr", "", "", "Москва", "<i>", ""},
    {"e@x.fr", "東京太郎", "", "paris", "{Ville}", "page"}};

} // namespace

TEST(MergeMessage, GivesWhatADirectSendGives) {
  const TTemporaryFolder folder;
  for (const auto &[charset, word] :
       {std::pair("UTF-8", "été"), {"iso-8859-1", "été"}, {"windows-1251", "лето"}, {"iso-2022-jp", "東京屋"}}) {
    TMessageSnapshot campaign = Campaign(charset, word);
    // Just the direct message gets this header from the campaign. It is taken out again before the
    // second builder is made, and WithoutIds evens out the ids themselves.
    campaign.HeaderLines.emplace_back("Message-ID", "{$message-id}");
    TMsgBuilder direct(campaign);
    campaign.HeaderLines.pop_back();
    campaign.Mode = SendMode::Routing;
    campaign.Tracking.HitUrl = "http://before.example.com/mail/qv/ev?"; // the service moves while it waits
    campaign.Tracking.UsbUrl = "http://before.example.com/mail/qv/ub?";
    const std::string recipients = folder / "Recipients.txt", file = folder / "PowerMTA.eml";
    TMsgBuilder builder(campaign, {.RecipientsFile = recipients});
    // The lines depend on what the builder uses of the columns, so the builder has to exist first.
    const TDataLines lines(campaign, builder.Usage(), '\t');
    std::vector<std::string> written(People.size());
    std::string text = lines.GetFirstLine() + "\r\n";
    for (size_t i = 0; i < People.size(); ++i) {
      lines.Getline({People[i], static_cast<int>(i) + 1}, written[i]);
      text += written[i] + "\r\n";
    }
    // The recipients travel inside the merge file: ExtractRecipients has to give back exactly this
    // text.
    WriteFile(recipients, text);
    builder.SaveToFile(file);

    TMergeMessage platform(file, {"http://before.example.com/mail", "http://hit"});
    platform.ExtractRecipients(folder / "out.txt");
    EXPECT_EQ(ReadFile(folder / "out.txt"), text);
    // The first line names the columns, by which Fill finds the fields of each line after it.
    platform.SetColumns(lines.GetFirstLine());
    EXPECT_EQ(platform.Sender(), "shop@x.fr");
    // Reused for each person, so anything left over from the one before would show in the
    // comparison.
    TBuiltMessage message;
    for (size_t i = 0; i < People.size(); ++i) {
      const TRecipient recipient{People[i], static_cast<int>(i) + 1};
      platform.Fill(written[i], message);
      EXPECT_EQ(WithoutIds(message.Text()), WithoutIds(direct.Text(&recipient))) << charset << written[i];
    }
  }
}
