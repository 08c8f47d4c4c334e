/*
 * Reads a campaign's folder into memory, writes it back as one set of files, and tells from it who
 * was reached, what a charset would lose and whether the letter is new, changed or copied.
 * LoadMessage comes first in Load: it sets the folder, the charset and Seen, on which the reading
 * of the recipients depends. Save gathers its files in a TAskingSave and commits them under the
 * folder's lock, and gives up when others have written since Seen; TakeOverSending merges their
 * sending state into this one. Snapshot, WholeHtml and FindLoss work on copies, so the document
 * stays as it is. The later methods keep the traces of sent letters in Preferences.CopiedMessage,
 * which NoteOriginals writes and SentByOriginals reads.
 */
#include "campaign/CampaignDocument.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/FirstSending.h"
#include "campaign/HeaderFile.h"
#include "campaign/KeptTexts.h"
#include "campaign/LateFiles.h"
#include "campaign/MailPasswords.h"
#include "campaign/SaveIt.h"
#include "campaign/StoredText.h"
#include "campaign/WordSketch.h"
#include "data/RowsWhere.h"
#include "message/HtmlCharacters.h"
#include "message/LinkPlaces.h"
#include "message/MergeFields.h"
#include "message/ObjectCache.h"
#include "message/ReferenceFiles.h"
#include "message/TextOfHtml.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <unistd.h>
#include <unordered_map>

namespace {

/// Files that are replaced together; the person may have a failed one tried again.
class TAskingSave {
public:
  // `folder` has to end with a slash, since the file names are put right behind it. `ask` is kept
  // as a reference and must outlive this object.
  TAskingSave(const std::string &folder, TAsk &ask) : folder_(folder), files_(folder), ask_(ask) {}

  /// Once the person gave up, the rest is skipped.
  template <class TWrite> void Write(const std::string &name, TWrite write) {
    // A failed `write` is run again from its start after the person's yes, so it has to bear
    // running more than once. A success leaves by the return, a no by gaveUp_.
    while (!gaveUp_) {
      try {
        if (!DirectoryExists(folder_)) throw EFileError(folder_, ENOENT); // nobody makes it anew without its pictures
        // Replacing a file would get around its protection.
        if (FileExists(folder_ + name) && access((folder_ + name).c_str(), W_OK) != 0)
          throw EFileError(folder_ + name, errno);
        write(files_);
        return;
      } catch (const ETovarelle &error) {
        AskAgain(name, error);
      }
    }
  }
  // The content comes as a function so that it is made inside the try of Write: an error while
  // encoding or reading leads to the question too, and each new try makes it afresh.
  void Put(const std::string &name, const std::function<std::string()> &content) {
    Write(name, [&](TFileSet &files) { files.Put(name, content()); });
  }

  /// With `seen` nothing is replaced when others have written there; afterwards it is what was written.
  bool Commit(TSeenFiles *seen = nullptr) {
    // False has two meanings for the caller: the person gave up, here or in an earlier Write, or
    // others have written since `seen`.
    while (!gaveUp_) {
      try {
        // The lock lives in the try block, so it is released before the handler asks. The look at
        // `seen` and the commit share one lock, so nobody who respects it can write between the
        // two.
        const TFolderLock lock(folder_); // not while a person is asked
        if (seen && seen->AreTouched(folder_)) return false;
        files_.Commit();
        TFileSet::Recover(folder_); // when an earlier try was interrupted between two files
        // Taken while the lock still holds. Without it the next save would mistake this one for
        // the work of others.
        if (seen) *seen = TSeenFiles::In(folder_);
        return true;
      } catch (const EFileError &error) {
        AskAgain(error.Path(), error);
      }
    }
    return false;
  }

private:
  void AskAgain(const std::string &name, const ETovarelle &error) { gaveUp_ = !AskToWriteAgain(ask_, name, error); }

