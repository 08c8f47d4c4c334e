#include "service/Backup.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "service/DataFolder.h"
#include "service/Life.h"
#include "service/Migrations.h"
#include "service/SessionFiles.h"
#include "service/TemplateLogins.h"
#include "shared/Archive.h"
#include "shared/Ciphers.h"
#include "shared/Dates.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/ServiceSecret.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <cerrno>
#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <limits>
#include <optional>
#include <system_error>
#include <unistd.h>
#include <utility>

namespace fs = std::filesystem;

namespace {

constexpr std::string_view database = "Service.db", sessions = "Sessions";
constexpr std::string_view workFolder = "Backup", restoredFolder = "Restored", setAsidePrefix = "Before ";
constexpr std::string_view replacedFolder = "Replaced"; // gets its lasting name once all is in place

/// Where a disk keeps what it has repaired: nobody but root reads it.
constexpr std::string_view ofTheDisk = "lost+found";
constexpr std::string_view problemFile = "BackupProblem.txt";

/// What isn't taken as it lies there, or not at all.
bool IsLeftOut(const std::string &name) {
  static constexpr std::array madeAnew = {std::string_view("lock"),
                                          std::string_view("places.open"),
                                          std::string_view("Previews"),
                                          workFolder,
                                          restoredFolder,
                                          replacedFolder,
                                          ofTheDisk,
                                          problemFile,
                                          sessions};
  return std::ranges::find(madeAnew, name) != madeAnew.end() || name.starts_with(database) ||
         name.starts_with(setAsidePrefix) || IsSaveLeftover(name);
}

/// A folder for the time of a command. What a killed one has left goes first.
class TWorkFolder {
public:
  explicit TWorkFolder(std::string path) : path_(std::move(path)) {
    fs::remove_all(path_);
    ForcePath(path_);
  }
  ~TWorkFolder() {
    std::error_code ignored;
    fs::remove_all(path_, ignored);
  }
  TWorkFolder(const TWorkFolder &) = delete;
  TWorkFolder &operator=(const TWorkFolder &) = delete;
  const std::string &Path() const { return path_; }

private:
  const std::string path_;
};

/// Sessions lose their files when they end. Open ones stay readable, and take no room.
class TOpenFiles {
public:
  TOpenFiles() = default;
  ~TOpenFiles() { Close(); }
  TOpenFiles(const TOpenFiles &) = delete;
  TOpenFiles &operator=(const TOpenFiles &) = delete;

