// Leads to a list in a database: first the connection, then the table, or a request of the person's own.
#pragma once
#include "exchange/sheets/ListSources.h"
#include "exchange/sql/SqlImport.h"
#include "exchange/sql/SqlPreview.h"
#include "ui/TradForm.h"

class QCheckBox;
class QComboBox;
class QLabel;
class QPlainTextEdit;
class QPushButton;
class QStackedWidget;
class QToolButton;
class TDataView;
class TSqlConnectionPage;

class TSQLConfigForm : public TTradForm {
  Q_OBJECT
public:
  explicit TSQLConfigForm(TSession &session);
  ~TSQLConfigForm() override;
  /// None when the person gave up. Then nothing has changed, nor have the connections.
  std::optional<TSqlChoice> Run(bool offersRefresh = true);
  /// The same for a list that is fetched again and again, beginning with what it is fetched by now.
  std::optional<TSqlChoice> Edit(const TAutoUpdateListInfos &saved);

private:
  QWidget *MakeImportPage();
  QWidget *MakeButtons();
  void ShowPage(int page);
  void Next();
  void Connect();
  void ShowPreview(const std::string &request);
  bool MayRun(const std::string &request);
  void CountRows();
  void Update();

  TSession &session_;
  TSqlConnections connections_;
  TSqlSettings settings_; // those that are connected
  TJobHandle preview_, counting_;
  bool hasPreview_ = false, isLooking_ = false;
  std::vector<std::string> columns_; // of the preview
  std::string seen_;                 // the request of the preview
  bool isChosen_ = false;            // when the preview is there without a fault
  std::optional<TAutoUpdateListInfos> saved_;
  bool isForeign_ = false; // the saved request is somebody else's
  QStackedWidget *pages_;
  TSqlConnectionPage *connection_;
  QComboBox *tables_;
  QPlainTextEdit *request_;
  QToolButton *edit_, *refresh_;
  TDataView *rows_;
  QLabel *error_, *count_;
  QCheckBox *synchro_;
  QPushButton *previous_, *next_;
};

void AddSqlSource(TListSources &sources, TSession &session, TSqlImports &imports);
/// The recipients of the open campaign will be fetched from another place, or fill other columns.
void EditRecipientsUpdate(TSession &session, TSqlImports &imports);
/// The same for a file of the blacklists folder.
void EditListUpdate(TSession &session, TSqlImports &imports, const std::string &path);
