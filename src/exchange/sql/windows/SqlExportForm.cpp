/*
 * Leads a list into a database table in two steps: a connection page, then a page that chooses a
 * new table or one that is there. Next() connects and fills the second page; Export() has the
 * fields paired, makes the columns that are still needed, and writes the rows. Both end in the
 * same button, so the page shown decides which of them runs. The work on the server runs in
 * TalkToServer and captures copies and shared pointers instead of the form, so a thread that
 * answers late finds its data still there.
 */
#include "exchange/sql/windows/SqlExportForm.h"
#include "base/Errors.h"
#include "data/ColumnPairs.h"
#include "exchange/sheets/windows/FormAddDests.h"
#include "exchange/sql/SqlPreview.h"
#include "exchange/sql/SqlTables.h"
#include "exchange/sql/SqlTalk.h"
#include "exchange/sql/windows/SqlConnectionPage.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "ui/PostOnce.h"
#include "ui/grids/DataView.h"
#include <QComboBox>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QStackedWidget>
#include <QVBoxLayout>
#include <algorithm>
#include <atomic>

namespace {

// The values are indexes in pages_, so they have to follow the order in which the constructor adds
// the pages.
enum ExportPage { ServerPage, TablePage };

/// A table made from this list has some of its names in another form.
void PairShortened(TColumnPairs &pairs, SqlKind kind) {
  // Only a target column that exists and has no source yet is matched; pairs found earlier stay.
  // The comparison takes the name that ColumnNameFor makes of a field's caption for this kind of
  // server, not the caption itself, and ignores case.
  for (int pair = 0; pair < static_cast<int>(pairs.Pairs().size()); ++pair) {
    const auto [target, source] = pairs.Pairs()[static_cast<size_t>(pair)];
    if (target == TColumnPairs::New || source != TColumnPairs::Nothing) continue;
    for (const int field : pairs.Unused())
      if (EqualNoCase(ColumnNameFor(kind, pairs.Source().getFieldCaption(field)),
                      pairs.Target().getFieldCaption(target)))
        pairs.Choose(pair, field);
  }
}

} // namespace

// The widgets get their parents from the layouts they are put in. connections_ is declared before
// connection_ in the class, because the page keeps a reference to it.
TSqlExportForm::TSqlExportForm(TSession &session, TDataList list)
    : TTradForm("SqlExportForm"), session_(session), list_(std::make_shared<TDataList>(std::move(list))),
      connections_(session.Folders.ApplicationData()), pages_(new QStackedWidget),
      connection_(new TSqlConnectionPage(connections_)), isNew_(new QRadioButton), isThere_(new QRadioButton),
      name_(new QLineEdit), tables_(new QComboBox), rows_(new TDataView), previous_(new QPushButton),
      next_(new QPushButton) {
  const auto first = new QWidget;
  const auto fields = new QVBoxLayout(first);
  fields->setContentsMargins(0, 0, 0, 0);
  fields->addWidget(connection_);
  fields->addStretch();
  pages_->addWidget(first);
  pages_->addWidget(MakeTablePage());
  pages_->setMinimumWidth(520);
  const auto cancel = new QPushButton;
  cancel->setObjectName("BtnCancel");
  cancel->setAutoDefault(false);
  previous_->setObjectName("btnPrev");
  previous_->setAutoDefault(false);
  next_->setObjectName("BtnNext");
  next_->setDefault(true);
  const auto buttons = new QHBoxLayout;
  buttons->addWidget(cancel);
  buttons->addStretch();
  buttons->addWidget(previous_);
  buttons->addWidget(next_);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Page);
  column->setSpacing(Space::Group);
  column->addWidget(pages_, 1);
  column->addLayout(buttons);
  // On the table page the button means Export and doesn't depend on the connection's name, hence
  // the look at the current page.
  connect(connection_, &TSqlConnectionPage::Changed, this, [this] {
    if (pages_->currentIndex() == ServerPage) next_->setEnabled(!connection_->Settings().Name.empty());
  });
  connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
  connect(previous_, &QPushButton::clicked, this, [this] { ShowPage(ServerPage); });
  connect(next_, &QPushButton::clicked, this, [this] { PostOnce(this, "next", [this] { Next(); }); });
  TradControls();
  // The ampersand marks the access key in a Qt caption and is no part of the name. Each field is
  // named after the radio button above it.
  name_->setAccessibleName(isNew_->text().remove('&'));
  tables_->setAccessibleName(isThere_->text().remove('&'));
  connection_->setFocus();
  ShowPage(ServerPage);
}