  /// False when there is none.
  bool Add(const std::string &name, const std::string &path) {
    const int handle = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (handle < 0 && errno == ENOENT) return false;
    if (handle < 0) throw EFileError(path, errno);
    handles_.push_back(handle);
    Entries.push_back({.name = name, .file = "/proc/self/fd/" + std::to_string(handle)});
    return true;
  }
  void Close() {
    for (const int handle : handles_) close(handle);
    handles_.clear();
    Entries.clear();
  }
  std::vector<TArchiveEntry> Entries;

private:
  std::vector<int> handles_;
};

/// False when a session has ended since the database was copied: the copy doesn't know it yet.
bool TakeSessions(const std::string &data, const std::string &work, TOpenFiles &kept) {
  bool areWhole = true;
  for (const TSessionRow &session : TSessionStore(work).Open()) {
    const TSessionFiles files(data, session.Id), taken(work, session.Id);
    const auto keep = [&](const std::string &path) { return kept.Add(path.substr(data.size()), path); };
    const bool hasMessage = keep(files.Message()), hasRecipients = keep(files.Recipients());
    keep(files.LeftOut());
    ForcePath(FolderOf(taken.Record()));
    std::error_code error; // the record changes in place: it is copied
    fs::copy_file(files.Record(), taken.Record(), error);
    if (error && error != std::errc::no_such_file_or_directory) throw EFileError(taken.Record(), error.value());
    areWhole = areWhole && hasMessage && hasRecipients;
  }
  return areWhole;
}

/// Database and sessions that fit together.
void TakeRunning(TDatabase &running, const std::string &data, const std::string &work, TOpenFiles &kept) {
  constexpr int mostTries = 5; // a session that lost its message long ago is never whole
  const std::string copy = work + std::string(database);
  for (int tries = 1;; ++tries) {
    kept.Close();
    fs::remove_all(work);
    ForcePath(work);
    try {
      running.Prepare("VACUUM INTO ?").Run(copy);
    } catch (const EFileError &error) {
      throw EFileError(copy, error.SystemError()); // the copy needs the room
    }
    if (TakeSessions(data, work, kept) || tries == mostTries) return;
  }
}

/// The service goes on writing beside a copy of its database.
bool HasRoomForCopy(const std::string &data) {
  return fs::space(data).available / 2 > fs::file_size(data + std::string(database));
}

bool IsBelow(const std::string &path, const std::string &folder) {
  return (fs::weakly_canonical(path).string() + "/").starts_with(AddEndSlash(fs::weakly_canonical(folder).string()));
}

std::vector<TArchiveEntry> EntriesOf(const std::string &data) {
  std::vector<TArchiveEntry> entries;
  for (const auto &item : fs::directory_iterator(data)) {
    const std::string name = item.path().filename().string();
    if (IsLeftOut(name)) continue;
    if (item.is_symlink() && item.is_directory()) continue;
    if (!item.is_directory()) {
      entries.push_back({.name = name, .file = item.path().string()});
      continue;
    }
    std::vector<TArchiveEntry> inside = ArchiveEntriesOf(item.path().string());
    if (inside.empty()) entries.push_back({.name = name + "/"});
    for (TArchiveEntry &entry : inside) {
      if (IsSaveLeftover(entry.name)) continue;
      entry.name = name + "/" + entry.name;
      entries.push_back(std::move(entry));
    }
  }
  return entries;
}

/// All or nothing: what was moved goes back when one of them can't be.
class TMoves {
public:
  ~TMoves() {
    std::error_code ignored;
    if (!isDone_)
      for (auto move = moved_.rbegin(); move != moved_.rend(); ++move) fs::rename(move->second, move->first, ignored);
  }
  void Move(const fs::path &from, const fs::path &to) {
    fs::rename(from, to);
    moved_.emplace_back(from, to);
  }
  void Commit() { isDone_ = true; }

private:
  std::vector<std::pair<fs::path, fs::path>> moved_;
  bool isDone_ = false;
};

std::vector<fs::path> PathsIn(const fs::path &folder) {
  std::vector<fs::path> paths;
  for (const auto &entry : fs::directory_iterator(folder)) paths.push_back(entry.path());
  return paths;
}

/// A restore that was killed while it moved files has changed nothing.
void PutBack(const std::string &data) {
  const fs::path replaced = data + std::string(replacedFolder);
  if (!fs::exists(replaced)) return;
  for (const fs::path &path : PathsIn(replaced)) {
    fs::remove_all(data / path.filename());
    fs::rename(path, data / path.filename());
  }
  fs::remove(replaced);
}

/// False when there was nothing.
bool SetAside(const std::string &data, TMoves &moves) {
  const std::string aside = data + std::string(replacedFolder) + "/";
  bool hasData = false;
  for (const fs::path &path : PathsIn(data)) {
    const std::string name = path.filename().string();
    if (name == "lock" || name == restoredFolder || name == ofTheDisk || name.starts_with(setAsidePrefix)) continue;
    if (!std::exchange(hasData, true)) ForcePath(aside);
    moves.Move(path, aside + name);
  }
  if (hasData) GiveToService(data, aside);
  return hasData;
}

/// Nothing is deleted: who restores by mistake has lost nothing.
std::string KeepReplaced(const std::string &data) {
  std::string aside = data + std::string(setAsidePrefix) + FormatDateTime("yyyy-mm-dd hh.nn.ss", TDateTime::Now());
  while (DirectoryExists(aside)) aside += "+";
  fs::rename(data + std::string(replacedFolder), aside);
  return aside + "/";
}

/// What the service has learned since the backup, when its last database still lies there: hits, and who said no. It may be of
/// another version; what is named here is in all since the twelfth step of Migrations.cpp.
constexpr const char *takeLater = R"(
  INSERT OR IGNORE INTO campaigns(id, created) SELECT id, created FROM later.campaigns;
  CREATE TEMP TABLE numbers AS SELECT l.number AS later, c.number AS here FROM later.campaigns l JOIN campaigns c USING(id);
  INSERT OR IGNORE INTO links(campaign, link, address, unsubscribes)
    SELECT here, link, address, unsubscribes FROM later.links JOIN numbers ON campaign = later;
  INSERT OR IGNORE INTO hits(campaign, hit, time, link, recipient, place)
    SELECT here, hit, time, link, recipient, place FROM later.hits JOIN numbers ON campaign = later;
  INSERT OR IGNORE INTO ownUnsubscriptions(campaign, recipient)
    SELECT here, recipient FROM later.ownUnsubscriptions JOIN numbers ON campaign = later;
  INSERT OR REPLACE INTO saidNo(recipient, campaign, time, number)
    SELECT recipient, campaign, time, number FROM later.saidNo;
)";

