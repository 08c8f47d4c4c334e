#include "exchange/lists/windows/FormMarkExport.h"
#include "base/Errors.h"
#include "campaign/FirstSending.h"
#include "exchange/lists/windows/CriteriaPage.h"
#include "exchange/lists/windows/FilePage.h"
#include "exchange/lists/windows/FormatPage.h"
#include "exchange/lists/windows/LocText.h"
#include "exchange/sheets/ListSources.h"
#include "exchange/sql/windows/SqlExportForm.h"
#include "recipients/Recipients.h"
#include "shared/Acts.h"
#include "shared/Programs.h"
#include "ui/Look.h"
#include "ui/PostOnce.h"
#include "ui/Windows.h"
#include "ui/grids/DataView.h"
#include "workspace/Workspace.h"
#include <QCheckBox>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QStackedWidget>
#include <QTimer>
#include <QVBoxLayout>

namespace {

constexpr int ShowsEnd = 1000; // milliseconds

/// In UTC, as hits are.
TSentTimes SentTimesOf(const TCampaign &campaign) {
  return {LocalToUTC(FirstSending(campaign.Preferences)), campaign.Record ? campaign.Record->CopyPeople() : nullptr};
}

std::string LossText(const TExportLosses &losses) {
  std::string text = Loc("qsExportLosses") + "|";
  const auto add = [&](const char *key, int64_t count) {
    if (count) text += "|" + LocFormat(key, static_cast<int>(count));
  };
  add("qsExportShortened", losses.Shortened);
  add("qsExportLostLetters", losses.Letters);
  add("qsExportLostRows", losses.Rows);
  return text + "||" + Loc("qsExportLossesQuestion");
}

} // namespace

TFormMarkExport::TFormMarkExport(TWorkspace &workspace, TMarkExport &request)
    : TTradForm("FormMarkExport"), workspace_(workspace), request_(request), pages_(new QStackedWidget),
      criteria_(new TCriteriaPage(LinksOf(workspace), request.Remembered)), previous_(new QPushButton),
      next_(new QPushButton), cancel_(new QPushButton) {
  pages_->addWidget(criteria_);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Page);
  column->setSpacing(Space::Group);
  column->addWidget(pages_, 1);
  if (IsExport()) {
    const bool isOfCampaign = request.Mode == MarkExportMode::Results || request.Mode == MarkExportMode::Recipients;
    format_ = new TFormatPage(workspace.Ask, request.Mode == MarkExportMode::Results,
                              workspace.Sources.IsOpen(RecipientSource::Sql));
    // Not beside the campaign, which may be deleted or given away.
    file_ = new TFilePage(GetMyDocsFolder(), isOfCampaign ? workspace.Campaign.Name() : "Export");
    progress_ = new QProgressBar;
    progress_->setObjectName("ExportProgress");
    const auto label = new QLabel;
    label->setObjectName("lblProgress");
    const auto running = new QWidget;
    const auto rows = new QVBoxLayout(running);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->addWidget(label);
    rows->addWidget(progress_);
    rows->addStretch();
    for (QWidget *page : std::initializer_list<QWidget *>{format_, file_, running}) pages_->addWidget(page);
    connect(format_, &TFormatPage::FormatChanged, this, &TFormMarkExport::UpdateWizardButtons);
    connect(file_, &TFilePage::Changed, this, &TFormMarkExport::UpdateWizardButtons);
  } else if (request.Mode == MarkExportMode::Mark) {
    const auto groups = new QCheckBox;
    groups->setObjectName("cbIndexOnMark");
    groups->setChecked(request.Remembered.GroupsByMark);
    column->addWidget(groups);
  }
  connect(criteria_, &TCriteriaPage::Changed, this, &TFormMarkExport::UpdateWizardButtons);
  MakeButtons();
  TradControls();
  setWindowTitle(LocText(request.Mode == MarkExportMode::Mark  ? "qsMarkMoreCaption"
                         : request.Mode == MarkExportMode::Map ? "qsMapMoreCaption"
                                                               : "qsExportListCaption"));
  ShowPage(IsExport() && request.Scope != ExportScope::Criteria ? FormatStep : CriteriaStep);
}

TFormMarkExport::~TFormMarkExport() = default;

bool TFormMarkExport::IsExport() const {
  return request_.Mode != MarkExportMode::Mark && request_.Mode != MarkExportMode::Map;
}

// Steps

void TFormMarkExport::MakeButtons() {
  cancel_->setObjectName("BtnCancel");
  previous_->setObjectName("BtnPrevious");
  next_->setObjectName("BtnOK");
  for (QPushButton *button : {cancel_, previous_}) button->setAutoDefault(false);
  next_->setDefault(true);
  const auto row = new QHBoxLayout;
  row->setSpacing(Space::Near);
  row->addWidget(cancel_);
  row->addStretch();
  row->addWidget(previous_);
  row->addWidget(next_);
  static_cast<QVBoxLayout *>(layout())->addLayout(row);
  cancel_->setText(LocText("qsCancel"));
  connect(cancel_, &QPushButton::clicked, this, &QDialog::reject);
  connect(previous_, &QPushButton::clicked, this, [this] { PostOnce(this, "step", [this] { Previous(); }); });
  connect(next_, &QPushButton::clicked, this, [this] { PostOnce(this, "step", [this] { Next(); }); });
}