TSqlExportForm::~TSqlExportForm() = default;

// Expects the widgets that the constructor's initializers made. The first states are set before
// the signals are connected, so building the page starts no preview.
QWidget *TSqlExportForm::MakeTablePage() {
  isNew_->setObjectName("rbNewDatabase");
  isNew_->setChecked(true);
  isThere_->setObjectName("rbExistingDatabase");
  name_->setObjectName("edNewDatabaseName");
  tables_->setObjectName("cbDatabaseTablesExport");
  tables_->setEnabled(false);
  const auto page = new QWidget;
  const auto column = new QVBoxLayout(page);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(Space::Near);
  // Here both radio buttons get the same parent, which is what makes Qt let them exclude each
  // other. One toggled signal, that of isNew_, therefore covers both directions.
  for (QWidget *widget : std::initializer_list<QWidget *>{isNew_, name_, isThere_, tables_}) column->addWidget(widget);
  rows_->setObjectName("PreviewDatabase");
  rows_->SetOptions(goColSize | goLines);
  rows_->setMinimumHeight(200);
  QSizePolicy hidden = rows_->sizePolicy();
  hidden.setRetainSizeWhenHidden(true); // the radio buttons stay where they are
  rows_->setSizePolicy(hidden);
  rows_->hide();
  column->addWidget(rows_, 1);
  connect(isNew_, &QRadioButton::toggled, this, [this](bool isNew) {
    name_->setEnabled(isNew);
    tables_->setEnabled(!isNew);
    ShowPreview();
  });
  // Qt sends activated for a choice by the person, not when the code fills the box; that is why
  // Next() calls ShowPreview itself.
  connect(tables_, &QComboBox::activated, this, &TSqlExportForm::ShowPreview);
  return page;
}

void TSqlExportForm::ShowPage(int page) {
  pages_->setCurrentIndex(page);
  previous_->setEnabled(page != ServerPage);
  next_->setText(QString::fromStdString(Loc(page == ServerPage ? "qsNextPage" : "qsExportDatabase")));
  next_->setEnabled(page != ServerPage || !connection_->Settings().Name.empty());
}

// Drop comes first: it takes the callbacks from a preview that still runs, so the rows of a table
// chosen earlier can't arrive in the grid of the present one.
void TSqlExportForm::ShowPreview() {
  preview_.Drop();
  rows_->Clear();
  rows_->setVisible(isThere_->isChecked());
  if (!isThere_->isChecked() || tables_->currentText().isEmpty()) return;
  preview_ = PreviewTable(session_.Jobs, connection_->Settings(), tables_->currentText().toStdString(), "",
                          [this](TSqlPreview &preview) {
                            // The assignment goes to the TCustomDataList part of the grid's table.
                            // The columns are then made anew, as each database table has its own.
                            static_cast<TCustomDataList &>(rows_->Table()) = preview.Rows;
                            rows_->RecreateCols();
                            // A failure is shown in the empty grid, not in a message that would
                            // interrupt the choice.
                            rows_->SetEmptyText(preview.Error);
                          });
}

// Connecting is repeated each time the person leaves the first page, so the tables belong to the
// fields as they stand now. Without tables the first page stays.
void TSqlExportForm::Next() {
  if (pages_->currentIndex() == TablePage) return Export();
  const std::optional<std::vector<std::string>> tables = connection_->ConnectAndListTables(session_.Ask);
  if (!tables) return;
  tables_->clear();
  for (const std::string &table : *tables) tables_->addItem(QString::fromStdString(table));
  isThere_->setEnabled(!tables->empty());
  ShowPreview();
  // Looks for a free name, for which tables_ must be filled already. If the default name and the
  // one ending in 1 are taken, it stops at the one ending in 2. The limit ends the search at 999
  // when names fail for another reason; Export() checks the name again.
  std::string name = Loc("qsDefaultTableName");
  for (int number = 1; !CheckNewName(name).empty() && number < 1000; ++number)
    name = Loc("qsDefaultTableName") + std::to_string(number);
  name_->setText(QString::fromStdString(name));
  ShowPage(TablePage);
  name_->setFocus();
}

