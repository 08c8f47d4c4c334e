// The program without windows, told what to do line by line: two of them on one folder are two colleagues (two_programs.py).
//
//   campaign_console SEED NAME OWN SHARED      folders: its own one, and that of both
//
//   new FOLDER COUNT PORT | open FOLDER | type text|subject|name|column|picture|attachment TOKEN | person ADDRESS | save |
//   send | plan SECONDS | archive NAME | restore ARCHIVE | delete NAME | state | reached | quit
//
// Each is answered by a line "= ...". Before it stand the questions, "? caption keys -> button", and "- ended STATUS" when
// a send ends, at any time. Answers are drawn by chance, but none has anybody written to twice.
#include "campaign/CampaignFiles.h"
#include "campaign/WrittenText.h"
#include "composition/Attachments.h"
#include "recipients/Recipients.h"
#include "sending/SendSession.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "support/FoldersOnDisk.h"
#include "workspace/CampaignWatch.h"
#include "workspace/Campaigns.h"
#include "workspace/ScriptedDialogs.h"
#include "workspace/Workspace.h"
#include "workspace/sending/ConsoleAsk.h"
#include <QCoreApplication>
#include <QSocketNotifier>
#include <cstdio>
#include <iostream>
#include <random>
#include <sstream>

namespace {

// Answers and prints each question at once, so that the driver can follow what was decided. Just
// the question about two versions of a campaign is drawn by chance; the others follow fixed rules.
class TChanceAsk : public TConsoleAsk {
public:
  TChanceAsk(unsigned seed, std::string name) : random_(seed), name_(std::move(name)) {}
  bool Destroys = false;              // the command means it
  std::function<std::string()> Texts; // that a person sees when two versions have met

  // Yes is the usual answer, or Ok where there is no Yes. The order of the cases counts: a
  // question of the watch is drawn even if it destroys something, while any other destroying
  // question is declined unless the command has set Destroys.
  TAnswer Ask(const TQuestion &question) override {
    TAnswer answer{.button = question.buttons & Buttons::Yes ? Modal::Yes : Modal::Ok};
    const bool isOfWatch = question.buttonCaptions.find("qsOtherKeepBoth") != std::string::npos;
    if (isOfWatch) answer = Draw(question);
    else if (question.destroys && !Destroys) answer.button = question.buttons & Buttons::No ? Modal::No : Modal::Cancel;
    else if (question.buttonCaptions.find("qsRetry") != std::string::npos) answer.button = Modal::No; // else for ever
    else if (question.buttonCaptions.find("qsKeepReachedNo") != std::string::npos)
      answer.button = question.defaultButton;
    // Line breaks in the question become "|", which keeps it on one line for the driver. Texts is
    // called just for a question of the watch and has to be set before the first one.
    std::printf("? %s -> %d%s%s\n", Replace(Replace(question.text, "\r", ""), "\n", "|").c_str(), answer.button,
                answer.closed ? " closed" : "", isOfWatch ? (" version of " + Texts()).c_str() : "");
    return answer;
  }
  // The counter makes every name new within this program, and the program's name keeps two
  // programs apart: "anna" gives "anna1", then "anna2".
  TTextAnswer AskText(const TTextQuestion &) override {
    return {.confirmed = true, .value = name_ + std::to_string(++names_)};
  }

private:
  TAnswer Draw(const TQuestion &question) {
    const bool hasThird = question.buttonCaptions.find("CancelBut") != std::string::npos;
    // Each possible answer is equally likely but for a negligible remainder. Without a third
    // button the draw ends at 2, so Cancel comes just as a closed window. The generator's sequence
    // is fixed by the standard: the same seed and questions give the same answers.
    switch (random_() % (hasThird ? 4 : 3)) {
    case 0: return {.button = Modal::Yes};
    case 1: return {.button = Modal::No};
    case 2: return {.button = Modal::Cancel, .closed = true};
    default: return {.button = Modal::Cancel};
    }
  }
  std::mt19937 random_;
  const std::string name_;
  int names_ = 0;
};

// Runs one workspace by commands. Run takes a line, lets Do carry it out and prints the one "= "
// line that answers it; questions and ended sends print their own lines in between.
class TConsole {
public:
  TConsole(unsigned seed, const std::string &name, const std::string &own)
      : own_(own), settings_(own + "settings"), ask_(seed, name) {
    SwitchOffServices(workspace_.Cheats);
    // Collects what is in memory and what is in the campaign's files, so that the driver can find
    // any typed token in it. Zero bytes are taken out because printf would stop at the first, and
    // line breaks because the answer is one line.
    ask_.Texts = [this] {
      const TCampaign &campaign = workspace_.Campaign;
      const std::string &folder = campaign.Folder;
      std::string texts = WrittenText(campaign) + campaign.Recipients.Text();
      std::erase(texts, '\0');
      for (const char *file : {CampaignFile::Text, CampaignFile::Html, CampaignFile::Header, CampaignFile::Recipients})
        texts += " " + ReadFileIfExists(folder + file).value_or("");
      return Replace(Replace(texts, "\r", " "), "\n", " ");
    };
    workspace_.CheckWorkFolders();
    workspace_.Program.CheckList = 0;
    workspace_.Sending.RetryPause = workspace_.Sending.ConfirmPause = std::chrono::milliseconds(20);
    // The watch gets a condition that is false while a command runs, so it can tell when the
    // program is in the middle of one.
    workspace_.Watch.Start([this] { return !isBusy_; });
    QObject::connect(&workspace_.Sending, &TSendSession::Ended,
                     [](const std::string &status) { std::printf("- ended %s\n", status.c_str()); });
  }

