#include "campaign/CampaignArchive.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderIn.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/HeaderFile.h"
#include "campaign/LateFiles.h"
#include "campaign/MailPasswords.h"
#include "campaign/OpenFolder.h"
#include "campaign/QualityCache.h"
#include "campaign/StoredText.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <list>
#include <unistd.h>

namespace {

constexpr const char *commentSection = "QV_Infos", *idKey = "CampaignID";

std::string WithoutEndSlash(const std::string &folder) { return folder.substr(0, folder.size() - 1); }

std::string IdIn(const std::string &folder) {
  return TIni::FromFile(FindWhateverCase(folder + CampaignFile::Preferences)).ReadString("Others", idKey);
}

/// What a packed folder held, to see whether somebody has written there since.
struct TFolderState {
  std::vector<std::string> names;
  std::vector<int64_t> times;
  bool operator==(const TFolderState &) const = default;
};
TFolderState StateOf(const std::vector<TArchiveEntry> &entries) {
  TFolderState state;
  for (const TArchiveEntry &entry : entries) {
    state.names.push_back(entry.name);
    state.times.push_back(entry.file.empty() ? 0 : FileTime(entry.file));
  }
  return state;
}

/// Brings `from` to the place of `target`; what stood there is at `from` then.
void Exchange(const std::string &from, const std::string &target) {
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, target.c_str(), RENAME_EXCHANGE) == 0) return;
  if (errno != EINVAL && errno != ENOSYS) throw EFileError(target, errno);
  // Some disks can't exchange. Killed in between, the program leaves the old one under this name.
  const std::string old = target + " (old)";
  MovePath(target, old);
  MovePath(from, target);
  MovePath(old, from);
}

/// What stands at the place of a new archive. It comes back unless the campaign went into the new one.
class TFormerArchive {
public:
  explicit TFormerArchive(const std::string &path) : path_(path) {
    if (!FileExists(path)) return;
    kept_ = NewFileBeside(FolderOf(path));
    if (link(path.c_str(), kept_.c_str()) != 0) CopyFile(path, kept_); // some drives know one name only
  }
  ~TFormerArchive() {
    const bool isBack = !isReplaced_ && !kept_.empty() && rename(kept_.c_str(), path_.c_str()) == 0;
    if (isReplaced_ || isBack) unlink(kept_.c_str()); // two names of one file both stay after a rename
    else if (isWritten_) unlink(path_.c_str());       // else it is a colleague's
  }
  TFormerArchive(const TFormerArchive &) = delete;
  TFormerArchive &operator=(const TFormerArchive &) = delete;
  void Written() { isWritten_ = true; }
  void Replaced() { isReplaced_ = true; }

private:
  const std::string path_;
  std::string kept_;
  bool isWritten_ = false, isReplaced_ = false;
};

/// The code page in which the campaign's own lists name the files. Old archives don't tell how their names are written.
int CodePageOfNames(const std::vector<std::string> &names, const std::string &folder) {
  const auto read = [&](const char *name) { return ReadFileIfExists(FindWhateverCase(folder + name)).value_or(""); };
  const std::string charset = TIni(read(CampaignFile::Header)).ReadString("Others", "Charset", "UTF-8");
  const int listsCodePage = GetCodepageFromCharset(charset);
  const bool isUtf8 = listsCodePage < 0 || listsCodePage == Utf8CodePage;
  std::string lists;
  for (const char *name : {CampaignFile::Included, CampaignFile::Html}) {
    const std::string bytes = read(name);
    lists += isUtf8 || IsValidUtf8(bytes) ? DecodeMixed(bytes) : DecodeText(bytes, listsCodePage);
  }
  lists = LowerText(lists + HTTPDecode(lists, true));
  int best = TExtraction().namesCodePage;
  size_t bestCount = 0;
  for (const int codePage : {TExtraction().namesCodePage, WindowsCodePage, 437}) {
    const auto isNamed = [&](const std::string &name) {
      return lists.find(LowerText(FileNameOf(DecodeText(name, codePage)))) != std::string::npos;
    };
    const auto count = static_cast<size_t>(std::count_if(names.begin(), names.end(), isNamed));
    if (count > bestCount) best = codePage;
    bestCount = std::max(count, bestCount);
  }
  return best;
}

/// The message names its files in full, and so the home of who has made it. They are found by the end of their path.
std::string WithoutPlace(const std::string &text, const std::string &folder) {
  const std::string anywhere = "/" + LastFolder(folder) + "/";
  const std::string inLists = EncodeStored(folder, CodePageOfFiles(folder));
  return Replace(Replace(text, FileUrl(folder), FileUrl(anywhere)), inLists, anywhere);
}

} // namespace

void TakeAway(const std::string &folder) {
  const std::string parent = FolderOf(WithoutEndSlash(folder)), away = NewFileBeside(parent);
  if (rename(WithoutEndSlash(folder).c_str(), away.c_str()) != 0) throw EFileError(folder, errno);
  try {
    SyncFolder(parent); // else a power cut could bring back its name with half of its files
    DelTree(away);
  } catch (const EFileError &) {
    // Nobody sees it any more, and the next start tries again.
  }
}

