#include "campaign/DeletedPeople.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "data/DataList.h"
#include "shared/Ciphers.h"
#include "shared/Strings.h"

std::set<std::string> DeletedPeople(const std::string &campaignFolder) {
  const std::vector<std::string> keys =
      ParseTokens(ReadFileIfExists(campaignFolder + CampaignFile::Deleted).value_or(""), "\r\n");
  return {keys.begin(), keys.end()};
}

void NoteDeleted(const std::string &campaignFolder, std::set<std::string> keys) try {
  if (campaignFolder.empty() || keys.empty()) return;
  std::set<std::string> known = DeletedPeople(campaignFolder);
  const size_t before = known.size();
  known.merge(keys);
  if (known.size() == before) return;
  std::string text;
  for (const std::string &key : known) text += key + "\r\n";
  WriteFile(campaignFolder + CampaignFile::Deleted, text);
} catch (const EFileError &) { // the archive tells of the others
}

void NoteDeleted(const std::string &campaignFolder, std::span<const TRow> rows) {
  std::set<std::string> keys;
  for (const TRow &row : rows)
    if (const std::string_view address = TrimView(row.GetField(row.Table().GetFieldByContent(ContentKind::Email)));
        !address.empty())
      keys.insert(lowercaseStringToMd5(address));
  NoteDeleted(campaignFolder, std::move(keys));
}
