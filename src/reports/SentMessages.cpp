/*
 * Keeps a list of sent messages beside the blacklists, so that people can still unsubscribe
 * through a message when its campaign is gone. RememberMessages fills the list from campaign
 * folders, and AskWhoUnsubscribed sends its messages to the service with the number of the last
 * hit of each. Whoever has unsubscribed is put into blacklists first, and the new numbers are
 * stored after that: when something fails in between, the same hits are asked for again. The list
 * is written under a lock on the folder, after it was read anew.
 */
#include "reports/SentMessages.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "campaign/CampaignFiles.h"
#include "campaign/HeaderFile.h"
#include "deliverability/lists/CompanyKey.h"
#include "deliverability/lists/CompanyLists.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/ListFiles.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "online/ServiceMemory.h"
#include "online/TrackingActions.h"
#include "reports/Hits.h"
#include "reports/LinkCounters.h"
#include "reports/Unsubscribed.h"
#include "routing/OtherService.h"
#include "shared/EachAtOnce.h"
#include "shared/Emails.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/TrackedAddress.h"
#include <algorithm>
#include <ctime>
#include <map>
#include <set>
#include <unordered_map>

namespace {

constexpr const char *fileName = BesideLists::SentMessages, *formerName = "GoneCampaigns.txt";
constexpr size_t most = 5000;               // the latest
constexpr std::string_view everybody = "*"; // in the place of an id
constexpr std::string_view service = "service\t", ownersMark = "for ";

// One row of the list. LastHit stays text and goes back to the service as it came; "0" stands for
// a message without a stored number. IsLatest isn't written to the file, so it is false for
// whatever Load returns.
struct TSentMessage {
  TFormerMessage Message;
  std::string LastHit = "0";
  TUnsubscribeRules Rules;
  std::string CampaignId = {};
  std::set<std::string> Companies = {};
  bool IsLatest = false; // of its campaign
};
using TSentMessages = std::vector<TSentMessage>;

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

// Fields are id, last hit, 1 or 0 for ByClick, unsubscribing links, other links, then any number
// of blacklists. The last field may name the owners instead: "for C7 a.com b.com" gives the
// campaign C7 and two companies.
TSentMessages Load(const std::string &folder) {
  TSentMessages messages;
  // The former name is read as long as the new file doesn't exist. Change writes under the new
  // name, and from then on the former file is ignored.
  const char *name = FileExists(folder + fileName) ? fileName : formerName;
  const std::string text = Replace(ReadFileIfExists(folder + name).value_or(""), "\r", "");
  for (const std::string &line : StringToList(text, '\n')) {
    const std::vector<std::string> fields = StringToList(line, '\t');
    // A row that is skipped here is also missing from what Change writes back.
    if (fields.size() < 5 || fields[0].empty()) continue;
    messages.push_back({.Message = {.Id = fields[0], .Unsubscribing = ReadLinks(fields[3])},
                        .LastHit = fields[1],
                        .Rules = {{fields.begin() + 5, fields.end()}, fields[2] == "1"}});
    TSentMessage &message = messages.back();
    ReadOtherLinks(fields[4], message.Message);
    std::vector<std::string> &lists = message.Rules.Blacklists;
    if (lists.empty() || !lists.back().starts_with(ownersMark)) continue;
    const std::vector<std::string> owners = StringToList(lists.back(), ' '); // the mark is the first
    if (owners.size() > 2) message.CampaignId = owners[1];
    message.Companies.insert(owners.begin() + std::min<ptrdiff_t>(2, std::ssize(owners)), owners.end());
    // The owners aren't a blacklist, and would be used as one if they stayed among the rules.
    lists.pop_back();
  }
  return messages;
}

// Must match what Load reads. RememberMessages also compares messages by this text, so a new field
// has to appear here to count as a change. The campaign id is written only together with a
// company.
std::string LineOf(const TSentMessage &sent) {
  std::string line = sent.Message.Id + "\t" + sent.LastHit + "\t" + (sent.Rules.ByClick ? "1" : "0") + "\t" +
                     Joined(sent.Message.Unsubscribing) + "\t" + OtherLinksText(sent.Message);
  for (const std::string &list : sent.Rules.Blacklists) line += "\t" + TrimCtrlChars(list);
  if (!sent.Companies.empty()) line += "\t" + std::string(ownersMark) + sent.CampaignId;
  for (const std::string &company : sent.Companies) line += " " + company;
  return line + "\r\n";
}

/// Programs that share the folder change it at the same time.
void Change(const std::string &folder, const std::function<bool(TSentMessages &messages)> &change) {
  // Held from reading to writing: otherwise rows that another program adds in between would be
  // overwritten.
  const TFolderLock lock(folder);
  TSentMessages messages = Load(folder);
  if (!change(messages)) return;
  std::string text;
  // New messages are appended, so those added first stand at the front and are dropped first: with
  // 5003 messages writing begins at index 3.
  for (size_t i = messages.size() > most ? messages.size() - most : 0; i < messages.size(); ++i)
    text += LineOf(messages[i]);
  WriteFile(folder + fileName, text);
}

TSentMessages MessagesOf(const std::string &campaignFolder) {
  const TIni settings = TIni::FromFile(FindWhateverCase(campaignFolder + CampaignFile::Preferences));
  const std::string id = settings.ReadString("Tracking", "IDCMP"),
                    former = settings.ReadString("Tracking", "FormerIDs");
  if (id.empty() && former.empty()) return {};
  const TLinkCounters links(TIni::FromFile(FindWhateverCase(campaignFolder + CampaignFile::Included)));
  const TUnsubscribeRules rules = UnsubscribeRulesOf(campaignFolder);
  std::set<std::string> companies;
  try {
    if (const std::string sender = SenderOfCampaign(campaignFolder); IsEmail(sender))
      companies.insert(CompanyOf(sender));
  } catch (const EFileError &) { // who unsubscribes is heard all the same
  }
  // Former messages of the campaign get its present rules and companies too. IsLatest marks the
  // one with the present id, and RememberMessages needs it to decide whose companies count.
  TSentMessages messages;
  for (const TFormerMessage &message : ReadFormerMessages(AddFormerMessage(former, id, links.Items())))
    messages.push_back({.Message = message,
                        .Rules = rules,
                        .CampaignId = settings.ReadString("Others", "CampaignID"),
                        .Companies = companies,
                        .IsLatest = message.Id == id});
  return messages;
}

/// The service's answer.
std::string Ask(const TDownloadTrackingJob &request, std::stop_token stop, const TSentMessages &messages,
                THeard &heard) {
  // Without an address nothing is asked, and `heard` stays as it is: no failure is reported.
  const std::string address = LocUrl("~unsubscribed");
  if (address.empty()) return "";
  TRequestHttpParams params;
  params.Stop = std::move(stop);
  params.SetAddress(ParseURL(address));
  params.IsGet = false;
  const TServiceMemory memory(request.Places.ApplicationData);
  params.PostData = std::string(service) + memory.Service().Id + "\r\nlife\t" + memory.Mark() + "\r\n" +
                    ListenerLine(request.Places.Blacklists);
  // Message M1 with last hit 12 and unsubscribing links 3 and 4 becomes "M1 TAB 12 TAB 3,4". The
  // row of everybody ends after its number. The order matters, since AskWhoUnsubscribed looks for
  // the answers in the same one.
  for (const TSentMessage &sent : messages) {
    params.PostData += sent.Message.Id + "\t" + sent.LastHit;
    params.PostData += sent.Message.Id == everybody ? "\r\n" : "\t" + Joined(sent.Message.Unsubscribing) + "\r\n";
  }
  params.Timeout = request.TimeOut;
  params.Proxy = request.Proxy;
  params.ServiceSecret = request.Secret;
  const int status = RequestHttp(params, request.Silent.get());
  // Each answer of the service tells of everybody, also when there is nothing new. A page of somebody in between says it is fine.
  const std::string always = std::string(everybody) + "\t";
  // The mark of everybody counts just at the beginning of a line; the same characters in the
  // middle of some page prove nothing.
  const bool isOfService = params.Content.starts_with(service) || params.Content.starts_with(always) ||
                           params.Content.find("\n" + always) != std::string::npos;
  if (status == 200 && !params.Filtered && isOfService) return params.Content;
  // A 200 at this point came with a page that isn't accepted as the service's answer, so it is
  // passed on as 0 and can't be taken for success.
  heard.Status = status == 200 ? 0 : status;
  heard.NoAnswer = params.Filtered ? Loc(params.Content) : params.ErrorText;
  if (heard.NoAnswer.empty()) heard.NoAnswer = ServiceFailure(status);
  return "";
}

/// Takes one message with its hits off the answer: "id TAB number of the last hit", then hits, which have more fields.
struct TNews {
  std::string Id, LastHit;
  // Points into the answer, whose text must live as long as this is used.
  std::string_view Hits;
};
std::optional<TNews> TakeNews(std::string_view &answer) {
  const std::vector<std::string> head = StringToList(Trim(answer.substr(0, answer.find('\n'))), '\t');
  if (answer.empty() || head.size() != 2) return {}; // a page of somebody in between
  // Without a line end, find gives npos and the smaller value is size - 1, so the whole rest is
  // removed: for the 4 characters "M1 TAB 7" that is 3 + 1. The text can't be empty here, or size
  // - 1 would wrap around.
  answer.remove_prefix(std::min(answer.find('\n'), answer.size() - 1) + 1);
  size_t end = 0;
  while (end < answer.size()) {
    const std::string_view line = answer.substr(end, answer.find('\n', end) - end);
    // A hit has at least two tabs and the head of a message has one, so the hits end where the
    // next head begins.
    if (std::ranges::count(line, '\t') < 2) break;
    end = std::min(end + line.size() + 1, answer.size());
  }
  const TNews news{head[0], head[1], answer.substr(0, end)};
  answer.remove_prefix(end);
  return news;
}

/// False while a mail server may still be clicking the other links.
bool IsOver(const TSentMessage &sent, std::string_view hits, int32_t now) {
  // When no click of this message could come from a mail server, there is nothing to wait for.
  if (!TUnsubscribeClicks(sent.Message.Unsubscribing, sent.Message.OtherLinks, sent.Rules.ByClick).MayBeServer())
    return true;
  int32_t latest = 0;
  while (!hits.empty())
    if (const auto hit = ReadDeliveredHit(TakeLine(hits))) latest = std::max(latest, hit->Minute);
  // Counted in minutes, and the limit itself isn't over yet: if AtOnce were 10, at minute 1000 a
  // latest hit at 989 would be over and one at 990 would not. Without a readable hit `latest`
  // stays 0, which is long over.
  return latest < now - TUnsubscribeClicks::AtOnce;
}

/// Who has unsubscribed for certain, by whatever message: lines of time, key and message. Those of messages that nobody here
/// knows are blocked for all campaigns. `heard` are known already. What was heard before is nothing new: the service may hear it
/// from others after a restore, and somebody may have been taken off the lists since.
void BlockEverybody(std::string_view lines, const TSentMessages &known, const TMergePlaces &places,
                    const std::set<std::string, std::less<>> &heard) {
  // Grouped because each message brings its own rules for the blacklists.
  std::map<std::string, TUnsubscribed, std::less<>> people; // by message
  if (lines.empty()) return;
  const std::string path = places.Blacklists + BesideLists::SaidNo;
  const auto read = [&] { return ParseTokens(ReadFileIfExists(path).value_or(""), "\r\n"); };
  std::set<std::string, std::less<>> before;
  for (std::string &line : read()) before.insert(std::move(line));
  std::vector<std::string> news;
  while (!lines.empty()) {
    const std::string line(TakeLine(lines));
    const std::vector<std::string> fields = StringToList(line, '\t');
    // The insertion into `before` drops lines that are in the log already as well as those that
    // come twice in this answer.
    if (fields.size() != 3 || !IsKeyOfPerson(fields[1]) || !before.insert(line).second) continue;
    news.push_back(line);
    // The line is in `news` by now, so it gets into the log though its person isn't blocked once
    // more. The key is built like those of `judged` in AskWhoUnsubscribed: message, then person.
    if (heard.contains(fields[2] + fields[1])) continue;
    people[fields[2]].Add(fields[1], Unsubscription::Certain);
  }
  for (const auto &[message, said] : people) {
    const auto sent =
        std::ranges::find(known, StemOfId(message), [](const TSentMessage &each) { return StemOfId(each.Message.Id); });
    PutIntoBlacklists(sent == known.end() ? TUnsubscribeRules{ListsOfAddresses(places.Blacklists)} : sent->Rules,
                      places, said, message);
  }
  if (news.empty()) return;
  const TFolderLock lock(places.Blacklists); // last: what couldn't be blocked is heard again
  // Read again under the lock, since another program may have written since the first reading. Its
  // lines are kept, and lines that both have heard are added once.
  std::vector<std::string> log = read();
  const std::set<std::string> others(log.begin(), log.end());
  std::ranges::copy_if(news, std::back_inserter(log), [&](const std::string &line) { return !others.contains(line); });
  std::string text;
  for (const std::string &line : log) text += line + "\r\n";
  WriteFile(path, text);
}

} // namespace