  void Run(const std::string &line) {
    std::istringstream words(line);
    std::string command;
    words >> command;
    isBusy_ = true;
    std::string result;
    try {
      // During a send everything but "state" is answered with "busy" and not carried out,
      // "reached" included.
      result = workspace_.Flags.GetAppFlag(AppFlag::Sending) && command != "state" ? "busy" : Do(command, words);
    } catch (const std::exception &error) {
      // A bad number, as in "plan soon", makes std::stoi throw; it becomes an answer and the
      // program goes on.
      result = std::string("failed ") + error.what();
    }
    // Permission to destroy holds for one command, also when that command has failed.
    isBusy_ = ask_.Destroys = false;
    std::printf("= %s\n", result.c_str());
  }

private:
  // The commands above the check for an open campaign work without one; "save", "type", "person",
  // "send" and "plan" answer "none" then.
  std::string Do(const std::string &command, std::istringstream &words) {
    std::string first, second;
    if (command == "open" || command == "restore" || command == "delete" || command == "archive")
      std::getline(words >> std::ws, first); // names have blanks
    else words >> first >> second;
    TCampaigns &campaigns = workspace_.Campaigns;
    if (command == "new") {
      int port = 0;
      words >> port;
      return New(first, std::stoi(second), port);
    }
    if (command == "open") {
      // The open campaign's unsaved work is settled first; if that is refused, the campaign stays
      // open and the answer is "stays".
      if (!campaigns.DirtyWork()) return "stays";
      return campaigns.Open(first) ? "ok" : "no";
    }
    if (command == "state") return State();
    if (command == "reached") return Reached();
    if (command == "restore") return TCampaignArchives(workspace_).Restore(first).empty() ? "no" : "ok";
    // Set before the two commands that are meant to destroy, so that their own questions get a
    // yes.
    ask_.Destroys = command == "delete" || command == "archive";
    if (command == "delete") return campaigns.DestroyCampaign(first), "ok";
    if (command == "archive") return TCampaignArchives(workspace_).ArchiveInLot({first}) ? "ok" : "no";
    if (!workspace_.Campaign.IsOpen()) return "none";
    if (command == "save") return campaigns.SaveCampaign() ? "ok" : "no";
    if (command == "type") return Type(first, second);
    if (command == "person") {
      TRecipients &people = workspace_.Recipients;
      // The person is inserted empty and gets the address afterwards, in whichever column holds
      // the emails.
      people.SetCell(people.InsertPerson({}), people.List().GetFieldByContent(ContentKind::Email), first);
      return "ok";
    }
    // "plan 5" gives a time five seconds from now, while "send" passes an empty one.
    const TDateTime time = command == "plan" ? IncSecond(TDateTime::Now(), std::stoi(first)) : TDateTime();
    // Queued, so the send starts from the event loop after Run has printed "= begins" and cleared
    // isBusy_. The time is captured by value because this call has returned by then.
    QMetaObject::invokeMethod(
        QCoreApplication::instance(), [this, time] { workspace_.Sending.DoSendCampaign(false, time); },
        Qt::QueuedConnection);
    return "begins";
  }

