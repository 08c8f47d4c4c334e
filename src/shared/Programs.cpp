/*
 * Starts other programs and finds out which are installed. StartProgram and WaitFor carry both
 * ways of running one: BrowseUrl returns at once and leaves the waiting to a thread, ExecAndWait
 * blocks. FindDesktopProgram walks the desktop's configuration and data folders, from the person's
 * own to the system's, until a list names a program whose desktop file exists. File types come
 * from a table of the program's own, and ODBC drivers from the system's INI file.
 */
#include "shared/Programs.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/Charsets.h"
#include "shared/Folders.h"
#include "shared/Ini.h"
#include "shared/NameMap.h"
#include "shared/Strings.h"
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace {

/// None when the program could not be started. It reads nothing and its output is dropped.
std::optional<pid_t> StartProgram(const std::vector<std::string> &command) {
  // The pointers lead into `command`, which has to stay unchanged until the program is started.
  // The list must end with a null pointer, and the command must have at least one element, which
  // callers see to.
  std::vector<char *> arguments;
  for (const std::string &argument : command) arguments.push_back(const_cast<char *>(argument.c_str()));
  arguments.push_back(nullptr);
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  for (const int handle : {0, 1, 2}) posix_spawn_file_actions_addopen(&files, handle, "/dev/null", O_RDWR, 0);
  pid_t process = 0;
  // Searches PATH for a name without a slash. The error is the return value; errno isn't used.
  const int error = posix_spawnp(&process, arguments[0], &files, nullptr, arguments.data(), environ);
  posix_spawn_file_actions_destroy(&files);
  return error == 0 ? std::optional(process) : std::nullopt;
}

int WaitFor(pid_t process) {
  int status = 0;
  // A signal can interrupt the wait without the program having ended, so it starts again. The
  // result is the exit code, or -1 when a signal ended the program or the wait failed.
  while (waitpid(process, &status, 0) < 0)
    if (errno != EINTR) return -1;
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

/// The folders that a list in the environment names, the more important first.
std::vector<std::string> FoldersInVariable(const char *variable, const std::string &usual) {
  const char *value = std::getenv(variable);
  // A variable that is set but empty counts as unset.
  std::vector<std::string> folders = ParseTokens(value && *value ? value : usual, ":");
  for (std::string &folder : folders) folder = AddEndSlash(folder);
  return folders;
}

std::vector<std::string> DataFolders() {
  auto folders = FoldersInVariable("XDG_DATA_DIRS", "/usr/local/share:/usr/share");
  const auto own = FoldersInVariable("XDG_DATA_HOME", GetSysFolder(ShellFolder::Home) + ".local/share");
  folders.insert(folders.begin(), own.begin(), own.end());
  return folders;
}

std::vector<std::string> ConfigurationFolders() {
  auto folders = FoldersInVariable("XDG_CONFIG_HOME", GetSysFolder(ShellFolder::Home) + ".config");
  for (const std::string &folder : FoldersInVariable("XDG_CONFIG_DIRS", "/etc/xdg")) folders.push_back(folder);
  return folders;
}

TIni ReadableIni(const std::string &path) {
  try {
    return TIni::FromFile(path);
  } catch (const std::exception &) {
    // An unreadable file is treated like an empty one, so that the search goes on with the next
    // folder.
    return {};
  }
}

std::optional<TDesktopProgram> ReadDesktopFile(const std::string &id) {
  // With a slash the id could name a file outside the "applications" folders.
  if (id.find('/') != std::string::npos) return std::nullopt;
  for (const std::string &folder : DataFolders()) {
    const TIni entry = ReadableIni(folder + "applications/" + id);
    // An entry without "Exec" can't be started and is passed over; the same id may still be found
    // in a later folder.
    if (entry.Find("Desktop Entry", "Exec"))
      return TDesktopProgram{entry.ReadString("Desktop Entry", "Name"), entry.ReadString("Desktop Entry", "Icon")};
  }
  return std::nullopt;
}

std::optional<TDesktopProgram> FirstInstalled(const TIni &list, std::string_view section, std::string_view mimeType) {
  // The value is a list such as "a.desktop;b.desktop;", the preferred one first. Programs that
  // have since been removed are skipped.
  for (const std::string &id : ParseTokens(list.ReadString(section, mimeType), ";"))
    if (auto program = ReadDesktopFile(id)) return program;
  return std::nullopt;
}

bool NameHolds(std::string_view name, std::string_view part) {
  return PosFromNoCase(part, name) != std::string_view::npos;
}

// Read by the threads of FollowBrowser without a lock, so it has to be set before the first
// BrowseUrl. It is also called on such a thread, not on the one that set it.
std::function<void(const std::string &)> onUnopened;

/// A browser that was open for a while has shown the page, however it ended.
void FollowBrowser(pid_t process, const std::string &address) {
  constexpr std::chrono::seconds failsWithin(10);
  const auto start = std::chrono::steady_clock::now();
  // An exit code of 3 after one second is a failure, after fifteen seconds it isn't. A program
  // ended by a signal gives -1 and doesn't count either.
  const bool failed = WaitFor(process) > 0 && std::chrono::steady_clock::now() - start < failsWithin;
  if (failed && onUnopened && address.starts_with("http")) onUnopened(address);
}

} // namespace

void SetOnUnopened(std::function<void(const std::string &)> tell) { onUnopened = std::move(tell); }

bool BrowseUrl(const std::string &address) {
  // An address from a message must not be taken for an option.
  if (address.empty() || address.front() == '-') return false;
  const auto process = StartProgram({"xdg-open", address});
  if (!process) return false;
  // Somebody has to wait for the process, or it would stay behind as a zombie. The address is
  // copied into the thread, as the caller's may be gone by then. True therefore means only that
  // xdg-open has started; a later failure goes to onUnopened.
  std::thread(FollowBrowser, *process, address).detach();
  return true;
}

bool ExecAndWait(const std::vector<std::string> &command) {
  const auto process = command.empty() ? std::nullopt : StartProgram(command);
  // True only for exit code 0: a program that can't be started, fails or is ended by a signal
  // gives false, as does an empty command.
  return process && WaitFor(*process) == 0;
}

std::optional<TDesktopProgram> FindDesktopProgram(std::string_view mimeType) {
  // The person's choices first, then what the programs say of themselves.
  std::vector<std::string> folders = ConfigurationFolders();
  for (const std::string &folder : DataFolders()) folders.push_back(folder + "applications/");
  std::vector<std::string> lists;
  const char *desktops = std::getenv("XDG_CURRENT_DESKTOP");
  // "One:Two" gives "one-mimeapps.list" and "two-mimeapps.list", which are asked before the
  // general list.
  for (const std::string &desktop : ParseTokens(LowerText(desktops ? desktops : ""), ":"))
    lists.push_back(desktop + "-mimeapps.list");
  lists.push_back("mimeapps.list");
  // The folder outranks the kind of list: a general list in the person's folder wins over a
  // desktop's own list in a system folder.
  for (const std::string &folder : folders)
    for (const std::string &list : lists)
      if (auto program = FirstInstalled(ReadableIni(folder + list), "Default Applications", mimeType)) return program;
  // The caches are asked only when no list in any folder has named an installed program.
  for (const std::string &folder : DataFolders())
    if (auto program = FirstInstalled(ReadableIni(folder + "applications/mimeinfo.cache"), "MIME Cache", mimeType))
      return program;
  return std::nullopt;
}

std::optional<TDesktopProgram> RetrieveCurrentMailerDetails() { return FindDesktopProgram("message/rfc822"); }

bool IsFileTypeRegistered(std::string_view file) {
  // For an extension that the table lacks, this asks whether a program takes
  // "application/octet-stream".
  return FindDesktopProgram(NewExtToMimeType(ExtensionOf(file))).has_value();
}

std::string NewExtToMimeType(std::string_view extension) {
  // Built once, at the first call, and kept; later changes to the file go unnoticed. Without the
  // file the table is empty and every extension gets the general type.
  static const auto types = [] {
    const std::string content = ReadFileIfExists(AssetsFolder() + "content-types.dico").value_or("");
    TNameMap<std::string> table;
    for (const std::string &line : ParseTokens(content, "\r\n"))
      if (const auto columns = StringToList(line, '\t'); columns.size() >= 2)
        table.emplace(columns[0], Trim(columns[1]));
    return table;
  }();
  // ".PDF" and "pdf" find the same row: the dot goes here, and the map ignores letter case.
  if (extension.starts_with('.')) extension.remove_prefix(1);
  const auto found = types.find(extension);
  return found == types.end() ? "application/octet-stream" : found->second;
}

std::vector<std::string> GetDriverODBCList() {
  // This variable names a folder, not the file.
  const char *folder = std::getenv("ODBCSYSINI");
  const TIni installed = ReadableIni((folder ? AddEndSlash(folder) : "/etc/") + "odbcinst.ini");
  std::vector<std::string> drivers;
  for (const std::string &section : installed.Sections())
    if (installed.Find(section, "Driver")) drivers.push_back(section);
  return drivers;
}

bool IsSQLDriver(std::string_view driver) { return NameHolds(driver, "SQL Server") || NameHolds(driver, "FreeTDS"); }
bool IsMySQLDriver(std::string_view driver) { return NameHolds(driver, "MySQL") || NameHolds(driver, "MariaDB"); }
bool IsOracleDriver(std::string_view driver) { return NameHolds(driver, "Oracle") && !NameHolds(driver, "Microsoft"); }
