/*
 * Shows a send while it runs: a small page with numbers and buttons, a line that tells what goes
 * on, a gauge, and below them the history or the wait for a scheduled start. Signals of the
 * session and the campaign drive it: ShowStage sets buttons and panels and passes on to
 * ShowProgress, while ShowHistory rebuilds the tree. Clicks in the page come back through BtnClick
 * to DoCommand. shown_ remembers the texts the page has, so it must be cleared whenever the page
 * loads anew. ShowWhetherEmpty leaves only the line when there is nothing to show.
 */
#include "sending/windows/ProgressView.h"
#include "campaign/Campaign.h"
#include "campaign/Record.h"
#include "online/InternetContext.h"
#include "routing/SessionTexts.h"
#include "sending/DoubtfulPeople.h"
#include "sending/PlannedSend.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "shared/Strings.h"
#include "ui/DrawHintZone.h"
#include "ui/FormTexts.h"
#include "ui/HintZones.h"
#include "ui/Icons.h"
#include "ui/ImGauge.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "ui/PostOnce.h"
#include "ui/RichText.h"
#include "workspace/Workspace.h"
#include <QHBoxLayout>
#include <QHeaderView>
#include <QLabel>
#include <QMenu>
#include <QStackedWidget>
#include <QTreeWidget>
#include <QVBoxLayout>
#include <algorithm>

namespace {

constexpr int PageHeight = 108;      // of the part that is a page
constexpr int HistoryInterval = 250; // milliseconds: many lines may come at once
constexpr int PromotionWidth = 240;
// Holds the index of the line in History.Nodes, which is right only until the nodes change.
constexpr int NodeRole = Qt::UserRole;

// The id is the element's name in the page and also what the page passes to BtnClick, so both must
// agree.
struct TCommandButton {
  const char *id;
  SendCommand command;
};
constexpr TCommandButton Buttons3[] = {
    {"AbortBut", SendCommand::Abort}, {"PauseBut", SendCommand::Pause}, {"ResumeBut", SendCommand::Resume}};

} // namespace

// Decides both which buttons are enabled and whether a click still counts. Idle and Ending allow
// no command at all.
bool CanDo(SendCommand command, SendStage stage) {
  switch (command) {
  case SendCommand::Pause: return stage == SendStage::Sending;
  case SendCommand::Resume: return stage == SendStage::Paused;
  case SendCommand::Abort:
    return stage == SendStage::Registering || stage == SendStage::Waiting || stage == SendStage::Sending ||
           stage == SendStage::Paused || stage == SendStage::HandingOver;
  }
  return false;
}

