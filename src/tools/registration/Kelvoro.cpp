// Kelvoro FOLDER: registers the map component "InteropKRT9.dll" of that folder anew, with the tool "regasm.exe" of the
// runtime that the settings name, and tells what came of it in "NetLog.txt" there. Installations run it.
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/Programs.h"
#include "shared/Settings.h"
#include "shared/StoredPaths.h"
#include <cerrno>
#include <fstream>
#include <iostream>

namespace {

constexpr const char *runtimeKey = "\\SOFTWARE\\Microsoft\\NET Framework Setup\\NDP\\v4\\Client";

class TRegistration {
public:
  explicit TRegistration(const std::string &folder) : folder_(AddEndSlash(folder)) {}

  void Run() {
    for (const char *line : {"--------------------------", "  Tovarelle Kelvoro v1.0  ", "--------------------------"})
      WriteLog(line);
    WriteLog("parameter : [" + folder_ + "]");
    WriteLog("");
    WriteLog("Unregistering assembly...");
    WriteLog(UnRegisterAssembly() ? "  OK !" : "  failed !");
    WriteLog("");
    WriteLog("Registering assembly...");
    const bool isWell = RegisterAssembly();
    WriteLog(isWell ? "  OK !" : "  failed !");
    WriteLog(isWell ? "Assemblies registration correctly done" : "Assemblies registration failed with errors");
    WriteLog("Kelvoro terminated");
  }

private:
  bool RegisterAssembly() const { return RunTool({"/silent"}); }
  bool UnRegisterAssembly() const { return RunTool({"/unregister", "/silent"}); }

  bool RunTool(std::vector<std::string> command) const {
    const std::string assembly = FindWhateverCase(folder_ + "InteropKRT9.dll");
    const std::string runtime = TSettings(SettingsFile()).ReadString(runtimeKey, "InstallPath");
    const std::string tool = FindWhateverCase(AddEndSlash(runtime) + "regasm.exe");
    if (runtime.empty() || !FileExists(assembly) || !FileExists(tool)) return false;
    command.insert(command.begin(), tool);
    command.push_back(assembly);
    return ExecAndWait(command);
  }

  void WriteLog(const std::string &line) const {
    ForcePath(folder_);
    const std::string path = folder_ + "NetLog.txt";
    std::ofstream log(path, std::ios::binary | std::ios::app);
    log << line << "\r\n" << std::flush;
    if (!log) throw EFileError(path, errno);
  }

  const std::string folder_;
};

} // namespace

int main(int argc, char **argv) {
  if (argc < 2 || !*argv[1]) return 0;
  try {
    TRegistration(argv[1]).Run();
  } catch (const std::exception &error) {
    std::cerr << error.what() << "\n";
    return 1;
  }
  return 0;
}
