// The online service: TovarelleService [--settings FILE] [--test-faults]
//                     TovarelleService [--settings FILE] --begin
//                     TovarelleService [--settings FILE] --add-template-login ADDRESS
//                     TovarelleService [--settings FILE] --backup FILE
//                     TovarelleService [--settings FILE] --restore FILE
//                     TovarelleService [--settings FILE] --forget-computer NAME
//
// All but the first form are commands that end. The second is for a new service that "Data" names a folder for: without
// data in there it doesn't start by itself, since their disk may be away. The third reads a password from its input; a
// backup is made while the service runs, and restored while it doesn't. The last tells a restored service that a
// computer doesn't exist any more, by the name that programs show.
//
// Runs until it gets SIGTERM or SIGINT. When it listens it says so in one line, with both of its ports:
//   Listening: programs 8750, recipients 8751
#include "base/Errors.h"
#include "base/Paths.h"
#include "service/Backup.h"
#include "service/FileRoutes.h"
#include "service/PlatformRoutes.h"
#include "service/ProgramRoutes.h"
#include "service/RecipientServer.h"
#include "service/ServicePages.h"
#include "service/SessionFiles.h"
#include "service/TemplateRoutes.h"
#include "service/previews/MailPrograms.h"
#include "service/previews/PreviewRoutes.h"
#include "shared/Dates.h"
#include "shared/Folders.h"
#include "shared/Loc.h"
#include "shared/ServiceSecret.h"
#include <csignal>
#include <filesystem>
#include <fmt/format.h>
#include <iostream>
#include <map>
#include <optional>
#include <set>
#include <sys/stat.h>
#include <termios.h>
#include <unistd.h>