TProgressView::TProgressView(TWorkspace &workspace)
    : workspace_(workspace), page_(new TIE4WebBrowser(PageKind::Program)), action_(new QLabel), gauge_(new TimGauge),
      below_(new QStackedWidget), historyTimer_(new QTimer(this)), language_([this] { Load(); }) {
  page_->setObjectName("SuiviNormalwb");
  page_->setFixedHeight(PageHeight);
  action_->setObjectName("PanelstAction");
  action_->setFont(Face(Type::Strong));
  action_->setTextFormat(Qt::PlainText);
  action_->setWordWrap(true); // servers have much to say
  gauge_->setObjectName("Pb");
  // The order gives the indexes that ShowStage uses: 0 is the history, 1 the scheduled start.
  below_->addWidget(MakeHistory());
  below_->addWidget(MakeScheduled());
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, Space::Page, 0, 0);
  column->setSpacing(Space::Tight);
  const auto hint = new TDrawHintZone(this); // shows itself: without a parent as a window
  hint->setObjectName("hzSuivi");
  const auto place = new QHBoxLayout; // as wide as the card below it
  place->setContentsMargins(Space::Row, 0, Space::Row, 0);
  place->addWidget(hint);
  column->addLayout(place);
  column->addWidget(page_);
  const auto rest = new QVBoxLayout;
  rest->setContentsMargins(Space::Page, Space::Near, Space::Page, Space::Group);
  rest->setSpacing(Space::Near);
  rest->addWidget(action_);
  rest->addWidget(gauge_);
  // Kept as a member because ShowPromotion adds its view here only when it is needed.
  beside_ = new QHBoxLayout;
  beside_->addWidget(below_, 1);
  rest->addLayout(beside_, 1);
  column->addLayout(rest, 1);
  AddMethods();
  (new TFormTexts(this, "ProgressView"))->Fill();

  historyTimer_->setSingleShot(true);
  connect(historyTimer_, &QTimer::timeout, this, &TProgressView::ShowHistory);
  // A running timer isn't started again. Otherwise lines that come faster than every 250 ms would
  // put off the history until the send pauses; this way it is at most that much behind.
  const auto historyChanged = [this] {
    if (!historyTimer_->isActive()) historyTimer_->start(HistoryInterval);
  };
  connect(&workspace.Campaign, &TCampaign::Opened, this, historyChanged);
  // The result of the former campaign's send would stay otherwise, since ShowProgress leaves the
  // line alone when nothing is sent.
  connect(&workspace.Campaign, &TCampaign::Opened, this, [this] { ShowAction(""); });
  connect(&workspace.Sending, &TSendSession::HistoryChanged, this, historyChanged);
  connect(&workspace.Recipients, &TRecipients::PeopleNamed, this, historyChanged);
  connect(&workspace.Sending, &TSendSession::StageChanged, this, &TProgressView::ShowStage);
  connect(&workspace.Sending, &TSendSession::ProgressChanged, this, &TProgressView::ShowProgress);
  connect(&workspace.Sending, &TSendSession::Ended, this, [this](const std::string &status) { ShowEnd(status); });
  // A page that comes back after its process has ended knows nothing of a send, which nobody could stop.
  connect(page_, &TIE4WebBrowser::OnDocumentComplete, this, [this](bool loaded) {
    // Without this, SetSuiviValue would take unchanged numbers for shown, and the new page would
    // stay without them.
    shown_.clear();
    if (loaded) ShowStage();
  });
  // Last, because it fills the history, the panels and the line, which all have to exist by then.
  Load();
}

QWidget *TProgressView::MakeHistory() {
  history_ = new QTreeWidget;
  history_->setObjectName("History");
  history_->header()->hide();
  history_->setContextMenuPolicy(Qt::CustomContextMenu);
  connect(history_, &QWidget::customContextMenuRequested, this, [this](const QPoint &at) {
    // A click beside the lines has nothing to delete.
    if (!history_->itemAt(at)) return;
    QMenu menu;
    const auto item = menu.addAction(Icon("trash"), QString::fromStdString(Loc("qsHistoryDelete")));
    // While a send is under way its lines are still being added, so deleting has to wait until it
    // is over.
    item->setEnabled(workspace_.Sending.Stage() == SendStage::Idle);
    if (menu.exec(history_->viewport()->mapToGlobal(at)) == item) DeleteHistoryNode();
  });
  return history_;
}

QWidget *TProgressView::MakeScheduled() {
  const auto panel = new QWidget;
  panel->setObjectName("pnlScheduledSending");
  scheduledStart_ = new QLabel;
  timeLeft_ = new QLabel;
  scheduledGauge_ = new TimGauge;
  scheduledStart_->setObjectName("lblSendScheduledStartDateTime");
  timeLeft_->setObjectName("lblScheduled");
  timeLeft_->setFont(Face(Type::Heading));
  scheduledGauge_->setObjectName("pbScheduled");
  scheduledGauge_->setFixedWidth(360);
  const auto column = new QVBoxLayout(panel);
  column->setSpacing(Space::Row);
  // The free height is split 2 to 3, so of 500 spare pixels 200 are above and 300 below: the group
  // stands a little higher than the middle.
  column->addStretch(2);
  for (QWidget *widget : std::initializer_list<QWidget *>{scheduledStart_, timeLeft_, scheduledGauge_})
    column->addWidget(widget, 0, Qt::AlignHCenter);
  column->addStretch(3);
  return panel;
}

void TProgressView::AddMethods() {
  const auto external = std::make_shared<TIEExternalAutoObject>();
  // An id that isn't in the table does nothing. The command is posted, not run inside the page's
  // call.
  external->AddMethod("BtnClick", [this](TPageCall &call) {
    for (const auto &[id, command] : Buttons3)
      if (call[0].Text() == id) PostOnce(this, id, [this, command = command] { DoCommand(command); });
    return "";
  });
  external->AddMethod("SelectStart", [](TPageCall &) { return true; });
  for (const char *unused : {"EditFocus", "WebClick"}) external->AddMethod(unused, [](TPageCall &) { return ""; });
  external->AddMethod("Loc", [](TPageCall &call) { return Loc(call[0].Text()); });
  external->AddMethod("CheckClick", [this](TPageCall &call) {
    if (call[0].Text() == "CloseHintZone")
      PostOnce(this, "CloseHintZone", [] { THintZones::Instance().ShowAllHintZones(false); });
    return "";
  });
  page_->SetExternal(external);
}

