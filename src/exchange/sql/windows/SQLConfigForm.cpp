/*
 * Leads a person through two pages, a connection and then a table or request, and returns the
 * choice. Connecting fills the table box and starts a preview and a row count as background jobs,
 * whose callbacks write into the form. The request text is accepted only when it equals the one
 * last previewed without error; otherwise it is previewed first. The functions at the end open the
 * form for a new import or for a saved automatic update, and store the result only after every
 * dialog has been confirmed.
 */
#include "exchange/sql/windows/SQLConfigForm.h"
#include "base/Errors.h"
#include "data/ColumnPairs.h"
#include "exchange/sheets/windows/FormAddDests.h"
#include "exchange/sql/RequestApproval.h"
#include "exchange/sql/SqlTables.h"
#include "exchange/sql/windows/SqlConnectionPage.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Language.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "ui/PostOnce.h"
#include "ui/TextEdit.h"
#include "ui/grids/DataView.h"
#include <QCheckBox>
#include <QComboBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <QStackedWidget>
#include <QToolButton>
#include <QVBoxLayout>
#include <algorithm>
#include <utility>

namespace {
// These are indexes into pages_, so they must follow the order in which the constructor adds the
// pages.
enum Page { ConnectPage, ImportPage };
} // namespace

TSQLConfigForm::TSQLConfigForm(TSession &session)
    : TTradForm("SQLConfigForm"), session_(session), connections_(session.Folders.ApplicationData()),
      pages_(new QStackedWidget), connection_(new TSqlConnectionPage(connections_)), tables_(new QComboBox),
      request_(new TTextEdit), edit_(new QToolButton), refresh_(new QToolButton), rows_(new TDataView),
      error_(new QLabel), count_(new QLabel), synchro_(new QCheckBox), previous_(new QPushButton),
      next_(new QPushButton) {
  const auto first = new QWidget;
  const auto fields = new QVBoxLayout(first);
  fields->setContentsMargins(0, 0, 0, 0);
  fields->addWidget(connection_);
  fields->addStretch();
  pages_->addWidget(first);
  pages_->addWidget(MakeImportPage());
  pages_->setMinimumSize(620, 400);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Page);
  column->setSpacing(Space::Group);
  column->addWidget(pages_, 1);
  column->addWidget(MakeButtons());
  connect(connection_, &TSqlConnectionPage::Changed, this, &TSQLConfigForm::Update);
  TradControls();
  connection_->setFocus();
  // Comes after both pages and the buttons are built, because ShowPage ends in Update, which reads
  // the connection page and the request text.
  ShowPage(ConnectPage);
}

TSQLConfigForm::~TSQLConfigForm() = default;

QWidget *TSQLConfigForm::MakeImportPage() {
  const auto page = new QWidget;
  const auto label = new QLabel;
  label->setObjectName("lblTables");
  label->setBuddy(tables_);
  tables_->setObjectName("cbDatabaseTables");
  edit_->setObjectName("BtnRequestEdit");
  edit_->setIcon(Icon("code-block"));
  edit_->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
  edit_->setCheckable(true);
  refresh_->setObjectName("BtnRefresh");
  refresh_->setIcon(Icon("arrow-clockwise"));
  refresh_->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
  request_->setObjectName("MemoRequest");
  request_->setTabChangesFocus(true);
  request_->setVisible(false);
  request_->setMaximumHeight(120);
  refresh_->setVisible(false);
  rows_->setObjectName("PreviewDatabase");
  rows_->SetOptions(goColSize | goLines);
  error_->setObjectName("lblError");
  count_->setObjectName("lblNbEntries");
  count_->setForegroundRole(QPalette::PlaceholderText);
  error_->setTextFormat(Qt::PlainText);
  error_->setWordWrap(true);
  synchro_->setObjectName("cbSynchro");
  const auto tables = new QHBoxLayout;
  tables->addWidget(label);
  tables->addWidget(tables_, 1);
  tables->addWidget(count_);
  tables->addWidget(edit_);
  tables->addWidget(refresh_);
  const auto column = new QVBoxLayout(page);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(Space::Row);
  column->addLayout(tables);
  column->addWidget(request_);
  column->addWidget(rows_, 1);
  column->addWidget(error_);
  column->addWidget(synchro_);
  // `activated` fires only when the person picks an entry, not when Connect fills the box or sets
  // its index. The empty request stands for the whole table and replaces the text typed so far.
  connect(tables_, &QComboBox::activated, this, [this] {
    ShowPreview("");
    CountRows();
  });
  connect(refresh_, &QToolButton::clicked, this, [this] { ShowPreview(request_->toPlainText().toStdString()); });
  connect(edit_, &QToolButton::toggled, this, [this](bool shown) {
    request_->setVisible(shown);
    refresh_->setVisible(shown);
    if (shown) request_->setFocus();
  });
  connect(request_, &QPlainTextEdit::textChanged, this, &TSQLConfigForm::Update);
  return page;
}