  std::string folder_;
  TFileSet files_;
  TAsk &ask_;
  // Once true it stays so: later calls of Write do nothing and Commit returns false without
  // replacing a file, so half a set isn't put in place.
  bool gaveUp_ = false;
};

/// The list with all that tells who was reached: one without the other would have people written to twice.
void PutRecipients(TAskingSave &save, TDataList &list, const TCampaignDocument &campaign) {
  // PutRecipientList changes the format flags of `list`, which is why the callers hand over a copy
  // of the document's recipients.
  save.Write(CampaignFile::Recipients, [&](TFileSet &files) { PutRecipientList(files, list); });
  save.Write(CampaignFile::Reached, [&](TFileSet &files) {
    // An empty text takes the file away. If the old one stayed, the next Load would read people
    // from it as reached.
    const std::string text = campaign.Reached.Text(list);
    text.empty() ? files.Remove(CampaignFile::Reached) : files.Put(CampaignFile::Reached, text);
  });
  save.Write(CampaignFile::Renewed, [&](TFileSet &files) {
    campaign.Renewed.empty() ? files.Remove(CampaignFile::Renewed) : files.Put(CampaignFile::Renewed, campaign.Renewed);
  });
}

/// But for what the service still has to forget: it would come again, as if it were new.
void DeleteResults(const std::string &folder) {
  std::error_code ignored; // what can't be deleted is replaced by the next results
  // A folder that isn't there gives an empty loop, as the error goes to `ignored`. The comparison
  // works because the iterator builds its paths from the same beginning as the one they are
  // compared with.
  for (const auto &entry : std::filesystem::directory_iterator(folder + CampaignFolder::Tracking, ignored))
    if (entry.path() != folder + CampaignFile::OwedDeletion) std::filesystem::remove_all(entry.path(), ignored);
}

/// The file as it stands in the folder with what `change` does to it: other rooms keep keys in it.
template <class TChange> std::string ChangedIni(const std::string &path, TChange change) {
  // The file is read at the moment of the call, not taken from what Load saw, so keys written in
  // between survive. Nothing is written here: the caller puts the text into its file set.
  TIni ini = TIni::FromFile(path);
  change(ini);
  return ini.Text();
}

/// The euro sign has no place in ISO 8859-1. Mail programs read it where Windows has it, so the text version holds it there on
/// the disk and in mails.
constexpr std::string_view EuroSign = "€", EuroInWindows = "\xC2\x80";
std::string TextInCharset(const TMessageContent &content) {
  // The two bytes C2 80 are U+0080 in UTF-8. Encoded as ISO 8859-1 that becomes the single byte
  // 80, where Windows-1252 has the euro sign. LoadMessage turns it back, so in memory there is a
  // real euro sign.
  return EqualNoCase(content.GetProjectCharset(), "iso-8859-1") ? Replace(content.GetText(), EuroSign, EuroInWindows)
                                                                : content.GetText();
}

/// Editors of other programs put a mark before UTF-8. Here it would be a character, in the mail too.
std::string ReadStored(const std::string &path, int codePage) {
  constexpr std::string_view Utf8Mark = "\xEF\xBB\xBF";
  // A missing file reads as empty text. `bytes` needs a name because the view below points into
  // it.
  const std::string bytes = ReadFileIfExists(path).value_or("");
  return DecodeStored(std::string_view(bytes).substr(bytes.starts_with(Utf8Mark) ? Utf8Mark.size() : 0), codePage);
}

/// `texts`: the file with those for some. Their pictures lie in the folder by now.
std::vector<std::string> NamesOfShown(const TMessageContent &content, const std::string &texts,
                                      const std::string &folder) {
  // The names are relative to the campaign: with the folder "/c/Spring/" the file
  // "/c/Spring/a/b.png" gives "a/b.png". Files outside the folder are passed over, since cutting
  // off its length would make nonsense of them.
  std::vector<std::string> names = content.OwnFiles();
  TReferences forSome;
  LoadReferenceContentFromFile(forSome, texts);
  for (const TReference &text : forSome.Items)
    for (const std::string &file : ShownFiles(text))
      if (IsInside(file, folder)) names.push_back(file.substr(folder.size()));
  return names;
}

bool IsLost(std::string_view text, int codePage) {
  bool isLost = false;
  EncodeText(text, codePage, &isLost);
  return isLost;
}

/// Adds the texts of the conditional contents that the texts name, and of those that these name.
void AddContents(std::vector<std::string> &texts, const TReferences &references) {
  // `texts` is the work list as well as the result: the loop asks for its size at each step and so
  // reaches what was added. `seen` ends circles: when A names B and B names A, the contents of
  // both are added once.
  std::set<const TReference *> seen;
  for (size_t i = 0; i < texts.size(); ++i) {
    // The fields are views of this text. A view of texts[i] itself could lose its ground when
    // push_back moves the strings.
    const std::string text = texts[i]; // the list grows
    for (const std::string_view field : FieldsOf(text)) {
      const TReference *reference = references.GetReferenceWithID(DecodeEntities(field));
      if (!reference || !seen.insert(reference).second) continue;
      for (const TContenu &content : reference->Contents) texts.push_back(content.Text);
    }
  }
}

/// Takes out the files whose names stand somewhere in the text. An archive may bring thousands that no text names.
void LeaveOutNamed(std::map<std::string, std::string, std::less<>> &files, std::string_view text) {
  // The names in `files` have to be in lower case, as only the text is lowered here. Without files
  // the text isn't touched at all.
  const std::string lower = files.empty() ? "" : LowerText(text);
  // For each place in the text the sorted map is searched for names that stand there, instead of
  // searching the whole text for each name. With the names "b.png" and "b.png.bak" and the text
  // "b.png.old", the first found is "b.png.bak", which shares six characters. The search goes on
  // with "b.png." and finds "b.png", which matches whole and is erased.
  for (size_t at = 0; at < lower.size(); ++at)
    for (std::string_view rest = std::string_view(lower).substr(at), begin = rest;;) {
      // A name that is a beginning of `begin` sorts at or before it, so the greatest name not
      // above `begin` is the next candidate. When none is left, the place is done.
      auto found = files.upper_bound(begin); // behind all with which the rest begins
      if (found == files.begin()) break;
      --found;
      const auto same = static_cast<size_t>(std::ranges::mismatch(found->first, rest).in1 - found->first.begin());
      // A further name at this place must also be a beginning of the one just found, so it can't
      // be longer than what the two share. After a whole match one character less is taken, else
      // the same length would be looked up again. This stands before the erase because it still
      // needs found->first.
      begin = rest.substr(0, std::min(same, found->first.size() - 1));
      if (same == found->first.size()) files.erase(found);
    }
}

/// A file that makes no sense here may still make some to somebody: it gets another name before its place is taken.
void KeepUnreadable(const std::string &path) {
  // Files kept earlier stay: after "x.unreadable" come "x.unreadable-2", "x.unreadable-3" and so
  // on, up to the first free name.
  std::string kept = path + ".unreadable";
  for (int number = 2; FileExists(kept); ++number) kept = path + ".unreadable-" + std::to_string(number);
  MovePath(path, kept);
}

// Reading may rename the file: one with text but without a single section is no ini file, is put
// aside and read as empty, so the defaults hold. An empty or blank file stays where it is.
TIni ReadCampaignIni(const std::string &path) {
  TIni ini = TIni::FromFile(path);
  if (Trim(ini.Text()).empty() || !ini.Sections().empty()) return ini;
  KeepUnreadable(path);
  return {};
}

/// These with what another program has added to the stored ones, and without what it has taken from them.
std::string JoinRoutingIds(std::string ids, const std::string &stored, const std::string &before) {
  // A merge of three states: `before` is what both sides started from, `stored` is what the file
  // has now, `ids` is what is held here. With "A;B" before, "B;D" stored and "A;B;C" here, A goes,
  // D comes, and C stays because neither list knows it: B, C and D are left.
  const std::vector<std::string> now = StringToList(stored, ';'), former = StringToList(before, ';');
  for (const std::string &id : former)
    if (std::ranges::find(now, id) == now.end()) deletefrom(ids, id);
  for (const std::string &id : now)
    if (std::ranges::find(former, id) == former.end()) {
      deletefrom(ids, id); // once
      ids += ";" + id;
    }
  return CleanUpRoutIDs(ids);
}

} // namespace

// A charset that isn't known gives a negative number and counts as UTF-8. Loading, saving and
// FindLoss all ask here, so they agree on it.
int TCampaignDocument::CodePage() const {
  const int codePage = GetCodepageFromCharset(Content.GetProjectCharset());
  return codePage < 0 ? Utf8CodePage : codePage;
}

