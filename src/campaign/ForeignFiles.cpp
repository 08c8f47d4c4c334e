/*
 * Deals with campaigns that came from somebody else: which files may come along, which letters
 * were sent from here, and which settings must be doubted. ForgetForeignMessages moves the ids of
 * letters from the settings to the file SentElsewhere, and TakeBackOwnMessages moves them back
 * once the record here proves to know the letter. Both go by keysOfMessages, so a key added there
 * is moved both ways. The functions load the settings file and save it themselves: a TIni that a
 * caller read before is out of date afterwards.
 */
#include "campaign/ForeignFiles.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/FormerMessages.h"
#include "campaign/Record.h"
#include "campaign/RecordFile.h"
#include "message/HtmlTokens.h"
#include "message/PictureFormats.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/OwnFiles.h"
#include "shared/Strings.h"
#include <algorithm>
#include <map>

namespace {

bool IsShownByMessages(const std::string &file) {
  // The extension is asked first, so a file is read only when its name doesn't settle the matter.
  return IsOneOf(ExtensionOf(file), {"css", "wav", "mid", "midi", "mp3", "ogg", "ttf", "otf", "woff", "woff2"}) ||
         IsPictureContent(ReadBeginning(file)); // on the web "photo/123" and "img.php" are pictures, too
}

/// Settings and programs have names and values between braces, too.
bool IsStyleName(std::string_view name) {
  constexpr std::string_view known[] = {
      "color",      "background", "font",    "margin",   "padding",  "border",  "display",  "width",      "height",
      "max-",       "min-",       "text-",   "line-",    "float",    "clear",   "overflow", "visibility", "vertical-",
      "list-style", "white-",     "letter-", "position", "z-index",  "opacity", "table-",   "box-",       "outline",
      "src",        "-webkit-",   "-moz-",   "-ms-",     "mso-",     "flex",    "grid",     "align-",     "justify-",
      "cursor",     "content",    "zoom",    "word-",    "transform"};
  // An entry that ends with "-" stands for all names that begin so: "text-" takes "text-align".
  // Any other must be the whole name or be followed by "-": "border" takes "border" and
  // "border-top", but not "borders".
  return std::ranges::any_of(known, [&](std::string_view begin) {
    return BeginsNoCase(name, begin) &&
           (begin.ends_with('-') || name.size() == begin.size() || name[begin.size()] == '-');
  });
}

/// By these the online services and the record know the messages of a campaign.
constexpr std::pair<const char *, const char *> keysOfMessages[] = {
    {"Others", "StatID"},      {"Tracking", "IDCMP"},     {"Tracking", "IDCMP_Date"},
    {"Tracking", "FormerIDs"}, {"Tracking", "CopiedIDs"}, {"Tracking", "LinksListMD5"},
    {"Routing", "IDs"},        {"Routing", "TestIDs"},    {"Routing", "LastID_Date"}};

} // namespace

// Returns an empty text when FileInside finds nothing, or when an included file is of no kind that
// messages show. For the other parts the content isn't looked at.
std::string ForeignFile(const std::string &chosenFolder, const std::string &path, CampaignPart part) {
  const std::string file = FileInside(chosenFolder, path);
  return !file.empty() && (part != CampaignPart::Included || IsShownByMessages(file)) ? file : "";
}

// Judges by the text alone: after a byte order mark and blanks it must begin with a rule like
// "@import", or have a known property name before some colon.
bool IsStyleSheetContent(std::string_view text) {
  constexpr std::string_view mark = "\xEF\xBB\xBF", otherBeginnings = "<{["; // of pages and data
  text = TrimView(text.substr(text.starts_with(mark) ? mark.size() : 0));
  if (text.empty() || otherBeginnings.find(text[0]) != text.npos || text.find('\0') != text.npos) return false;
  if (BeginsNoCase(text, "@import") || BeginsNoCase(text, "@charset")) return true;
  constexpr size_t longest = 64;
  // Each colon may end a property name, which begins behind the last delimiter before it. In
  // "a:hover{color:red}" the first colon has only "a" before it and no delimiter, so the search
  // goes on; the second has "a:hover{color", which gives "color". Looking back at most 64
  // characters keeps long texts without delimiters from being searched from the start at every
  // colon.
  for (size_t value = text.find(':'); value != text.npos; value = text.find(':', value + 1)) {
    const std::string_view before = text.substr(value - std::min(value, longest), std::min(value, longest));
    const size_t end = before.find_last_of("{};/"); // "/" ends a comment
    if (end != before.npos && IsStyleName(TrimView(before.substr(end + 1)))) return true;
  }
  return false;
}