int64_t ArchiveCampaign(const TArchiving &what, TProgress *progress) {
  const std::string folder = AddEndSlash(what.Folder), parent = FolderOf(WithoutEndSlash(folder));
  if (!what.Replace && FileExists(what.Archive)) throw EFileError(what.Archive, EEXIST);
  if (!DirectoryExists(folder)) throw EFileError(folder, ENOENT);
  if (access(parent.c_str(), W_OK | X_OK) != 0) throw EFileError(parent, errno); // it couldn't go afterwards
  RefuseWhileUsed(folder);
  const TFolderLock lock(folder);
  if (!PrepareCampaignFolder(folder)) throw ETovarelle(LocFormat("qsNoCampaignFolder", folder));
  TQualityCache(folder).CleanQualityCacheEntries(); // nobody takes a step back any more
  std::vector<TArchiveEntry> entries = ArchiveEntriesOf(folder);
  if (entries.size() > static_cast<size_t>(TExtraction().maxFiles) || FolderSize(folder) > TExtraction().maxBytes)
    throw EFileError(folder, EFBIG); // it couldn't come back
  const TFolderState before = StateOf(entries);
  std::erase_if(entries, [&](const TArchiveEntry &entry) { return what.Told.contains(entry.name); });
  for (const auto &[name, content] : what.Told)
    if (!content.empty()) entries.push_back({.name = name, .content = content});
  std::string settings;
  for (TArchiveEntry &entry : entries)
    if (entry.name == CampaignFile::Preferences) {
      TIni ini = TIni::FromFile(entry.file);
      TakeOutMailPassword(ini, what.OwnData);
      // Who tests here, and where this person's lists and pages lie, is nobody else's: the page may be another customer's, with
      // a secret in its address, and the message names its pictures in full. It begins anew with the addresses that are usual
      // where it is opened.
      for (const char *own : {"TestEmails", "LastImportFile", "SourceURL"}) ini.EraseKey("Others", own);
      // An agency's campaign may have had other customers.
      const std::string own = CompanyOf(SenderOfCampaign(folder));
      for (const char *key : {"SentFor", "PeopleOf", "MessageOf"}) {
        const std::vector<std::string> customers = ParseTokens(ini.ReadString("Others", key), " ");
        if (!customers.empty())
          ini.WriteString("Others", key, std::ranges::find(customers, own) == customers.end() ? "?" : own);
      }
      if (ini.ReadBool("Routing", "UseRouting", false)) // nobody has looked whose login a copy still has
        ini.EraseKey("SMTP", "UserName");
      for (const auto &[section, key] : what.LeftOut) ini.EraseKey(section, key);
      settings = ini.Text();
      entry = {.name = entry.name, .content = settings};
      break;
    }
  std::list<std::string> texts;
  for (TArchiveEntry &entry : entries)
    if (entry.name == CampaignFile::Html || entry.name == CampaignFile::Included ||
        entry.name == CampaignFile::TextsForSome) {
      const std::string text = entry.file.empty() ? std::string(entry.content) : ReadFile(entry.file);
      entry = {.name = entry.name, .content = texts.emplace_back(WithoutPlace(text, folder))};
    }
  MakeLastFolder(FolderOf(what.Archive)); // with all above it, it would lie hidden as soon as its disk is back
  TFormerArchive former(what.Archive);
  CompressStreams(what.Archive, entries,
                  {.method = what.Method,
                   .comment = std::string("[") + commentSection + "]\r\n" + idKey + "=" + IdIn(folder),
                   .prove = true,
                   .isNew = !what.Replace},
                  progress);
  former.Written();
  RefuseWhileUsed(folder);
  if (StateOf(ArchiveEntriesOf(folder)) != before) throw ETovarelle(Loc("qsCampaignChangedMeanwhile"));
  TakeAway(folder);
  former.Replaced();
  return FileSize(what.Archive);
}

bool IsArchive(const std::string &path) { return ExtensionOf(path) == "tvz" && !DirectoryExists(path); }

std::string NameOfArchived(const std::string &archive) {
  const std::string name = AsFolderName(ExtractFilenameNoExt(archive));
  return name.empty() ? Loc("qsCampaign") : name;
}

std::string IdOfArchive(const std::string &archive) {
  const TIni comment(ReadArchiveComment(archive));
  if (comment.Find(commentSection, idKey)) return comment.ReadString(commentSection, idKey);
  return TIni(ReadFromArchive(archive, CampaignFile::Preferences)).ReadString("Others", idKey);
}

TUnpackedCampaign::TUnpackedCampaign(const std::string &archive, const std::string &parent, TProgress *progress,
                                     const std::vector<std::string> &masks)
    : work_(parent), folder_(work_ / NameOfArchived(archive) + "/") {
  TExtraction what{.masks = masks};
  if (const std::vector<std::string> foreign = ForeignNamesIn(archive); !foreign.empty()) {
    ExtractArchive(archive, folder_, {.masks = {CampaignFile::Header, CampaignFile::Included, CampaignFile::Html}});
    what.namesCodePage = CodePageOfNames(foreign, folder_);
    DelTree(folder_);
  }
  ExtractArchive(archive, folder_, what, progress);
  NormaliseNames(folder_);
}

void TUnpackedCampaign::MoveTo(const std::string &campaignFolder, bool mayReplace) {
  if (!FileExists(folder_ + CampaignFile::Html)) throw ETovarelle(LocFormat("qsNoCampaignFolder", campaignFolder));
  ForgetLateFiles(folder_);
  const std::string from = WithoutEndSlash(folder_), target = WithoutEndSlash(AddEndSlash(campaignFolder));
  const bool replaces = mayReplace && DirectoryExists(target);
  if (replaces) RefuseWhileUsed(target + "/");
  replaces ? Exchange(from, target) : MovePath(from, target);
  if (replaces) ShareTree(target, true);
  SyncFolder(FolderOf(target));
}
