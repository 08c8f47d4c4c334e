/*
 * Gets pictures of a message from real mail programs and browser engines, each run by RunLocked.
 * Each run has a fresh TLockedFolder that takes the message and any settings in and the picture
 * out, and that goes when the function returns. WebKit, Chromium and Writer end by themselves and
 * leave files; Claws Mail and Thunderbird stay open, so Screen lets TQuietScreen judge from the
 * screen's file and the processor time when they have finished. Output is read only after the run
 * has ended, and through PlainFile. MailPrograms ties each name to its function and to what
 * IsThere must find.
 */
#include "service/previews/MailPrograms.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "service/previews/LockedProgram.h"
#include <algorithm>
#include <filesystem>
#include <fmt/format.h>
#include <unistd.h>

namespace {

// The screen's size stands again as text in thunderbirdWindows and clawsWindow, and the windows
// must go on filling it: change them together.
constexpr int width = 800, telephoneWidth = 390, screenWidth = 900, screenHeight = 3000;

/// Beside the service. Tests have a folder of their own.
std::string WebKitProgram() {
  constexpr const char *name = "TovarelleWebKit";
  std::error_code ignored;
  const std::string folder = FolderOf(std::filesystem::read_symlink("/proc/self/exe", ignored).string());
  // The second place is returned without a look; IsThere finds out whether the program is there.
  return FileExists(folder + name) ? folder + name : folder + "../bin/" + name;
}

/// A hostile program could have left something else under the name.
std::string PlainFile(const TLockedFolder &folder, const std::string &name) {
  const std::string path = folder.Path() + name;
  // symlink_status doesn't follow a link, so a link fails here like a missing file, and the
  // service never reads what it points to. This holds only once the run has ended, when nobody is
  // left to exchange the file.
  if (!std::filesystem::is_regular_file(std::filesystem::symlink_status(path))) throw ETovarelle("No " + name);
  return path;
}

/// A command on a screen of its own, whose picture is the file "Xvfb_screen0".
std::vector<std::string> OnScreen(const std::string &command) {
  // Xvfb writes its display number to the ready file when it accepts clients, so the loop waits
  // until that isn't empty. The number 9 can be the same in all runs, as each has its own /tmp and
  // network. With -fbdir the screen lies in /work, where the service can read it during the run.
  // Commands start with exec or end with one, so that the program takes the shell's place and its
  // end is the end of the run.
  return {"sh", "-c",
          fmt::format(
              "Xvfb :9 -nocursor -nolisten tcp -screen 0 {}x{}x24 -fbdir /work -displayfd 1 >/tmp/ready 2>/dev/null &\n"
              "while ! [ -s /tmp/ready ]; do sleep 0.05; done\n"
              "export DISPLAY=:9\n{}",
              screenWidth, screenHeight, command)};
}

/// Done when the screen has stayed as it is though the program could have worked on it, or when it had nothing to do. A
/// window without its pictures, or one that waits for a busy machine, is no picture.
class TQuietScreen {
public:
  explicit TQuietScreen(std::string file) : file_(std::move(file)) {}
  // Run calls this about four times a second with the sums for all processes of the run. The
  // counts live from call to call, so each run needs a new object.
  bool operator()(const TProcessorTime &time) {
    // Until Xvfb has made the file this is empty, which counts as blank below.
    const std::string screen = ReadFileIfExists(file_).value_or("");
    // The program's first window may be another one; that of the message fills the screen to its last corner.
    const bool isBlank = screen.size() < 4096 || screen.find_first_not_of('\0', screen.size() - 4) == std::string::npos;
    // Keeping a hash is enough to see a change and saves a copy of the whole screen.
    const size_t look = std::hash<std::string>()(screen);
    if (isBlank || look != look_) {
      // Each change starts both counts anew, and changed_ keeps the processor time from which the
      // work since then is measured.
      quiet_ = idle_ = 0;
      changed_ = time;
    } else {
      ++quiet_;
      // Waiting counts as well: 0.01 s used and 0.02 s waited is idle, but 0.01 s used and 0.2 s
      // waited is a program that would work if it could.
      const double wanted = time.Used - last_.Used + time.Waited - last_.Waited;
      idle_ = std::abs(wanted) < 0.05 ? idle_ + 1 : 0; // below 0 when a thread has ended
    }
    look_ = look;
    last_ = time;
    // Five equal looks are needed in both cases. A program that uses 0.06 s between looks is never
    // idle, but after five of them it has used 0.30 s without changing anything, and that is
    // enough. One that mostly waits for the processor meets neither condition and gets more time.
    return quiet_ >= looks && (idle_ >= looks || time.Used - changed_.Used > 0.25);
  }

private:
  static constexpr int looks = 5; // more than a second
  const std::string file_;
  size_t look_ = 0;
  int quiet_ = 0, idle_ = 0;
  TProcessorTime last_, changed_;
};

std::optional<TPixels> Screen(const TLockedFolder &folder, const std::string &command, const std::stop_token &stop) {
  const std::string file = folder.Path() + "Xvfb_screen0";
  const LockedEnd end = RunLocked({.Folder = folder.Path(),
                                   .Command = OnScreen(command),
                                   .LongestTime = std::chrono::seconds(45),
                                   .IsDone = TQuietScreen(file)},
                                  stop);
  // What moves for ever, such as an animated picture, has been shown by now.
  if (end != LockedEnd::Done && end != LockedEnd::TooLong) return std::nullopt;
  // Also reached after TooLong, when TQuietScreen was never content, so the corner has to be
  // looked at again.
  TPixels screen = TPixels::OfScreen(PlainFile(folder, "Xvfb_screen0"));
  // Three bytes for each pixel; this is the last one of the last row. It stays black until a
  // window covers the whole screen.
  const uint8_t *corner = screen.Row(screenHeight - 1) + (screenWidth - 1) * 3;
  if (corner[0] + corner[1] + corner[2] == 0) return std::nullopt; // the window of the message never came
  return screen;
}

// Keeps first-start pages, questions and updates from covering the message. Thunderbird reads
// user.js from its profile when it starts.
constexpr std::string_view thunderbirdPreferences = R"(
user_pref("mail.provider.suppress_dialog_on_startup", true);
user_pref("mailnews.start_page.enabled", false);
user_pref("mailnews.start_page_override.mstone", "ignore");
user_pref("mail.spotlight.firstRunDone", true);
user_pref("mail.shell.checkDefaultClient", false);
user_pref("mail.rights.version", 1);
user_pref("datareporting.policy.dataSubmissionEnabled", false);
user_pref("datareporting.policy.dataSubmissionPolicyBypassNotification", true);
user_pref("app.donation.eoy.version.viewed", 999);
user_pref("app.update.enabled", false);
user_pref("extensions.update.enabled", false);
)";
// The main window, 500 by 500, leaves the last corner black, and the message window of 900 by 3000
// covers it. That is how TQuietScreen and Screen tell them apart.
constexpr std::string_view thunderbirdWindows = R"({
"chrome://messenger/content/messenger.xhtml":{"messengerWindow":{"screenX":"0","screenY":"0","width":"500","height":"500","sizemode":"normal"}},
"chrome://messenger/content/messageWindow.xhtml":{"messengerWindow":{"screenX":"0","screenY":"0","width":"900","height":"3000","sizemode":"normal"}}}
)";

