/*
 * Shows the start's jobs in a modal window with two pages, a countdown and the list of what was
 * done. The countdown, its button or, for people who may not cancel, the first showing leads to
 * RunJobs, which starts the actions. From then on signals drive the window: states change their
 * icons, lines are gathered and shown in batches, and the end of the jobs starts closeTimer_. Ways
 * of closing go through Leave, which holds the window until canClose_ is set. The last function is
 * apart from this: it asks about a download that is switched off.
 */
#include "launch/windows/FormLaunchActions.h"
#include "base/Errors.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "ui/RichText.h"
#include "workspace/Workspace.h"
#include <QApplication>
#include <QClipboard>
#include <QCloseEvent>
#include <QGridLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QListWidget>
#include <QMenu>
#include <QProgressBar>
#include <QPushButton>
#include <QStackedWidget>
#include <QVBoxLayout>
#include <utility>

namespace {

enum TPage { WaitPage, JobsPage };
// The countdown moves in 200 steps of 50 ms.
constexpr int CountTime = 10'000, TickTime = 50; // milliseconds
constexpr int TimeToRead = 5000, TimeToReadReasons = 60'000, TimeToStop = 2000, LinesPause = 100;

// Waiting leaves the switch and gets the dashed circle of the last return.
QPixmap StateIcon(LaunchState state, double scale) {
  switch (state) {
  case LaunchState::Running: return IconPixmap("arrow-circle-right", Size::Icon, scale, Tone::Accent);
  case LaunchState::Done: return IconPixmap("check-circle", Size::Icon, scale, Tone::Success);
  case LaunchState::Failed: return IconPixmap("warning-circle", Size::Icon, scale, Tone::Warning);
  case LaunchState::Waiting: break;
  }
  return IconPixmap("circle-dashed", Size::Icon, scale, Tone::Muted);
}

} // namespace

TFormLaunchActions::TFormLaunchActions(TLaunchActions &actions, TLaunchLog &log, bool canUserCancel)
    : TTradForm("FormLaunchActions"), actions_(actions), log_(log), canUserCancel_(canUserCancel),
      nb_(new QStackedWidget), ok_(new QPushButton), cancel_(new QPushButton) {
  setWindowTitle(QString::fromStdString(ProductTitle()));
  setProperty(GoesByItself, true);
  nb_->addWidget(MakeWaitPage());
  nb_->addWidget(MakeJobsPage());
  // Set before LanguageChanged, which asks IsWaiting for the caption of the cancel button.
  nb_->setCurrentIndex(canUserCancel ? WaitPage : JobsPage);

  ok_->setObjectName("BtnOK");
  ok_->setDefault(true);
  cancel_->setObjectName("BtnCancel");
  cancel_->setAutoDefault(false);
  const auto buttons = new QHBoxLayout;
  buttons->setSpacing(Space::Near);
  buttons->addStretch();
  for (const auto button : {cancel_, ok_}) buttons->addWidget(button);
  ok_->setVisible(canUserCancel);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Page);
  column->setSpacing(Space::Group);
  column->addLayout(MakeStates());
  column->addWidget(nb_, 1);
  column->addLayout(buttons);
  TradControls();
  LanguageChanged();
  resize(580, 580);

  connect(ok_, &QPushButton::clicked, this, &TFormLaunchActions::RunJobs);
  connect(cancel_, &QPushButton::clicked, this, &QWidget::close);
  connect(&actions, &TLaunchActions::Changed, this, &TFormLaunchActions::ShowState);
  connect(&actions, &TLaunchActions::Ended, this, &TFormLaunchActions::JobsEnded);
  connect(&log, &TLaunchLog::Added, this, &TFormLaunchActions::Add);
  connect(&log, &TLaunchLog::Does, this, &TFormLaunchActions::ShowDoing);
  connect(&workTimer_, &QTimer::timeout, this, &TFormLaunchActions::CountDown);
  linesTimer_.setInterval(LinesPause);
  connect(&linesTimer_, &QTimer::timeout, this, &TFormLaunchActions::ShowLines);
  closeTimer_.setSingleShot(true);
  closeTimer_.setTimerType(Qt::PreciseTimer); // others may be early
  connect(&closeTimer_, &QTimer::timeout, this, [this] {
    // Without this the close below would end in Leave again and be refused while jobs still run.
    canClose_ = true;
    close();
  });
}

QLayout *TFormLaunchActions::MakeStates() {
  const auto rows = new QGridLayout;
  rows->setHorizontalSpacing(Space::Near);
  rows->setVerticalSpacing(Space::Near);
  rows->setColumnStretch(1, 1);
  for (size_t i = 0; i < std::size(LaunchParts); ++i) {
    states_[i] = new QLabel;
    states_[i]->setObjectName("State" + QString::number(i));
    // Lets eventFilter see clicks on the icon, which a plain label wouldn't report.
    states_[i]->installEventFilter(this);
    names_[i] = new QLabel;
    rows->addWidget(states_[i], int(i), 0);
    rows->addWidget(names_[i], int(i), 1);
    // ShowState finds the label by the value of the part, not by i. LaunchParts therefore has to
    // list its parts in the order of their values, or a label that doesn't exist yet would be
    // used.
    ShowState(LaunchParts[i].Part, LaunchState::Waiting);
  }
  return rows;
}

