/*
 * Goes on collecting unsubscriptions for campaigns from a list of its own, kept in the blacklists
 * folder, so that it needn't read the campaign's folder again. RememberGone copies the message
 * ids, links and rules there; HearGone sends the list to the service, merges the hits that come
 * back and notes the last number heard for each campaign. Both change the list by loading,
 * altering and saving it under one lock.
 */
#include "reports/GoneCampaigns.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "online/NetworkJobs.h"
#include "reports/LinkCounters.h"
#include "reports/Unsubscribed.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <mutex>

namespace {

constexpr const char *fileName = "GoneCampaigns.txt";
constexpr size_t most = 1000; // the latest

struct TGone {
  TFormerMessage Message;
  // Not reckoned with: the service's number is stored and sent back as text, and "0" stands until
  // one is heard.
  std::string LastHit = "0";
  TUnsubscribeRules Rules;
};
using TGones = std::vector<TGone>;

std::mutex changing;

std::string Joined(const std::vector<int32_t> &links) {
  std::string text;
  for (const int32_t link : links) text += (text.empty() ? "" : ",") + std::to_string(link);
  return text;
}

std::vector<int32_t> ReadLinks(std::string_view text) {
  std::vector<int32_t> links;
  for (const std::string &link : ParseTokens(text, ",")) links.push_back(static_cast<int32_t>(converttoint(link)));
  return links;
}

TGones Load(const std::string &folder) {
  TGones gones;
  const std::string text = Replace(ReadFileIfExists(folder + fileName).value_or(""), "\r", "");
  for (const std::string &line : StringToList(text, '\n')) {
    // In order: id, last number, "1" for rules by click, unsubscribing links, other links, then
    // the blacklists, so five fields are a line without blacklists.
    const std::vector<std::string> fields = StringToList(line, '\t');
    if (fields.size() < 5 || fields[0].empty()) continue;
    gones.push_back({.Message = {fields[0], ReadLinks(fields[3]), ReadLinks(fields[4])},
                     .LastHit = fields[1],
                     .Rules = {{fields.begin() + 5, fields.end()}, fields[2] == "1"}});
  }
  return gones;
}

void Save(const std::string &folder, const TGones &gones) {
  std::string text;
  // Cuts at the front, where the oldest are: of 1003 entries, the first three go.
  for (size_t i = gones.size() > most ? gones.size() - most : 0; i < gones.size(); ++i) {
    const auto &[message, lastHit, rules] = gones[i];
    text += message.Id + "\t" + lastHit + "\t" + (rules.ByClick ? "1" : "0") + "\t" + Joined(message.Unsubscribing) +
            "\t" + Joined(message.OtherLinks);
    for (const std::string &list : rules.Blacklists) text += "\t" + TrimCtrlChars(list);
    text += "\r\n";
  }
  WriteFile(folder + fileName, text);
}

/// The service's answer; empty when there is none.
std::string Ask(TJob &job, const TDownloadTrackingJob &request, const TGones &gones) {
  const std::string address = LocUrl("~unsubscribed");
  if (address.empty()) return "";
  TRequestHttpParams params;
  ConnectToJob(params, job);
  params.SetAddress(ParseURL(address));
  params.IsGet = false;
  for (const TGone &gone : gones)
    params.PostData += gone.Message.Id + "\t" + gone.LastHit + "\t" + Joined(gone.Message.Unsubscribing) + "\r\n";
  params.Timeout = request.TimeOut;
  params.Proxy = request.Proxy;
  params.ServiceSecret = request.Secret;
  // Anything but an unfiltered 200 counts as no answer, so HearGone merges nothing and changes no
  // number.
  return RequestHttp(params, request.Silent.get()) == 200 && !params.Filtered ? params.Content : "";
}

} // namespace

void RememberGone(const std::string &campaignFolder, const TMergePlaces &places) {
  HearUnsubscribed(campaignFolder, places);
  const TIni settings = TIni::FromFile(campaignFolder + CampaignFile::Preferences);
  const TLinkCounters links(TIni::FromFile(campaignFolder + CampaignFile::Included));
  // The current id joins the former ones, so that the latest message is remembered like those
  // before it.
  const std::vector<TFormerMessage> messages = ReadFormerMessages(AddFormerMessage(
      settings.ReadString("Tracking", "FormerIDs"), settings.ReadString("Tracking", "IDCMP"), links.Items()));
  if (messages.empty()) return;
  const TUnsubscribeRules rules = UnsubscribeRulesOf(campaignFolder);
  const std::lock_guard lock(changing);
  TGones gones = Load(places.Blacklists);
  for (const TFormerMessage &message : messages) {
    // A message remembered before is replaced: it moves to the end, where it is cut last, and its
    // LastHit is "0" again.
    std::erase_if(gones, [&](const TGone &gone) { return gone.Message.Id == message.Id; });
    gones.push_back({.Message = message, .Rules = rules});
  }
  Save(places.Blacklists, gones);
}

int HearGone(TJob &job, const TDownloadTrackingJob &request) {
  const std::string &folder = request.Places.Blacklists;
  const TGones asked = Load(folder);
  if (asked.empty()) return 0;
  const std::string answer = Ask(job, request, asked);
  int count = 0;
  TGones heard;
  for (std::string_view rest = answer; !rest.empty();) {
    // "campaign TAB number", then its hits, which have more fields.
    const std::vector<std::string> head = StringToList(Trim(rest.substr(0, rest.find('\n'))), '\t');
    const auto gone = std::ranges::find_if(asked, [&](const TGone &each) { return each.Message.Id == head.front(); });
    if (head.size() != 2 || gone == asked.end()) break; // a page of somebody in between
    // Drops the head with its line feed. Without one, find gives npos and the minimum makes it
    // drop everything: for "A1 TAB 57" that is 4 + 1 = 5 characters.
    rest.remove_prefix(std::min(rest.find('\n'), rest.size() - 1) + 1);
    size_t end = 0;
    while (end < rest.size()) {
      const std::string_view line = rest.substr(end, rest.find('\n', end) - end);
      // Fewer than two tabs mean the head of the next campaign, so the hits end before this line.
      if (std::ranges::count(line, '\t') < 2) break;
      end = std::min(end + line.size() + 1, rest.size());
    }
    if (end > 0) count += MergeUnsubscriptions(gone->Rules, request.Places, rest.substr(0, end), gone->Message);
    rest.remove_prefix(end);
    heard.push_back(*gone);
    heard.back().LastHit = head[1];
  }
  const std::lock_guard lock(changing);
  // Loaded again, since the list may have changed during the request, which runs without the lock.
  // Only LastHit is carried over, so entries added meanwhile stay and removed ones don't return.
  // As the hits are merged before this, a number is stored only once its hits have been dealt
  // with.
  TGones gones = Load(folder);
  bool isNew = false;
  for (TGone &gone : gones)
    for (const TGone &latest : heard)
      if (gone.Message.Id == latest.Message.Id && gone.LastHit != latest.LastHit) {
        gone.LastHit = latest.LastHit;
        isNew = true;
      }
  if (isNew) Save(folder, gones);
  return count;
}
