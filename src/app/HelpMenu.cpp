/*
 * Builds the help menu out of three kinds of entries: pages that open in the browser, commands
 * that are posted, and actions with handlers of their own. What can change while the program runs,
 * such as credits, tracking, news and launch errors, is set anew by handlers of aboutToShow. The
 * workspace and the launch log are held by reference in those handlers, so both must outlive the
 * menu.
 */
#include "app/HelpMenu.h"
#include "app/ShowDownload.h"
#include "app/VersionNews.h"
#include "base/Errors.h"
#include "deliverability/Blacklists.h"
#include "launch/LaunchLog.h"
#include "online/AccountTexts.h"
#include "online/TrackingActions.h"
#include "online/Updates.h"
#include "recipients/Recipients.h"
#include "routing/SessionTexts.h"
#include "sending/SendSession.h"
#include "sending/SentFlags.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Programs.h"
#include "ui/Icons.h"
#include "ui/Messages.h"
#include "ui/PostCommand.h"
#include "ui/PostOnce.h"
#include "ui/dialogs/AboutForm.h"
#include "workspace/Workspace.h"
#include <QClipboard>
#include <QGuiApplication>

/// The hidden clicks of the support team: everybody counts as reached, or nobody, which may mail a whole list again.
static void RazSent(TWorkspace &workspace, bool sent) {
  // Marks must not change under a running session, so anything but an idle sender ends this
  // without a word.
  if (!workspace.Campaign.IsOpen() || workspace.Sending.Stage() != SendStage::Idle) return;
  try {
    const auto lists = workspace.Blacklists.CreateRowlists(false).Lists;
    const TActQuestion question{.text = sent ? Loc("qsConfirmAllSent") : QuestionBeforeClear(workspace, lists.get()),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = {sent ? "qsMarkThem" : "qsIncludeEverybody"},
                                .destroys = true};
    // The order matters: nothing is merged before the person agrees, and a merge that returns
    // false leaves the marks as they are.
    if (!AskAct(workspace.Ask, question) || !workspace.Recipients.EmailsDbMerge()) return;
    workspace.Campaign.Reached.RazSent(workspace.Campaign.Recipients, sent);
  } catch (const ETovarelle &error) {
    // Only errors of this family are told here; others leave the function.
    workspace.Ask.Tell(error.what(), Picture::Error);
  }
}

THelpMenu::THelpMenu(TWorkspace &workspace, const TLaunchLog &launchLog) : supportReport_(workspace) {
  setObjectName("TBXSubmenuItem9");
  const auto help = addAction(Icon("question"), "");
  help->setObjectName("Aide1");
  help->setShortcut(QKeySequence(Qt::Key_F1));
  // Decided once, when the menu is built.
  help->setVisible(!Loc("~Help").empty());
  connect(help, &QAction::triggered, this, &THelpMenu::HelpWanted);
  addSeparator();
  AddPage("Questionsrponses1", "lifebuoy", "~Hotline");
  AddCommand("TbxHotlineCode", "headset", [this] { supportReport_.SendWithCode(); });
  AddPage("TBXEmailReference", "book-open", "~EmailReference");
  const auto courses = AddPage("Formations1", "student", "~Formations");
  AddPage("WebBrixSoftware1", "globe", "~G");
  addSeparator();
  AddAccount(workspace);
  addSeparator();
  AddUpdates(workspace);
  AddLaunchErrors(launchLog);
  const auto about = addAction(Icon("info"), "");
  about->setObjectName("Apropos1");
  connect(about, &QAction::triggered, this, [&workspace] {
    TAboutForm form(workspace.Options.ShowKeys);
    // The form is the context of both connections, so they end with it when this handler returns.
    connect(&form, &TAboutForm::RazSent, &form, [&workspace](bool sent) { RazSent(workspace, sent); });
    connect(&form, &TAboutForm::ToggleDevTools, &form, [&flags = workspace.Flags] {
      // Turns the flag into its opposite, so a second use takes the tools away again.
      flags.SetAppFlag(AppFlag::DeveloperTools, !flags.GetAppFlag(AppFlag::DeveloperTools));
    });
    form.ShowModal();
  });
  // Courses are held in French only.
  const bool hasCourses = courses->isVisible();
  // The first visibility is kept in hasCourses, because this handler overwrites it. If the menu
  // opens in English the entry is hidden; asking the action itself later, in French, would give
  // false and it would never come back.
  connect(this, &QMenu::aboutToShow, this, [=] { courses->setVisible(hasCourses && InterfaceLanguage() == "fr"); });
}