namespace {

/// Ports that the system chose become part of the addresses that are told.
void TellPort(std::string &url, int port) {
  if (url.ends_with(":0")) url.replace(url.size() - 1, 1, std::to_string(port));
}

void Begin(const std::string &settingsFile) {
  const std::string data = TServiceSettings::DataOf(settingsFile);
  if (TStore::IsIn(data)) throw ETovarelle("A service has its data in " + data + " already");
  TStore{data};
  GiveToService(data, data);
  fmt::print("A new service can start with its data in {}\n", data);
}

/// One that began anew while the disk of its data is away would forget who has said no, and what the old data still plan would
/// leave a second time.
void CheckData(const TServiceSettings &settings, const std::string &settingsFile) {
  if (settings.IsDataNamed && !TStore::IsIn(settings.Data))
    throw ETovarelle(fmt::format("There are no data in {}. If their disk is away, connect it. If this service is new, "
                                 "begin it with: TovarelleService --settings {} --begin",
                                 settings.Data, settingsFile));
}

int Run(const std::string &settingsFile, bool testFaults) {
  TServiceSettings settings = TServiceSettings::FromFile(settingsFile);
  UndoHalfRestore(settings.Data);
  CheckData(settings, settingsFile);
  TStore store(settings.Data);
  TSessionStore sessions(settings.Data);
  std::set<std::string> open;
  for (const TSessionRow &session : sessions.Open()) open.insert(session.Id);
  TSessionFiles::DeleteAllBut(settings.Data, open);
  const TPageTexts texts(AssetsFolder() + "Loc/");
  const TRecipientPages pages(texts);
  TFaults faults;

  const TRecipientRoutes recipientRoutes(store, pages);
  const TVisitorPlaces places(settings.Places, settings.Proxies, settings.Data);
  TRecipientServer recipients(store, recipientRoutes, places, testFaults ? &faults : nullptr);
  const int recipientsPort = recipients.Start(settings.Recipients);
  TellPort(settings.RecipientsUrl, recipientsPort);
  TPublicAddress address(settings); // whoever writes it into messages begins after this

  TWebServer programs(ServiceSecret(settings.Data), 64 << 20, testFaults ? &faults : nullptr);
  TPreviewQueue previews(settings.Data, MailPrograms());
  const TSenderDomains domains(settings.SendingServers, settings.DkimKeys);
  TPreviewRoutes previewRoutes(previews, domains, texts);
  previewRoutes.AddTo(programs);
  TProgramRoutes programRoutes(store, sessions, settings, address, previews);
  programRoutes.AddTo(programs);
  TFileRoutes fileRoutes(settings);
  fileRoutes.AddTo(programs);
  std::optional<TDeliverer> deliverer;
  if (!settings.MailServer.Server.empty())
    deliverer.emplace(sessions, settings.Data, address, settings.MailServer, settings.MailRetrySeconds);
  TPlatformRoutes platformRoutes(sessions, settings, pages, deliverer ? &*deliverer : nullptr, previews);
  platformRoutes.AddTo(programs);
  TTemplateRoutes templateRoutes(texts, settings, ServiceSecret(settings.Data));
  templateRoutes.AddTo(programs);
  const TServicePages servicePages(texts, settings);
  servicePages.AddTo(programs);
  if (testFaults)
    programs.Route(
        "GET", "/test/fault", [&](const httplib::Request &request, httplib::Response &) { faults.Set(request); },
        RouteFor::Everybody);

  const int programsPort = programs.Start(settings.Programs);
  TellPort(settings.ProgramsUrl, programsPort);
  fmt::print("Listening: programs {}, recipients {}\n", programsPort, recipientsPort);
  std::fflush(stdout);

  sigset_t ends;
  sigemptyset(&ends);
  sigaddset(&ends, SIGTERM);
  sigaddset(&ends, SIGINT);
  int ended = 0;
  sigwait(&ends, &ended);
  previews.Stop(); // who waits for pictures gets an answer
  programs.Stop(); // before what its routes use
  return 0;
}

/// Typed without being seen on a terminal.
std::string ReadPassword() {
  termios shown{};
  const bool isTerminal = tcgetattr(STDIN_FILENO, &shown) == 0;
  if (isTerminal) {
    termios hidden = shown;
    hidden.c_lflag &= ~static_cast<tcflag_t>(ECHO);
    tcsetattr(STDIN_FILENO, TCSAFLUSH, &hidden);
    fmt::print(stderr, "Password: ");
  }
  std::string password;
  std::getline(std::cin, password);
  if (isTerminal) {
    tcsetattr(STDIN_FILENO, TCSAFLUSH, &shown);
    fmt::print(stderr, "\n");
  }
  return password;
}

void AddTemplateLogin(const std::string &settingsFile, const std::string &address) {
  TTemplateLogins(TServiceSettings::DataOf(settingsFile)).Add(address, ReadPassword());
  fmt::print("{} can use the templates\n", address);
}

void MakeBackup(const std::string &settingsFile, const std::string &file) {
  BackUp(TServiceSettings::DataOf(settingsFile), file);
  fmt::print("Saved to {}\n", file);
}

/// With the address where somebody answers whether it leaves.
void TellSession(const std::string &settingsFile, const TSessionRow &session) {
  fmt::print("  {}, {} recipients, {}\n    {}/cancelCampaign2?id={}&authid={}\n", session.Id, session.Recipients,
             FormatDateTime("yyyy-mm-dd hh:nn", UTCToLocal(TDateTime::FromUnixTime(session.ShownStart() * 1000))),
             TServiceSettings::FromFile(settingsFile).ProgramsUrl, session.Id, session.AuthId);
}

void RestoreBackup(const std::string &settingsFile, const std::string &file) {
  const std::string data = TServiceSettings::DataOf(settingsFile);
  const TRestoredService restored = Restore(data, file);
  const auto tell = [&](const TSessionRow &session) { TellSession(settingsFile, session); };
  fmt::print(
      "Restored to {}\n{}"
      "Computers that were added since the backup are unknown here: start their programs before anybody sends, so "
      "that they tell who has unsubscribed.\n",
      data,
      geteuid() == 0 && OwnerOf(data) == 0
          ? fmt::format("They belong to root, as this folder does. A service of another user can't read them before: "
                        "chown -R tovarelle:tovarelle {}\n",
                        data)
          : "");
  if (!restored.SetAside.empty()) fmt::print("What was there before is in {}\n", restored.SetAside);
  if (!restored.KnowsLater)
    fmt::print(
        "Its database can't be read: who unsubscribed since the backup, before a program heard of it, is lost\n");
  else if (!restored.KnowsNoes)
    fmt::print(
        "Who unsubscribed since the backup is known from the programs. Those that were open have asked all the time; "
        "later ones are lost.\n");
  if (!restored.HasKey)
    fmt::print("The backup has no key, or a damaged one. The service makes a new one when it starts: give the text in "
               "{}secret to the programs\n",
               data);
  else if (!restored.KnowsKey)
    fmt::print(
        "The service has the key of the backup. If it was changed since, delete {}secret before the service starts, "
        "and give the new one to the programs\n",
        data);
  if (!restored.Asking.empty())
    fmt::print(
        "These wait for an answer, in the program that sent them or at their address. Some may have left since the "
        "backup:\n");
  for (const TSessionRow &session : restored.Asking) tell(session);
  // A program that knows a session to be canceled never asks for it again, so it can't cancel it once more.
  if (!restored.Planned.empty())
    fmt::print(
        "These leave at their time, once all programs that worked with the service have been started. One that was "
        "canceled since the backup must be canceled again, at its address, once the service runs:\n");
  for (const TSessionRow &session : restored.Planned) tell(session);
}

void ForgetComputer(const std::string &settingsFile, const std::string &name) {
  const std::string data = AddEndSlash(TServiceSettings::DataOf(settingsFile));
  std::optional<std::vector<int64_t>> others;
  {
    TDatabase database(data + "Service.db");
    others = ForgetListener(database, name);
  }
  if (!others) throw ETovarelle("Nobody waits for a computer that is called " + name);
  if (others->empty()) fmt::print("Nobody waits for {} any more\n", name);
  else
    fmt::print("One {} is forgotten. More computers are called so, and are awaited: {}, heard last {}. When they don't "
               "exist any more either, run the same again\n",
               name, others->size(),
               FormatDateTime("yyyy-mm-dd hh:nn", UTCToLocal(TDateTime::FromUnixTime(others->back() * 1000))));
  std::vector<TSessionRow> held = TSessionStore(data).Open();
  std::erase_if(held, [](const TSessionRow &session) { return !session.IsHeld; });
  if (!held.empty())
    fmt::print("These wait for the program that planned them. If that was on {}, say at their address whether they "
               "leave:\n",
               name);
  for (const TSessionRow &session : held) TellSession(settingsFile, session);
}

} // namespace