bool IsShownContent(std::string_view content) { return IsPictureContent(content) || IsStyleSheetContent(content); }

std::string NamesOfFiles(const std::vector<std::string> &files) {
  std::vector<std::string> names;
  for (const std::string &file : files) names.push_back(FileNameOf(file));
  return NamesInLine(names);
}

void TellLeftOut(TAsk &ask, const std::vector<std::string> &files, const char *text) {
  if (!files.empty()) ask.Tell(LocFormat(text, NamesOfFiles(files)));
}

// The id in the settings isn't enough, since it travels with the folder: the record that `place`
// and `ownData` lead to must know it, too.
bool WasSentFromHere(const std::string &campaignFolder, const std::string &place, const std::string &ownData) {
  const std::string id = TIni::FromFile(campaignFolder + CampaignFile::Preferences).ReadString("Tracking", "IDCMP");
  return !id.empty() && HasSent(RecordPlacesOf(place, RecordIdOf(campaignFolder), ownData), id);
}

// Starts with all former ids and strikes out those that the record here has noted. Without former
// ids the record isn't read at all.
std::set<std::string> FormerMessagesNotSentFromHere(const std::string &campaignFolder, const std::string &place,
                                                    const std::string &ownData) {
  const TIni settings = TIni::FromFile(campaignFolder + CampaignFile::Preferences);
  std::set<std::string> ids;
  for (const TFormerMessage &message : ReadFormerMessages(settings.ReadString("Tracking", "FormerIDs")))
    ids.insert(message.Id);
  if (ids.empty()) return ids;
  for (const std::string &sent : NotedLetters(RecordPlacesOf(place, RecordIdOf(campaignFolder), ownData)))
    ids.erase(sent);
  return ids;
}

// Empties the tracking folder except for three files, whose texts are read into memory first
// because the folder is deleted as a whole. Empty files aren't kept. The results are also written
// a second time, under the name GivenResults.
void KeepShownResults(const std::string &campaignFolder) {
  std::map<std::string, std::string> kept;
  for (const char *name : {CampaignFile::TrackingResults, CampaignFile::LetterPeople, CampaignFile::SentElsewhere})
    if (std::string text = ReadFileIfExists(campaignFolder + name).value_or(""); !text.empty())
      kept[campaignFolder + name] = std::move(text);
  if (const auto results = kept.find(campaignFolder + CampaignFile::TrackingResults); results != kept.end())
    kept.emplace(campaignFolder + GivenResults, results->second);
  DelTree(campaignFolder + CampaignFolder::Tracking);
  if (!kept.empty()) ForcePath(campaignFolder + CampaignFolder::Tracking);
  for (const auto &[path, text] : kept) WriteFile(path, text);
}

void ForgetForeignMessages(const std::string &campaignFolder) {
  const std::string file = campaignFolder + CampaignFile::Preferences;
  TIni settings = TIni::FromFile(file), elsewhere;
  // Has to be read before the loop, which erases this very key.
  const bool wasSent = !settings.ReadString("Tracking", "IDCMP").empty();
  elsewhere.WriteString("General", "Record", RecordIdOf(campaignFolder));
  for (const auto &[section, key] : keysOfMessages) {
    // Only keys that exist are noted, so TakeBackOwnMessages can tell a missing one from an empty
    // one.
    if (const auto value = settings.Find(section, key)) elsewhere.WriteString(section, key, *value);
    settings.EraseKey(section, key);
  }
  settings.EraseKey("Tracking", "USBAdmin"); // who says no would tell somebody else alone
  settings.SaveTo(file);
  // Keeps a SentElsewhere with text in it, which the next test relies on: a second call finds no
  // letter in the settings any more and must not replace the ids noted by the first with nothing.
  KeepShownResults(campaignFolder);
  // Also without a letter: it tells that the campaign is somebody else's.
  if (const std::string left = campaignFolder + CampaignFile::SentElsewhere; wasSent || !FileExists(left)) {
    // KeepShownResults makes the tracking folder again only if it had something to keep.
    ForcePath(FolderOf(left));
    WriteFile(left, elsewhere.Text());
  }
  DelTree(campaignFolder + CampaignFolder::Sessions);
  for (const char *sessions : {CampaignFile::FinishedSessions, CampaignFile::DelayedSessions})
    if (FileExists(campaignFolder + sessions)) DeleteFile(campaignFolder + sessions);
}