QWidget *TFormLaunchActions::MakeWaitPage() {
  const auto page = new QWidget;
  const auto welcome = new QLabel;
  welcome->setObjectName("lbl");
  welcome->setWordWrap(true);
  welcome->setText(RichText(Loc("qsActionOnStartWelcome") + "<br><br>" + Loc("qsActionOnStartExecute")));
  seconds_ = new QLabel;
  seconds_->setObjectName("lblSecRemaining");
  pb_ = new QProgressBar;
  pb_->setObjectName("pb");
  pb_->setRange(0, CountTime);
  pb_->setTextVisible(false);
  const auto column = new QVBoxLayout(page);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(Space::Group);
  column->addWidget(welcome);
  column->addStretch();
  column->addWidget(seconds_);
  column->addWidget(pb_);
  return page;
}

QWidget *TFormLaunchActions::MakeJobsPage() {
  const auto page = new QWidget;
  const auto details = new QLabel;
  details->setObjectName("OperationsDetails");
  details->setForegroundRole(QPalette::PlaceholderText);
  lines_ = new QListWidget;
  lines_->setObjectName("HtmListBox1");
  lines_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  lines_->setWordWrap(true);
  lines_->setResizeMode(QListView::Adjust);
  lines_->setContextMenuPolicy(Qt::CustomContextMenu);
  lines_->viewport()->installEventFilter(this);
  connect(lines_, &QWidget::customContextMenuRequested, this, &TFormLaunchActions::ShowMenu);
  hint_ = new QLabel;
  hint_->setObjectName("lblHint");
  hint_->setWordWrap(true);
  hint_->setFont(Face(Type::Small));
  hint_->setForegroundRole(QPalette::PlaceholderText);
  const auto column = new QVBoxLayout(page);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(Space::Near);
  column->addWidget(details);
  column->addWidget(lines_, 1);
  column->addWidget(hint_);
  return page;
}

void TFormLaunchActions::LanguageChanged() {
  for (size_t i = 0; i < std::size(LaunchParts); ++i)
    names_[i]->setText(QString::fromStdString(Loc(LaunchParts[i].Title)));
  ok_->setText(QString::fromStdString(Loc("qsActionOnStartNow")));
  // The end is asked first, since the jobs page is still shown then. Before it, the button cancels
  // the countdown, or goes on without waiting for running jobs.
  cancel_->setText(QString::fromStdString(Loc(actions_.HasEnded() ? "qsClose"
                                              : IsWaiting()       ? "qsCancel"
                                                                  : "qsLaunchGoOn")));
}

void TFormLaunchActions::Run() { ShowModal(); }

bool TFormLaunchActions::IsWaiting() const { return nb_->currentIndex() == WaitPage; }

void TFormLaunchActions::showEvent(QShowEvent *event) {
  TTradForm::showEvent(event);
  // The window system also sends show events, as after minimizing; they mustn't start the
  // countdown or the jobs anew.
  if (event->spontaneous()) return;
  if (!canUserCancel_) return RunJobs();
  counted_.start();
  workTimer_.start(TickTime);
  CountDown();
}

void TFormLaunchActions::CountDown() {
  // Measured by the clock and not by counting ticks, so late ticks don't lengthen the wait. The
  // limit makes the comparison with CountTime below hold even when a tick comes late.
  const int time = int(std::min<qint64>(counted_.elapsed(), CountTime));
  pb_->setValue(time);
  if (time == CountTime) return RunJobs();
  // Rounds up to whole seconds: at 0 ms it says 10, at 8999 ms 2, and from 9000 ms on 1.
  seconds_->setText(QString::fromStdString(LocFormat("qsSecondesRestantes", (CountTime - time - 1) / 1000 + 1)));
}

void TFormLaunchActions::RunJobs() {
  // Stopped first, or the next tick after a click on the button would start the jobs a second
  // time.
  workTimer_.stop();
  ok_->hide();
  nb_->setCurrentIndex(JobsPage);
  // The cancel button changes its meaning with the page, so its caption is set again.
  LanguageChanged();
  lines_->setFocus();
  actions_.Start();
}

void TFormLaunchActions::ShowState(LaunchPart part, LaunchState state) {
  const auto label = states_[size_t(part)];
  label->setPixmap(StateIcon(state, devicePixelRatioF()));
  label->setProperty("state", int(state));
}

void TFormLaunchActions::ShowDoing(const QString &line) {
  does_ = line;
  if (!linesTimer_.isActive()) linesTimer_.start();
}