bool TCampaignDocument::LoadMessage(const std::string &folder) {
  if (!PrepareCampaignFolder(folder)) throw ETovarelle(LocFormat("qsNoCampaignFolder", folder));
  constexpr int64_t longest = 20 << 20; // no mail server takes more; an archive of a few kilobytes may bring gigabytes
  // The sizes are checked before a member is set, so a campaign refused here or for its folder
  // leaves the document as it was. The limit is 20,971,520 bytes for each part, not for their sum.
  for (const char *part : {CampaignFile::Header, CampaignFile::Preferences, CampaignFile::Text, CampaignFile::Html,
                           CampaignFile::Included, CampaignFile::Rules, CampaignFile::TextsForSome})
    if (FileSize(folder + part) > longest) throw EFileError(folder + part, EFBIG);
  Folder = Content.CampaignFolder = folder;
  Id = RecordIdOf(folder);
  // The record belongs to the campaign that was loaded before.
  Record.reset();
  // Taken before the files are read. What others write during the reading then shows as touched at
  // the next save; taken afterwards, it would pass for something known.
  Seen = TSeenFiles::In(folder);
  const TIni header = ReadCampaignIni(folder + CampaignFile::Header);
  // Has to come before the texts are read, because CodePage() asks the content for this charset.
  Content.SetProjectCharset(header.ReadString("Others", "Charset", "UTF-8"));
  const bool changed = Preferences.LoadPreferencesIni(ReadCampaignIni(folder + CampaignFile::Preferences), Content);
  // Set on either side, it holds on both; Save does the same in the other direction.
  Content.DeleteFinalSlash |= Preferences.DeleteFinalSlash;
  Content.SetText(Replace(ReadStored(folder + CampaignFile::Text, CodePage()), EuroInWindows, EuroSign));
  // Content.Load stands on the left of the || so that it runs in any case. Behind a true `changed`
  // it would be skipped and the message would stay unread.
  return Content.Load(ReadStored(folder + CampaignFile::Html, CodePage()),
                      ReadCampaignIni(folder + CampaignFile::Included), Preferences.Version) ||
         changed;
}

bool TCampaignDocument::Load(const std::string &folder) {
  bool changed = LoadMessage(folder);
  // Needs the Folder and the charset that LoadMessage has set.
  changed |= LoadRecipients();
  Reached.ReadText(ReadFileIfExists(folder + CampaignFile::Reached).value_or(""));
  // The header is read a second time because the field for the address is known only now:
  // EmailField() looks for it among the columns of the loaded list.
  const THeaderFile fields = THeaderFile::LoadHeaderIni(ReadCampaignIni(folder + CampaignFile::Header), EmailField());
  Content.Change([&](TMessageRecords &message) {
    message.HeaderInfos = fields.Infos;
    message.HeaderUse = fields.Use;
  });
  TakeKeptTexts(References, folder);
  LoadRuleFromFile(References, folder + CampaignFile::Rules);
  LoadHistory();
  return changed;
}

std::vector<const TReference *> TCampaignDocument::UsedTexts() const {
  const THeaderInfos &infos = Content.HeaderInfos;
  // Kept in a variable of its own because `texts` holds views of it. The pointers that are
  // returned lead into References and hold only as long as that list isn't changed.
  const std::string html = WithWholeFields(Content.GetSource());
  std::vector<std::string_view> texts{html,         Content.GetText(), infos.Subject, infos.FromName,
                                      infos.ToName, infos.ReplyToName, infos.CcName,  infos.Organization};
  texts.insert(texts.end(), Preferences.GlobalVars.begin(), Preferences.GlobalVars.end());
  return ReferencesIn(texts, References);
}

std::string TCampaignDocument::EmailField() const {
  const int column = Recipients.GetFieldByContent(ContentKind::Email);
  // A column "Mail" with addresses gives "{Mail}". Before a list is there, "{Email}" stands in for
  // it.
  return column < 0 ? "{Email}" : "{" + Recipients.getFieldCaption(column) + "}";
}

std::vector<std::string> TCampaignDocument::Captions() const {
  std::vector<std::string> captions;
  for (const TFieldDef &field : Recipients.Fields()) captions.push_back(field.GetCaption());
  return captions;
}

bool TCampaignDocument::LoadRecipients() {
  // The code page has to be set before the file is read with it.
  Recipients.SetCodePage(CodePage());
  Recipients.SetFormatFlags(ffHeader | ffSideFile);
  Recipients.SeTDataSpecificationFormat(3);
  Recipients.LoadFromFile(Folder + CampaignFile::Recipients, {.Force = true});
  // The list notes its errors instead of throwing them. Going on would take a list that failed to
  // load for the real one, and the next save would write it.
  if (!Recipients.LastError().empty()) throw ETovarelle(Recipients.LastError());
  Renewed = ReadFileIfExists(Folder + CampaignFile::Renewed).value_or("");
  // Asked before the separator is replaced. True tells Load that the list in memory differs in
  // form from the file: from now on it is separated by tabs, also at the next save. An empty list
  // has nothing to convert.
  const bool otherForm = Recipients.GetSplit() != '\t' && Recipients.GetCount() > 0;
  Recipients.SetSplit('\t');
  return otherForm;
}

void TCampaignDocument::LoadHistory() {
  const std::string path = Folder + CampaignFile::History;
  std::optional<TSendHistory> history;
  try {
    history = TSendHistory::FromText(ReadFileIfExists(path).value_or(""));
  } catch (const EFileError &) {
  }
  // Save puts a history in this place, so what couldn't be read gets another name first. The
  // campaign then opens with an empty history instead of not at all.
  if (!history) KeepUnreadable(path);
  History = history.value_or(TSendHistory());
  // The deleted entries are kept in the preferences, where Save writes them with WriteDeleted.
  History.ReadDeleted(TIni::FromFile(Folder + CampaignFile::Preferences));
}