QWidget *TSQLConfigForm::MakeButtons() {
  const auto bar = new QWidget;
  const auto row = new QHBoxLayout(bar);
  row->setContentsMargins(0, 0, 0, 0);
  row->setSpacing(Space::Near);
  const auto cancel = new QPushButton;
  cancel->setObjectName("BtnCancel");
  previous_->setObjectName("btnPrev");
  next_->setObjectName("BtnNext");
  next_->setDefault(true);
  for (QPushButton *button : {cancel, previous_}) button->setAutoDefault(false);
  row->addWidget(cancel);
  row->addStretch();
  row->addWidget(previous_);
  row->addWidget(next_);
  connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
  connect(previous_, &QPushButton::clicked, this, [this] { ShowPage(ConnectPage); });
  connect(next_, &QPushButton::clicked, this, [this] { PostOnce(this, "next", [this] { Next(); }); });
  return bar;
}

void TSQLConfigForm::ShowPage(int page) {
  pages_->setCurrentIndex(page);
  previous_->setEnabled(page != ConnectPage);
  next_->setText(QString::fromStdString(Loc(page == ConnectPage ? "qsNextPage"
                                            : saved_            ? "qsSave"
                                                                : "qsImportDatabase")));
  Update();
}

// On the second page the button is off during a preview, for a blank request, and for a text whose
// preview has just failed. Changing one character of a failed text makes it differ from seen_, so
// the button comes back and Next can try again.
void TSQLConfigForm::Update() {
  const bool isFirst = pages_->currentIndex() == ConnectPage;
  const QString request = request_->toPlainText();
  const bool isRefused = !hasPreview_ && request.toStdString() == seen_;
  next_->setEnabled(isFirst ? !connection_->Settings().Name.empty()
                            : !isLooking_ && !isRefused && !request.trimmed().isEmpty());
}

void TSQLConfigForm::Next() {
  if (pages_->currentIndex() == ConnectPage) return Connect();
  const std::string request = request_->toPlainText().toStdString();
  if (request != seen_) { // a faulty one is shown here, where the person can mend it
    // Set before ShowPreview, which clears it again if the request may not run. The preview's
    // callback closes the dialog when it finds the flag set and no error.
    isChosen_ = true;
    return ShowPreview(request);
  }
  done(Modal::Ok);
}

void TSQLConfigForm::Connect() {
  const std::optional<std::vector<std::string>> tables = connection_->ConnectAndListTables(session_.Ask);
  if (!tables) return;
  // From here on the count, the preview and the result of Run use this copy. Going back and
  // editing the fields has no effect on them until the next successful connect.
  settings_ = connection_->Settings();
  tables_->clear();
  for (const std::string &table : *tables) tables_->addItem(QString::fromStdString(table));
  // A saved table that the server no longer lists gives -1, which becomes 0, the first table.
  if (saved_) tables_->setCurrentIndex(std::max(tables_->findText(QString::fromStdString(saved_->Table)), 0));
  ShowPage(ImportPage);
  (saved_ ? static_cast<QWidget *>(request_) : tables_)->setFocus();
  // A foreign request is shown but not run. seen_ doesn't match it, so Next or the refresh button
  // leads to ShowPreview, where MayRun asks first. saved_ is certainly set here, as only Edit
  // makes isForeign_ true.
  if (isForeign_ && !saved_->Request.empty()) {
    request_->setPlainText(QString::fromStdString(saved_->Request));
    error_->setText(QString::fromStdString(Loc("qsSQLNotRunYet")));
  } else {
    ShowPreview(saved_ ? saved_->Request : "");
  }
  CountRows();
}