/// Why the name can't be given to a table; empty when it can.
std::string TSqlExportForm::CheckNewName(const std::string &name) const {
  if (name.empty()) return Loc("qsSQLExportTableNameEmpty");
  if (!CorrectDatabaseString(name)) return Loc("qsSQLExportTableNameError");
  // Compares the name as NewTable forms it for this kind of server, since that is what the list of
  // tables would hold. MatchFixedString ignores case.
  const QString table = QString::fromStdString(NewTable(connection_->Settings().Kind(), name));
  return tables_->findText(table, Qt::MatchFixedString) >= 0 ? Loc("qsSQLExportTableNameExists") : "";
}

/// Of a new table, which has no columns yet, and of one that is there.
std::optional<TSqlExportForm::TPaired>
TSqlExportForm::AskFields(const std::vector<TSqlConnection::TColumn> &columns) const {
  std::vector<std::string> names;
  for (const TSqlConnection::TColumn &column : columns) names.push_back(column.Name);
  const TDataList table = ListOfColumns(names);
  TColumnPairs pairs(table, *list_);
  if (columns.empty()) pairs.AddAllCols();
  PairShortened(pairs, connection_->Settings().Kind());
  // The test for New has to come first: such a target is no index into columns.
  const auto isKey = [&](const TColumnPairs::TPair &pair) { // that the list has to bring
    return pair.Target != TColumnPairs::New && columns[static_cast<size_t>(pair.Target)].IsKey &&
           !columns[static_cast<size_t>(pair.Target)].IsNumbered;
  };
  // The pairs live outside the loop, so the person's choices are still there when the form returns
  // after the message. A key column that isn't numbered must have a source before the loop ends.
  for (;;) {
    TFormAddDests form(pairs, columns.empty() ? Pairing::NewTable : Pairing::Export);
    for (int pair = 0; pair < static_cast<int>(pairs.Pairs().size()); ++pair)
      if (isKey(pairs.Pairs()[static_cast<size_t>(pair)])) form.Emphasize(pair);
    if (form.ShowModal() != Modal::Ok) return std::nullopt;
    const auto lacksSource = [&](const auto &pair) { return isKey(pair) && pair.Source == TColumnPairs::Nothing; };
    if (std::none_of(pairs.Pairs().begin(), pairs.Pairs().end(), lacksSource)) break;
    ErrorMessage(Loc("qsSQLExportOrpheanKeys"));
  }
  TPaired paired;
  for (const TColumnPairs::TPair &pair : pairs.Pairs()) {
    // After the loop above, a key without a source can only be a numbered one. It goes into Fields
    // with Nothing as its source, while other columns without a source are left out.
    const bool isNumber = pair.Target != TColumnPairs::New && columns[static_cast<size_t>(pair.Target)].IsKey;
    if (pair.Source == TColumnPairs::Nothing && !isNumber) continue;
    if (pair.Target == TColumnPairs::New) paired.Added.push_back(pair.Source);
    else paired.Fields.push_back({columns[static_cast<size_t>(pair.Target)], pair.Source});
  }
  if (pairs.IsEmpty()) return std::nullopt;
  if (columns.empty()) return paired;
  // A new table has returned by now. For one that is there, the question depends on whether it has
  // a key: without one, rows may come to stand there twice.
  const bool hasKey = std::any_of(columns.begin(), columns.end(), [](const auto &column) { return column.IsKey; });
  const char *const question = hasKey ? "qsSQLConfirmExportToExistingTable" : "qsSQLDupesMayAppear";
  return ConfirmAct(session_.Ask, Loc(question), "qsExport") ? std::optional(paired) : std::nullopt;
}

