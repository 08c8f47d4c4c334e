/*
 * Makes texts of a campaign's files that name nobody but its own people, and returns them by file
 * name. TArchivedPeople first gathers the keys of these people from the list, the refusals, the
 * deletions, the renewed databases and the corrected addresses; its LinesOf then filters the files
 * line by line. Unless the marks are to be kept, the recipient list and the file of reached people
 * follow, without marks that would tell of other customers' dealings. People are compared by key,
 * an MD5 of the address in lower case, so files with addresses and files with keys can be matched.
 */
#include "workspace/ArchivedPeople.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignFiles.h"
#include "campaign/DeletedPeople.h"
#include "campaign/ReachedPeople.h"
#include "data/DataList.h"
#include "data/SentState.h"
#include "deliverability/lists/BlockedElsewhere.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/MovedPeople.h"
#include "recipients/RenewedPeople.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include "shared/WorkFolder.h"
#include "workspace/BlockedPeople.h"
#include <algorithm>
#include <set>
#include <string_view>
#include <unordered_set>
#include <vector>

namespace {

constexpr char LeftOutMark = '!', CorrectedMark = '>', NumberMark = '#';

/// Whom a line is about, as any of the files has it: an address or a key. Empty when it is about nobody.
std::string_view PersonIn(std::string_view line) {
  // Such a line has a field in front of the person, which is taken off first.
  if (line.starts_with(NumberMark)) TakeField(line);
  else if (line.starts_with(LeftOutMark) || line.starts_with(CorrectedMark)) line.remove_prefix(1);
  // "!key<tab>note" gives "key". As "=" ends a name, a line that begins with it is about nobody.
  const std::string_view who = line.substr(0, line.find_first_of("\t\r ="));
  return IsKeyOfAddress(who) || who.find('@') != who.npos ? who : std::string_view();
}

class TArchivedPeople {
public:
  // saidNo_ is declared before people_ and so is filled first; people_ starts as a copy of it.
  TArchivedPeople(const TCampaignDocument &campaign, const std::string &blacklistsFolder, const std::string &saidNo)
      : campaign_(campaign), saidNo_(KeysOfBlocked(saidNo)), people_(saidNo_.begin(), saidNo_.end()) {
    const TDataList &list = campaign.Recipients;
    const int email = list.GetFieldByContent(ContentKind::Email), md5 = list.GetFieldByContent(ContentKind::Md5);
    for (const TRow row : list.Rows()) {
      const std::string_view cell = TrimView(row.GetField(email));
      // The key column is taken over as it is, even when the address cell is empty.
      if (!row.IsEmptyField(md5)) people_.emplace(row.GetField(md5));
      for (const std::string &word : ParseTokens(cell, " ,;:<>()\"")) // several, or with a note
        if (word.find('@') != word.npos) Add(word);
    }
    for (const auto &[line, sender] : DeletedFor(campaign.Folder))
      if (line.starts_with(LeftOutMark)) people_.insert(line.substr(1));
    AddRenewed(blacklistsFolder);
    // Comes last, because Has must already know the people from all other sources: a former
    // address belongs here if the present one does.
    for (const auto &[former, present] : CorrectedPeople(campaign.Folder))
      if (Has(present)) people_.insert(former);
  }

  bool Has(const std::string &key) const { return people_.contains(key) || campaign_.Reached.Has(key); }
  bool HasSaidNo(const std::string &key) const { return saidNo_.contains(key); }

  /// Of the lines those that name nobody else.
  std::string LinesOf(std::string_view text) const {
    std::string lines;
    while (!text.empty()) {
      // A line keeps its line break, so what is kept comes out byte for byte. "a\nb" gives "a\n"
      // and then "b", whose missing break is covered by size() - 1.
      const std::string_view line = text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1);
      text.remove_prefix(line.size());
      const std::string_view who = PersonIn(line);
      // Lines about nobody stay. An address is turned into a key first, since people_ holds keys.
      if (who.empty() || Has(who.find('@') == who.npos ? std::string(who) : lowercaseStringToMd5(who))) lines += line;
    }
    return lines;
  }

private:
  void Add(std::string_view address) {
    people_.insert(KeyOfAddress(address, campaign_.Recipients));
    // With another code page the list's own key of an address can differ from the one LinesOf
    // computes from the plain text, so both are kept.
    if (campaign_.Recipients.GetCodePage() != Utf8CodePage) people_.insert(lowercaseStringToMd5(address));
  }

