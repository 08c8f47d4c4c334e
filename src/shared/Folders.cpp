/*
 * Works out where the program keeps its things: its data folder, the folders of the person's work,
 * and the desktop's folders on which the defaults build. The constructor takes the data folder
 * from the settings and leaves the work folders at their defaults until Load reads them from the
 * options file in that data folder. MemAllFolders writes both back, along with the disks they lie
 * on. Folders are kept with an end slash, so that names can be appended directly.
 */
#include "shared/Folders.h"
#include "base/Disks.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/OptionsFile.h"
#include <array>
#include <cstdlib>
#include <pwd.h>
#include <unistd.h>

namespace {

std::string FolderFromEnvironment(const char *name) {
  const char *value = std::getenv(name);
  // Unset, empty and relative values all give "", which the callers take as not given.
  return value && *value == '/' ? AddEndSlash(value) : "";
}

std::string HomeFolder() {
  const std::string home = FolderFromEnvironment("HOME");
  if (!home.empty()) return home;
  const passwd *user = getpwuid(getuid());
  return user && user->pw_dir ? AddEndSlash(user->pw_dir) : "/";
}

/// A folder of the desktop, which keeps them in "user-dirs.dirs": XDG_MUSIC_DIR="$HOME/Music".
std::string UserFolder(const std::string &variable, const std::string &usualName) {
  const std::string home = HomeFolder();
  const std::string configuration = FolderFromEnvironment("XDG_CONFIG_HOME");
  std::string content;
  try {
    content =
        ReadFileIfExists((configuration.empty() ? home + ".config/" : configuration) + "user-dirs.dirs").value_or("");
  } catch (const std::exception &) {
    return home + usualName; // Its owner chose to hide it: the usual names serve.
  }
  // The line break before both makes the variable match only at the start of a line, the first one
  // included.
  const std::string start = "\n" + variable + "=\"";
  const size_t at = ("\n" + content).find(start);
  if (at == std::string::npos) return home + usualName;
  // The 1 taken off is the line break added before the content. For XDG_MUSIC_DIR="$HOME/Music" on
  // the first line, `at` is 0 and `start` has 16 characters, so `first` is 15, where the "$"
  // stands.
  const size_t first = at + start.size() - 1;
  std::string folder = content.substr(first, content.find('"', first) - first);
  // "$HOME/Music" loses six characters and leaves "Music" to be put below the home. "$HOME" alone
  // has five, and without min() substr() would throw.
  if (folder.starts_with("$HOME")) folder = home + folder.substr(std::min<size_t>(folder.size(), 6));
  return folder.starts_with('/') ? AddEndSlash(folder) : home + usualName;
}

std::string DefaultApplicationData() {
  const std::string data = FolderFromEnvironment("XDG_DATA_HOME");
  return (data.empty() ? HomeFolder() + ".local/share/" : data) + "Tovarelle/";
}

// Ties a member of TFolders to its key, which serves both in the options file and for its disk in
// the settings. Load and MemAllFolders handle just the folders listed below.
struct TWorkFolder {
  std::string TFolders::*folder;
  const char *key;
};
constexpr std::array workFolders = {TWorkFolder{&TFolders::Archives, "ArchivePath"},
                                    TWorkFolder{&TFolders::Campaigns, "CampaignPath"},
                                    TWorkFolder{&TFolders::Blacklists, "BlacklistPath"},
                                    TWorkFolder{&TFolders::Crm, "CRMPath"}, TWorkFolder{&TFolders::Sub, "SUBPath"}};

/// On which disk or share each folder lies, so that the next start makes nothing in its place while it is away.
constexpr const char *disksSection = "\\Paths\\Disks";

void StoreDisk(TSettings &settings, const char *key, const std::string &folder) {
  const std::string disk = DiskOf(folder);
  // Returning here leaves the disk stored earlier as it is, so one that is away isn't forgotten.
  if (disk.empty() || IsDiskAway(folder)) return;
  RememberDisk(disk);
  settings.Write(disksSection, key, disk);
}

} // namespace

std::string ProgramFolder() {
  const std::string given = FolderFromEnvironment("PROGRAM_FOLDER");
  if (!given.empty()) return given;
  char path[4096];
  const ssize_t length = readlink("/proc/self/exe", path, sizeof path);
  return length > 0 ? FolderOf({path, static_cast<size_t>(length)}) : "/";
}