/// The program's own request of a whole table may; then the text is no longer a stranger's.
bool TSQLConfigForm::MayRun(const std::string &request) {
  // The chain stops at the first false part: nothing is asked for an own request or for an empty
  // one. Once the flag has fallen it stays down, so later previews in this dialog don't ask again.
  // The `::` is needed because this method hides the free function of the same name.
  isForeign_ =
      isForeign_ && !request.empty() &&
      !::MayRun(session_.Folders.ApplicationData(),
                {.Connection = settings_.Name, .Table = saved_->Table, .Request = request, .Place = settings_.Place()},
                session_.Ask);
  return !isForeign_;
}

void TSQLConfigForm::CountRows() {
  count_->clear();
  if (tables_->currentText().isEmpty()) return;
  counting_ = CountTable(session_.Jobs, settings_, tables_->currentText().toStdString(), [this](int &count) {
    // A negative count leaves the label blank, as cleared above.
    if (count >= 0)
      count_->setText(
          QString::fromStdString(LocFormat("qsNbRecords", InterfaceLocale().toString(count).toStdString())));
  });
}

/// Without a request that of the whole table.
void TSQLConfigForm::ShowPreview(const std::string &request) {
  if (!MayRun(request)) {
    // Otherwise the wish to finish would outlast the refusal, and the next good preview would
    // close the dialog unasked.
    isChosen_ = false;
    return;
  }
  hasPreview_ = false;
  rows_->Clear();
  error_->clear();
  // Without a table there is nothing to look at. Update runs in either case, so that the button
  // reflects the cleared preview.
  isLooking_ = !tables_->currentText().isEmpty();
  Update();
  if (!isLooking_) return;
  preview_ = PreviewTable(
      session_.Jobs, settings_, tables_->currentText().toStdString(), request,
      [this](TSqlPreview &preview) {
        isLooking_ = false;
        hasPreview_ = preview.Error.empty();
        columns_ = std::move(preview.Columns);
        error_->setText(QString::fromStdString(preview.Error));
        if (preview.Request != request_->toPlainText().toStdString()) // the cursor stays
          request_->setPlainText(QString::fromStdString(preview.Request));
        static_cast<TCustomDataList &>(rows_->Table()) = preview.Rows;
        rows_->RecreateCols();
        // Read back from the editor, not taken from preview.Request, because the editor turns line
        // breaks into its own form. With "\r\n" in the request, a later comparison with
        // toPlainText would otherwise fail although nobody had typed.
        seen_ = request_->toPlainText().toStdString();
        // Needed even though setPlainText has already triggered Update through textChanged: at
        // that moment seen_ still held the former request.
        Update();
        // Taking the flag back here makes it count for one preview only.
        if (!std::exchange(isChosen_, false)) return;
        if (hasPreview_) done(Modal::Ok);
        else request_->setFocus();
      },
      saved_ ? ColumnsOf(*saved_) : std::vector<std::string>());
}

std::optional<TSqlChoice> TSQLConfigForm::Run(bool offersRefresh) {
  synchro_->setVisible(offersRefresh);
  const bool isChosen = ShowModal() == Modal::Ok;
  // The callbacks of both jobs use this form, which its callers destroy soon after Run returns, so
  // the jobs are dropped whatever the answer was.
  preview_.Drop();
  counting_.Drop();
  if (!isChosen) return std::nullopt; // who only looked into another database keeps the connection that others rely on
  connection_->SaveAll();
  return TSqlChoice{.Connection = settings_,
                    .Table = tables_->currentText().toStdString(),
                    .Request = request_->toPlainText().toStdString(),
                    .Refresh = synchro_->isChecked(),
                    .Columns = columns_};
}

std::optional<TSqlChoice> TSQLConfigForm::Edit(const TAutoUpdateListInfos &saved) {
  // saved_ and isForeign_ must be set before Run shows the dialog, since Connect, ShowPage and
  // MayRun go by them. They also make Connect begin with the saved table and request.
  saved_ = saved;
  isForeign_ = !IsApproved(session_.Folders.ApplicationData(), saved);
  if (const std::optional<TSqlSettings> settings = connections_.For(saved)) {
    connections_.Put(*settings); // as it leads to the list
    connection_->Choose(settings->Name);
  }
  synchro_->setChecked(true);
  edit_->setChecked(true);
  // Checking edit_ just above moves the focus to the request through its toggled handler, so the
  // focus is set after it.
  connection_->setFocus();
  return Run(false);
}