  // Makes a campaign that can be sent at once to a local SMTP server on the given port. Name,
  // subject and text start as "none", the word that Type and State also give for nothing.
  std::string New(const std::string &folder, int count, int port) {
    if (!workspace_.Campaigns.DirtyWork() || !workspace_.Campaigns.NewCampaign(folder)) return "no";
    std::string list = "Email\tName\r\n";
    const std::string name = workspace_.Campaign.Name();
    for (int i = 0; i < count; ++i) list += "p" + std::to_string(i) + "." + name + "@x.example\tnone\r\n";
    workspace_.Recipients.ImportText(list);
    TCampaign &campaign = workspace_.Campaign;
    const std::string picture = CopyFile2Campaign(campaign.Folder, name + ".png", "picture of " + name);
    campaign.Content.SetSource("<html><body><img src=\"" + FileUrl(picture) + "\">{$campaignname}</body></html>");
    campaign.Content.SetText("none {$campaignname}");
    campaign.Content.Change([](TMessageRecords &message) {
      message.TrackingActive = false;
      message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = "shop@example.org";
      message.HeaderInfos.Subject = "none";
    });
    campaign.ChangePreferences([&](TCampaignPreferences &settings) {
      settings.Smtp.Server = "localhost";
      settings.Smtp.Port = port;
      settings.Smtp.Sender = "shop@example.org";
      settings.PauseCount = 0;
    });
    return workspace_.Campaigns.SaveCampaign() ? "ok" : "no";
  }

  /// What stood there goes into the answer: who has seen it may replace it.
  std::string Type(const std::string &place, const std::string &token) {
    TCampaign &campaign = workspace_.Campaign;
    std::string former;
    if (place == "text") {
      const std::string text = campaign.Content.GetText();
      // The token is the first word of the text, so everything before the first blank is what
      // stood there: "abc {$campaignname}" gives "abc".
      former = text.substr(0, text.find(' '));
      campaign.Content.SetText(token + " {$campaignname}");
    } else if (place == "subject") {
      former = campaign.Content.HeaderInfos.Subject;
      campaign.Content.Change([&](TMessageRecords &message) { message.HeaderInfos.Subject = token; });
    } else if (place == "picture") {
      const std::string picture = CopyFile2Campaign(campaign.Folder, token + ".png", "picture " + token);
      // Pictures, attachments and columns are added beside what is there, so nothing is replaced
      // and the answer is "replaced none".
      campaign.Content.SetSource("<img src=\"" + FileUrl(picture) + "\">" + campaign.Content.GetSource());
    } else if (place == "attachment") {
      const std::string file = own_ + token + ".pdf";
      WriteFile(file, "attached " + token);
      if (const auto problems = Attach(campaign.Content, {file}); !problems.empty()) return "failed " + problems[0];
    } else if (place == "column") {
      TDataList &people = campaign.Recipients;
      const int column = people.InsertColumn(-1, FieldType::Str, ContentKind::None, token);
      // The last person gets a value in the new column; with an empty list just the column is
      // added.
      if (people.GetCount()) workspace_.Recipients.SetCell(people.Get(people.GetCount() - 1), column, "of " + token);
    } else {
      // Any other place means the name of the first person, so there has to be one.
      if (!campaign.Recipients.GetCount()) return "none";
      const TRow row = campaign.Recipients.Get(0);
      const int field = campaign.Recipients.Fields().FindByCaption("Name");
      former = row.GetField(field);
      workspace_.Recipients.SetCell(row, field, token);
    }
    return "replaced " + (former.empty() ? "none" : former);
  }