std::string AssetsFolder() { return ProgramFolder() + "assets/"; }

std::string GetSysFolder(ShellFolder folder) {
  switch (folder) {
  case ShellFolder::Documents: return UserFolder("XDG_DOCUMENTS_DIR", "Documents/");
  case ShellFolder::Music: return UserFolder("XDG_MUSIC_DIR", "Music/");
  case ShellFolder::Pictures: return UserFolder("XDG_PICTURES_DIR", "Pictures/");
  case ShellFolder::Home: return HomeFolder();
  }
  return "";
}

std::string InTodaysHome(const std::string &path) {
  const std::string home = HomeFolder();
  // With the home "/home/new/", a stored "/home/old/Music/" has its `end` at 9. If "/home/old"
  // doesn't exist, the result is "/home/new/Music/"; if it does, the path stays. The size test
  // below passes over "/", with which every absolute path begins.
  for (const std::string &homes : {FolderAbove(home), std::string("/home/")}) {
    const size_t end = path.find('/', homes.size());
    if (homes.size() < 2 || !path.starts_with(homes) || end == std::string::npos) continue;
    if (DirectoryExists(homes) && !DirectoryExists(path.substr(0, end))) return home + path.substr(end + 1);
  }
  return path;
}

std::string GetMyDocsFolder() { return GetSysFolder(ShellFolder::Documents); }

std::string GetMyTemplatesFolder() { return GetMyDocsFolder() + "Tovarelle 3/My Templates/"; }

std::string GetQXCampaignsFolder() { return GetMyDocsFolder() + "Tovarelle 2/Campaigns/"; }

bool _readAlreadyCopiedDemo(const TSettings &settings) { return settings.ReadBool("", "AlreadyCopiedDemo"); }

void _WriteAlreadyCopiedDemo(TSettings &settings, bool copied) { settings.Write("", "AlreadyCopiedDemo", copied); }

TFolders::TFolders(const TSettings &settings) : TFolders(Defaults()) {
  const std::string stored = settings.ReadString("\\Paths", "AppData");
  // The disks must be known before ForcePath below, which might otherwise make an empty folder
  // where one on an absent disk belongs.
  RememberDisk(settings.ReadString(disksSection, "AppData"));
  for (const TWorkFolder &folder : workFolders) RememberDisk(settings.ReadString(disksSection, folder.key));
  // A home may have had a disk of its own, and lie on that of the system now.
  if (IsDiskAway(settings.File()) && FileExists(settings.File())) ForgetDiskOf(settings.File());
  applicationData_ = stored.starts_with('/') ? InTodaysHome(AddEndSlash(stored)) : DefaultApplicationData();
  try {
    ForcePath(applicationData_);
  } catch (const EFileError &) {
    // The start finds out that it isn't usable, and asks for another.
  }
}

TFolders TFolders::Defaults() {
  const std::string own = GetMyDocsFolder() + "Tovarelle 3/";
  TFolders folders;
  folders.Campaigns = own + "Campaigns/";
  folders.Archives = own + "Archives/";
  folders.Blacklists = own + "Blacklists/";
  folders.Crm = own + "CRM/";
  folders.Sub = own + "SUB/";
  return folders;
}

void TFolders::Load() {
  const TIni options = TOptionsFile(applicationData_).Read();
  // A folder without an absolute path in the options keeps the value it has, after construction
  // the default.
  for (const auto &[folder, key] : workFolders)
    if (const std::string stored = options.ReadString("Options", key); stored.starts_with('/'))
      this->*folder = InTodaysHome(AddEndSlash(stored));
}

void TFolders::MemAllFolders(TSettings &settings) const {
  // The options file lies in the data folder, so the path of that folder has to be stored outside
  // it.
  settings.Write("\\Paths", "AppData", applicationData_);
  TOptionsFile(applicationData_).Change([this](TIni &options) {
    for (const auto &[folder, key] : workFolders) options.WriteString("Options", key, this->*folder);
  });
  StoreDisk(settings, "AppData", applicationData_);
  for (const auto &[folder, key] : workFolders) StoreDisk(settings, key, this->*folder);
}

bool TFolders::IsInCampaignFolder(std::string_view folder) const { return IsInside(folder, Campaigns); }
