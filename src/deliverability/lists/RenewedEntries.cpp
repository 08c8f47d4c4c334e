/*
 * Keeps a small text file beside a list, one entry a line; it is read and written whole, so a
 * change is a read, an edit in memory and a write.
 */
#include "deliverability/lists/RenewedEntries.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "deliverability/lists/EntrySet.h"
#include "deliverability/lists/ListFiles.h"
#include "shared/Strings.h"

namespace {
std::string FileOf(const std::string &listPath) { return listPath + BesideLists::Renewed; }
} // namespace

std::vector<std::string> RenewedEntries(const std::string &listPath) {
  return ParseTokens(ReadFileIfExists(FileOf(listPath)).value_or(""), "\n");
}

void SetRenewedEntries(const std::string &listPath, const std::vector<std::string> &entries) {
  // No entries means no file, which RenewedEntries reads back as an empty vector.
  if (entries.empty()) return void(DeleteFile(FileOf(listPath)));
  std::string text;
  for (const std::string &entry : entries) text += entry + "\n";
  WriteFile(FileOf(listPath), text);
}

void KeepFromRenewal(const std::string &listPath, const std::vector<std::string> &entries) {
  std::vector<std::string> renewed = RenewedEntries(listPath);
  TEntrySet kept;
  for (const std::string &entry : entries) kept.Add(entry);
  // Writes only when something was struck off, so an unaffected file isn't touched.
  if (std::erase_if(renewed, [&](const std::string &entry) { return kept.Has(entry); }) > 0)
    SetRenewedEntries(listPath, renewed);
}