void TFormMarkExport::ShowPage(int page) {
  pages_->setCurrentIndex(page);
  UpdateWizardButtons();
  if (QWidget *first = pages_->currentWidget()->focusProxy()) first->setFocus();
}

void TFormMarkExport::UpdateWizardButtons() {
  const int page = pages_->currentIndex();
  if (!IsExport()) {
    previous_->setText(LocText("qsApply"));
    next_->setText(LocText("qsOk"));
    return;
  }
  const bool isLast = page >= FileStep; // a database has its own window, which follows
  previous_->setText(LocText("qsPreviousPage"));
  next_->setText(LocText(isLast ? "qsStart" : "qsNextPage"));
  previous_->setEnabled(page == FileStep || (page == FormatStep && request_.Scope == ExportScope::Criteria));
  next_->setEnabled(page == CriteriaStep ? criteria_->HasCriteria()
                    : page == FileStep   ? file_->HasFile()
                                         : page == FormatStep);
}

void TFormMarkExport::Previous() {
  if (!IsExport()) return DoMark();
  ShowPage(pages_->currentIndex() - 1);
}

void TFormMarkExport::Next() {
  switch (IsExport() ? pages_->currentIndex() : int(ProgressStep)) {
  case CriteriaStep: return ShowPage(FormatStep);
  case FormatStep:
    if (!format_->Format()) return Start();
    if (format_->IsRefused()) return;
    file_->SetFormat(*format_->Format());
    return ShowPage(FileStep);
  case FileStep: return Start();
  default: DoMark(); return done(Modal::Ok);
  }
}

void TFormMarkExport::done(int result) {
  if (job_.Running()) { // it ends soon, and the window with it
    cancel_->setEnabled(false);
    return job_.Cancel();
  }
  if (result == Modal::Ok) {
    criteria_->Remember(request_.Remembered);
    if (const auto groups = findChild<QCheckBox *>("cbIndexOnMark"))
      request_.Remembered.GroupsByMark = groups->isChecked();
  }
  TTradForm::done(result);
}

// Marks and the map

std::vector<TRow> TFormMarkExport::ShownRows() const {
  std::vector<TRow> rows;
  const TRowList &shown = request_.Grid.ShownRows();
  rows.reserve(static_cast<size_t>(shown.GetCount()));
  for (const TRow row : shown) rows.push_back(row);
  return rows;
}

void TFormMarkExport::DoMark() {
  constexpr size_t longList = 50'000; // shorter ones take a moment only
  const bool marks = request_.Mode == MarkExportMode::Mark;
  if (marks && request_.ShowAll) request_.ShowAll();
  TDataView &grid = request_.Grid;
  std::vector<TRow> rows = ShownRows();
  std::vector<char> isFound(rows.size());
  // The platform may tell of people meanwhile, which changes the list.
  const auto look = [&, table = grid.Table(), folder = workspace_.Campaign.ResultsFolder(),
                     judge = UnsubscribeJudgeOf(workspace_),
                     moved = NewKeysOf(workspace_.Recipients, workspace_.Folders.Blacklists),
                     sent = SentTimesOf(workspace_.Campaign), criteria = criteria_->Criteria()] {
    const THitIndex hits(folder, judge, moved);
    TCriteriaCheck check(table, hits, criteria, sent);
    for (size_t i = 0; i < rows.size(); ++i) isFound[i] = check.CheckThisRow(TRow(table, rows[i].Id()));
  };
  try {
    if (rows.size() < longList) look();
    else
      workspace_.Ask.RunWithProgress(Loc("qsActionProgressLoadingTrackingCaption"), false,
                                     [&](TProgress &) { look(); });
  } catch (const EFileError &error) {
    return workspace_.Ask.Tell(error.what(), Picture::Error);
  }
  if (!marks) {
    std::vector<TRow> people;
    for (size_t i = 0; i < rows.size(); ++i)
      if (isFound[i]) people.push_back(rows[i]);
    return request_.OnPeople(people);
  }
  const TWaitCursor wait;
  grid.Table().BeginUpdate();
  for (size_t i = 0; i < rows.size(); ++i)
    if (grid.View().IsMarked(rows[i]) != static_cast<bool>(isFound[i])) grid.View().Mark(rows[i], isFound[i]);
  grid.Table().EndUpdate();
  emit workspace_.Recipients.RowsMarked();
}

// Exports

std::vector<TRowId> TFormMarkExport::ChosenRows() const {
  const TDataView &grid = request_.Grid;
  const TRowList &shown = grid.ShownRows();
  std::vector<TRowId> rows;
  if (request_.Scope == ExportScope::Selection) {
    for (const TRow &row : grid.SelectedRows()) rows.push_back(row.Id());
    return rows;
  }
  for (const TRow row : shown) {
    const bool isMarked = grid.View().IsMarked(row);
    if (request_.Scope == ExportScope::Marked ? isMarked : request_.Scope != ExportScope::Unmarked || !isMarked)
      rows.push_back(row.Id());
  }
  return rows;
}