std::optional<TPixels> Thunderbird(const TShownMessage &message, const std::stop_token &stop) {
  const TLockedFolder folder;
  message.WriteMail(folder);
  // Both files are written beside the message, and the command moves them into the profile before
  // Thunderbird starts.
  folder.Write("user.js", thunderbirdPreferences);
  folder.Write("xulstore.json", thunderbirdWindows);
  const auto screen = Screen(
      folder,
      "mkdir profile && mv user.js xulstore.json profile && exec thunderbird --profile /work/profile /work/message.eml",
      stop);
  constexpr int calendar = 47, statusLine = 30; // beside and below the message
  if (!screen) return std::nullopt;
  // Leaves 900 - 47 = 853 columns and 3000 - 30 = 2970 rows.
  return screen->Part(0, 0, screenWidth - calendar, screenHeight - statusLine).WithoutEmptyEnd();
}

// The inbox named here must agree with clawsFolders, with the folders the command makes and with
// its --select.
constexpr std::string_view clawsAccount =
    "[Account: 1]\naccount_name=Mail\nis_default=1\nname=Mail\naddress=mail@localhost\n"
    "protocol=5\nsmtp_server=localhost\ninbox=#mh/Mail/inbox\n";
constexpr std::string_view clawsFolders =
    R"(<?xml version="1.0" encoding="UTF-8"?>
<folderlist><folder type="mh" name="Mail" path="Mail"><folderitem type="inbox" name="inbox" path="inbox" /><folderitem type="outbox" name="sent" path="sent" /><folderitem type="draft" name="draft" path="draft" /><folderitem type="queue" name="queue" path="queue" /><folderitem type="trash" name="trash" path="trash" /></folder></folderlist>
)";
/// The message has nearly all of the window.
constexpr std::string_view clawsWindow = R"([Common]
layout_mode=2
mainwin_x=0
mainwin_y=0
mainwin_width=900
mainwin_height=3000
mainview_width=900
mainview_height=3000
folderview_width=200
folderview_height=60
folderview_visible=1
summaryview_width=700
summaryview_height=60
messageview_width=900
messageview_height=2900
messageview_visible=1
mainwin_menubar=0
always_show_message_when_selected=1
open_selected_message_on_folder_open=1
toolbar_style=0
)";