int main(int argc, char **argv) {
  // Before any thread exists, so that only main gets them.
  sigset_t ends;
  sigemptyset(&ends);
  sigaddset(&ends, SIGTERM);
  sigaddset(&ends, SIGINT);
  pthread_sigmask(SIG_BLOCK, &ends, nullptr);
  std::signal(SIGPIPE, SIG_IGN);
  umask(077); // what the service keeps is nobody else's business

  using TCommand = void (*)(const std::string &settingsFile, const std::string &argument);
  const std::map<std::string, TCommand> commands = {{"--add-template-login", AddTemplateLogin},
                                                    {"--backup", MakeBackup},
                                                    {"--restore", RestoreBackup},
                                                    {"--forget-computer", ForgetComputer}};
  std::string settings, argumentOfCommand;
  TCommand command = nullptr;
  bool testFaults = false, begins = false;
  for (int i = 1; i < argc; ++i) {
    const std::string argument = argv[i];
    if (argument == "--settings" && i + 1 < argc) settings = argv[++i];
    else if (const auto found = commands.find(argument); found != commands.end() && i + 1 < argc && !command) {
      command = found->second;
      argumentOfCommand = argv[++i];
    } else if (argument == "--test-faults") testFaults = true;
    else if (argument == "--begin") begins = true;
    else {
      fmt::print(
          stderr,
          "TovarelleService [--settings FILE] "
          "[--begin | --add-template-login ADDRESS | --backup FILE | --restore FILE | --forget-computer NAME]\n");
      return 2;
    }
  }
  SetLanguage("us"); // of what is told on the screen
  LoadLanguage();
  try {
    if (settings.empty()) settings = AssetsFolder() + "Service.ini";
    if (begins) Begin(settings);
    else if (!command) return Run(settings, testFaults);
    else command(settings, argumentOfCommand);
    return 0;
  } catch (const std::filesystem::filesystem_error &error) {
    fmt::print(stderr, "{}\n", EFileError(error.path1().string(), error.code().value()).what());
  } catch (const std::exception &error) {
    fmt::print(stderr, "{}\n", error.what());
  }
  return 1;
}
