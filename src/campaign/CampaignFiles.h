// The folder of a campaign: where each thing lies in it, and bringing outside files into it.
//
//   Id                                    under which its record lies (Record.h)
//   Preferences.ini, Header.ini           settings and header fields
//   Html/Content.html, Html/Included.ini  the message and the lists of its objects, attachments and links
//   Html/Included/, Html/Cache/           pictures that travel with it; copies of outside objects
//   Text/Content.txt                      text version
//   Attached/                             attachments; in numbered folders those whose name another file had
//   Recipients/Recipients.txt             the list, with the definitions of its columns beside it
//   Recipients/Received.txt               addresses that a send reached and that aren't marked in the list yet
//   Recipients/Sending.txt                who is about to get the message while a send runs
//   Recipients/Reached.txt                who was reached, also when no row of the list says so: keys of addresses
//   Recipients/Tried.txt                  who was tried in vain: they come last in the next send
//   Recipients/Elsewhere.txt              who had its message from another campaign, see ElsewherePeople.h
//   Recipients/Blocked.txt                who has said no to the sender of its archive (deliverability/lists/BlockedElsewhere.h)
//   Recipients/Given.txt                  who came with the list of somebody else (there, too)
//   Recipients/Deleted.txt                who was taken out of the list, see DeletedPeople.h
//   Recipients/Renewed.txt                whom the database named that renews the list (recipients/RenewedPeople.h)
//   Rules.dat, History.datas, Journal.Log rules of conditional contents; what was sent
//   ForSome/References.dat                the conditional contents that the message uses, see KeptTexts.h
//   Tracking/Results.txt, Captures/       what the online services brought
//   Tracking/People.txt                   whom the letter of those results has reached, see LetterPeople.h
//   Tracking/SentElsewhere.ini            how whoever sent it knows the letter, see ForeignFiles.h
//   Sessions/                             people of sessions whose end the routing platform hasn't told yet
//
// Campaign folders travel between machines, whose file systems don't care for letter case. NormaliseNames gives
// the files the names above before a campaign is read; from then on these names can be relied upon.
#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct CampaignFile {
  static constexpr const char *Id = "Id", *Preferences = "Preferences.ini", *Header = "Header.ini",
                              *Html = "Html/Content.html", *Included = "Html/Included.ini", *Text = "Text/Content.txt",
                              *Recipients = "Recipients/Recipients.txt",
                              *RecipientColumns = "Recipients/Recipients.tabdeftvl",
                              *Received = "Recipients/Received.txt", *Reached = "Recipients/Reached.txt",
                              *Announced = "Recipients/Sending.txt", *Tried = "Recipients/Tried.txt",
                              *Elsewhere = "Recipients/Elsewhere.txt", *Renewed = "Recipients/Renewed.txt",
                              *Deleted = "Recipients/Deleted.txt", *Rules = "Rules.dat", *History = "History.datas",
                              *Journal = "Journal.Log", *FormerJournal = "Journal.former.Log", // of other customers
                                                            *FinishedSessions = "HistoKDW.ini",
                              *DelayedSessions = "HistoKDWDelayed.ini", *TrackingResults = "Tracking/Results.txt",
                              *LetterPeople = "Tracking/People.txt", *OwedDeletion = "Tracking/Delivered.txt",
                              *SentElsewhere = "Tracking/SentElsewhere.ini", *Captures = "Captures/Captures.ini",
                              *TextsForSome = "ForSome/References.dat";
};
struct CampaignFolder {
  static constexpr const char *Included = "Html/Included/", *Cache = "Html/Cache/", *Attached = "Attached/",
                              *Text = "Text/", *Recipients = "Recipients/", *Tracking = "Tracking/",
                              *Captures = "Captures/", *Sessions = "Sessions/", *TextsForSome = "ForSome/";
};

/// Finishes an interrupted save, drops what it left behind and gives the files their names. False when the
/// folder is no campaign: it has no "Html/Content.html". Throws ETovarelle when something in it leads out of it.
bool PrepareCampaignFolder(const std::string &folder);
void NormaliseNames(const std::string &folder);
/// A campaign that the program has saved has all of these files: one that is missing is still being copied, or somebody has
/// deleted it. Saved now, the campaign would have another record, an empty list or no text. The list alone is waited for by
/// IsListMissing. Those that are there in another state than the settings (LateFiles.h) are missing, too. Campaigns of other
/// and older programs lack none.
std::vector<std::string> MissingFiles(const std::string &folder);
/// Its columns are there, but not the list: it is still being copied, or somebody has deleted it.
bool IsListMissing(const std::string &folder);
/// The folders of a new campaign.
void MakeCampaignFolders(const std::string &folder);

/// Brings an outside file into the campaign and gives its path there: its own name, or a free one when another file
/// holds that name. The recipient list alone replaces the one that is there. Photos of the message lose their notes.
enum class CampaignPart { Recipients, Attached, Included };
std::string CopyFile2Campaign(const std::string &campaignFolder, CampaignPart part, const std::string &source);
/// The same for the content of an object of the message. That of an outside address becomes its local copy, whose
/// name follows from the address, so that the latest content holds.
std::string CopyFile2Campaign(const std::string &campaignFolder, std::string_view nameOrAddress,
                              std::string_view content);

/// The customers see the name of an attachment: it keeps it when none of the `others` of the message has it. A file that went
/// from the message holds its own until the campaign is saved.
std::string CopyAttachment(const std::string &campaignFolder, const std::string &source,
                           std::span<const std::string> others = {});

/// What a file is called that meets so many others of its name.
using TNextName = std::string(const std::string &name, int others);
TNextName NumberBehindDash; // "a-2.png" for the first
/// Writes a file that the campaign shows and gives its path. It gets its name, or that with a number when another file has
/// it or had it since the program was started, in whatever letter case: a step that is taken back means the former one, and
/// the page goes on showing it.
std::string KeepFile(const std::string &folder, const std::string &name, std::string_view content,
                     TNextName *next = NumberBehindDash);
/// The file is about to be deleted: KeepFile gives its name to no other one.
void NoteDeletedFile(const std::string &path);
