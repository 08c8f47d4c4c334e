// The commands on contacts, as actions for the menus, tool bar and keys of the contact manager. They are called by the names
// of their components, which are those of their texts too.
#pragma once
#include "crm/ContactList.h"
#include "exchange/sheets/ListSources.h"
#include <QObject>
#include <functional>
#include <set>

class QAction;
class QMenu;
class QWidget;
class TContactPanel;
class TContactsGrid;
class TWorkspace;
enum class ContactChoice;

class TContactCommands : public QObject {
  Q_OBJECT
public:
  /// The actions belong to the window, which gives them their texts.
  TContactCommands(QWidget &window, TWorkspace &workspace, TCRM &crm, TCrmGroups &groups, TContactList &contacts,
                   TContactsGrid &grid, TContactPanel &panel);

  /// One more command. It begins when the click has come to its end and what was typed is stored.
  QAction *Add(const char *name, const char *icon, std::function<void()> run);
  QAction *Action(const char *name) const;
  /// A new menu of these commands; null makes a line.
  QMenu *Menu(const char *name, const char *icon, const std::vector<const char *> &commands);
  QMenu *ImportMenu();
  /// Menus and buttons offer what can be done now.
  void Update() const;

  void EmptyCell();
  void Export();

  bool ShowsMarked = false; // the marked contacts alone

signals:
  /// A command has come to its end.
  void Done();
  /// Contacts came or went, were marked, or others are to be shown.
  void RowsChanged();
  /// The chosen one may have other values, or be another.
  void ContactChanged();
  void GroupsChanged();

private:
  void AddContactCommands();
  void AddMarkCommands();
  void AddGreetingCommands();
  void Insert(bool copies);
  /// Takes a step back, or makes it again.
  void Return(std::optional<TContactHistory::TTouched> (TContactHistory::*way)(TCRM &));
  void Delete(const std::vector<TRow> &rows, bool areMarked);
  void ChangeGroups(const std::vector<TRow> &rows);
  void SetGreetings(const std::vector<TRow> &rows);
  void Import(RecipientSource source);
  std::vector<TRow> Chosen(ContactChoice choice) const;
  bool TakeNews();
  void ExportFile(ContactChoice choice);
  void AskAboutMoved();

  QWidget &window_;
  TWorkspace &workspace_;
  TCRM &crm_;
  TCrmGroups &groups_;
  TContactList &contacts_;
  TContactsGrid &grid_;
  TContactPanel &panel_;
  std::set<int64_t> moved_; // contacts with another address, until the person was asked about them
};