void RememberMessages(std::span<const std::string> campaignFolders, const std::string &blacklistsFolder) {
  constexpr size_t threads = 16; // on a share each waits for the server: they wait together
  std::vector<TSentMessages> found(campaignFolders.size());
  // Each call writes to its own element of `found`, whose size is fixed beforehand, so the threads
  // need no lock.
  EachAtOnce(found.size(), threads, [&](size_t i) { found[i] = MessagesOf(campaignFolders[i]); });
  const auto isKnown = [known = Load(blacklistsFolder)](const TSentMessage &message) {
    return std::ranges::find(known, message.Message.Id, [](const TSentMessage &each) { return each.Message.Id; }) !=
           known.end();
  };
  // A campaign of which no message is known yet may have old unsubscriptions in its results. They
  // are heard before its messages are stored: if that throws, the campaign stays unknown and the
  // next call tries again.
  for (size_t i = 0; i < found.size(); ++i)
    if (!found[i].empty() && std::ranges::none_of(found[i], isKnown))
      HearOldResults(campaignFolders[i], {.Blacklists = blacklistsFolder});
  TSentMessages present;
  for (TSentMessages &messages : found) std::ranges::move(messages, std::back_inserter(present));
  if (present.empty()) return;
  Change(blacklistsFolder, [&](TSentMessages &messages) {
    std::unordered_map<std::string, size_t> places;
    for (size_t i = 0; i < messages.size(); ++i) places.emplace(messages[i].Message.Id, i);
    bool isNew = false;
    for (TSentMessage &message : present) {
      // A new id gets the index at which push_back will put it; for a known one emplace changes
      // nothing and returns the place it has. So an id that occurs in two folders ends in one row.
      const auto [known, isAdded] = places.emplace(message.Message.Id, messages.size());
      if (isAdded) {
        messages.push_back(std::move(message));
      } else {
        TSentMessage &former = messages[known->second];
        // What comes from the folder has "0" here. Without the stored number the service would be
        // asked for old hits again.
        message.LastHit = former.LastHit;
        // Another customer may have got the campaign since. Or its sender was mistyped: then it is of both.
        if (message.IsLatest) message.Companies.insert(former.Companies.begin(), former.Companies.end());
        else if (!former.Companies.empty()) message.Companies = former.Companies;
        // Equal lines would store the same, and when nothing else is new the file isn't written at
        // all.
        if (LineOf(former) == LineOf(message)) continue;
        former = std::move(message);
      }
      isNew = true;
    }
    return isNew;
  });
}

