// The example campaign as if it had been sent to many people, with hits that fade as days go by.
#pragma once
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "reports/ResultsMerge.h"
#include "shared/Ciphers.h"
#include "shared/Html.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"
#include <random>
#include <string>

/// As a shop has them.
inline void AddLinks(TMessageContent &message, int count) {
  std::string links;
  for (int i = 0; i < count; ++i) {
    const std::string url = "https://www.shop.example/garden/spring-2024/garden-furniture/article-" +
                            std::to_string(1000 + i) + ".html?colour=green&size=large&utm_source=newsletter";
    links += "<p><a href=\"" + HtmlToText(url) + "\">Garden chair number " + std::to_string(i) + "</a></p>";
    message.Change([&](TMessageRecords &records) { records.Links.AddTrackedLink(url, false); });
  }
  // The links go in together before the end of the body. A source without "</body>" stays as it
  // is, though the links are tracked.
  message.SetSource(Replace(message.GetSource(), "</body>", links + "</body>"));
}

// Writes the list and the hits straight into the folder of the example campaign and loads it anew.
// The fixed seed makes the same hits on each run, so results can be compared.
inline void OpenClickedExample(TWorkspace &workspace, int people, int moreLinks = 0) {
  const std::string folder = workspace.Folders.Campaigns + Loc("qsDemoCampaign") + "/";
  std::mt19937 random(7);
  const auto chance = [&](double share) { return std::uniform_real_distribution<>()(random) < share; };
  const TDateTime sent(2024, 9, 12, 8, 0); // UTC
  workspace.Campaigns.LoadCampaign(folder);
  TCampaign &campaign = workspace.Campaign;
  AddLinks(campaign.Content, moreLinks);
  std::vector<int32_t> links;
  for (const TTrackedLink &link : campaign.Content.Links.Items())
    if (link.LinkId != TTrackedLinks::OpeningId && link.Tracked) links.push_back(link.LinkId);

  std::string list = "Email\r\n", hits;
  for (int person = 0; person < people; ++person) {
    const std::string address = "person" + std::to_string(person) + "@example.com";
    list += address + "\r\n";
    const auto hit = [&](int32_t link) {
      // Times after the sending fade with a mean of 2000 minutes, about 33 hours.
      const auto minutes = static_cast<int64_t>(std::exponential_distribution<>(1 / 2000.0)(random));
      hits += FormatDateTime("yyyymmddhhnn", IncMinute(sent, minutes)) + "\t" + lowercaseStringToMd5(address) + "\t" +
              std::to_string(link) + "\r\n";
    };
    if (chance(0.45)) hit(TTrackedLinks::OpeningId);
    // The first link is clicked by 12 percent, the second by 6, the third by 4, and so on.
    for (size_t link = 0; link < links.size(); ++link)
      if (chance(0.12 / double(link + 1))) hit(links[link]);
  }
  WriteFile(folder + CampaignFile::Recipients, list);
  DeleteFile(folder + CampaignFile::RecipientColumns);
  ForcePath(folder + "Tracking/");
  WriteFile(folder + ResultsFile::Delivered, hits);
  // The added links are only in memory. Marked as unchanged, the campaign is loaded again without
  // them, which is why they are added a second time below.
  campaign.SetDirty(false);
  workspace.Campaigns.LoadCampaign(folder);
  AddLinks(campaign.Content, moreLinks);
  campaign.Reached.RazSent(campaign.Recipients, true);
  campaign.ChangePreferences([&](TCampaignPreferences &preferences) {
    // The campaign keeps the start in local time, while the hits above are stamped in UTC.
    preferences.StartSendCmp = FormatDateTime("yyyymmddhhnn", UTCToLocal(sent));
  });
}