bool TCampaignDocument::Save(const std::string &folder, TAsk &ask, TSeenFiles *seen) const {
  const int codePage = CodePage();
  // Copies, since the code page, the format flags and the count are set on them; the document
  // stays the same when the save fails or is given up.
  TDataList recipients = Recipients;
  recipients.SetCodePage(codePage);
  TCampaignPreferences preferences = Preferences;
  preferences.DestCount = recipients.GetCount();
  preferences.DeleteFinalSlash |= Content.DeleteFinalSlash;

  TAskingSave save(folder, ask);
  save.Put(CampaignFile::Text, [&] { return EncodeStored(TextInCharset(Content), codePage); });
  save.Put(CampaignFile::Html, [&] { return EncodeStored(Content.GetSource(), codePage); });
  save.Put(CampaignFile::Included, [&] {
    return ChangedIni(folder + CampaignFile::Included, [&](TIni &ini) { Content.SaveIncludedIni(ini); });
  });
  // An empty one would take the place of the list that is still to come; in a copy none is.
  if (!seen || recipients.GetCount() > 0 || !IsListMissing(folder)) PutRecipients(save, recipients, *this);
  // A document without an id leaves the file that is there alone.
  if (!Id.empty()) save.Put(CampaignFile::Id, [&] { return Id; });
  // A file that another version wrote is left as it stands, here and for the texts below, so that
  // what this one doesn't understand isn't lost.
  if (!IsRulesFileOfOtherVersion(folder + CampaignFile::Rules))
    save.Put(CampaignFile::Rules, [&] { return RulesFileContent(References); });
  if (!IsReferencesFileOfOtherVersion(folder + CampaignFile::TextsForSome))
    save.Write(CampaignFile::TextsForSome, [&](TFileSet &files) {
      // What the message names is kept, and the texts marked Own even when nothing names them now.
      // The set of pointers keeps a text that is both from being listed twice.
      std::vector<const TReference *> kept = UsedTexts();
      const std::set<const TReference *> used(kept.begin(), kept.end());
      for (const TReference &text : References.Items)
        if (text.Own && !used.contains(&text)) kept.push_back(&text);
      const std::string texts = KeepTexts(kept, folder);
      texts.empty() ? files.Remove(CampaignFile::TextsForSome) : files.Put(CampaignFile::TextsForSome, texts);
    });
  save.Put(CampaignFile::History, [&] { return History.ToText(); });
  bool isOtherLetter = false;
  save.Write(CampaignFile::TrackingResults, [&](TFileSet &files) {
    const TIni saved = TIni::FromFile(folder + CampaignFile::Preferences);
    // The folder still has the preferences of the last save here, as the new ones only wait in the
    // set. Another letter number means that the results on the disk are about the former letter,
    // and these two files go together with the new preferences.
    isOtherLetter = saved.ReadInteger("Tracking", "Letter") != preferences.Tracking.Letter;
    if (isOtherLetter)
      for (const char *file : {CampaignFile::TrackingResults, CampaignFile::LetterPeople}) files.Remove(file);
  });
  // One mark for the whole save: it goes into both the preferences and the header.
  const std::string mark = TSeenFiles::NewMark();
  bool hasSeenLast = true;
  // Stands behind the lists and texts, because NoteFiles and PlaceOf look into the set that they
  // were put in, and before the header, which needs hasSeenLast from here.
  save.Write(CampaignFile::Preferences, [&](TFileSet &files) {
    files.LeaveSame();
    hasSeenLast = !seen || !WritesOverUnseen(files, folder);
    files.Put(CampaignFile::Preferences, ChangedIni(folder + CampaignFile::Preferences, [&](TIni &ini) {
                preferences.SavePreferencesIni(ini, Content);
                History.WriteDeleted(ini);
                TSeenFiles::CountSave(ini, mark, hasSeenLast);
                NoteFiles(ini, files, folder);
                NoteShownFiles(ini, NamesOfShown(Content, files.PlaceOf(CampaignFile::TextsForSome), folder), folder);
              }));
  });
  save.Put(CampaignFile::Header, [&] {
    const THeaderFile header{Content.HeaderInfos, Content.HeaderUse, Content.GetProjectCharset()};
    return ChangedIni(folder + CampaignFile::Header, [&](TIni &ini) {
      header.SaveHeaderIni(ini);
      TSeenFiles::CountSave(ini, mark, hasSeenLast);
    });
  });
  if (!save.Commit(seen)) return false;
  // Only after the commit: if the save is given up, the old letter still holds and so do its
  // results.
  if (isOtherLetter) DeleteResults(folder);
  KeepMailPasswordPrivate(folder, Preferences.Smtp);
  return true;
}

void TCampaignDocument::TakeOverSending() {
  if (!Seen.AreTouched(Folder)) return;
  // The state found now becomes the one to compare with next time. Without the exchange a second
  // call would add the same difference to the counts again.
  const TSeenFiles::TSending now = TSeenFiles::SendingIn(Folder), before = std::exchange(Seen.Sending, now);
  // What follows keeps to one rule: the document's value, changed by what others did since
  // `before`. With 100 here, 100 before and 150 now, SendCount becomes 150.
  History.TakeOver(now.History, before.History);
  // Less when the platform has left somebody out.
  Preferences.SendCount = std::max(Preferences.SendCount + now.SendCount - before.SendCount, 0);
  // Unlike SendCount this one only grows: a smaller number in the file is passed over.
  Preferences.SessionCount += std::max(now.SessionCount - before.SessionCount, 0);
  TCampaignPreferences::TRouting &routing = Preferences.Routing;
  routing.Ids = JoinRoutingIds(routing.Ids, now.RoutingIds, before.RoutingIds);
  routing.TestIds = JoinRoutingIds(routing.TestIds, now.TestRoutingIds, before.TestRoutingIds);
  // The stored value is taken only where the document still has the one from `before`; what was
  // changed here wins. SentWords and CopiedMessage follow the same rule.
  if (routing.LastIdDate == before.LastRoutingDate) routing.LastIdDate = now.LastRoutingDate;
  // The longer of the two wins, whoever has added to it.
  if (Preferences.SentFor.size() < now.SentFor.size()) Preferences.SentFor = now.SentFor;
  if (Preferences.SentWords == before.SentWords) Preferences.SentWords = now.SentWords;
  if (Preferences.CopiedMessage == before.CopiedMessage) Preferences.CopiedMessage = now.CopiedMessage;
  // They may have sent what was only planned here.
  if (Preferences.StartSendCmp != before.StartSendCmp || now.StartSendCmp.empty()) return;
  // Time and zone are taken over together, as the time means another moment in another zone.
  Preferences.StartSendCmp = now.StartSendCmp;
  Preferences.StartSendZone = now.StartSendZone;
}

void PutRecipientList(TFileSet &files, TDataList &list) {
  // Of the list's own flags only the header and compression ones are kept, and the side file is
  // always asked for, however the list was opened.
  list.SetFormatFlags((list.GetFormatFlags() & (ffHeader | ffCompressed)) | ffSideFile);
  // The error becomes an exception, so that TAskingSave can ask whether to try again.
  if (!list.SaveInto(files, CampaignFile::Recipients)) throw ETovarelle(list.LastError());
}

