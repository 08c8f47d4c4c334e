// How many personalised messages of 100 KB are built a second, beside encoding each anew, and how many rules
// of conditional content are judged a second.
#include "message/MsgBuilder.h"
#include "support/Seconds.h"
#include <cstdio>

namespace {

// The campaign has an accented name in its headers, a followed unsubscribe header, links with and
// without following and a field in each table, so that the different kinds of substitution take
// part in the measurement.
TMessageSnapshot Newsletter() {
  TMessageSnapshot campaign;
  campaign.HeaderLines = {{"From", "Boutique Élégance <shop@x.fr>"},
                          {"To", "{Prénom} <{Email}>"},
                          {"Subject", "{Prénom}, nos offres d'été"},
                          {"Date", "{$DATE}"},
                          {"Message-ID", "{$MESSAGE-ID}"},
                          {"Mime-Version", "1.0"},
                          {"List-Unsubscribe", "{$List-Unsubscribe}"}};
  campaign.Columns = {{"Email", ContentKind::Email},
                      {"Prénom", ContentKind::FirstName},
                      {"Ville", ContentKind::City},
                      {"MD5", ContentKind::Md5}};
  campaign.HasHtml = true;
  campaign.Purpose = BuildPurpose::Send;
  campaign.Tracking = {.Active = true, .CampaignId = "CID", .HitUrl = "http://hit/?", .UsbUrl = "http://usb/?"};
  campaign.Links.TrackedLinksClear(true);
  campaign.Html = "<html><body><p>Bonjour {Prénom},</p>\r\n";
  // The page grows until it passes 95,000 characters. Twenty addresses are registered over and
  // over, but only the first 20 rows link to them; the later rows use an address that isn't
  // registered. Every tenth row carries a longer run of plain text.
  for (int i = 0; campaign.Html.size() < 95'000; ++i) {
    const std::string link = "http://shop.x.fr/offer/" + std::to_string(i % 20);
    campaign.Links.AddTrackedLink(link, false);
    campaign.Html += "<table width=\"100%\"><tr><td><a href=\"" + (i < 20 ? link : "http://x.fr/") +
                     "\">Une offre à {Ville}</a></td></tr></table>\r\n" + std::string(i % 10 == 0 ? 1500 : 300, 'x') +
                     "\r\n";
  }
  campaign.Html += "</body></html>";
  campaign.Text = "Bonjour {Prénom}";
  return campaign;
}

} // namespace

int main() {
  constexpr int Messages = 100'000;
  // Preparing the campaign happens once and outside the measured time, so the figure is that of
  // filling in values alone; the message object is used again for each recipient.
  TMsgBuilder builder(Newsletter());
  TBuiltMessage message;
  size_t bytes = 0;
  const double building = Seconds([&] {
    for (int i = 0; i < Messages; ++i) {
      const std::string email = "person" + std::to_string(i) + "@example.org",
                        city = "Ville" + std::to_string(i % 1000);
      // The values stand in the order of the campaign's columns: address, first name, town and an
      // empty MD5. They are views, so email and city have to live until Substitute returns.
      const std::string_view fields[] = {email, "Zoé", city, ""};
      const TRecipient recipient{fields, i + 1};
      builder.Substitute(&recipient, message);
      bytes += message.Size();
    }
  });
  const std::string text = message.Text();
  constexpr int Encodings = 1000;
  const double encoding = Seconds([&] {
    for (int i = 0; i < Encodings; ++i) bytes += QuotedPrintable(text).size() & 1;
  });
  // The factor is the time of one encoding divided by the time of one message built: 10 ms against
  // 0.1 ms would print 100.
  std::printf(
      "%zu bytes a message in %zu pieces: %.0f built a second, %.1f times as many as when each is encoded anew\n",
      text.size(), message.Pieces().size(), Messages / building, encoding / Encodings / (building / Messages));

  TReferences references;
  for (int r = 0; r < 3; ++r) {
    references.Items.push_back({"r" + std::to_string(r), {}});
    std::vector<TRegle> rules;
    // Rules with even numbers ask for anything but Paris, odd ones for a text that contains vil,
    // so each reference is judged by both kinds.
    for (int i = 0; i < 5; ++i)
      rules.push_back({true, "Ville", i % 2 ? SeekKind::Contains : SeekKind::NotEqual, i % 2 ? "vil" : "Paris"});
    references.Items.back().Contents.push_back({"c", "", false, rules});
  }
  const TCompiledReferences compiled(references, {"Email", "Ville"});
  constexpr int Recipients = 100'000;
  int shown = 0;
  const double judging = Seconds([&] {
    for (int i = 0; i < Recipients; ++i)
      for (int r = 0; r < 3; ++r)
        shown += compiled.IsRefVisible(r, [](int) { return std::string_view("Villeneuve-lès-Avignon"); }) != nullptr;
  });
  // Five rules are counted for each content that is shown, so the figure holds only while the town
  // meets them all: 100,000 recipients with 3 references then make 1,500,000 rules. A town that
  // fails a rule would lower the count, not the time.
  std::printf("%d recipients, 3 references of 5 rules: %.2f s, %.0f rules a second\n", Recipients, judging,
              shown * 5 / judging);
}