void TFormLaunchActions::Add(const QString &line, bool isTitle) {
  // A finished line replaces the passing one; a later ShowDoing sets a new one.
  does_.clear();
  added_.emplace_back(line, isTitle);
  // A running timer isn't started again, so a steady stream of lines can't put off their showing:
  // the first waits 100 ms, and those that come meanwhile are shown with it.
  if (!linesTimer_.isActive()) linesTimer_.start();
}

void TFormLaunchActions::ShowLines() {
  linesTimer_.stop();
  // The passing line goes before new ones are appended, so that it can't end up between them;
  // deleting an item also takes it out of the list. When nothing was added, the item stays and
  // merely gets a new text.
  if (!added_.empty()) delete std::exchange(doing_, nullptr);
  for (const auto &[line, isTitle] : std::exchange(added_, {})) {
    const auto item = new QListWidgetItem(line, lines_);
    item->setToolTip(PlainTip(line.trimmed()));
    if (isTitle) item->setFont(Face(Type::Strong));
  }
  if (!does_.isEmpty()) {
    if (!doing_) doing_ = new QListWidgetItem(lines_);
    doing_->setForeground(palette().placeholderText());
    doing_->setText(does_);
  }
  lines_->setCurrentRow(lines_->count() - 1);
  lines_->scrollToBottom();
}

void TFormLaunchActions::ShowMenu(const QPoint &place) {
  QMenu menu;
  menu.addAction(Icon("copy-simple"), QString::fromStdString(Loc("qsLaunchCopyLines")));
  // Copies the text of the whole log, not the selected row.
  if (menu.exec(lines_->viewport()->mapToGlobal(place)))
    QApplication::clipboard()->setText(QString::fromStdString(log_.Text()));
}

void TFormLaunchActions::JobsEnded() {
  canClose_ = true;
  LanguageChanged();
  // Shows what still waits for linesTimer_, so the last lines are there before the window may
  // close.
  ShowLines();
  // Someone who has left waits no longer: this replaces the rest of the two seconds that Leave
  // set. Otherwise failures leave a minute to read and news five seconds, unless a click keeps the
  // window open.
  if (isLeft_) closeTimer_.start(0);
  else if (!staysOpen_)
    closeTimer_.start(log_.Failures()  ? TimeToReadReasons
                      : log_.HasNews() ? TimeToRead
                                       : 0); // nobody waits for "nothing new"
}

/// Clicks on the states stop the countdown; one into the lines keeps the window open.
bool TFormLaunchActions::eventFilter(QObject *object, QEvent *event) {
  if (event->type() != QEvent::MouseButtonPress) return TTradForm::eventFilter(object, event);
  if (object != lines_->viewport()) workTimer_.stop();
  else if (canUserCancel_ && !staysOpen_) {
    staysOpen_ = true;
    // The click may also come after the end, when the timer is already running.
    closeTimer_.stop();
  }
  return TTradForm::eventFilter(object, event);
}

/// What runs mostly ends at once. A disk that doesn't answer holds nobody: then it ends beside the work.
bool TFormLaunchActions::Leave() {
  // During the countdown closing is free, and the jobs aren't started from here.
  if (canClose_ || IsWaiting()) return true;
  // Further attempts change nothing, so they can't lengthen the two seconds.
  if (std::exchange(isLeft_, true)) return false;
  cancel_->setEnabled(false);
  // Started before the actions are told: if they end within that call, JobsEnded can still shorten
  // the time to 0. The other way round, its 0 would be overwritten by 2000.
  closeTimer_.start(TimeToStop);
  actions_.Leave();
  return false;
}

void TFormLaunchActions::reject() {
  // Escape comes here without a close event, so both ways have to ask Leave.
  if (Leave()) TTradForm::reject();
}

void TFormLaunchActions::closeEvent(QCloseEvent *event) {
  if (Leave()) TTradForm::closeEvent(event);
  else event->ignore();
}

bool AskToDownloadTracking(TWorkspace &workspace) {
  if (workspace.Options.OnLaunchDNLTracking) return false;
  const TAct act = AskAct(workspace.Ask, {.text = Loc("qsLaunchActionTRKDNLDeactivatedMsg"),
                                          .caption = Loc("qsDialogCaptionAttention"),
                                          .acts = {"qsReActivateTRKDNL", "qsTRKDNLNow"},
                                          .leave = "qsLaunchIgnore",
                                          .html = true});
  // Switching the option back on gives false, as does ignoring the question; true is kept for the
  // download of this one time. If the options can't be written, the error is shown and the result
  // is still false.
  if (act == "qsReActivateTRKDNL") try {
      workspace.Options.Change(workspace.Folders.ApplicationData(),
                               [](TOptions &options) { options.OnLaunchDNLTracking = true; });
    } catch (const EFileError &error) {
      ErrorMessage(error.what());
    }
  return act == "qsTRKDNLNow";
}
