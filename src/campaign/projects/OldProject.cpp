/*
 * Reads an old campaign file into a TOldProject by way of a TQDB store that is never written back.
 * Read opens the store, takes the version and lets a TProjectReader fill the project: from items
 * for versions 0 and 1, from settings for others, and then the history for both. The reader's code
 * page is the state that its steps share: it starts as the Windows one, and ReadSettings may
 * change it, so the history has to be read last. File names and item names are decoded with the
 * Windows code page whatever the charset.
 */
#include "campaign/projects/OldProject.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/projects/QDB.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include "shared/TextImport.h"
#include <algorithm>
#include <cerrno>

namespace {

/// The texts of that time were in the machine's own charset, unless the project names another.
int CodePageOf(const std::string &charset) {
  // A negative result from CodePageOfMark, like an empty charset, ends in the Windows code page.
  const int codePage = charset.empty() ? WindowsCodePage : CodePageOfMark(charset);
  return codePage < 0 ? WindowsCodePage : codePage;
}

std::string Decoded(const std::string &bytes, int codePage) {
  return codePage == Utf8CodePage ? DecodeMixed(bytes) : DecodeText(bytes, codePage);
}

std::string Named(const std::string &bytes) { return DecodeText(bytes, WindowsCodePage); }

std::vector<std::string> Lines(const std::string &text) {
  std::vector<std::string> lines;
  for (const std::string &line : StringToList(text, '\n'))
    if (std::string trimmed = Trim(line); !trimmed.empty()) lines.push_back(std::move(trimmed));
  return lines;
}

class TProjectReader {
public:
  TProjectReader(TQDB &store, TOldProject &project) : store_(store), p_(project) {}

  void ReadItems() {
    // GetStrByKey throws for a missing key, so a file of version 0 or 1 must have each item that
    // is asked for here, even if it is empty. Missing settings of later versions just read as
    // empty.
    const auto text = [this](const char *key) { return Decoded(store_.GetStrByKey(key), codePage_); };
    p_.Url = text("*Url");
    p_.Base = text("*Base");
    p_.Text = text("*Text");
    p_.Html = text("*Html");
    p_.Files = Lines(Named(store_.GetStrByKey("*Files")));
    p_.Dest = Trim(Named(store_.GetStrByKey("*Dest")));
    SetHeader(text("*SenderAlias"), text("*SenderEmail"), text("*RecipientAlias"), text("*RecipientEmail"),
              text("*Subject"));
    const std::vector<std::string> embedded = Lines(Named(store_.GetStrByKey("*Embed")));
    // Version 0 has no common list: its objects are those of "*Embed" followed by those of
    // "*External". A name in both is added by the first call and skipped by the second, so it
    // stays embedded.
    AddObjects(p_.Version == 0 ? embedded : Lines(Named(store_.GetStrByKey("*Objects"))), embedded);
    if (p_.Version == 0) AddObjects(Lines(Named(store_.GetStrByKey("*External"))), embedded);
  }

  void ReadSettings() {
    p_.Charset = Trim(Setting("Charset")); // the texts before it are in it
    codePage_ = CodePageOf(p_.Charset);
    p_.Url = Text("Url");
    p_.Base = Text("Base");
    p_.Text = Text("Text");
    p_.Html = Text("Html");
    p_.Files = Lines(Named(Setting("Files")));
    p_.Dest = Trim(Named(Setting("Dest")));
    p_.DestOrigin = Trim(Named(Setting("DestOrigin")));
    // Version 2 has a setting for each header field, the others one text with lines such as
    // "Subject=a=b". That is cut at the first "=" and gives "Subject" and "a=b"; a line without
    // "=" is dropped.
    if (p_.Version == 2)
      SetHeader(Text("SenderAlias"), Text("SenderEmail"), Text("RecipientAlias"), Text("RecipientEmail"),
                Text("Subject"));
    else
      for (const std::string &line : Lines(Text("Header")))
        if (const size_t equals = line.find('='); equals != line.npos)
          p_.Header.emplace_back(Trim(line.substr(0, equals)), Trim(line.substr(equals + 1)));
    AddObjects(Lines(Named(Setting("Objects"))), Lines(Named(Setting("Embed"))));

    p_.GlobalVars = Text("GlobalVars");
    p_.CampaignId = Setting("CampaignID");
    p_.SetupFlags = Number("SetupFlags", -1);
    p_.MaxCount = Number("MaxCount", -1);
    p_.PauseType = Number("PauseType", -1);
    p_.PauseCount = Number("PauseCount", -1);
    p_.Use = {.Cc = Flag("HeaderUseCC"),
              .Organization = Flag("HeaderUseOrganization"),
              .Mailer = Flag("HeaderUseXmailer"),
              .Priority = Flag("HeaderUsePriority"),
              .Confirmation = Flag("HeaderUseConfirmation"),
              .To = Flag("HeaderUseTo")};
  }

