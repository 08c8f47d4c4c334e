// Leads a list into a database: the connection, then a new table or one that is there.
#pragma once
#include "exchange/sql/SqlConnections.h"
#include "exchange/sql/SqlExport.h"
#include "session/Session.h"
#include "ui/TradForm.h"

class QComboBox;
class QLineEdit;
class QPushButton;
class QRadioButton;
class QStackedWidget;
class TSqlConnectionPage;

class TSqlExportForm : public TTradForm {
  Q_OBJECT
public:
  TSqlExportForm(TSession &session, const TDataList &list, std::vector<TRow> rows);
  ~TSqlExportForm() override;
  /// Asks and writes, and tells what came of it.
  void Run();

private:
  QWidget *MakeTablePage();
  void ShowPage(int page);
  void Next();
  void Export();
  std::string CheckNewName(const std::string &name) const;
  /// None when the person gives up.
  std::optional<std::vector<TSqlField>> AskFields(const std::vector<TSqlConnection::TColumn> &columns) const;

  TSession &session_;
  const TDataList &list_;
  const std::vector<TRow> rows_;
  TSqlConnections connections_;
  QStackedWidget *pages_;
  TSqlConnectionPage *connection_;
  QRadioButton *isNew_, *isThere_;
  QLineEdit *name_;
  QComboBox *tables_;
  QPushButton *previous_, *next_;
};

void SQLExport(TSession &session, const TDataList &list, std::vector<TRow> rows);
