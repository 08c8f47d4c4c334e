/*
 * Pictures the forms for database import and export in nine numbered steps, after making a table
 * of three rows on a server. The connection is stored between the first and second picture, so the
 * forms that follow can find it. The last three pictures show column pairs built from lists in
 * memory.
 */
#include "support/Gallery.h"
#include "data/ColumnPairs.h"
#include "exchange/sheets/windows/FormAddDests.h"
#include "exchange/sql/DatabaseServer.h"
#include "exchange/sql/windows/SQLConfigForm.h"
#include "exchange/sql/windows/SqlExportForm.h"
#include <QCheckBox>
#include <QComboBox>
#include <QPushButton>
#include <QRadioButton>
#include <QToolButton>

namespace {

void Next(QWidget &form) {
  auto &next = *form.findChild<QPushButton *>("BtnNext");
  next.click();
  // A step counts as done when both buttons are enabled, so the next picture shows the page that
  // was reached.
  WaitUntil([&] { return next.isEnabled() && form.findChild<QPushButton *>("btnPrev")->isEnabled(); }, 5000);
}

} // namespace

int main(int argc, char **argv) {
  const TDatabaseServer server;
  server.Run("CREATE TABLE shop.customers (id INT PRIMARY KEY, email VARCHAR(60), prenom VARCHAR(30), inscrit DATE, "
             "achats DECIMAL(9,2), actif BIT)");
  server.Run("INSERT INTO shop.customers VALUES (1,'zoe@exemple.com','Zoé','2024-03-05',120.5,1),"
             "(2,'jose@exemple.com','José','2025-11-21',9,0),(3,'ute@exemple.com','Ute',NULL,NULL,1)");
  return MakeGallery(argc, argv, [&](TWindowWorkspace &windows, const QString &folder, const std::string &) {
    TWorkspace &workspace = windows.workspace;
    {
      // The block destroys this form before a connection is stored, so its picture shows the state
      // without one.
      TSQLConfigForm first(workspace);
      first.show();
      Save(first, folder + "1-first.png");
    }
    TSqlConnections connections(workspace.Folders.ApplicationData());
    connections.Put(server.Settings());
    connections.Save();
    TSQLConfigForm import(workspace);
    import.show();
    Save(import, folder + "2-connection.png");
    Next(import);
    Save(import, folder + "3-table.png");
    import.findChild<QToolButton *>("BtnRequestEdit")->click();
    Save(import, folder + "4-query.png");

    TDataList list;
    list.LoadFromText("Email;Prénom;Achats\nzoe@exemple.com;Zoé;3\n", {.Separator = ';'});
    TSqlExportForm form(workspace, list);
    form.show();
    Next(form);
    Save(form, folder + "5-new-table.png");
    form.findChild<QRadioButton *>("rbExistingDatabase")->click();
    Save(form, folder + "6-old-table.png");

    // Repeats the six column names of shop.customers, so the pairs need no query.
    TDataList table;
    table.LoadFromText("id;email;prenom;inscrit;achats;actif\n1;;;;;\n", {.Separator = ';'});
    // The receiving side comes first: the table when exporting, the list when refreshing.
    TColumnPairs exported(table, list), refreshed(list, table);
    // A new table has no columns yet, so AddAllCols has only the three of the list to go by.
    const TDataList none;
    TColumnPairs made(none, list);
    made.AddAllCols();
    TFormAddDests exports(exported, Pairing::Export), refreshes(refreshed, Pairing::Refresh),
        creates(made, Pairing::NewTable);
    exports.Emphasize(1);
    exports.show();
    Save(exports, folder + "7-export-pairs.png");
    refreshes.show();
    Save(refreshes, folder + "8-refresh-pairs.png");
    creates.show();
    Save(creates, folder + "9-new-table-pairs.png");
  });
}