/// Who has the messages of since then, as far as programs have told, and whom mail servers refused: a colleague's copy of a campaign
/// would write to all of them again. And how sessions have ended: nobody need answer for those. An older service may lack a table.
constexpr std::pair<const char *, const char *> takeSends[] = {{"records", R"(
  INSERT OR REPLACE INTO records(id, size, people, time) SELECT id, size, people, time FROM later.records AS now
    WHERE size > ifnull((SELECT size FROM main.records WHERE id = now.id), -1))"},
                                                               {"sentMessages", R"(
  INSERT OR REPLACE INTO sentMessages(message, record, size, people, time)
    SELECT message, record, size, people, time FROM later.sentMessages AS now
    WHERE size > ifnull((SELECT size FROM main.sentMessages WHERE message = now.message AND record = now.record), -1))"},
                                                               {"bounces", R"(
  INSERT OR IGNORE INTO bounces(session, address, cause) SELECT session, address, cause FROM later.bounces)"},
                                                               {"sessions", R"(
  INSERT OR REPLACE INTO sessions(number, id, authId, stage, isTest, created, start, recipients, delivered, bounced)
    SELECT number, id, authId, stage, isTest, created, start, recipients, delivered, bounced FROM later.sessions AS now
    WHERE stage IN (4, 5, 6, 8) AND ifnull((SELECT stage FROM main.sessions WHERE id = now.id), 0) NOT IN (4, 5, 6))"},
                                                               {"missed", R"(
  INSERT OR IGNORE INTO missed(session, address, isLeftOut) SELECT session, address, isLeftOut FROM later.missed)"}};

/// `later` may be a service that was only begun to set up the machine.
bool IsSameService(TDatabase &restored) {
  return restored.Prepare("SELECT 1 FROM later.ownKey JOIN main.ownKey USING(key)").Run();
}

/// The last data tell who has got what was open, so nobody is in doubt: it goes on there, once programs have told who says no.
void TakeOpen(TDatabase &restored, const std::string &data, const std::string &fresh) {
  for (const TSessionRow &session : TSessionStore(data).Open()) {
    const TSessionFiles files(data, session.Id), taken(fresh, session.Id);
    if (!FileExists(files.Message()) || !FileExists(files.Recipients()) ||
        (session.Stage == SessionStage::Sending && !FileExists(files.Record())))
      continue;
    const fs::path place = fs::path(taken.Message()).parent_path(), copy = place.string() + ".new";
    std::error_code damaged;
    fs::create_directories(place);
    fs::copy(fs::path(files.Message()).parent_path(), copy, damaged);
    if (!damaged) fs::remove_all(place);
    if (!damaged) fs::rename(copy, place);
    fs::remove_all(copy);
    if (damaged) continue; // its owner is asked
    restored
        .Prepare("INSERT OR REPLACE INTO sessions(number, id, authId, stage, isTest, created, start, recipients, "
                 "delivered, bounced, problem, isLate, isHeld, address, awaitsOthers, since, asked, chosen) SELECT "
                 "number, id, authId, stage, isTest, created, start, recipients, delivered, bounced, problem, isLate, "
                 "1, address, 1, since, asked, chosen FROM later.sessions WHERE id = ?")
        .Run(session.Id);
  }
}

/// Of the service whose last data lie in `data`. `before`: how far the backup had come.
void TakeLater(TDatabase &restored, const std::string &data, const std::string &fresh, const TReached &before,
               TRestoredService &result) {
  const std::string present = data + std::string(database);
  if (!FileExists(present)) return;
  result.KnowsLater = false;
  try {
    restored.Prepare("ATTACH ? AS later").Run(present);
    const TReached now = ReachedBy(restored, "later");
    const bool goesOn = GoesOn(restored, "later", before);
    TTransaction transaction(restored);
    RiseAbove(restored, now.Mark);
    restored.Execute(takeLater);
    for (const auto &[table, take] : takeSends)
      if (restored.Prepare("SELECT 1 FROM later.sqlite_master WHERE name = ?").Run(table)) restored.Execute(take);
    // When a session has ended tells who was written to after his "no". Former versions didn't note it.
    if (restored.Prepare("SELECT 1 FROM pragma_table_info('sessions', 'later') WHERE name = 'since'").Run())
      restored.Execute("UPDATE main.sessions AS here SET since = ifnull((SELECT since FROM later.sessions AS now "
                       "WHERE now.id = here.id), 0) WHERE since = 0");
    // Whatever programs have heard is there, unless that service was waiting for some itself. It may be one that was restored
    // without its last data, from a later backup.
    if ((goesOn || now.Life != before.Life) && IsSameService(restored)) {
      restored.Execute("UPDATE listeners SET isAwaited = 0");
      if (restored.Prepare("SELECT 1 FROM later.sqlite_master WHERE name = 'listeners'").Run())
        restored.Execute("INSERT OR REPLACE INTO listeners(lists, person, heard, isAwaited) "
                         "SELECT lists, person, heard, isAwaited FROM later.listeners");
      result.KnowsNoes = !restored.Prepare("SELECT 1 FROM listeners WHERE isAwaited").Run();
      if (goesOn && now.LastSession >= 0) {
        TakeOpen(restored, data, fresh);
        TakeFormerLives(restored, "later");
        if (restored.Prepare("SELECT 1 FROM pragma_table_info('clock', 'later') WHERE name = 'isSure'").Run())
          restored.Execute("UPDATE main.clock SET isSure = (SELECT isSure FROM later.clock)");
      }
    }
    transaction.Commit();
    result.KnowsLater = true;
  } catch (const ETovarelle &) { // they stay as the backup has them
    result.KnowsNoes = false;
  }
}

/// After a power failure files may be empty, cut or full of zeros.
bool IsWhole(const std::string &name, const std::string &content) {
  if (name == "secret") return IsServiceSecret(Trim(content));
  if (name == "TemplateLogins") return TTemplateLogins::AreWhole(content);
  return !Trim(content).empty() && content.find('\0') == std::string::npos;
}

/// Whoever had a key or a login that was given up since the backup would be let in again. False when the key is that of the backup:
/// `later` isn't this service, or its key is damaged.
bool TakeKeys(TDatabase &restored, const std::string &present, const std::string &fresh) {
  try {
    if (!IsSameService(restored)) return false;
  } catch (const ETovarelle &) { // there is none, or it can't be read
    return false;
  }
  bool isKeyTaken = false;
  for (const std::string name : {"secret", "mail-password", "TemplateLogins"}) {
    std::optional<std::string> content;
    try {
      content = ReadFileIfExists(present + name);
    } catch (const EFileError &) { // the disk is damaged there
    }
    if (!content || !IsWhole(name, *content)) continue;
    WritePrivateFile(fresh + name, *content);
    isKeyTaken = isKeyTaken || name == "secret";
  }
  return isKeyTaken;
}

/// A backup that isn't made there.
class EBackupRefused : public ETovarelle {
public:
  EBackupRefused(const char *text, const std::string &path)
      : ETovarelle(LocFormat(text, path)), Text(text), Path(path) {}
  const char *const Text;
  const std::string Path;
};

/// Whoever reads it has chosen a language of his own.
std::string InAllLanguages(const std::exception &error) {
  const auto *const file = dynamic_cast<const EFileError *>(&error);
  const auto *const other = dynamic_cast<const fs::filesystem_error *>(&error);
  const std::string path = file ? file->Path() : other ? other->path1().string() : "";
  const int systemError = file ? file->SystemError() : other ? other->code().value() : 0;
  const auto *const refused = dynamic_cast<const EBackupRefused *>(&error);
  const std::string former = InterfaceLanguage();
  const auto load = [](std::string_view language) { return SetLanguage(language), LoadLanguage(); };
  std::string text = "[Problem]\n";
  for (const std::string_view language : Languages) {
    const bool isKnown = load(language) && systemError != 0;
    const std::string reason = refused   ? LocFormat(refused->Text, refused->Path)
                               : isKnown ? path + ": " + SystemErrorText(systemError)
                                         : error.what();
    text += std::string(language) + "=" + TrimCtrlChars(reason) + "\n";
  }
  load(former);
  return text;
}

void NoteProblem(const std::string &data, const std::string &text) {
  const std::string path = data + std::string(problemFile);
  try {
    WriteFile(path, text);
  } catch (const EFileError &) { // an empty file needs no room
    WriteFile(path, "");
  }
  GiveToService(data, path);
}

/// The comment of its archive says which service a backup is of. Former versions wrote none.
std::string ServiceOf(const std::string &backup) {
  try {
    return FileExists(backup) ? ReadArchiveComment(backup) : "";
  } catch (const ETovarelle &) {
    return "";
  }
}

void MakeBackup(const std::string &data, const std::string &file) {
  if (!FileExists(data + std::string(database))) throw EFileError(data + std::string(database), ENOENT);
  const std::string target = fs::absolute(file).string();
  if (IsBelow(target, data)) throw EBackupRefused("qsBackupBesideData", target);
  const std::string work = data + std::string(workFolder) + "/";
  std::optional<TDataFolderLock> lock; // one backup at a time
  std::optional<TDatabase> running;
  while (!running) try { // a full disk has no room for locks either
      ForcePath(work);
      if (!lock) lock.emplace(work, std::chrono::hours(1));
      GiveToService(data, work);
      TDatabase opened(data + std::string(database));
      opened.Execute("SELECT count(*) FROM sqlite_master");
      running = std::move(opened);
    } catch (const EFileError &error) {
      if (error.SystemError() != ENOSPC || !GiveUpReserve(data)) throw;
    }
  ForcePath(FolderOf(target));
  const TWorkFolder beside(target + ".work/"),
      copy(HasRoomForCopy(data) ? work + "Running/" : beside.Path() + "Running/");
  TOpenFiles kept;
  TakeRunning(*running, data, copy.Path(), kept);
  std::string service;
  {
    TDatabase taken(copy.Path() + std::string(database));
    Migrate(taken);
    taken.Execute("UPDATE clock SET seen = unixepoch()");
    TStatement key = taken.Prepare("SELECT key FROM ownKey");
    if (key.Run()) service = KeyedDigest(key.Text(0), "backup");
  }
  // The data were lost, and the service has begun anew: the night must not take the last good backup too.
  if (const std::string former = ServiceOf(target); !former.empty() && former != service)
    throw EBackupRefused("qsBackupOfAnother", target);
  std::vector<TArchiveEntry> entries = ArchiveEntriesOf(copy.Path());
  std::ranges::copy(kept.Entries, std::back_inserter(entries));
  std::ranges::move(EntriesOf(data), std::back_inserter(entries));
  const std::string whole = beside.Path() + FileNameOf(target);
  CompressStreams(whole, entries, {.comment = service});
  fs::permissions(whole, fs::perms::owner_read | fs::perms::owner_write);
  fs::rename(whole, target);
  SyncFolder(FolderOf(target));
}

} // namespace