  // Gives the addresses of those marked as sent, each followed by a blank; the line is empty if
  // nobody has been reached.
  std::string Reached() const {
    std::string people;
    const TDataList &list = workspace_.Campaign.Recipients;
    for (const TRow row : list.Rows())
      if (IsSent(row)) people += std::string(row.GetField(list.GetFieldByContent(ContentKind::Email))) + " ";
    return people;
  }

  // Describes the open campaign in one line for the driver to compare. "missing" counts pictures
  // and attachments together whose files aren't on the disk, while "pictures" counts the pictures
  // alone.
  std::string State() const {
    const TCampaign &campaign = workspace_.Campaign;
    if (!campaign.IsOpen()) return "none";
    const std::string text = campaign.Content.GetText();
    const TDataList &list = campaign.Recipients;
    int missing = 0;
    for (const std::string &url : campaign.Content.ObjList()) missing += !FileExists(PathOfReference(url).value_or(""));
    for (const std::string &file : campaign.Content.Attachments) missing += !FileExists(file);
    return campaign.Folder + " dirty=" + std::to_string(campaign.IsDirty()) +
           " sending=" + std::to_string(workspace_.Flags.GetAppFlag(AppFlag::Sending)) +
           " text=" + text.substr(0, text.find(' ')) + " subject=" + campaign.Content.HeaderInfos.Subject +
           " name=" + (list.GetCount() ? std::string(list.Get(0).GetField(list.Fields().FindByCaption("Name"))) : "") +
           " people=" + std::to_string(list.GetCount()) + " sent=" + std::to_string(campaign.SentCount()) +
           " pictures=" + std::to_string(campaign.Content.ObjList().size()) + " missing=" + std::to_string(missing);
  }

  // The workspace is built from the settings, the ask and the dialogs, so these have to be
  // declared before it.
  const std::string own_;
  TSettings settings_;
  TChanceAsk ask_;
  TScriptedDialogs dialogs_;
  TWorkspace workspace_{settings_, ask_, dialogs_};
  bool isBusy_ = false;
};

// Gives each program its own settings and data but the same folders for campaigns, archives and
// lists, which is how two of them meet. The paths are joined without a separator, so both
// arguments have to end in "/": "/tmp/both/" gives "/tmp/both/CampaignPath/".
void StoreShare(const std::string &own, const std::string &shared) {
  TSettings settings(own + "settings");
  settings.Write("\\Paths", "AppData", own + "data/");
  TIni options;
  for (const char *key : {"CampaignPath", "ArchivePath", "BlacklistPath", "CRMPath", "SUBPath"}) {
    ForcePath(shared + key);
    options.WriteString("Options", key, shared + key + "/");
  }
  ForcePath(own + "data/");
  options.SaveTo(own + "data/Options.Ini");
}

} // namespace

int main(int argc, char **argv) {
  QCoreApplication application(argc, argv);
  if (argc < 5) return 2;
  // Output to a pipe is usually buffered in blocks; by lines, each answer reaches the driver while
  // it waits for it.
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  SetLanguage("us");
  LoadLanguage();
  // Has to come before the console, whose workspace is built from these settings.
  StoreShare(argv[3], argv[4]);
  TConsole console(static_cast<unsigned>(std::stoi(argv[1])), argv[2], argv[3]);
  QSocketNotifier input(0, QSocketNotifier::Read);
  QObject::connect(&input, &QSocketNotifier::activated, [&] {
    std::string line; // one at a time: the driver waits for each answer
    // The end of the input stops the program just as "quit" does, so it doesn't outlive its
    // driver.
    if (!std::getline(std::cin, line) || line == "quit") return application.exit(0);
    console.Run(line);
  });
  // Printed once the console stands and the input is connected, so the driver can wait for it
  // before its first command.
  std::printf("= ready\n");
  return application.exec();
}
