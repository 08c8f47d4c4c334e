// Leads a list into a database: the connection, then a new table or one that is there.
#pragma once
#include "exchange/sql/SqlConnections.h"
#include "exchange/sql/SqlExport.h"
#include "session/Session.h"
#include "ui/TradForm.h"
#include <memory>

class QComboBox;
class QLineEdit;
class QPushButton;
class QRadioButton;
class QStackedWidget;
class TDataView;
class TSqlConnectionPage;

class TSqlExportForm : public TTradForm {
  Q_OBJECT
public:
  TSqlExportForm(TSession &session, TDataList list);
  ~TSqlExportForm() override;
  /// Asks and writes, and tells what came of it.
  void Run();

private:
  struct TPaired {
    std::vector<TSqlField> Fields;
    std::vector<int> Added; // fields of the list that get new columns
  };
  QWidget *MakeTablePage();
  void ShowPage(int page);
  /// What stands in the table that the rows are to go to.
  void ShowPreview();
  void Next();
  void Export();
  std::string CheckNewName(const std::string &name) const;
  std::vector<TSqlConnection::TColumn> Columns(const TSqlSettings &settings, const std::string &table, bool isNew,
                                               const std::vector<int> &added);
  /// None when it ended without the server's answer.
  std::optional<TSqlExportResult> Write(const TSqlSettings &settings, const std::string &table,
                                        const std::vector<TSqlField> &fields);
  /// None when the person gives up.
  std::optional<TPaired> AskFields(const std::vector<TSqlConnection::TColumn> &columns) const;

  TSession &session_;
  const std::shared_ptr<const TDataList> list_; // shared with a thread that waits for a silent server
  TSqlConnections connections_;
  QStackedWidget *pages_;
  TSqlConnectionPage *connection_;
  QRadioButton *isNew_, *isThere_;
  QLineEdit *name_;
  QComboBox *tables_;
  TDataView *rows_;
  TJobHandle preview_;
  QPushButton *previous_, *next_;
};

/// All rows of the list.
void SQLExport(TSession &session, TDataList list);