// ShowStage is called here for the widgets around the page, which needn't wait for it. The page
// itself gets its values again from OnDocumentComplete.
void TProgressView::Load() {
  shown_.clear();
  page_->Navigate2("SuiviNormal.html");
  ShowStage();
  ShowHistory();
}

// Not shown to those who send through a platform, which is the campaign's own routing or an
// account type from 3 to 8, nor when there is no address or it can't be reached.
void TProgressView::ShowPromotion() {
  const int account = workspace_.Account.AccountType;
  const std::string address = LocUrl("~SuiviSMTPPromoteKDZ");
  const bool hasPlatform = workspace_.Campaign.Preferences.Routing.Use || (account >= 3 && account <= 8);
  if (hasPlatform || address.empty() || !workspace_.Internet.CanReach(address)) {
    if (promotion_) promotion_->hide();
    return;
  }
  // The address already loaded isn't loaded once more, so this may be called often.
  if (address == promoted_) return;
  promoted_ = address;
  if (!promotion_) {
    promotion_ = new TIE4WebBrowser(PageKind::Web);
    promotion_->setObjectName("PromoKDWwb");
    promotion_->setFixedWidth(PromotionWidth);
    // Hidden until its page has loaded; the signal's value then becomes its visibility, so a page
    // that fails takes no room beside the history.
    promotion_->hide();
    beside_->addWidget(promotion_);
    connect(promotion_, &TIE4WebBrowser::OnDocumentComplete, promotion_, &QWidget::setVisible);
  }
  promotion_->Navigate2(address);
}

void TProgressView::DoCommand(SendCommand command) {
  // Asked again although the page disables the buttons: between the click and this call the send
  // may have ended or gone on to another stage.
  if (!CanDo(command, workspace_.Sending.Stage())) return;
  switch (command) {
  case SendCommand::Abort: return workspace_.Sending.Abort();
  case SendCommand::Pause: return workspace_.Sending.Pause();
  case SendCommand::Resume: return workspace_.Sending.Resume();
  }
}

void TProgressView::ShowStage() {
  const SendStage stage = workspace_.Sending.Stage();
  TPageChanges page;
  for (const auto &[id, command] : Buttons3) page.Enabled(id, CanDo(command, stage));
  // One takes the place of the other: Resume is there only in a pause, Pause at all other times.
  page.Shown("PauseBut", stage != SendStage::Paused).Shown("ResumeBut", stage == SendStage::Paused);
  page_->Change(page);
  below_->setCurrentIndex(stage == SendStage::Waiting ? 1 : 0);
  // Before ShowProgress, since it may empty the line, which ShowProgress then fills again.
  ShowWhetherEmpty();
  if (stage == SendStage::Waiting) {
    const TDateTime time = workspace_.Sending.View().ScheduledTime;
    // The whole wait as seen from now, which ShowProgress needs as the length of its gauge, so it
    // is set before that call.
    wait_ = SecondsBetween(TDateTime::Now(), time);
    scheduledStart_->setText(QString::fromStdString(GetScheduledSendDateTime(time)));
  }
  ShowProgress();
}

