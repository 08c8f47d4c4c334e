// The fields of a named connection, and the names of all.
#pragma once
#include "exchange/sql/SqlConnections.h"
#include <QWidget>

class QComboBox;
class QLineEdit;
class QPushButton;
class QToolButton;

class TSqlConnectionPage : public QWidget {
  Q_OBJECT
public:
  explicit TSqlConnectionPage(TSqlConnections &connections);
  /// As the fields stand.
  TSqlSettings Settings() const;
  /// The fields become those of the connection.
  void Keep();
  void Choose(const std::string &name) { ShowNames(name); }
  /// To be called when the window has closed, however it did: the connections are there the next time.
  void SaveAll();

  /// Connects with the fields as they stand and gives the tables. None when that failed: then the person knows why.
  std::optional<std::vector<std::string>> ConnectAndListTables(TAsk &ask);

protected:
  void showEvent(QShowEvent *) override { EnableControls(); } // the window's texts are there

signals:
  void Changed();

private:
  QComboBox *List(const char *name);
  void BeginFirst();
  void Add();
  void Delete();
  void ShowNames(const std::string &chosen);
  void ShowConnection();
  void EnableControls();

  TSqlConnections &connections_;
  QComboBox *names_, *driver_, *server_, *database_, *login_, *user_;
  QLineEdit *password_;
  QToolButton *add_, *delete_;
  std::string shown_; // the connection in the fields
};