std::optional<TFormerMessage> FindSentMessage(const std::string &id, const std::string &blacklistsFolder) {
  for (const TSentMessage &sent : Load(blacklistsFolder))
    if (sent.Message.Id == id) return sent.Message;
  return {};
}

// Gives time and key without the message. Ids are compared by their stems, as in BlockEverybody.
std::string HeardUnsubscriptions(const std::string &id, const std::string &blacklistsFolder) {
  std::string people;
  for (const std::string &line :
       ParseTokens(ReadFileIfExists(blacklistsFolder + BesideLists::SaidNo).value_or(""), "\r\n"))
    if (const std::vector<std::string> fields = StringToList(line, '\t');
        fields.size() == 3 && StemOfId(fields[2]) == StemOfId(id))
      people += fields[0] + "\t" + fields[1] + "\r\n";
  return people;
}

std::vector<TOwnedMessage> OwnedMessages(const std::string &blacklistsFolder) {
  std::vector<TOwnedMessage> messages;
  for (TSentMessage &sent : Load(blacklistsFolder)) {
    TOwnedMessage message{.Ids = {sent.Message.Id}, .Companies = std::move(sent.Companies), .Lists = {}};
    if (!sent.CampaignId.empty()) message.Ids.push_back(sent.CampaignId);
    for (const std::string &list : sent.Rules.Blacklists)
      if (!IsUsualList(list)) message.Lists.push_back(LowerText(list));
    messages.push_back(std::move(message));
  }
  return messages;
}

