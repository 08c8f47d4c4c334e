// People from address books. Only those with an address come in.
#pragma once
#include "data/ImportedList.h"
#include "exchange/sheets/WinAddressBook.h"
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct TContact {
  std::string Email = {}, Alias = {}, LastName = {}, FirstName = {}, Company = {};
};
TImportedList ListOfContacts(const std::vector<TContact> &contacts, const std::string &source);

/// Windows keeps a file for each contact in "Contacts" of the home folder. Absent and unreadable ones are left out.
std::vector<TContact> VistaImportContacts(const std::string &folder);
TContact VistaReadContactInfos(std::string_view xml);

/// Those of the Windows address book, as far as it can be read.
std::vector<TContact> WabImport(TWinAddressBook &book);

/// The contacts of an Outlook; none when it isn't installed, as on this system.
using TReadOutlookContacts = std::function<std::optional<std::vector<TContact>>()>;
