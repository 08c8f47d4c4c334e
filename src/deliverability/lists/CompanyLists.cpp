/*
 * Records which blacklists belong to which company, as a sorted set of lines in one file of the
 * blacklists folder. Edits go through Change, which locks, reads, edits and writes back, while the
 * queries read without the lock. Lookups by company ignore case, but the lines themselves are told
 * apart by their exact spelling.
 */
#include "deliverability/lists/CompanyLists.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "deliverability/lists/ListFiles.h"
#include "shared/Strings.h"
#include <algorithm>
#include <functional>
#include <set>

namespace {

/// "company TAB list".
using TLines = std::set<std::string>;

TLines Read(const std::string &folder) {
  const std::vector<std::string> lines =
      ParseTokens(ReadFileIfExists(folder + BesideLists::OfCompanies).value_or(""), "\r\n");
  return {lines.begin(), lines.end()};
}

void Change(const std::string &folder, const std::function<void(TLines &lines)> &edit) {
  const TFolderLock lock(folder);
  const TLines before = Read(folder);
  TLines lines = before;
  edit(lines);
  // When nothing has changed the file isn't touched, nor made where it was missing.
  if (lines == before) return;
  std::string text;
  for (const std::string &line : lines) text += line + "\r\n";
  WriteFile(folder + BesideLists::OfCompanies, text);
}

} // namespace

bool IsUsualList(std::string_view list) {
  return EqualNoCase(list, ListName::DefaultEmails) || EqualNoCase(list, ListName::DefaultDomains);
}

std::set<std::string> CompaniesWithLists(const std::string &blacklistsFolder) {
  std::set<std::string> companies;
  for (const std::string &line : Read(blacklistsFolder)) companies.insert(line.substr(0, line.find('\t')));
  return companies;
}

// An unreadable file gives no lists here, while CompaniesWithLists and ListsOfOtherCompanies pass
// the error of their own reading on.
std::vector<std::string> ListsOfCompany(const std::string &blacklistsFolder, std::string_view company) {
  std::vector<std::string> lists;
  try {
    for (const std::string &line : Read(blacklistsFolder))
      if (const size_t tab = line.find('\t'); tab != line.npos && EqualNoCase(line.substr(0, tab), company))
        lists.push_back(line.substr(tab + 1));
  } catch (const EFileError &) {
  }
  return lists;
}

// KeepListsOfCompany leaves the usual lists out, so having those in common doesn't count. A
// company without lists shares none.
bool ShareLists(const std::string &blacklistsFolder, std::string_view company, std::string_view other) {
  const std::vector<std::string> lists = ListsOfCompany(blacklistsFolder, company),
                                 others = ListsOfCompany(blacklistsFolder, other);
  return std::ranges::any_of(lists, [&](const std::string &name) {
    return std::ranges::any_of(others, [&](const std::string &list) { return EqualNoCase(list, name); });
  });
}

std::set<std::string> ListsOfOtherCompanies(const std::string &blacklistsFolder, std::string_view company,
                                            bool withShared) {
  std::set<std::string> lists;
  for (const std::string &line : Read(blacklistsFolder))
    if (const size_t tab = line.find('\t'); tab != line.npos && !EqualNoCase(line.substr(0, tab), company))
      lists.insert(LowerText(line.substr(tab + 1)));
  // If A has x, and B has x and y, then A gets x and y with the shared ones, else only y. Names
  // come in lower case, so callers must look them up that way.
  if (!withShared)
    for (const std::string &own : ListsOfCompany(blacklistsFolder, company)) lists.erase(LowerText(own));
  return lists;
}

void KeepListsOfCompany(const std::string &blacklistsFolder, const std::string &company,
                        const std::vector<std::string> &come, const std::vector<std::string> &gone) {
  Change(blacklistsFolder, [&](TLines &lines) {
    // Removal goes first, so a list in both `gone` and `come` stays. It needs company and list
    // spelt as in the file, unlike the lookups.
    for (const std::string &list : gone) lines.erase(company + "\t" + list);
    for (const std::string &list : come)
      if (!IsUsualList(list)) lines.insert(company + "\t" + TrimCtrlChars(list));
  });
}

void TakeListsOfCompanies(const std::string &from, const std::string &to) {
  // `others` is read before Change is called, so `to` isn't locked while the other folder is read,
  // and an error there leaves `to` as it was. Lines are only added; those that are the same in
  // both merge in the set.
  Change(to, [others = Read(from)](TLines &lines) { lines.insert(others.begin(), others.end()); });
}
