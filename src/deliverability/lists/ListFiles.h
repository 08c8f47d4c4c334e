// The files of the blacklists folder: addresses and domains that must not be written to, bounces and complaints.
//
// All are row tables (see data/DataList.h) with TAB between the fields, in Windows-1252 and with their columns defined
// in the file itself. The extension tells what a file is, and is the same in every language:
//
//   *.dbe                 addresses, one column of kind Email
//   *.dbd                 domains, one column of kind Domain: "example.com", or ".ru" for every address ending so
//   BlacklistBounces.dbb  Email, CID, BounceCause, BounceDate
//   BlacklistAbuses.dba   Email, AbuseCID, AbuseType, AbuseDate
//
// CID and AbuseCID name the source: a campaign by its id, or one of ListSource. Dates are "yyyymmdd".
#pragma once
#include "data/DataList.h"
#include "shared/Dates.h"
#include <string>
#include <string_view>

enum class ListKind : uint8_t { Emails = 0, Domains = 1, Bounces, Abuses };

/// As ForcePath, but never for campaigns that are being moved: what is written there meanwhile would stay behind. Throws
/// EFileError then.
void MakeListsFolder(const std::string &folder);

struct ListName {
  static constexpr const char *DefaultEmails = "DefaultEmails.dbe", *DefaultDomains = "DefaultDomains.dbd",
                              *Bounces = "BlacklistBounces.dbb", *Abuses = "BlacklistAbuses.dba";
};

/// What else stands in the folder: see CompanyKey.h, CompanyLists.h, UnsettledPeople.h, MovedPeople.h, RenewedEntries.h, EarlierRows.h,
/// LostEntries.h, AskedPeople.h, RowRefusals.h, SeenAddresses.h and reports/SentMessages.h.
struct BesideLists {
  static constexpr const char *Unsettled = "Unsubscribed.txt", *Renewed = ".renewed", *Earlier = ".earlier",
                              *Removed = ".removed", *SentMessages = "SentMessages.txt", *SaidNo = "SaidNo.txt",
                              *CompanyKey = "CompanyKey.txt", *Moved = "Moved.txt", *Asked = "Asked.txt",
                              *Seen = "Seen.dat", *AtBoth = "AtBoth.txt", *Alike = "Alike.txt",
                              *OtherColumns = "OtherColumns.txt", *OfCompanies = "CompanyLists.txt";
};

/// Of the application data: the mailboxes that are read for bounces and unsubscribes, see PopSites.h.
inline constexpr const char *MailboxesFile = "PopSites.xml";

/// The folder of the blacklists in a campaigns folder that several people use: whoever says no to one of them gets nothing from
/// the others either.
inline constexpr const char *ListsOfCampaigns = ".blocklists/";

/// Where a bounce or complaint comes from when it is no campaign.
struct ListSource {
  static constexpr std::string_view Pop = "¤POP¤", MessageFiles = "¤EML¤", Outlook = "¤OTLK¤", File = "¤FILE¤",
                                    Manual = "";
};

/// Mails mostly quote the message that they are about. Behind their source stands then the id by which the online service
/// knows its campaign, and the code of the reason that a bounce gives: "¤POP¤K7¤5.2.2", "¤POP¤¤5.2.2". In BounceCause it would
/// make the row one of the routing platform.
struct TSourceOfRow {
  explicit TSourceOfRow(std::string_view field);
  bool IsMail() const {
    return Name == ListSource::Pop || Name == ListSource::MessageFiles || Name == ListSource::Outlook;
  }
  std::string_view Name, Message, Cause;
};

/// The places of the columns of bounces and complaints; columns of older files may stand elsewhere.
struct ListColumn {
  enum : int { Email = 0, Source = 1, Cause = 2, Date = 3 };
};

/// ".dbe"
std::string_view ExtensionOfList(ListKind kind);
/// By the file's name; an unknown extension is taken for addresses.
ListKind KindOfList(std::string_view path);
/// The name of a blacklist's file and nothing more: no folder, not the bounces nor the complaints. Names in
/// campaigns come from other people.
bool IsBlacklistName(std::string_view name);

/// Sets separator, charset and format to those of the files above.
void SetListFormat(TDataList &list);
/// Finds the columns of a foreign file, by what stands in them when their names don't tell, and gives the table those
/// that it lacks. A bounce or complaint without a date column gets today's date.
void MakeListColumns(TDataList &list, ListKind kind);
/// The column that blacklists are looked up by: of the list's kind, else the first. -1 without columns.
int LookUpColumn(const TCustomDataList &list, ListKind kind);

/// "yyyymmdd" of today.
std::string ListDate();
/// No date for a text that doesn't begin with one.
TDateTime ReadListDate(std::string_view text);