void TProgressView::ShowProgress() {
  const TSendView &view = workspace_.Sending.View();
  const TSendCounts &counts = view.Mail.Counts;
  SetSuiviValue("stEmail", view.Mail.Address);
  SetSuiviValue("stSessionCount", LocFormat("qsSuiviOf", counts.Processed, counts.Maximum));
  // Counts together those left out for a fault and those left out because they are listed.
  SetSuiviValue("stSessionFiltered", NumberText(view.Faults.All() + counts.Listed));
  const int percent = view.Mail.Percent; // of what travels as a whole
  // With a percentage the gauge runs to 100, so 40 is 40 of 100. A negative one means there is
  // none, and people are counted instead: 12 of 60. The upper end is at least 1, so a send without
  // people doesn't give an empty range.
  gauge_->SetRange(0, percent >= 0 ? 100 : std::max(counts.Maximum, 1));
  gauge_->SetPosition(percent >= 0 ? percent : counts.Processed);
  if (view.Stage == SendStage::Waiting) {
    timeLeft_->setText(QString::fromStdString(view.TimeLeft));
    scheduledGauge_->SetRange(0, std::max(static_cast<int>(wait_), 1));
    // What has passed is the whole wait less what is left: of 600 seconds with 150 to go, the
    // gauge stands at 450.
    scheduledGauge_->SetPosition(static_cast<int>(wait_ - SecondsBetween(TDateTime::Now(), view.ScheduledTime)));
  }
  // Without a send the line belongs to ShowEnd and ShowWhetherEmpty. ShowStage comes through here
  // at Idle too and would wipe out the result they have written.
  if (view.Stage == SendStage::Idle) return;
  // What the session reports goes before the general sentence for the stage, which only fills in
  // while there is no report.
  if (view.Stage == SendStage::Waiting)
    ShowAction(view.Mail.Action.empty() ? Loc("qsSendScheduledStart") : view.Mail.Action);
  else if (view.Stage == SendStage::Registering)
    ShowAction(view.Mail.Action.empty() ? Loc("qsSuiviRegistering") : view.Mail.Action);
  else if (view.Stage == SendStage::Ending) ShowAction(Loc("qsHistoryUpdate"));
  else if (view.Stage == SendStage::Paused)
    ShowAction(view.TimeLeft.empty() ? Loc("qsSessionPaused") : LocFormat("qsTimerPause", view.TimeLeft));
  else ShowAction(view.Mail.Action);
}

// Sends a text to the page only when it differs from the last one for that element. Progress comes
// often and mostly changes one or two values.
void TProgressView::SetSuiviValue(const char *element, const std::string &text) {
  const auto [known, isNew] = shown_.try_emplace(element, text);
  if (!isNew && known->second == text) return;
  known->second = text;
  page_->Change(TPageChanges().Text(element, text));
}

/// The end of a send is an event; what is under way is a line.
void TProgressView::ShowEnd(const std::string &status) {
  // No status means no result to tell, so the line is emptied and, if nothing was ever sent,
  // filled by ShowWhetherEmpty.
  if (status.empty()) {
    ShowAction("");
    return ShowWhetherEmpty();
  }
  const TSendView &view = workspace_.Sending.View();
  const bool isRouted = workspace_.Campaign.Preferences.Routing.Use; // then nothing may have left yet
  // Any status but "OK" counts as aborted. What is still waiting is added only to the sentence
  // about a success.
  ShowAction(status != "OK"
                 ? Loc("qsSessionAborted")
                 : LocFormat(isRouted ? "qsSentResultKDW" : "qsSentResult", view.Mail.Counts.Delivered) + view.Waiting);
  // After ShowAction, which sets the usual font. The larger one lasts until the next text is
  // shown.
  action_->setFont(Face(Type::Heading));
}

// Sets the font back each time, as the end of an earlier send may have left the large one. The
// text is set only if it is new, which spares the layout while progress repeats it.
void TProgressView::ShowAction(const std::string &text) {
  action_->setFont(Face(Type::Strong));
  const QString shown = QString::fromStdString(text);
  if (action_->text() != shown) action_->setText(shown);
}