  void ReadHistory(const std::string &historyKey) {
    // The count of sent messages comes from the setting "Speed". Here a missing number means 0,
    // not -1 as in ReadSettings.
    p_.SentCount = Number("Speed", 0);
    p_.Filtered = Number("Filtered", 0);
    // The file may name the item that holds its history; the caller's key is only used when it
    // doesn't. Without such an item History stays empty, which is no error.
    const std::string own = Setting("HistoryKey");
    if (store_.ExactMatch(own.empty() ? historyKey : own)) p_.History = Decoded(store_.Get(), codePage_);
  }

private:
  std::string Setting(const char *key) const { return store_.AdminKeyExists(key) ? store_.AdminGetString(key) : ""; }
  std::string Text(const char *key) const { return Decoded(Setting(key), codePage_); }
  // Numbers below -1 become -1, so a stored -7 reads as -1. A missing key gives the caller's
  // default instead.
  int Number(const char *key, int missing) const {
    return store_.AdminKeyExists(key) ? std::max(store_.AdminGetInteger(key), -1) : missing;
  }
  bool Flag(const char *key) const { return store_.AdminKeyExists(key) && store_.AdminGetBoolean(key); }

  void SetHeader(const std::string &fromName, const std::string &fromMail, const std::string &toName,
                 const std::string &toMail, const std::string &subject) {
    const auto mailbox = [](const std::string &name, const std::string &mail) {
      return mail.empty() ? name : Trim(name + " <" + mail + ">");
    };
    p_.Header = {{"From", mailbox(fromName, fromMail)}, {"To", mailbox(toName, toMail)}, {"Subject", subject}};
  }

  // Adds each name once, compared without case, in the order of the list. The names are already
  // UTF-8.
  void AddObjects(const std::vector<std::string> &names, const std::vector<std::string> &embedded) {
    for (const std::string &name : names) {
      const auto isName = [&](const std::string &other) { return EqualNoCase(other, name); };
      if (std::any_of(p_.Objects.begin(), p_.Objects.end(), [&](const auto &other) { return isName(other.Name); }))
        continue;
      TOldProject::TObject object{.Name = name, .IsEmbedded = std::any_of(embedded.begin(), embedded.end(), isName)};
      // The store's keys are bytes in the Windows code page, so the name is encoded back before
      // the search. ExactMatch makes the item it finds the current one, and that is the one Get
      // returns.
      if (store_.ExactMatch(EncodeText(name, WindowsCodePage))) object.Content = store_.Get();
      p_.Objects.push_back(std::move(object));
    }
  }

  TQDB &store_;
  TOldProject &p_;
  int codePage_ = WindowsCodePage;
};

} // namespace

TOldProject TOldProject::Read(const std::string &path, const std::string &historyKey) {
  if (!FileExists(path)) throw EFileError(path, ENOENT); // the store would make an empty one
  TQDB store;
  // Must be set before the file is opened: closing the store, which its destructor does too, would
  // otherwise write the file anew.
  store.ReadOnly = true;
  store.SetFileName(path);
  TOldProject project;
  if (store.AdminKeyExists("Version")) project.Version = store.AdminGetInteger("Version");
  TProjectReader reader(store, project);
  // A file without the setting "Version" keeps the default 0 and is read by items.
  project.Version == 0 || project.Version == 1 ? reader.ReadItems() : reader.ReadSettings();
  reader.ReadHistory(historyKey);
  return project;
}
