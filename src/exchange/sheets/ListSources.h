// Where lists come in from: files, address books, databases, the account. Each source gives rows in UTF-8 and leaves
// no file behind; the recipients, the blacklists and the contacts take them from here.
//
//   if (std::optional<TImportedList> list = workspace.Sources.Read(RecipientSource::Database))
//     workspace.Recipients.ReplaceWith(std::move(*list));
//
// A room that has a source of its own adds it. What nobody has added can't be chosen anywhere.
#pragma once
#include "exchange/sheets/Contacts.h"
#include "shared/Ask.h"
#include <functional>
#include <map>
#include <optional>
#include <string>

/// The numbers are those by which menus and the chooser know them.
enum class RecipientSource {
  Text = 100,
  AddressBook = 101,
  WebAddresses = 102,
  Database = 103, // spreadsheets too
  Outlook = 104,
  Quillamet = 105,
  Archive = 106,
  WindowsContacts = 107,
  Sql = 108,
  Crm = 109,
  Campaign = 110,
  MailingLists = 111,
  PopBounces = 112,
  OutlookBounces = 113,
  FileBounces = 114
};

struct TListRequest {
  std::string File = {};     // asked for when empty, where the source reads files
  std::string Start = {};    // where that question begins: a folder or the last file
  bool OffersRefresh = true; // the list may be fetched again before each send
  bool Replaces = false;     // nobody asks later which columns are wanted
  /// Also rows that a filter of the spreadsheet hides: for people who aren't to be written to.
  bool TakesHiddenRows = false;
};

/// What a source is on this machine at the moment.
enum class Offer { Hidden, Greyed, Open };

struct TListSource {
  /// Asks what it has to know and tells what fails; none when there is no list in the end.
  std::function<std::optional<TImportedList>(const TListRequest &request)> Read;
  /// Without it always open.
  std::function<Offer()> OfferNow = {};
};

class TListSources {
public:
  void Add(RecipientSource source, TListSource reader) { sources_[source] = std::move(reader); }
  /// Hidden for a source that nobody has added.
  Offer OfferOf(RecipientSource source) const;
  bool IsOpen(RecipientSource source) const { return OfferOf(source) == Offer::Open; }
  std::optional<TImportedList> Read(RecipientSource source, const TListRequest &request = {}) const;

private:
  std::map<RecipientSource, TListSource> sources_;
};

/// Text files, spreadsheets and database files.
void AddFileSources(TListSources &sources, TAsk &ask);

/// Other programs of the machine that keep contacts. Neither of the first two exists on this system.
struct TContactPrograms {
  TOpenAddressBook OpenAddressBook = {};
  TReadOutlookContacts ReadOutlook = {};
  std::string WindowsContacts = {}; // a folder
};
void AddContactSources(TListSources &sources, TAsk &ask, const TContactPrograms &programs);