  /// Whom its databases name, and a person has deleted here. Others have left without that: perhaps they are blocked for another
  /// customer.
  void AddRenewed(const std::string &blacklistsFolder) {
    std::vector<std::string> named = StringToList(campaign_.Renewed, '\n');
    // Lines that begin with one of these marks don't count as people named by a database.
    std::erase_if(named, [](const std::string &line) {
      return line.empty() || std::string_view("#!>=").find(line[0]) != std::string_view::npos;
    });
    // Spares reading the deletions and all block lists when there is nobody to look for.
    if (named.empty()) return;
    std::unordered_set<std::string> others;
    // A deletion counts as another's when its sender is known and of another company than this
    // campaign's. Without a sender it raises no doubt.
    for (const auto &[line, sender] : DeletedPeople(campaign_.Folder))
      if (!sender.empty() && CompanyOf(sender) != CompanyOf(campaign_.Content.HeaderInfos.FromMail))
        others.insert(line.substr(line.starts_with(LeftOutMark)));
    std::vector<std::string> lists;
    for (const std::string &name : ListsOfAddresses(blacklistsFolder)) lists.push_back(blacklistsFolder + name);
    for (const std::string &address : BlockedAddresses(blacklistsFolder, lists))
      others.insert(lowercaseStringToMd5(address));
    // Being among the others only stops this source: whoever is in the list or was reached has
    // been added elsewhere.
    for (const std::string &line : named)
      if (std::string key(PersonIn(line)); !others.contains(key)) people_.insert(std::move(key));
  }

  const TCampaignDocument &campaign_;
  const std::set<std::string> saidNo_;
  std::unordered_set<std::string> people_; // keys
};

/// The list without the marks of people who never got the message, and without complaints that were about others.
void HideMarks(TCampaignDocument &campaign, const TArchivedPeople &people, std::map<std::string, std::string> &files) {
  TDataList &list = campaign.Recipients;
  const int sent = list.GetFieldByContent(ContentKind::Sent), md5 = list.GetFieldByContent(ContentKind::Md5);
  bool isChanged = false;
  list.BeginUpdate();
  for (const TRow row : list.Rows()) {
    const SentState state = ReadSentState(row.GetField(sent));
    // Two cases change: a barred row with some state becomes not sent, and a complaint by someone
    // who is not in saidNo_ becomes sent. A complaint by someone who is stays.
    const bool isBarred = state != SentState::NotSent && campaign.Reached.IsBarred(row);
    if (!isBarred && (state != SentState::Abuse || people.HasSaidNo(std::string(row.GetField(md5))))) continue;
    if (isBarred) campaign.Reached.Bar(row, SentState::NotSent);
    else campaign.Reached.SetState(row, SentState::Sent);
    isChanged = true;
  }
  list.EndUpdate();
  // Without a change no recipient files are put into the result.
  if (!isChanged) return;
  // The list is written to a folder of its own and read back, so the texts have the form that
  // PutRecipientList gives the files.
  const TWorkFolder aside;
  ForcePath(aside / CampaignFolder::Recipients);
  TFileSet written(aside.Path());
  PutRecipientList(written, list);
  written.Commit();
  for (const char *file : {CampaignFile::Recipients, CampaignFile::RecipientColumns})
    if (const auto text = ReadFileIfExists(aside / file)) files[file] = *text;
}

/// The same in "Reached.txt".
std::string ReachedWithoutMarks(const std::string &text, const TReachedPeople &received,
                                const TArchivedPeople &people) {
  // The tab ties the match to the start of a field, so the same letters inside another one are
  // left alone.
  const std::string complained = "\t" + std::string(SentStateText(SentState::Abuse)),
                    reached = "\t" + std::string(SentStateText(SentState::Sent));
  std::string lines;
  for (const std::string &line : ParseTokens(text, "\r\n")) {
    const std::string key = line.substr(0, line.find('\t'));
    // Lines of people who are not among the received are dropped; in the others a complaint stays
    // only for someone who said no here.
    if (received.Has(key)) lines += (people.HasSaidNo(key) ? line : Replace(line, complained, reached)) + "\r\n";
  }
  return lines;
}

} // namespace

std::map<std::string, std::string> FilesOfItsPeople(TCampaignDocument campaign, const std::string &blacklistsFolder,
                                                    const std::string &saidNo, bool keepsMarks) {
  // Keeps a reference to `campaign`, which is this function's own copy and outlives it.
  const TArchivedPeople people(campaign, blacklistsFolder, saidNo);
  std::map<std::string, std::string> files;
  for (const std::string_view name :
       {std::string_view(CampaignFile::Renewed), std::string_view(CampaignFile::Tried), GivenPeopleFile})
    if (const std::string file(name); const auto text = ReadFileIfExists(campaign.Folder + file))
      files[file] = people.LinesOf(*text);
  // This entry is made even when it is empty, whereas the files above are left out if they don't
  // exist.
  files[CampaignFile::Deleted] = people.LinesOf(DeletedPeopleText(DeletedFor(campaign.Folder)));
  if (keepsMarks) return files;
  // Must follow the calls of LinesOf: Has asks campaign.Reached, on which HideMarks calls Bar and
  // SetState.
  HideMarks(campaign, people, files);
  if (const auto text = ReadFileIfExists(campaign.Folder + CampaignFile::Reached))
    files[CampaignFile::Reached] = ReachedWithoutMarks(*text, campaign.Reached, people);
  return files;
}
