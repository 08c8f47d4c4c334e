/*
 * Keeps the people who left a campaign's list in one text file, read as a set of pairs. Lines of
 * three kinds share it, told apart by the first character of the key. Each function that changes
 * something reads the whole file, alters the set in memory and writes it back only if there is a
 * difference. The lines with a mark are replaced as a group, while the other kinds are carried
 * over as they are. An EFileError ends such a change quietly, so callers learn nothing of it.
 */
#include "campaign/DeletedPeople.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignFiles.h"
#include "data/DataList.h"
#include "shared/Ciphers.h"
#include "shared/Strings.h"
#include <unordered_set>

static constexpr char LeftOutMark = '!', CorrectedMark = '>'; // older programs know nobody by such a key

TDeletedKeys DeletedPeople(const std::string &campaignFolder) {
  TDeletedKeys people;
  for (const std::string &line :
       ParseTokens(ReadFileIfExists(campaignFolder + CampaignFile::Deleted).value_or(""), "\r\n")) {
    // Without a tab, find gives npos, which min turns into the length of the line: all of it is
    // key and the sender stays empty. With one, the sender's text begins at the tab, which the
    // trimming takes away.
    const size_t end = std::min(line.find('\t'), line.size());
    people.emplace(line.substr(0, end), TrimView(std::string_view(line).substr(end)));
  }
  return people;
}

std::string DeletedPeopleText(const TDeletedKeys &people) {
  std::string text;
  for (const auto &[key, sender] : people) text += key + (sender.empty() ? "" : "\t" + sender) + "\r\n";
  return text;
}

// The set compares key and sender together: a person already noted under another sender gets a
// second line. As entries are only added here, a larger set is proof enough of a change.
void NoteDeleted(const std::string &campaignFolder, const std::string &sender, const std::set<std::string> &keys) try {
  if (campaignFolder.empty() || keys.empty()) return;
  TDeletedKeys known = DeletedPeople(campaignFolder);
  const size_t before = known.size();
  for (const std::string &key : keys) known.emplace(key, Trim(sender));
  if (known.size() > before) WriteFile(campaignFolder + CampaignFile::Deleted, DeletedPeopleText(known));
} catch (const EFileError &) { // the archive tells of the others
}

// Rows with a blank address are passed over, and rows with the same address give one key. The
// address is trimmed before it becomes a key, just as in NotePutBack: if the two differed, people
// who came back would not be found.
void NoteDeleted(const TCampaignDocument &campaign, std::span<const TRow> rows) {
  std::set<std::string> keys;
  for (const TRow &row : rows)
    if (const std::string_view address = TrimView(row.GetField(row.Table().GetFieldByContent(ContentKind::Email)));
        !address.empty())
      keys.insert(lowercaseStringToMd5(address));
  NoteDeleted(campaign.Folder, campaign.Content.HeaderInfos.FromMail, keys);
}

void NotePutBack(const TCampaignDocument &campaign) try {
  TDeletedKeys people = DeletedPeople(campaign.Folder);
  if (people.empty()) return;
  const size_t before = people.size();
  std::unordered_set<std::string> present;
  const int email = campaign.Recipients.GetFieldByContent(ContentKind::Email);
  for (const TRow row : campaign.Recipients.Rows())
    present.insert(lowercaseStringToMd5(std::string(TrimView(row.GetField(email)))));
  // Only the key counts here, so a person's lines go for all senders. Lines with a mark are
  // compared with that mark in front, match no plain key and stay.
  std::erase_if(people, [&](const auto &person) { return present.contains(person.first); });
  if (people.size() < before) WriteFile(campaign.Folder + CampaignFile::Deleted, DeletedPeopleText(people));
} catch (const EFileError &) { // the archive names them if they say no, as it does with everybody in the list
}

TDeletedKeys PeopleLeftOut(const std::string &campaignFolder) {
  TDeletedKeys people;
  for (const auto &[key, sender] : DeletedPeople(campaignFolder))
    if (key.starts_with(LeftOutMark)) people.emplace(key.substr(1), sender);
  return people;
}

// `people` has keys without the mark, as PeopleLeftOut returns them. The mark is added only for
// the file, and an empty set takes all such lines out.
void SetPeopleLeftOut(const std::string &campaignFolder, const TDeletedKeys &people) try {
  if (campaignFolder.empty() || people == PeopleLeftOut(campaignFolder)) return;
  TDeletedKeys all = DeletedPeople(campaignFolder);
  std::erase_if(all, [](const auto &person) { return person.first.starts_with(LeftOutMark); });
  for (const auto &[key, sender] : people) all.emplace(LeftOutMark + key, sender);
  WriteFile(campaignFolder + CampaignFile::Deleted, DeletedPeopleText(all));
} catch (const EFileError &) { // as above
}

std::map<std::string, std::string> CorrectedPeople(const std::string &campaignFolder) {
  std::map<std::string, std::string> people;
  // In ">a1=b2" the "=" is at 3: the two characters from 1 on, "a1", are the former key, and "b2"
  // is the present one. If two lines have the same former key, the later one in the order of the
  // set wins.
  for (const auto &[keys, sender] : DeletedPeople(campaignFolder))
    if (const size_t present = keys.find('='); keys.starts_with(CorrectedMark) && present != keys.npos)
      people[keys.substr(1, present - 1)] = keys.substr(present + 1);
  return people;
}

void NoteCorrected(const TCampaignDocument &campaign, std::span<const TMovedPerson> people) try {
  if (campaign.Folder.empty() || people.empty()) return;
  const std::map<std::string, std::string> before = CorrectedPeople(campaign.Folder);
  std::map<std::string, std::string> corrected = before;
  for (const auto &[former, address] : people) {
    const std::string from = lowercaseStringToMd5(former), to = lowercaseStringToMd5(address);
    // Earlier corrections follow the new one, so that each former key leads straight to the
    // present address. With a=b noted, a change from b to c gives a=c and b=c. A change from b
    // back to a gives a=a and b=a, and the erasing below leaves only b=a.
    for (auto &[first, present] : corrected)
      if (present == from) present = to;
    corrected[from] = to;
    corrected.erase(to); // it is right after all
  }
  if (corrected == before) return;
  TDeletedKeys all = DeletedPeople(campaign.Folder);
  std::erase_if(all, [](const auto &person) { return person.first.starts_with(CorrectedMark); });
  // All corrections are written anew, so older ones get the present sender, too.
  for (const auto &[former, present] : corrected)
    all.emplace(CorrectedMark + former + "=" + present, Trim(campaign.Content.HeaderInfos.FromMail));
  WriteFile(campaign.Folder + CampaignFile::Deleted, DeletedPeopleText(all));
} catch (const EFileError &) { // an older list brings them back
}