/// The numbers of the columns that the person wants, of those that the request gives; none when they give up.
static std::optional<std::vector<int>> AskColumns(const std::vector<std::string> &columns) {
  const TDataList source = ListOfColumns(columns), list;
  TColumnPairs pairs(list, source);
  pairs.AddAllCols();
  if (TFormAddDests(pairs, Pairing::Import).ShowModal() != Modal::Ok || pairs.IsEmpty()) return std::nullopt;
  std::vector<int> wanted;
  // Sources are column numbers from 0 in the request's order. For the columns id, email, name with
  // pairs for the last two, the result is {1, 2}. Pairs without a source are left out.
  for (const TColumnPairs::TPair &pair : pairs.Pairs())
    if (pair.Source != TColumnPairs::Nothing) wanted.push_back(pair.Source);
  return wanted;
}

static std::optional<TImportedList> ReadDatabase(const TListRequest &request, TSession &session, TSqlImports &imports) {
  const std::optional<TSqlChoice> choice = TSQLConfigForm(session).Run(request.OffersRefresh);
  if (!choice) return std::nullopt;
  std::optional<std::vector<int>> wanted;
  // Columns are asked for only when the list replaces another, and before the import, so giving up
  // here fetches nothing.
  if (request.Replaces && !(wanted = AskColumns(choice->Columns))) return std::nullopt;
  std::optional<TImportedList> imported = imports.Import(*choice);
  if (!imported || !wanted) return imported;
  // Goes from the last column down, so that a deletion doesn't shift the numbers still to be
  // checked. With {1, 2} wanted of three columns, only 0 is deleted. Mapping keeps its entry for a
  // deleted column, merely without targets, so its indexes still match the columns of the request.
  for (int field = imported->List.GetfieldCount() - 1; field >= 0; --field)
    if (std::ranges::find(*wanted, field) == wanted->end()) {
      imported->List.DeleteColumn(field);
      imported->Refresh.Mapping[static_cast<size_t>(field)].Targets.clear();
    }
  return imported;
}

void AddSqlSource(TListSources &sources, TSession &session, TSqlImports &imports) {
  // The reader holds session and imports by reference, so both must outlive `sources`.
  sources.Add(RecipientSource::Sql,
              {.Read = [&](const TListRequest &request) { return ReadDatabase(request, session, imports); },
               .OfferNow = [] { return CanImportExportSQL() ? Offer::Open : Offer::Greyed; }});
}

namespace {

// Leaves `infos` untouched when the person gives up. Approve comes after the new connection,
// table, request and place have been filled in, because it is given the whole record; storing that
// record is left to the caller.
std::optional<TSqlChoice> AskAnew(TSession &session, TSqlImports &imports, TAutoUpdateListInfos &infos) {
  std::optional<TSqlChoice> choice = TSQLConfigForm(session).Edit(infos);
  if (!choice) return std::nullopt;
  infos.Connection = choice->Connection.Name;
  infos.Table = choice->Table;
  infos.Request = choice->Request;
  infos.Place = choice->Connection.Place();
  infos.Given.clear();
  imports.Approve(infos);
  return choice;
}

} // namespace

void EditRecipientsUpdate(TSession &session, TSqlImports &imports) {
  const std::optional<size_t> table = imports.ChooseTable();
  if (!table) return;
  // A copy: the campaign's own entry changes only after both the form and the pairing of columns
  // have been confirmed.
  TAutoUpdateListInfos infos = session.Campaign.Preferences.AutoUpdate[*table];
  const std::optional<TSqlChoice> choice = AskAnew(session, imports, infos);
  if (!choice || !imports.PairColumns(infos, choice->Columns)) return;
  session.Campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.AutoUpdate[*table] = infos; });
  session.Campaign.SetDirty(true);
}

void EditListUpdate(TSession &session, TSqlImports &imports, const std::string &path) {
  std::optional<TAutoUpdateListInfos> infos = imports.AutoUpdateOf(path);
  // A path without an automatic update opens no dialog.
  if (infos && AskAnew(session, imports, *infos)) imports.SetAutoUpdate(path, *infos);
}