/// The present session is open, or the last one. A clock that was wrong may have left later days.
void TProgressView::ShowHistory() {
  const std::vector<THistoryNode> &nodes = workspace_.Campaign.History.Nodes;
  // Clearing and filling the tree would otherwise tell its listeners of selections nobody made.
  const QSignalBlocker quiet(history_);
  history_->setUpdatesEnabled(false);
  history_->clear();
  std::vector<QTreeWidgetItem *> parents;
  QTreeWidgetItem *last = nullptr, *shown = nullptr;
  const THistoryNode &session = workspace_.Sending.View().Session;
  // Searches from the back, so of equal headings the latest counts. base() points one behind the
  // one found, and to the beginning if there is none.
  const auto heading = std::find(nodes.rbegin(), nodes.rend(), session).base(); // behind it
  // The session reaches to the next node that isn't deeper than its heading. With the depths 0 1 2
  // 0 1 and the heading at index 1, the search starts at 2 and ends at 3, so the line at index 2
  // is shown. If the session isn't in the history, the end is that of all nodes and the very last
  // line is shown.
  const auto end = heading == nodes.begin() ? nodes.end() : std::find_if(heading, nodes.end(), [&](const auto &node) {
    return node.Depth <= session.Depth;
  });
  for (size_t i = 0; i < nodes.size(); ++i) {
    // A depth is cut to what the lines before it allow: after a single line of depth 0, one of
    // depth 3 becomes its child at depth 1. Negative ones count as 0.
    const size_t depth = std::min<size_t>(static_cast<size_t>(std::max(nodes[i].Depth, 0)), parents.size());
    // Only shortens the list, so its last entry is the parent of this line.
    parents.resize(depth);
    last = depth == 0 ? new QTreeWidgetItem(history_) : new QTreeWidgetItem(parents.back());
    last->setText(0, QString::fromStdString(ShownText(nodes[i])));
    last->setToolTip(0, PlainTip(last->text(0))); // a window is narrower than some lines
    last->setData(0, NodeRole, static_cast<int>(i));
    parents.push_back(last);
    if (nodes.begin() + static_cast<ptrdiff_t>(i) < end) shown = last;
  }
  // Opens the way from the line up to its root. All other branches are new and stay closed.
  for (QTreeWidgetItem *item = shown; item; item = item->parent()) item->setExpanded(true);
  history_->setUpdatesEnabled(true);
  // After the branches are open and updates are on again, so the line has its place in the view.
  if (shown) history_->scrollToItem(shown);
  ShowWhetherEmpty();
}

/// Before the first send there is nothing but a sentence. The history of one whose program was killed never came.
void TProgressView::ShowWhetherEmpty() {
  // A send that has just begun has no history yet, so the stage is asked as well.
  const bool isEmpty = workspace_.Campaign.History.Nodes.empty() && workspace_.Sending.Stage() == SendStage::Idle;
  for (QWidget *widget : std::initializer_list<QWidget *>{page_, gauge_, below_}) widget->setVisible(!isEmpty);
  if (!isEmpty && isEmpty_) ShowAction(""); // a colleague has sent it
  isEmpty_ = isEmpty;
  action_->setAlignment(isEmpty ? Qt::AlignCenter : Qt::AlignLeft | Qt::AlignVCenter);
  if (!isEmpty) return;
  // What colleagues have sent goes before the campaign's own numbers. Only an open campaign has
  // places to look in.
  const std::string others = workspace_.Campaign.IsOpen() ? TextOfOthersSend(workspace_.Campaign.RecordPlaces()) : "";
  if (!others.empty()) return ShowAction(others);
  const TCampaign &campaign = workspace_.Campaign;
  const TRecord *record = campaign.Record.get();
  const std::string doubtful = record ? TextOfDoubtful(campaign.Recipients, *record) : "";
  // Those of whom it isn't certain that the mail left are taken out and told separately: 50 sent
  // with 3 doubtful gives 47 reached, followed by the sentence about the 3. If all are doubtful,
  // only that sentence remains; if there are neither, it says that nothing was sent yet.
  const int reached = campaign.SentCount() - (record ? CountDoubtful(campaign.Recipients, *record) : 0);
  const std::string text = reached > 0        ? LocFormat("qsSuiviReached", reached)
                           : doubtful.empty() ? Loc("qsSuiviNothingYet")
                                              : "";
  ShowAction(Trim(text + " " + doubtful));
}

/// Colleagues may have begun to send meanwhile.
void TProgressView::showEvent(QShowEvent *event) {
  ShowWhetherEmpty();
  QWidget::showEvent(event);
}

void TProgressView::DeleteHistoryNode() {
  const QTreeWidgetItem *item = history_->currentItem();
  TSendHistory &history = workspace_.Campaign.History;
  // The menu runs an event loop of its own, in which the history may have been rebuilt. The line
  // can be gone by then, or its index lie behind the last node.
  if (!item || item->data(0, NodeRole).toUInt() >= history.Nodes.size()) return;
  history.Delete(item->data(0, NodeRole).toUInt());
  workspace_.Campaign.SetDirty(true);
  // At once and not by the timer: the lines behind the deleted one still hold their old indexes,
  // and the next deletion would hit a wrong node.
  ShowHistory();
}
