// Which blacklists a company minds beside those that everybody minds ("CompanyLists.txt" beside them). Whoever has said no to one
// of its senders gets nothing from the others either, whichever of those who share the lists sends.
#pragma once
#include <set>
#include <string>
#include <string_view>
#include <vector>

/// Names of files. Nothing where they can't be read: then the lists can't either.
std::vector<std::string> ListsOfCompany(const std::string &blacklistsFolder, std::string_view company);
/// Those of all others, in small letters. `withShared`: also what this one minds, too.
std::set<std::string> ListsOfOtherCompanies(const std::string &blacklistsFolder, std::string_view company,
                                            bool withShared = false);
/// All that have any, as the file names them.
std::set<std::string> CompaniesWithLists(const std::string &blacklistsFolder);
/// Everybody minds it.
bool IsUsualList(std::string_view list);
/// They mind one that not everybody minds: so does a company that has got another name and address.
bool ShareLists(const std::string &blacklistsFolder, std::string_view company, std::string_view other);
/// Throws EFileError.
void KeepListsOfCompany(const std::string &blacklistsFolder, const std::string &company,
                        const std::vector<std::string> &come, const std::vector<std::string> &gone = {});
/// Those that other lists have brought along.
void TakeListsOfCompanies(const std::string &from, const std::string &to);
