/*
 * Shows one row per routing session in a tree and keeps it in step with the session store in the
 * workspace. ShowSessions rebuilds the whole tree whenever the tab is shown or the store signals
 * Changed, while TimeLeftChanged takes a lighter way that alters the cells of scheduled sessions
 * in place. The state column holds widgets instead of text, and they are found again by their
 * object names. The text in the Id column is the key that restores the selection and leads from a
 * row back to its session. A click on a row's link starts a timer that refreshes the store for a
 * while.
 */
#include "sending/windows/RoutingInfosView.h"
#include "routing/RoutingSessions.h"
#include "routing/SessionTexts.h"
#include "shared/Dates.h"
#include "shared/Programs.h"
#include "ui/DrawHintZone.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/ImGauge.h"
#include "ui/Look.h"
#include "ui/PostCommand.h"
#include "ui/ToolRow.h"
#include "workspace/Workspace.h"
#include <QHBoxLayout>
#include <QHeaderView>
#include <QLabel>
#include <QToolButton>
#include <QTreeWidget>
#include <QVBoxLayout>
#include <functional>

namespace {

// The order must match ColumnTexts, whose texts become the headers by position; Columns stays last
// because it serves as the count.
enum Column { Date, Id, NbDest, Caption, NbNPAI, Columns };
constexpr const char *ColumnTexts[] = {"qsRoutingColumnDate", "qsRoutingColumnId", "qsRoutingColumnPeople",
                                       "qsRoutingColumnState", "qsRoutingColumnBounces"};
constexpr const char *StateName = "state", *GaugeName = "gauge";

// A missing count leaves the cell blank, while a count of 0 is shown as a number.
QString Number(std::optional<int> value) {
  if (!value) return "";
  const TFormatValue number = *value;
  return QString::fromStdString(FormatText("%d", &number, 1));
}

/// Sessions keep "31/12/2024 18:05", or what the platform wrote itself.
std::string ShownDate(const std::string &date) {
  // Only the length, 16 characters, decides whether the text is taken apart; anything else is
  // shown as it came.
  if (date.size() != std::string_view("dd/mm/yyyy hh:nn").size()) return date;
  // The parts are put in order from year to minute: "31/12/2024 18:05" becomes "202412311805".
  const TDateTime time =
      ReadStamp(date.substr(6, 4) + date.substr(3, 2) + date.substr(0, 2) + date.substr(11, 2) + date.substr(14));
  return time ? InterfaceDateTime(time) : date;
}

/// What a session is at, with a gauge and a link where there is one.
QWidget *StateCell(const TSessionText &text, const std::function<void()> &follow) {
  // Made without a parent: the tree takes ownership when ShowSession hands the cell to
  // setItemWidget.
  const auto cell = new QWidget;
  const auto row = new QHBoxLayout(cell);
  row->setContentsMargins(Space::Tight, Space::Tight, Space::Near, Space::Tight);
  row->setSpacing(Space::Row);
  if (text.Percent) {
    const auto gauge = new TimGauge;
    gauge->setObjectName(GaugeName);
    gauge->SetRange(0, 100);
    gauge->SetPosition(*text.Percent);
    gauge->setFixedWidth(120);
    row->addWidget(gauge);
  }
  const auto state = new QLabel(QString::fromStdString(text.State));
  state->setObjectName(StateName);
  state->setTextFormat(Qt::PlainText); // the platform may have written it
  if (text.IsFault) {
    QPalette palette = state->palette();
    palette.setColor(QPalette::WindowText, Colors().danger);
    state->setPalette(palette);
  }
  row->addWidget(state);
  // The button stands for two things, a page to open or a session to cancel; the handler from
  // ShowSession tells them apart by whether the link is empty.
  if (!text.Link.empty() || text.MayCancel) {
    const auto link = new QToolButton;
    link->setText(QString::fromStdString(text.LinkText));
    link->setToolButtonStyle(Qt::ToolButtonTextOnly);
    QObject::connect(link, &QToolButton::clicked, link, follow);
    row->addWidget(link);
  }
  row->addStretch();
  return cell;
}

/// A long reason takes several lines, and the way to cancel stays in sight.
void FitStateCell(QWidget &cell, int width) {
  const auto state = cell.findChild<QLabel *>(StateName);
  const auto row = static_cast<QHBoxLayout *>(cell.layout());
  // Wrapping must be off before measuring, or a label wrapped by an earlier call would distort the
  // width that one line needs.
  state->setWordWrap(false);
  const bool isLong = row->sizeHint().width() > width;
  state->setWordWrap(isLong);
  // A wrapped label gets stretch 1 and so takes the free width; a short one gets 0 and leaves it
  // to the spacer at the end.
  row->setStretchFactor(state, isLong);
  cell.setFixedHeight(isLong ? row->heightForWidth(width) : row->sizeHint().height());
}

} // namespace