/// The columns of a table, after those for more fields of the list were made; without any the table is new.
std::vector<TSqlConnection::TColumn> TSqlExportForm::Columns(const TSqlSettings &settings, const std::string &table,
                                                             bool isNew, const std::vector<int> &added) {
  // Shared with the work below, which may still run when this method has been left by an
  // exception.
  const auto columns = std::make_shared<std::vector<TSqlConnection::TColumn>>();
  session_.Ask.RunWithProgress(Loc("qsSQLConnecting"), true, [&](TProgress &progress) {
    TalkToServer(
        [=, list = list_](TSqlTalk &talk) {
          TSqlConnection &connection = talk.Connect(settings);
          // For a new table this creates it, else it adds the columns; with nothing to add it just
          // reads. The description comes afterwards and so includes what was made.
          if (!added.empty()) (isNew ? CreateNewTable : AddColumns)(connection, table, *list, added);
          *columns = DescribeTable(connection, table);
        },
        &progress);
  });
  return std::move(*columns);
}

std::optional<TSqlExportResult> TSqlExportForm::Write(const TSqlSettings &settings, const std::string &table,
                                                      const std::vector<TSqlField> &fields) {
  // The flag is set after the result is complete, and it is atomic because another thread sets it.
  // Whoever sees it true can read the whole result; an abort before that gives none.
  struct TWritten {
    TSqlExportResult Result;
    std::atomic<bool> IsThere = false;
  };
  const auto written = std::make_shared<TWritten>();
  try {
    session_.Ask.RunWithProgress(LocFormat("qsSQLWriting", table), true, [&](TProgress &progress) {
      TalkToServer(
          [=, list = list_](TSqlTalk &talk) {
            written->Result = ExportRows(talk.Connect(settings), table, fields, *list, &talk);
            written->IsThere = true;
          },
          &progress);
    });
  } catch (const EAbort &) { // what was written until then stays
  }
  return written->IsThere ? std::optional(written->Result) : std::nullopt;
}

// Whatever fails or is given up leaves the form open for another try; it closes after the report,
// even when some rows had errors.
void TSqlExportForm::Export() {
  const TSqlSettings settings = connection_->Settings();
  const bool isNew = isNew_->isChecked();
  const std::string typed = Trim(name_->text().toStdString());
  if (const std::string error = isNew ? CheckNewName(typed) : ""; !error.empty()) return ErrorMessage(error);
  const std::string table = isNew ? NewTable(settings.Kind(), typed) : tables_->currentText().toStdString();
  try {
    std::vector<TSqlConnection::TColumn> columns;
    // For a new table the columns stay empty, and that is how AskFields tells the two cases apart.
    if (!isNew) columns = Columns(settings, table, false, {});
    std::optional<TPaired> paired = AskFields(columns);
    if (!paired) return;
    connection_->SaveAll(); // from now on the database holds something of this person
    if (!paired->Added.empty()) {
      columns = Columns(settings, table, isNew, paired->Added);
      // With 5 columns of which 2 were added, first is 3: column 3 gets Added[0] and column 4 gets
      // Added[1]. The minimum keeps the unsigned difference from wrapping round when fewer columns
      // come back than were added.
      const size_t first = columns.size() - std::min(columns.size(), paired->Added.size()); // they stand at the end
      for (size_t i = first; i < columns.size(); ++i) paired->Fields.push_back({columns[i], paired->Added[i - first]});
    }
    const std::optional<TSqlExportResult> result = Write(settings, table, paired->Fields);
    if (!result) return ErrorMessage(Loc("qsSQLExportInterrupted"));
    const std::string report = LocFormat("qsSQLExportReport", result->Added, result->Errors, result->Updated);
    const auto lines = [](const std::string &text) { return text.empty() ? "" : "||" + text; };
    session_.Ask.Tell(report + lines(result->Guessed) + lines(result->Refusal),
                      result->Errors ? Picture::Error : Picture::Information);
  } catch (const EAbort &) {
    return;
  } catch (const ETovarelle &error) {
    return ErrorMessage(error.what());
  }
  done(Modal::Ok);
}

// The preview's callback uses the form and its grid, and SQLExport destroys the form right after
// this, so a preview still under way must lose its callback.
void TSqlExportForm::Run() {
  ShowModal();
  preview_.Drop();
}

void SQLExport(TSession &session, TDataList list) { TSqlExportForm(session, std::move(list)).Run(); }