bool TCampaignDocument::SaveRecipients(TAsk &ask) const {
  TDataList recipients = Recipients;
  recipients.SetCodePage(CodePage());
  TAskingSave save(Folder, ask);
  PutRecipients(save, recipients, *this);
  // The note goes into the same set as the list, so both are replaced together. Commit gets no
  // `seen` here: it doesn't look for the writing of others, and Seen stays as it was.
  save.Write(CampaignFile::Preferences, [&](TFileSet &files) { NoteChangedFiles(files, Folder); });
  return save.Commit();
}

// Writes a folder to start from: message, list, journal and history are put as empty files,
// whatever the document holds, and only header, preferences and included lists come from it.
// Nobody is asked; an error goes to the caller.
void TCampaignDocument::SaveNew() const {
  MakeCampaignFolders(Folder);
  TFileSet files(Folder);
  for (const char *name :
       {CampaignFile::Html, CampaignFile::Text, CampaignFile::Recipients, CampaignFile::Journal, CampaignFile::History})
    files.Put(name, "");
  // The new id goes only into the file; the Id of this object doesn't change.
  files.Put(CampaignFile::Id, NewRecordId());
  TIni header, preferences, included;
  THeaderFile{Content.HeaderInfos, Content.HeaderUse, Content.GetProjectCharset()}.SaveHeaderIni(header);
  Preferences.SavePreferencesIni(preferences, Content);
  files.Put(CampaignFile::Header, header.Text());
  Content.SaveIncludedIni(included);
  files.Put(CampaignFile::Preferences, preferences.Text());
  files.Put(CampaignFile::Included, included.Text());
  files.Commit();
  KeepMailPasswordPrivate(Folder, Preferences.Smtp);
}

std::string LossIn(std::string_view text, int codePage) {
  constexpr size_t around = 60; // bytes
  if (!IsLost(text, codePage)) return "";
  std::string_view lacking;
  // Goes through the text character by character until one is lost by itself. Those of a single
  // byte aren't tried, as they are ASCII.
  for (size_t at = 0, end = 0; lacking.empty() && at < text.size(); at = end) {
    // Bytes of the form 10xxxxxx continue a UTF-8 character. For the euro sign, E2 82 AC, `end`
    // moves three bytes on.
    for (end = at + 1; end < text.size() && (text[end] & 0xC0) == 0x80;) ++end;
    if (end > at + 1 && IsLost(text.substr(at, end - at), codePage)) lacking = text.substr(at, end - at);
  }
  // The words are shown without tags. If the character stands only inside a tag, it isn't among
  // them, and the source is shown instead.
  std::string words = TextOfContent(text);
  if (words.find(lacking) == std::string::npos) words = text; // the description of a picture, say
  // Without a line break before it, rfind gives npos, and adding 1 wraps round to 0, the start of
  // the text.
  const size_t at = words.find(lacking), line = words.rfind('\n', at) + 1;
  // Long lines are cut at a space, so that neither a word nor a character of several bytes is
  // torn. With the character at 100 in a line that begins at 0, the first space from 40 on is
  // taken; if there is none before the character, the extract begins with the character.
  const size_t from = at - line > around ? std::min(words.find(' ', at - around), at) : line;
  const size_t lineEnd = std::min(words.find('\n', at), words.size());
  const size_t to = lineEnd - at > around ? std::min(words.find(' ', at + around), lineEnd) : lineEnd;
  return (from > line ? "... " : "") + Trim(words.substr(from, to - from)) + (to < lineEnd ? " ..." : "");
}

std::string TCampaignDocument::FindLoss() const {
  const int codePage = CodePage();
  if (codePage == Utf8CodePage) return "";
  const THeaderInfos &infos = Content.HeaderInfos;
  // Each name has its own line because LossIn shows no more than the line of the loss.
  const std::string header = infos.FromName + "\n" + infos.ReplyToName + "\n" + infos.ToName + "\n" + infos.Subject +
                             "\n" + infos.CcName + "\n" + infos.Organization + "\n" + infos.ConfirmName;
  // The text version is checked as it will be stored, so its euro sign isn't reported under ISO
  // 8859-1. In the HTML, which is stored without that replacement, it is.
  std::vector<std::string> texts = {header, TextInCharset(Content), Content.GetSource()};
  AddContents(texts, References);
  for (const std::string &text : texts)
    if (const std::string lost = LossIn(text, codePage); !lost.empty()) return Replace(lost, EuroInWindows, EuroSign);
  for (const TFieldDef &column : Recipients.Fields())
    if (column.Content != ContentKind::Sent)
      if (std::string lost = LossIn(column.GetCaption(), codePage); !lost.empty()) return lost;
  // A copy, because the search needs the code page of the message set on the list.
  TDataList recipients = Recipients;
  recipients.SetCodePage(codePage);
  const TRow row = recipients.FindLoss();
  // The row's values, joined by spaces, show whose row it is. They are also the answer when the
  // loss lies in a column that is left out here.
  std::string shown; // the key of a person says nothing to anybody
  for (int i = 0; row && i < recipients.GetfieldCount(); ++i) {
    const ContentKind content = recipients.Fields()[i].Content;
    const std::string_view value = row.GetField(i);
    if (content == ContentKind::Md5 || content == ContentKind::Sent || value.empty()) continue;
    (shown += shown.empty() ? "" : " ") += value;
  }
  const std::string lost = LossIn(shown, codePage);
  return lost.empty() ? shown : lost;
}

std::vector<TMessageColumn> TCampaignDocument::MessageColumns() const {
  std::vector<TMessageColumn> columns;
  for (const TFieldDef &field : Recipients.Fields()) columns.push_back({field.GetCaption(), field.Content});
  return columns;
}

TTrackingInfos TCampaignDocument::TrackingInfos() const {
  const TCampaignPreferences::TTracking &tracking = Preferences.Tracking;
  return {.Active = Content.TrackingActive,
          .OpenTracking = Content.OpenTracking,
          .CampaignId = tracking.Id,
          .UsbKind = static_cast<UnsubscribeKind>(tracking.UnsubscribeKind),
          .UsbTheme = tracking.UnsubscribeTheme,
          .UsbAdmin = tracking.UnsubscribeAdmin};
}