// Whether the entry shows is settled here, but the address is looked up again at each click. The
// service pointer is kept for that, so it must stay valid as long as the action, as a literal
// does.
QAction *THelpMenu::AddPage(const char *name, const char *icon, const char *service) {
  const auto action = addAction(Icon(icon), "");
  action->setObjectName(name);
  action->setVisible(!Loc(service).empty());
  connect(action, &QAction::triggered, this, [service] { BrowseUrl(Loc(service)); });
  return action;
}

/// How long tracking goes on and what is left to send; a click opens the account.
void THelpMenu::AddAccount(TWorkspace &workspace) {
  const auto tracking = AddPage("TBXHelpTracking", "chart-line-up", "~Account");
  const auto credits = addAction(Icon("credit-card"), "");
  credits->setObjectName("lblCredits");
  connect(credits, &QAction::triggered, this, [this, &workspace] {
    PostOnce(this, "credits", [&workspace] {
      HtmlModalMessage(RoutingCreditsDetails(workspace.Account), Loc("qsDialogCaptionAttention"));
    });
  });
  // Both texts are written at each opening, so they follow the account. The credits entry
  // disappears while the account doesn't count any.
  connect(this, &QMenu::aboutToShow, this, [=, &workspace] {
    tracking->setText(QString::fromStdString(TrackingExpiryText(workspace.Account)));
    credits->setText(QString::fromStdString(RoutingCreditsText(workspace.Account)));
    credits->setVisible(CountsCredits(workspace.Account));
  });
}

// The name serves twice, as the object's name and as the name under which the command is posted.
// The action keeps only the pointer, so pass a literal.
QAction *THelpMenu::AddCommand(const char *name, const char *icon, std::function<void()> run) {
  const auto action = addAction(Icon(icon), "");
  action->setObjectName(name);
  connect(action, &QAction::triggered, this, [this, name, run = std::move(run)] { PostCommand(this, name, run); });
  return action;
}

void THelpMenu::AddUpdates(TWorkspace &workspace) {
  AddCommand("TBXCheckUpdates", "arrows-clockwise", [this, &workspace] { CheckUpdates(workspace); });
  const auto news = AddCommand("aVersionNews", "megaphone-simple", [] { TVersionNewsForm().ShowModal(); });
  news->setVisible(false); // until there are any
  connect(this, &QMenu::aboutToShow, this, [=, this, &workspace] {
    // Asks at each opening until an answer has made the entry visible; from then on the condition
    // stops further requests. The handle is kept in news_, a member, because the answer comes
    // after this handler has returned.
    if (!news->isVisible()) news_ = AskForVersionNews(workspace, [news] { news->setVisible(true); });
  });
  AddPage("aProductBlog", "newspaper", "~ProductBlog");
}

/// For who is helped: what the last start told.
void THelpMenu::AddLaunchErrors(const TLaunchLog &log) {
  const auto copy = AddCommand("aLaunchingErrors", "clipboard-text", [&log] {
    // The log is read at the click, so the copy holds what it contains at that moment.
    QGuiApplication::clipboard()->setText(QString::fromStdString(log.Text()));
    ModalMessage(Loc("qsReportCopiedClipboard"), ProductTitle(), Picture::Information);
  });
  // Without failures the entry stays out of the menu.
  connect(this, &QMenu::aboutToShow, this, [=, &log] { copy->setVisible(log.Failures() > 0); });
}

void THelpMenu::CheckUpdates(TWorkspace &workspace) {
  // The request returns at once and its handle stays in update_. The answer is copied into a
  // posted function, because the reference needn't outlast the callback, and because the windows
  // opened below are modal and would otherwise hold the callback up until they are closed.
  update_ = workspace.Tracking.TestUrl({.Url = Loc("~qvupdate"), .ToService = true},
                                       [this, &workspace](const TTrackingAnswer &answer) {
                                         PostOnce(this, "update", [&workspace, answer] {
                                           TUpdate update;
                                           // Sorts the answer by comparing it with the running
                                           // version and fills update, which the download window
                                           // needs in the case of a newer one. The other two cases
                                           // only tell the person.
                                           switch (ReadUpdateAnswer(answer, ProgramVersion, update)) {
                                           case UpdateState::Current:
                                             return workspace.Ask.Tell(LocFormat("qsUpdateNone", ProductVersion()));
                                           case UpdateState::Unreachable:
                                             return workspace.Ask.Tell(Loc("qsUpdateUnreachable"), Picture::Error);
                                           case UpdateState::Newer: TfShowDownload(workspace, update).ShowModal();
                                           }
                                         });
                                       });
}
