// The entries that a blacklist has from a database and from nowhere else: a renewal may take those away again, and no others.
// They stand beside the list, and are changed with it (WhileNoListChanges): whoever unsubscribes meanwhile strikes himself
// off.
#pragma once
#include <string>
#include <vector>

std::vector<std::string> RenewedEntries(const std::string &listPath);
void SetRenewedEntries(const std::string &listPath, const std::vector<std::string> &entries);
/// Somebody asked for these, too, by unsubscribing perhaps: they stay, whatever the database says.
void KeepFromRenewal(const std::string &listPath, const std::vector<std::string> &entries);