TMessageSnapshot TCampaignDocument::Snapshot(BuildPurpose purpose, SendMode mode) const {
  TMessageSnapshot snapshot;
  snapshot.HeaderLines = HeadersToList(Content.HeaderInfos, Content.HeaderUse, mode, Preferences.Routing.Use, true);
  for (auto &[name, value] : snapshot.HeaderLines) value = WithoutMarks(std::move(value));
  // The marks go before the fields are made whole; the conditional texts below are treated in the
  // same order.
  snapshot.Html = WithWholeFields(WithoutMarks(Content.GetSource()));
  snapshot.Text = WithoutMarks(TextInCharset(Content));
  snapshot.HasHtml = Content.HasHtml();
  snapshot.Charset = Content.GetProjectCharset();
  snapshot.Attachments = Content.Attachments;
  snapshot.EmbeddedObjects.assign(Content.EmbedList().begin(), Content.EmbedList().end());
  snapshot.Objects.assign(Content.ObjList().begin(), Content.ObjList().end());

  snapshot.Columns = MessageColumns();
  // A copy of its own: the loop rewrites the texts in it, and the document's must keep their
  // marks.
  const auto references = std::make_shared<TReferences>(References);
  for (TReference &reference : references->Items)
    for (TContenu &content : reference.Contents) content.Text = WithWholeFields(WithoutMarks(content.Text));
  snapshot.References = references;
  for (const std::string &variable : Preferences.GlobalVars) {
    // "City=Bonn" gives the name "City" and the value "Bonn". Without an equals sign the whole is
    // the name, and the second min keeps substr from starting behind the end, which would throw;
    // the value is then empty.
    const size_t equals = std::min(variable.find('='), variable.size());
    snapshot.GlobalVariables.emplace_back(variable.substr(0, equals),
                                          WithoutMarks(variable.substr(std::min(equals + 1, variable.size()))));
  }
  snapshot.Language = Preferences.Language;

  snapshot.Links = Content.Links;
  snapshot.Tracking = TrackingInfos();

  snapshot.CampaignFolder = Folder;
  snapshot.HtmlBase = Content.HtmlBase();
  snapshot.RecipientCount = Recipients.GetCount();
  snapshot.Mode = mode;
  snapshot.EightBitBodies = Preferences.SetupFlags & SetupFlag::EightBitBodies;
  snapshot.Purpose = purpose;
  snapshot.MessageIdLength = Preferences.MessageIdLength;
  snapshot.BoundaryFirstLength = Preferences.BoundaryFirstLength;
  snapshot.BoundarySecondLength = Preferences.BoundarySecondLength;
  return snapshot;
}

std::string TCampaignDocument::WholeHtml() const {
  std::string html = Content.GetSource();
  for (const TReference *text : UsedTexts())
    for (const TContenu &content : text->Contents) html += content.Text;
  // Names are compared in lower case. Of two variables with the same name the first counts, as
  // try_emplace doesn't replace.
  std::unordered_map<std::string, std::string_view> variables;
  for (const std::string_view variable : Preferences.GlobalVars)
    if (const size_t equals = variable.find('='); equals != variable.npos)
      variables.try_emplace(LowerText(variable.substr(0, equals)), variable.substr(equals + 1));
  constexpr size_t most = 50'000'000; // what is longer can't be sent
  std::string filled;                 // once, as in the message: a value may name others, and so on
  std::string_view rest = html;
  // Because the fields are views of `html`, their addresses tell where they stand. In "Hi
  // {*City}!" the field "*City" begins at 4, so `at` is 3, the place of the brace; "Hi " and the
  // value are appended, and 3 + 5 + 2 = 10 characters are taken off, which leaves "!".
  for (const std::string_view field : FieldsOf(html)) { // views of the text
    if (filled.size() > most) break;
    const auto known = field.starts_with('*') ? variables.find(LowerText(TrimView(field.substr(1)))) : variables.end();
    // A field that is no known variable stays: `rest` isn't moved on, so it is copied with the
    // next piece.
    if (known == variables.end()) continue;
    const size_t at = static_cast<size_t>(field.data() - rest.data()) - 1;
    filled.append(rest.substr(0, at)) += known->second;
    rest.remove_prefix(at + field.size() + 2);
  }
  return filled.append(rest);
}

void TCampaignDocument::ReplaceEverywhere(std::string_view oldText, std::string_view newText) {
  Content.ReplaceEverywhere(oldText, newText);
  // UsedTexts() is asked after the content has changed, so the texts are found by the names that
  // stand there now.
  References.RenameDatabaseFieldInAllRules(oldText, newText, UsedTexts());
}

void TCampaignDocument::ClearUnusedFromHtmlCacheIncluded(const std::string &folder) const {
  std::vector<std::string> included, cached, attached;
  // An object with a path on the disk belongs to the included files, the others to the cache,
  // where TObjectCache gives them their names.
  for (const std::string &object : Content.ObjList())
    if (const auto path = PathOfReference(object)) included.push_back(FileNameOf(*path));
    else cached.push_back(TObjectCache::NameOf(object));
  for (const std::string &attachment : Content.Attachments) {
    const std::string place = Folder + CampaignFolder::Attached;
    // Below the campaign's own folder for attachments the path from there counts, so that equal
    // names in subfolders are told apart; from elsewhere only the file name is known to compare.
    attached.push_back(BeginsNoCase(attachment, place) ? attachment.substr(place.size()) : FileNameOf(attachment));
    included.push_back(FileNameOf(attachment));
  }

  // Comments for some mail programs, and conditional contents, show pictures that are no objects of the page.
  std::string texts = HTTPDecode(Content.GetSource(), true);
  for (const TReference &reference : References.Items)
    for (const TContenu &content : reference.Contents) texts += HTTPDecode(content.Text, true);

  // `texts` is captured by reference: the last call of this lambda works with the other text that
  // is assigned before it.
  const auto clear = [&](const std::string &part, const std::vector<std::string> &used) {
    try {
      // Starts with everything in the folder and takes out what is used; what is left gets
      // deleted. Of two files whose names differ only in case, the map holds one, so the other
      // stays on the disk.
      std::map<std::string, std::string, std::less<>> left; // files by their names in lower case
      for (const std::string &file : GetFiles(folder + part, "*.*", part == CampaignFolder::Attached))
        left.emplace(LowerText(file.substr((folder + part).size())), file);
      for (const std::string &name : used) left.erase(LowerText(name));
      LeaveOutNamed(left, texts);
      for (const auto &[name, file] : left) {
        // A file that has only just come may belong to something that no text names yet.
        if (HasJustCome(file)) continue;
        NoteDeletedFile(file);
        DeleteFile(file);
      }
    } catch (const EFileError &) {
      // They only take room, and the next save tries again.
    }
  };
  clear(CampaignFolder::Included, included);
  clear(CampaignFolder::Cache, cached);
  // With a name that leads nowhere, one of the others may be the file that it meant.
  const bool isComplete = std::all_of(Content.Attachments.begin(), Content.Attachments.end(),
                                      [](const std::string &attachment) { return FileExists(attachment); });
  // One attachment that can't be found keeps the whole folder from being cleared.
  if (isComplete) clear(CampaignFolder::Attached, attached);
  texts = HTTPDecode(ReadFileIfExists(folder + CampaignFile::TextsForSome).value_or(""), true);
  // No list names these files, so only the stored text, read just before, decides what stays.
  clear(CampaignFolder::TextsForSome + std::string(CampaignFolder::Included), {});
}