// In an MH mailbox each message is a file named by a number, so the mail is moved to Mail/inbox/1
// and --select opens just that one.
std::optional<TPixels> ClawsMail(const TShownMessage &message, const std::stop_token &stop) {
  const TLockedFolder folder;
  message.WriteMail(folder);
  folder.Write("accountrc", clawsAccount);
  folder.Write("folderlist.xml", clawsFolders);
  folder.Write("clawsrc", clawsWindow);
  const auto screen = Screen(folder,
                             "mkdir -p .claws-mail Mail/inbox Mail/sent Mail/draft Mail/queue Mail/trash && "
                             "mv accountrc folderlist.xml clawsrc .claws-mail && mv message.eml Mail/inbox/1 && "
                             "exec claws-mail --select '#mh/Mail/inbox/1'",
                             stop);
  constexpr int list = 64, attachments = 37, statusLine = 42; // above, beside and below the message
  if (!screen) return std::nullopt;
  // Starts below the 64 rows of the list and leaves 900 - 37 = 863 columns and 3000 - 64 - 42 =
  // 2894 rows.
  return screen->Part(0, list, screenWidth - attachments, screenHeight - list - statusLine).WithoutEmptyEnd();
}

// No IsDone here: the program has to end by itself with status 0 within the usual time. Being too
// slow gives no picture, unlike in Screen.
std::optional<TPixels> WebKit(const TShownMessage &message, int shownWidth, const std::stop_token &stop) {
  const TLockedFolder folder;
  message.WritePage(folder);
  const TLockedRun run{.Folder = folder.Path(),
                       .Command = OnScreen(fmt::format("exec /program /work/page.html /work/page.png {}", shownWidth)),
                       .Program = WebKitProgram()};
  if (RunLocked(run, stop) != LockedEnd::Done) return std::nullopt;
  return TPixels::OfPng(PlainFile(folder, "page.png"));
}

std::optional<TPixels> WebKitDesktop(const TShownMessage &message, const std::stop_token &stop) {
  return WebKit(message, width, stop);
}

std::optional<TPixels> WebKitTelephone(const TShownMessage &message, const std::stop_token &stop) {
  return WebKit(message, telephoneWidth, stop);
}

std::optional<TPixels> Writer(const TShownMessage &message, const std::stop_token &stop) {
  const TLockedFolder folder;
  message.WritePage(folder, true);
  // The second program starts only if the first succeeded. At most 20 pages become pictures, at 96
  // dots to the inch, so a very long message is cut there.
  const TLockedRun run{.Folder = folder.Path(),
                       .Command = {"sh", "-c",
                                   "soffice --headless --convert-to pdf:writer_web_pdf_Export page.html && "
                                   "exec pdftoppm -l 20 -r 96 page.pdf page"}};
  if (RunLocked(run, stop) != LockedEnd::Done) return std::nullopt;
  std::vector<std::string> pages;
  // The number of pages isn't known beforehand, so all .ppm files are taken, each checked by
  // PlainFile.
  for (const auto &entry : std::filesystem::directory_iterator(folder.Path()))
    if (entry.path().extension() == ".ppm") pages.push_back(PlainFile(folder, entry.path().filename()));
  // The folder gives them in no certain order; as text, page-02 comes before page-10.
  std::ranges::sort(pages); // their numbers are equally long
  if (pages.empty()) return std::nullopt;
  return TPixels::OfPages(pages);
}

std::optional<TPixels> Chromium(const TShownMessage &message, const std::stop_token &stop) {
  // The screenshot shows just the window, so 8000 rows are the most that can appear of a long
  // message.
  const TLockedFolder folder;
  message.WritePage(folder);
  // Its own lock can't be made within this one.
  const TLockedRun run{.Folder = folder.Path(),
                       .Command = {"chromium", "--headless", "--no-sandbox", "--disable-gpu", "--hide-scrollbars",
                                   fmt::format("--window-size={},8000", width), "--screenshot=/work/page.png",
                                   "file:///work/page.html"}};
  if (RunLocked(run, stop) != LockedEnd::Done) return std::nullopt;
  return TPixels::OfPng(PlainFile(folder, "page.png")).WithoutEmptyEnd();
}

} // namespace

bool TMailProgram::IsThere() const {
  return std::ranges::all_of(Needs, [](const std::string &program) {
    // A bare name is looked for only in /usr/bin, which the locked-in program has in its PATH too;
    // one with a slash in front is taken as it is.
    const std::string path = program.starts_with('/') ? program : "/usr/bin/" + program;
    return access(path.c_str(), X_OK) == 0;
  });
}

std::span<const TMailProgram> MailPrograms() {
  // Made at the first call and kept until the service ends, so the span stays valid for its
  // callers.
  static const TMailProgram programs[] = {{"WebKit", {WebKitProgram(), "Xvfb"}, WebKitDesktop},
                                          {"qsPreviewWebKitTelephone", {WebKitProgram(), "Xvfb"}, WebKitTelephone},
                                          {"Chromium", {"chromium"}, Chromium},
                                          {"LibreOffice Writer", {"lowriter", "pdftoppm"}, Writer},
                                          {"Claws Mail", {"claws-mail", "Xvfb"}, ClawsMail},
                                          {"Thunderbird", {"thunderbird", "Xvfb"}, Thunderbird}}; // it takes longest
  return programs;
}