std::optional<std::string> BackupProblem(const std::string &data, std::string_view language) {
  const std::optional<std::string> problem = ReadFileIfExists(data + std::string(problemFile));
  if (!problem) return std::nullopt;
  return Trim(TIni(*problem).ReadString("Problem", language));
}

void BackUp(const std::string &data, const std::string &file) {
  try {
    MakeBackup(data, file);
  } catch (const std::exception &error) {
    if (DirectoryExists(data)) NoteProblem(data, InAllLanguages(error));
    throw;
  }
  DeleteFile(data + std::string(problemFile));
}

void UndoHalfRestore(const std::string &data) {
  if (!DirectoryExists(data + std::string(replacedFolder))) return;
  const TDataFolderLock lock(data);
  PutBack(data);
}

TRestoredService Restore(const std::string &data, const std::string &file) {
  ForcePath(data);
  const TDataFolderLock lock(data);
  GiveToService(data, data + "lock"); // also when nothing comes of it
  PutBack(data);
  const TWorkFolder fresh(data + std::string(restoredFolder) + "/");
  ExtractArchive(file, fresh.Path(),
                 {.maxBytes = std::numeric_limits<int64_t>::max(), .maxFiles = std::numeric_limits<int64_t>::max()});
  const std::string restored = fresh.Path() + std::string(database);
  if (!FileExists(restored)) throw ETovarelle(file + " is no backup of a service");
  TRestoredService result;
  {
    TDatabase older(restored);
    Migrate(older);
    const TReached before = ReachedBy(older);
    BeginNewLife(older, std::time(nullptr));
    TakeLater(older, data, fresh.Path(), before, result);
    result.KnowsKey = TakeKeys(older, data, fresh.Path());
    const std::string secret = fresh.Path() + "secret";
    result.HasKey = IsWhole("secret", ReadFileIfExists(secret).value_or(""));
    if (!result.HasKey) DeleteFile(secret); // the service wouldn't start
  }
  for (TSessionRow &session : TSessionStore(fresh.Path()).Open())
    (session.Stage == SessionStage::Asking ? result.Asking : result.Planned).push_back(std::move(session));
  GiveToService(data, fresh.Path());
  sync(); // what is put in place outlives a power failure
  TMoves moves;
  const bool hadData = SetAside(data, moves);
  for (const fs::path &path : PathsIn(fresh.Path())) moves.Move(path, data / path.filename());
  if (hadData) result.SetAside = KeepReplaced(data);
  moves.Commit();
  SyncFolder(data);
  return result;
}