void TCampaignDocument::ChangeRootFolder(const std::string &folder) {
  // Has to come before Folder is overwritten, as the pictures are moved from the old place to the
  // new one.
  for (TReference &text : References.Items)
    if (text.Own && !Folder.empty()) MovePictures(text, Folder, folder);
  Folder = Content.CampaignFolder = folder;
  TIni lists;
  // The lists are written out and read in again, so that the content takes them with the new
  // folder. The source is handed over as a copy, because Load replaces the text that GetSource()
  // shows.
  Content.SaveIncludedIni(lists);
  Content.Load(std::string(Content.GetSource()), lists, TCampaignPreferences::CurrentVersion);
}

bool TCampaignDocument::ForceSaveNbDestsIni() const {
  try {
    // Only the count changes; everything else in the file is read and written back, not taken from
    // this document.
    TIni ini = TIni::FromFile(Folder + CampaignFile::Preferences);
    ini.WriteInteger("Others", "DestCount", Recipients.GetCount());
    ini.SaveTo(Folder + CampaignFile::Preferences);
    return true;
  } catch (const EFileError &) {
    return false; // it is only shown in lists, and the next save writes it again
  }
}

// Brings the record to the current letter before it is asked. Gives null when there is no record;
// the document keeps the ownership, and the pointer ends with the next Record.reset().
TRecord *TCampaignDocument::LetterRecord() const {
  try {
    if (Record) Record->Follow(Preferences.Letter());
  } catch (const EFileError &) { // its disk is away: what is known holds
  }
  return Record.get();
}