std::function<void(TJob &, TFormMarkExport::TResult &)>
TFormMarkExport::Work(std::optional<TExportOptions> options) const {
  const bool hasCriteria = request_.Scope == ExportScope::Criteria;
  return [table = std::make_shared<TDataList>(request_.Grid.Table()), rows = ChosenRows(), columns = request_.Columns,
          registerRules = request_.RegisterRules, events = format_->Events(), format = format_->Format(),
          criteria = hasCriteria ? std::optional(criteria_->Criteria()) : std::nullopt,
          folder = workspace_.Campaign.ResultsFolder(), judge = UnsubscribeJudgeOf(workspace_),
          moved = NewKeysOf(workspace_.Recipients, workspace_.Folders.Blacklists),
          sent = SentTimesOf(workspace_.Campaign), options](TJob &job, TResult &result) {
    try {
      std::optional<THitIndex> hits;
      if (criteria || events.Mode != EventMode::Cells) hits.emplace(folder, judge, moved);
      std::optional<TCriteriaCheck> check;
      TDataExportEngine engine(*table, columns);
      if (criteria) {
        check.emplace(*table, *hits, *criteria, sent);
        engine.OnCriteria = [&](const TRow &row) { return check->CheckThisRow(row); };
      }
      if (events.Mode != EventMode::Cells)
        engine.Rules.RegisterCalculator(std::make_unique<TDataRuleExportEvt>(*hits, events));
      if (registerRules) registerRules(engine.Rules);
      engine.OnProgress = [&](int percent) { return job.Step(std::max(percent, 0), 100); };
      engine.OnLosses = [&](const TExportLosses &losses) {
        return AskAct(job, {.text = LossText(losses),
                            .caption = Loc("qsDialogCaptionAttention"),
                            .acts = {"qsCreate"},
                            .destroys = true})
            .has_value();
      };
      if (!options) result.Table = engine.ExportedTable(rows);
      result.IsDone =
          options ? engine.Exportation(rows, *MakeExportPlugin(*format, *options)) : result.Table.has_value();
    } catch (const EAbort &) {
      throw;
    } catch (const ETovarelle &error) {
      job.Fail(error.what());
    }
  };
}

void TFormMarkExport::Start() {
  std::optional<TExportOptions> options;
  if (format_->Format()) {
    file_->Apply(options.emplace(format_->Options()));
    if (file_->ReplacesWorkbook() &&
        !AskAct(workspace_.Ask, {.text = LocFormat("qsExportReplaceWorkbook", options->FileName),
                                 .caption = Loc("qsDialogCaptionAttention"),
                                 .acts = {"qsReplace"},
                                 .destroys = true}))
      return;
  }
  progress_->setRange(0, 100);
  progress_->setValue(0);
  ShowPage(ProgressStep);
  const auto show = [this](int64_t percent, int64_t, const std::string &, bool &) {
    progress_->setRange(0, percent < 100 ? 100 : 0); // the file may need a while to become whole
    progress_->setValue(static_cast<int>(percent));
  };
  job_ = workspace_.Jobs.Start<TResult>(Work(options),
                                        {.OnEnd = [this](TResult &result) { Ended(result); }, .OnProgress = show});
}

/// What went wrong was told: the person can choose another file.
void TFormMarkExport::Ended(TResult &result) {
  job_ = {};
  if (!result.IsDone) {
    if (!cancel_->isEnabled()) return done(Modal::Cancel);
    return ShowPage(format_->Format() ? FileStep : FormatStep);
  }
  forDatabase_ = std::move(result.Table);
  progress_->setRange(0, 100);
  progress_->setValue(100);
  cancel_->setEnabled(false);
  QTimer::singleShot(forDatabase_ ? 0 : ShowsEnd, this, [this] { done(Modal::Ok); });
}

void TFormMarkExport::Run() {
  if (ShowModal() != Modal::Ok) return;
  if (request_.Mode == MarkExportMode::Mark && request_.Remembered.GroupsByMark && request_.ShowMarked)
    return request_.ShowMarked();
  if (forDatabase_) return SQLExport(workspace_, std::move(*forDatabase_));
  if (!file_ || !file_->IsOpenedAtEnd()) return;
  TExportOptions options;
  file_->Apply(options);
  if (!BrowseUrl(options.FileName)) workspace_.Ask.Tell(LocFormat("qsNoProgramForFile", options.FileName));
}

TRememberedCriteria &CriteriaOfExports(TWorkspace &workspace) {
  struct TKept : QObject { // goes with the workspace
    using QObject::QObject;
    TRememberedCriteria Criteria;
  };
  constexpr const char *Name = "CriteriaOfExports";
  QObject &owner = workspace.Recipients;
  auto *kept = static_cast<TKept *>(owner.findChild<QObject *>(Name, Qt::FindDirectChildrenOnly));
  if (!kept) (kept = new TKept(&owner))->setObjectName(Name);
  return kept->Criteria;
}

void MarkExportPlusExecute(TWorkspace &workspace, TMarkExport request) { TFormMarkExport(workspace, request).Run(); }