// Undoes the moving of ids by ForgetForeignMessages, but not the rest: the key "USBAdmin", which
// wasn't noted, and the deleted sessions don't come back.
void TakeBackOwnMessages(const std::string &campaignFolder, const std::string &place, const std::string &ownData) {
  const std::string file = campaignFolder + CampaignFile::Preferences,
                    left = campaignFolder + CampaignFile::SentElsewhere;
  const TIni elsewhere = TIni::FromFile(left);
  const std::string record = elsewhere.ReadString("General", "Record"),
                    letter = elsewhere.ReadString("Tracking", "IDCMP");
  TIni settings = TIni::FromFile(file);
  if (letter.empty() || !settings.ReadString("Tracking", "IDCMP").empty()) return; // others have sent it since
  // The record's id comes from a file that has travelled, so it is used only once IsRecordId
  // accepts it. The record must then know the letter, or everything stays as it is.
  if (!IsRecordId(record) || !HasSent(RecordPlacesOf(place, record, ownData), letter)) return;
  for (const auto &[section, key] : keysOfMessages)
    if (const auto value = elsewhere.Find(section, key)) settings.WriteString(section, key, *value);
  settings.SaveTo(file);
  // The campaign goes back to the record that knows its letter. The note is deleted last, so the
  // ids stand in one of the two files at every moment.
  WriteFile(campaignFolder + CampaignFile::Id, record);
  DeleteFile(left);
}

// Takes a set such as FormerMessagesNotSentFromHere returns. If none of its ids is among the
// former ones, the file isn't written.
void ForgetFormerMessages(const std::string &campaignFolder, const std::set<std::string> &ofOthers) {
  const std::string file = campaignFolder + CampaignFile::Preferences;
  TIni settings = TIni::FromFile(file);
  const std::string former = settings.ReadString("Tracking", "FormerIDs"), kept = WithoutMessages(former, ofOthers);
  if (kept == former) return;
  settings.WriteString("Tracking", "FormerIDs", kept);
  settings.SaveTo(file);
}

// Only raises the marks for what somebody else has entered, and never lowers one. The values
// themselves stay, apart from the two keys that are erased.
void DoubtForeignSettings(const std::string &campaignFolder) {
  const std::string file = campaignFolder + CampaignFile::Preferences, record = RecordIdOf(campaignFolder);
  TIni settings = TIni::FromFile(file);
  settings.WriteBool("Others", "TextsGiven", true);
  settings.WriteBool("Others", "SenderGiven", true);
  settings.WriteBool("Others", "MessageGiven", true);
  settings.WriteBool("Tracking", "USBGiven", true);
  settings.WriteBool("Tracking", "LinksGiven", true);
  settings.EraseKey("Others", "TestEmails"); // tests would go to people of somebody else
  settings.EraseKey("Others", "CopiedFrom"); // who has the message would be looked up wherever he wants
  int table = 1;
  // The first table has no number: the keys are "List", "List2", "List3" and so on, and the first
  // one that is missing or empty ends the loop. Each table is marked with the id of this
  // campaign's record instead of a plain yes.
  for (std::string number; !settings.ReadString("AutoUpdate", "List" + number).empty();
       number = std::to_string(++table))
    settings.WriteString("AutoUpdate", "Given" + number, record);
  settings.SaveTo(file);
}