// An empty time means that the letter isn't known to have reached this person. The record decides
// as soon as it has letters; before that Reached does, which knows only that, not when, so the
// first sending stands for it.
TDateTime TCampaignDocument::GotLetter(std::string_view key) const {
  const TDateTime first = FirstSending(Preferences);
  const TRecord *record = LetterRecord();
  if (!record || !record->LetterCount()) return Reached.Has(key) ? first : TDateTime(); // nobody has written it down
  // The factor is 64 bits wide because the product leaves the range of int32_t from 35,792 on. max
  // keeps the result from lying before the first sending.
  const std::optional<int32_t> since = record->LetterSince(key);
  return since ? std::max(UTCToLocal(TDateTime::FromUnixTime(*since * int64_t(60'000))), first) : TDateTime();
}

bool TCampaignDocument::HasOneLetter(std::string_view key) const {
  const TRecord *record = LetterRecord();
  return record && record->LettersTo(key) == 1;
}

int TCampaignDocument::ReachedCount() const {
  const TRecord *record = LetterRecord();
  if (record && record->LetterCount()) return record->LetterCount();
  // Without a first sending nobody counts as reached, whatever Reached still holds.
  return FirstSending(Preferences) ? Reached.Count() : 0;
}

int TCampaignDocument::SentCount() const {
  const int column = Recipients.GetFieldByContent(ContentKind::Sent);
  if (column < 0) return 0;
  // Rows that look sent but whose people are barred are taken off again: 1000 marked rows with 3
  // barred give 997, and AllDestHaveReceived is then false for a list of 1000.
  return CountWhere(Recipients.Rows(), [column](const TRow &row) { return IsSent(row, column); }) - BarredCount();
}

int TCampaignDocument::BarredCount() const {
  const int column = Recipients.GetFieldByContent(ContentKind::Sent);
  // HasBarred comes first to spare the walk through the whole list in the usual case.
  if (column < 0 || !Reached.HasBarred()) return 0;
  return CountWhere(Recipients.Rows(), [&](const TRow &row) {
    return ReadSentState(row.GetField(column)) > SentState::Sent && Reached.IsBarred(row);
  });
}

bool TCampaignDocument::AllDestHaveReceived() const {
  return Recipients.GetCount() > 0 && SentCount() == Recipients.GetCount();
}

std::vector<std::string> TCampaignDocument::OthersAmong(const std::string &companies) const {
  std::vector<std::string> others = ParseTokens(companies, " ");
  const std::string own = CompanyOf(Trim(Content.HeaderInfos.FromMail));
  // When the sender's own company is among them, the message counts as its own and nobody is
  // named: of "A B" nothing is left for a sender from B.
  if (std::ranges::find(others, own) != others.end()) others.clear();
  return others;
}

void TCampaignDocument::DeleteFilesOfSending(const std::string &folder) {
  // Clears what lies on the disk; what the document holds in memory about a sending is
  // ForgetSending's part.
  for (const char *file : {CampaignFile::Received, CampaignFile::Announced, CampaignFile::Tried,
                           CampaignFile::FinishedSessions, CampaignFile::DelayedSessions})
    DeleteFile(folder + file);
  for (const char *part : {CampaignFolder::Tracking, CampaignFolder::Captures, CampaignFolder::Sessions})
    DelTree(folder + part);
}

static std::string TextOfWords(const TMessageContent &content) {
  return content.HeaderInfos.Subject + "\n" + EditorHtml2Text(content.GetSource(), true) + "\n" + content.GetText();
}

std::string TCampaignDocument::Words() const {
  struct TSketch {
    std::string Subject, Html, Text, Words;
  };
  thread_local TSketch last; // each send asks some twenty times
  const std::string &subject = Content.HeaderInfos.Subject, html = Content.GetSource(), text = Content.GetText();
  // The whole texts are compared, not a hash, so a change can't be missed. Only the last message
  // is remembered, one for each thread, which is why no lock is needed. An empty sketch is worked
  // out anew each time.
  if (last.Words.empty() || subject != last.Subject || html != last.Html || text != last.Text)
    last = {subject, html, text, SketchOfWords(TextOfWords(Content))};
  return last.Words;
}

bool TCampaignDocument::IsNextIssueOf(std::string_view words) const {
  return IsNextIssue(words, Words(), SketchOfNumbers(TextOfWords(Content)));
}

std::string TCampaignDocument::Sentences() const {
  std::string text = Content.HeaderInfos.Subject + "\n";
  for (const std::string &file : Content.Attachments) text += FileNameOf(file) + "\n";
  const std::string html = EditorHtml2Text(Content.GetSource(), true);
  // The text version stands in only when the HTML gives nothing but blanks; otherwise the same
  // sentences would count twice.
  return SketchOfSentences(text + (TrimView(html).empty() ? Content.GetText() : html));
}

bool TCampaignDocument::HasNewText() const {
  const std::string &words = Preferences.SentWords; // none: by an older program
  return !words.empty() && SaysSomethingElse(words, Words());
}

/// Versions of a sent campaign know each other by what it had said, whatever becomes of their records.
std::vector<std::string> TCampaignDocument::TracesOfDraft() const {
  const std::string &sent = Preferences.SentWords;
  // Before the first sending the words and the Id make the traces. Afterwards only the new words
  // count, together with what was sent and the sender's company, so copies with different Ids come
  // to the same traces.
  if (sent.empty()) return TracesOfWords(Words(), Id);
  return TracesOfWords(NewWords(Words(), sent), sent + CompanyOf(Trim(Content.HeaderInfos.FromMail)));
}

std::vector<std::string> TCampaignDocument::SentByOriginals() const {
  constexpr size_t most = 20; // anybody may have written them
  // The first part is the sketch of the message at the time of noting, the rest are the letters
  // already sent, as NoteOriginals joins them. With fewer than two parts no letter is noted.
  std::vector<std::string> copied = ParseTokens(Preferences.CopiedMessage, " ");
  const bool isDraft = !Id.empty() && (Preferences.SessionCount == 0 || HasNewText());
  if (copied.size() < 2 && !isDraft) return {};
  const std::string sketch = Words();
  const bool isOfOther = !OthersAmong(Preferences.MessageOf).empty(); // an agency has changed it for the next customer
  const bool isCopied = copied.size() > 1 && (isOfOther ? copied[0] == sketch : SayNearlySame(copied[0], sketch));
  // The message has moved too far from the noted sketch, so the letters noted with it no longer
  // count; a draft still has its own traces.
  if (!isCopied) return isDraft ? TracesOfDraft() : std::vector<std::string>();
  // The sketch goes, so that only letters remain for the limit: of 35 the first 20 stay.
  copied.erase(copied.begin());
  copied.resize(std::min(copied.size(), most));
  const bool isVersion = Preferences.SessionCount == 0 && !Preferences.SentWords.empty();
  // These are put in front after the limit was applied, so they aren't cut off by it, and the
  // result may be longer than 20.
  if (isVersion) // everybody may be included again in the original
    for (const std::string &trace : TracesOfDraft())
      if (std::ranges::find(copied, trace) == copied.end()) copied.insert(copied.begin(), trace);
  return copied;
}

std::vector<std::string> TCampaignDocument::OriginalsOfCopy(const std::string &last) const {
  std::vector<std::string> sent = SentByOriginals();
  const std::string &words = Preferences.SentWords; // none: by an older program
  // Without noted words nothing can be compared, and the text counts as not written anew.
  const bool isWrittenAnew = !words.empty() && !SayNearlySame(words, Words());
  if (!last.empty() && !isWrittenAnew) sent.insert(sent.begin(), last);
  return sent;
}

void TCampaignDocument::NoteOriginals(const std::vector<std::string> &sent) {
  // The form that SentByOriginals takes apart: the sketch W with the letters a and b gives "W a
  // b". The spaces separate, so neither may contain one. Without letters the whole is emptied,
  // sketch included.
  Preferences.CopiedMessage = sent.empty() ? "" : Words();
  for (const std::string &message : sent) Preferences.CopiedMessage += " " + message;
}

void TCampaignDocument::ForgetOriginals() {
  if (Preferences.SessionCount == 0) return;
  // Both lists are worked out from the old CopiedMessage before NoteOriginals overwrites it. The
  // draft's own traces come first, then the known ones that aren't among them, so the limit in
  // SentByOriginals drops the older ones.
  const std::vector<std::string> known = SentByOriginals(); // versions may have sent it before
  std::vector<std::string> sent = Preferences.SentWords.empty() ? std::vector<std::string>() : TracesOfDraft();
  for (const std::string &message : known)
    if (std::ranges::find(sent, message) == sent.end()) sent.push_back(message);
  NoteOriginals(sent);
}

void TCampaignDocument::ForgetFirstDraft() {
  std::string &copied = Preferences.CopiedMessage;
  // Without a space `end` is npos and the whole is the sketch. Each trace is removed together with
  // the space before it, so the sketch in front stays.
  const size_t end = copied.find(' ');
  for (const std::string &trace : TracesOfWords(std::string_view(copied).substr(0, end), Id))
    copied = Replace(copied, " " + trace, "");
}

void TCampaignDocument::FollowAgain() {
  // The exchange clears the flag and tells whether it was set. Tracking that is off for another
  // reason stays off.
  if (!std::exchange(Preferences.Tracking.IsOffForNow, false)) return;
  Content.Change([](TMessageRecords &message) { message.TrackingActive = true; });
  // Without it people could only write a mail, which no program may read.
  for (const std::string &link : std::vector<std::string>(Content.ContentLinks()))
    if (IsMailToUnsubscribe(link)) ReplaceEverywhere(link, UnsubscribePlaceholder);
}

void TCampaignDocument::ForgetSending() {
  // With a new id the campaign is another one for the records; the old record is let go with it.
  Id = NewRecordId();
  Record.reset();
  Preferences.ForgetSending();
  History = {};
  Reached.Clear();
  Content.ForgetSentLinks();
  FollowAgain();

  // The columns are looked up once, before the rows are walked. Besides those known by their
  // content, one with the caption "Envoyé" counts, whatever its content is set to.
  std::vector<int> columns;
  for (int column = 0; column < Recipients.GetfieldCount(); ++column)
    if (Recipients.GetFieldContent(column) == ContentKind::Sent || Recipients.Fields()[column].InContent(ResultKinds) ||
        EqualNoCase(Recipients.getFieldCaption(column), "Envoyé"))
      columns.push_back(column);
  // Holds until EndUpdate, which has to follow once all rows are done. Only the values are
  // emptied; the columns stay.
  Recipients.BeginUpdate();
  for (const TRow row : Recipients.Rows())
    for (const int column : columns)
      if (!row.IsEmptyField(column)) row.SetField(column, "");
  Recipients.EndUpdate();
}