TRoutingInfosView::TRoutingInfosView(TWorkspace &workspace)
    : workspace_(workspace), sessions_(new QTreeWidget), language_([this] { ShowSessions(); }) {
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  const auto hint = new TDrawHintZone(this);
  hint->setObjectName("hzRoutingInfos");
  const auto bar = new TToolRow;
  const auto refresh = new QToolButton;
  refresh->setObjectName("tbxRefreshRoutingInfos");
  refresh->setIcon(Icon("arrows-clockwise"));
  connect(refresh, &QToolButton::clicked, &workspace.RoutingSessions, &TRoutingSessions::Refresh);
  followed_.setInterval(2000);
  // Counts down what a click on a link has set: 30 looks at 2 seconds each, so about a minute of
  // refreshing, then the timer stops itself.
  connect(&followed_, &QTimer::timeout, this, [this] {
    workspace_.RoutingSessions.Refresh();
    if (--looks_ <= 0) followed_.stop();
  });
  bar->Add(refresh);
  bar->AddStretch();
  sessions_->setObjectName("wbRoutingInfos");
  sessions_->setColumnCount(Columns);
  sessions_->setRootIsDecorated(false);
  sessions_->header()->setStretchLastSection(false);
  column->addWidget(bar);
  column->addWidget(hint);
  column->addWidget(sessions_, 1);
  (new TFormTexts(this, "RoutingInfosView"))->Fill();
  // The height of a state cell depends on the width of its column, so a new width means measuring
  // again.
  connect(sessions_->header(), &QHeaderView::sectionResized, this, [this](int column) {
    if (column == Caption) FitStates();
  });
  connect(&workspace.RoutingSessions, &TRoutingSessions::Changed, this, &TRoutingInfosView::ShowSessions);
  connect(&workspace.RoutingSessions, &TRoutingSessions::TimeLeftChanged, this, &TRoutingInfosView::ShowTimeLeft);
  ShowSessions();
}

bool TRoutingInfosView::IsWanted() const {
  const auto &routing = workspace_.Campaign.Preferences.Routing;
  // Ids of earlier sessions keep the tab wanted even after routing has been switched off for the
  // campaign.
  return workspace_.Campaign.IsOpen() && (routing.Use || !routing.Ids.empty());
}

void TRoutingInfosView::showEvent(QShowEvent *event) {
  QWidget::showEvent(event);
  // Read again at each showing and before the rows are built, because SessionText words the states
  // with these causes.
  causes_ = TIni::FromFile(workspace_.Folders.ApplicationData() + "ModerationRejectCauses.dat");
  ShowSessions();
}

void TRoutingInfosView::ShowSessions() {
  QStringList titles;
  for (const char *key : ColumnTexts) titles.push_back(QString::fromStdString(Loc(key)));
  sessions_->setHeaderLabels(titles);
  const QTreeWidgetItem *current = sessions_->currentItem();
  // Copied as text before clear() destroys the items; if the session is no longer listed, no row
  // is chosen again.
  const QString chosen = current ? current->text(Id) : "";
  sessions_->clear();
  for (const TRoutingSession &session : workspace_.RoutingSessions.Items()) {
    const auto row = new QTreeWidgetItem(sessions_);
    ShowSession(*row, session);
    if (row->text(Id) == chosen) sessions_->setCurrentItem(row);
  }
  // The other columns take the width of their contents first, so that the state column gets the
  // rest and FitStates measures with that width.
  for (const Column column : {Date, Id, NbDest, NbNPAI}) sessions_->resizeColumnToContents(column);
  sessions_->header()->setSectionResizeMode(Caption, QHeaderView::Stretch);
  FitStates();
}

void TRoutingInfosView::FitStates() {
  for (int i = 0; i < sessions_->topLevelItemCount(); ++i)
    if (QWidget *const cell = sessions_->itemWidget(sessions_->topLevelItem(i), Caption))
      FitStateCell(*cell, sessions_->columnWidth(Caption));
  sessions_->doItemsLayout();
}

void TRoutingInfosView::ShowSession(QTreeWidgetItem &row, const TRoutingSession &session) {
  row.setText(Date, QString::fromStdString(ShownDate(session.Date)));
  row.setText(Id, QString::fromStdString(session.Id));
  row.setText(NbDest, Number(session.Recipients));
  // Bounces are shown only once sending has got beyond 0 percent; with no percentage, or in
  // another state, the cell has a dash.
  const bool isSending = session.State == RoutingState::Sending && session.Percent.value_or(0) != 0;
  row.setText(NbNPAI, isSending ? Number(session.Npai) : "-");
  row.setTextAlignment(NbDest, Qt::AlignRight | Qt::AlignVCenter);
  row.setTextAlignment(NbNPAI, Qt::AlignCenter);
  if (session.SendDate) {
    const QString time = QString::fromStdString(GetScheduledSendDateTime(session.SendDate));
    for (int column = 0; column < Columns; ++column) row.setToolTip(column, time);
  }
  const TSessionText text = SessionText(session, causes_, workspace_.Options.AllRejectCausesInDat);
  // The id and the link are captured by value, since the session reference need not outlive this
  // call and the click comes later.
  sessions_->setItemWidget(&row, Caption, StateCell(text, [this, id = session.Id, page = text.Link] {
    if (page.empty()) PostCommand(this, "cancel", [this, id] { workspace_.RoutingSessions.Cancel(id); });
    else BrowseUrl(page);
    // Each click begins the full count again, also when the timer is already running.
    looks_ = 30;
    followed_.start();
  }));
}

/// Each second: only the texts and gauges of scheduled sessions move.
void TRoutingInfosView::ShowTimeLeft() {
  for (int i = 0; i < sessions_->topLevelItemCount(); ++i) {
    QTreeWidgetItem *row = sessions_->topLevelItem(i);
    // The store may have changed since the rows were built, so a row whose session isn't found is
    // passed over.
    const TRoutingSession *session = workspace_.RoutingSessions.Find(row->text(Id).toStdString());
    if (!session || session->State != RoutingState::Scheduled) continue;
    const QWidget *cell = sessions_->itemWidget(row, Caption);
    const TSessionText text = SessionText(*session, causes_, workspace_.Options.AllRejectCausesInDat);
    cell->findChild<QLabel *>(StateName)->setText(QString::fromStdString(text.State));
    // StateCell makes a gauge only if there was a percentage at that time, so there may be none to
    // move.
    if (const auto gauge = cell->findChild<TimGauge *>(GaugeName)) gauge->SetPosition(text.Percent.value_or(0));
  }
}
