// The commands on the rows and columns of the recipient grid, as actions for menus, tool bar and keys. They are called
// by the names of their components, which are those of their texts too. While another page is seen they work on the
// recipients that it shows, or are disabled.
#pragma once
#include "data/KeySpec.h"
#include "recipients/RecipientColumns.h"
#include "ui/EditText.h"
#include "ui/grids/Col.h"
#include <QObject>
#include <functional>
#include <optional>
#include <string_view>

class QAction;
class QActionGroup;
class QMenu;
class QWidget;
class TRecipientsGrid;
class TRecipientsView;
class TSortMenu;
class TWorkspace;
struct TPastedRows;

class TRecipientCommands : public QObject {
  Q_OBJECT
public:
  /// The actions belong to the page, which gives them their texts.
  TRecipientCommands(QWidget &page, TWorkspace &workspace, TRecipientsView &view);

  QAction *Action(const char *name) const;
  /// A new menu of these commands; null makes a line.
  QMenu *Menu(const char *name, const char *icon, const std::vector<const char *> &actions);
  TSortMenu *SortMenu() const { return sortMenu_; }
  /// Menus and buttons offer what can be done now.
  void Update();

  // Rows
  void InsertRecipient();
  void DuplicateRecipient();
  void DeleteSelection();
  void DVDoDelete();
  void DVDoCopy();
  void DVDoCut();
  std::optional<bool> AreForCells(std::string_view text, std::string_view notes);
  void DVDoPaste();
  void Return(TRow (TRecipients::*way)());
  void OpenInOtherProgram();
  /// The chosen recipient's address is offered for tests from now on.
  void AddEmailTest();

signals:
  /// Rows came, went or got other values.
  void Edited();

private:
  /// False when no recipients are seen.
  bool ChooseView();
  TRecipientsGrid &Grid() const;
  /// With an edit command it works on rows only when no text has the cursor.
  QAction *Add(const char *name, const char *icon, std::function<void()> run, EditCommand inText = EditCommand::None);
  void SetKeyOfRows(const char *name, const QKeySequence &key);
  void AddRowCommands();
  void AddPlaceCommands();
  void AddMarkCommands();
  void AddColumnCommands();
  void AddIndexCommands();

  void DeleteChosenRows();
  void DeleteMarked();
  void PasteRecipients(std::string rows);
  void InsertRows(const TPastedRows &rows);
  std::vector<int> FieldsFromCell() const;
  std::vector<TRow> RowsFromCell(std::ptrdiff_t count) const;
  void PasteCells(const std::string &cells);
  void EmptyCell();
  void InsertColumn();
  void DeleteColumn();
  void ColumnProperties();
  void FillGreetings(const TRowList &rows);

  QWidget &page_;
  TWorkspace &workspace_;
  TRecipients &recipients_;
  TRecipientColumns columns_;
  TRecipientsView &own_, *view_; // the page's, and the one that is worked on
  TSortMenu *sortMenu_;
};