void RememberGone(const std::string &campaignFolder, const TMergePlaces &places) {
  // Comes first: if it throws, the messages aren't remembered either, and the caller learns that
  // unsubscriptions are still waiting in the campaign.
  HearUnsubscribed(campaignFolder, places);
  RememberMessages({&campaignFolder, 1}, places.Blacklists);
}

THeard AskWhoUnsubscribed(const TDownloadTrackingJob &request, std::stop_token stop) {
  const std::string &folder = request.Places.Blacklists;
  const TSentMessages known = Load(folder);
  // Who has never worked with a service isn't told before each send that there is none.
  const TServiceMemory memory(request.Places.ApplicationData);
  if (known.empty() && memory.Mark().empty() && memory.Service().Id.empty()) return {};
  TSentMessages asked = known;
  // Left out are the campaign of the request, its former messages and those that the memory places
  // elsewhere. `known` keeps them, so that BlockEverybody still finds their rules.
  std::erase_if(asked, [&, elsewhere = memory.Elsewhere()](const TSentMessage &sent) {
    return sent.Message.Id == request.CampaignId || elsewhere.Has(sent.Message.Id) ||
           std::ranges::find(request.Former, sent.Message.Id, &TFormerMessage::Id) != request.Former.end();
  });
  if (std::ranges::none_of(asked, [](const TSentMessage &sent) { return sent.Message.Id == everybody; }))
    asked.push_back({.Message = {std::string(everybody), {}, {}}});
  THeard heard;
  const std::string answer = Ask(request, stop, asked, heard);
  if (answer.starts_with(service)) { // another one than we have asked, or we didn't know it yet
    const std::string present = Trim(answer.substr(service.size()));
    MeetService(present, request.Places.ApplicationData, folder);
    // Asks again from the start, with rows loaded anew, but only if the memory now holds the
    // service that has answered. Otherwise the same answer could come back without end.
    if (memory.Service().Id == present) return AskWhoUnsubscribed(request, stop);
    heard.NoAnswer = ServiceFailure(0);
    return heard;
  }
  std::unordered_map<std::string, std::string> lastHits; // by message
  std::set<std::string, std::less<>> judged;             // message and key of those whose clicks came
  std::string_view ofEverybody;
  const auto now = static_cast<int32_t>(std::time(nullptr) / 60);
  auto sent = asked.cbegin();
  for (std::string_view rest = answer; const std::optional<TNews> news = TakeNews(rest);) {
    // This head carries text in place of a number, and it belongs to no message that was asked
    // for.
    if (news->Id == "awaited") {
      heard.Awaited += (heard.Awaited.empty() ? "" : ", ") + news->LastHit;
      continue;
    }
    // The search goes on from the last message found, so answers have to come in the order of the
    // request. If A and B were asked and B comes first, A isn't found any more and reading ends.
    sent = std::find_if(sent, asked.cend(), [&](const TSentMessage &each) { return each.Message.Id == news->Id; });
    if (sent == asked.cend()) break;
    if (news->Hits.empty()) continue;
    if (news->Id == everybody) {
      // Only kept for now: messages may follow whose hits belong into `judged` first.
      ofEverybody = news->Hits;
      lastHits[news->Id] = news->LastHit;
      continue;
    }
    // Takes in the people of all readable hits, whatever MergeUnsubscriptions makes of them. Their
    // clicks on this message are judged there, and BlockEverybody doesn't block them for it a
    // second time.
    for (std::string_view hits = news->Hits; !hits.empty();)
      if (const auto hit = ReadDeliveredHit(TakeLine(hits))) judged.insert(news->Id + std::string(hit->Key));
    heard.Unsubscribed += MergeUnsubscriptions(sent->Rules, request.Places, news->Hits, sent->Message, now);
    if (IsOver(*sent, news->Hits, now)) lastHits[news->Id] = news->LastHit; // else they come once more
  }
  BlockEverybody(ofEverybody, known, request.Places, judged);
  if (lastHits.empty()) return heard;
  // The rows are read anew, so numbers are matched by id. A message that has left the list
  // meanwhile isn't added again, but the row of everybody is created when its first number comes.
  Change(folder, [&](TSentMessages &messages) {
    if (lastHits.contains(std::string(everybody)) &&
        std::ranges::none_of(messages, [](const TSentMessage &each) { return each.Message.Id == everybody; }))
      messages.push_back({.Message = {std::string(everybody), {}, {}}});
    for (TSentMessage &each : messages)
      if (const auto last = lastHits.find(each.Message.Id); last != lastHits.end()) each.LastHit = last->second;
    return true;
  });
  return heard;
}
