/*
 * Makes the contact manager's commands as named actions on the window and carries them out on the
 * contact list, the grid and the panel. A click first ends the cell edit, then posts the command,
 * which runs when the grid has refused nothing and the panel could save. Each command works on the
 * store through the list or the history and then emits a signal that says how much of the view is
 * out of date: rows, contact or groups. The panel is emptied before steps that may delete or merge
 * the contact it holds. Contacts whose address has changed gather in a set until one posted
 * question takes them all.
 */
#include "crm/windows/ContactCommands.h"
#include "crm/ContactExport.h"
#include "crm/GreetingCodes.h"
#include "crm/GroupRule.h"
#include "crm/windows/ContactImports.h"
#include "crm/windows/ContactPanel.h"
#include "crm/windows/ContactsGrid.h"
#include "crm/windows/ExportForm.h"
#include "crm/windows/GroupTreeForm.h"
#include "deliverability/Blacklists.h"
#include "exchange/lists/windows/MarkExport.h"
#include "recipients/Recipients.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "shared/SheetFormulas.h"
#include "ui/ClipboardOwner.h"
#include "ui/Icons.h"
#include "ui/Language.h"
#include "ui/Named.h"
#include "ui/PageKeys.h"
#include "ui/PostCommand.h"
#include "ui/Windows.h"
#include "ui/grids/MarkCommands.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"
#include <QAction>
#include <QApplication>
#include <QClipboard>
#include <QMenu>
#include <string>
#include <utility>

TContactCommands::TContactCommands(QWidget &window, TWorkspace &workspace, TCRM &crm, TCrmGroups &groups,
                                   TContactList &contacts, TContactsGrid &grid, TContactPanel &panel)
    : QObject(&window), window_(window), workspace_(workspace), crm_(crm), groups_(groups), contacts_(contacts),
      grid_(grid), panel_(panel) {
  // The actions are made here so that Menu and Update, which find them by name, can be called as
  // soon as the constructor has returned.
  AddContactCommands();
  AddMarkCommands();
  AddGreetingCommands();
  // Asking is posted instead of done on the spot, so the change that raised it can finish first.
  // If contacts 4 and 7 both change before the question runs, the set holds both and one question
  // covers them.
  contacts_.OnOtherAddress = [this](int64_t id) {
    moved_.insert(id);
    PostCommand(this, "moved", [this] { AskAboutMoved(); });
  };
}

// The action is a child of the window, which is what lets Action find it by name later. An empty
// icon name gives an action without a picture.
QAction *TContactCommands::Add(const char *name, const char *icon, std::function<void()> run) {
  const auto action = Named<QAction>(name, *icon ? Icon(icon) : QIcon(), "", &window_);
  window_.addAction(action);
  connect(action, &QAction::triggered, this, [this, run = std::move(run)] {
    // The edit has to end before the command is posted: the text still in the cell editor is then
    // in the grid when IsRefused is asked.
    grid_.EndEdit(true);
    PostCommand(this, "command", [this, run] {
      // A refused cell stops the command before the panel is even asked to save, and a panel that
      // can't save stops it too. Done goes out in either case, so whoever waits for the end of a
      // command hears of it.
      if (!grid_.IsRefused() && panel_.Save()) run();
      emit Done();
    });
  });
  return action;
}

// Searches the window's children at every depth and gives null for a name that nobody has added.
QAction *TContactCommands::Action(const char *name) const { return window_.findChild<QAction *>(name); }

QMenu *TContactCommands::Menu(const char *name, const char *icon, const std::vector<const char *> &commands) {
  const auto menu = Named<QMenu>(name, &window_);
  menu->setIcon(Icon(icon));
  // The commands must have been added before the menu is built, as the menu takes the same action
  // objects and makes none of its own. One action can so stand in several menus and is enabled or
  // disabled in all of them at once.
  for (const char *command : commands)
    if (command) menu->addAction(Action(command));
    else menu->addSeparator();
  return menu;
}

void TContactCommands::AddContactCommands() {
  Add("AcUndo", "arrow-u-up-left", [this] { Return(&TContactHistory::Undo); })->setShortcuts(QKeySequence::Undo);
  Add("AcRedo", "arrow-u-up-right", [this] { Return(&TContactHistory::Redo); })->setShortcuts(RedoKeys());
  Add("AcInsert", "user-plus", [this] { Insert(false); })->setShortcut(Qt::Key_Insert);
  Add("AcDuplicateContact", "copy-simple", [this] { Insert(true); })->setShortcut(Qt::CTRL | Qt::Key_D);
  Add("AcRemoveSelected", "trash", [this] { Delete(grid_.SelectedRows(), false); });
  Add("AcChangeGroupSelectedContact", "users-three", [this] { ChangeGroups(grid_.SelectedRows()); });
  // Without a selected column nothing is put on the clipboard, and what was there stays.
  Add("AcCopy", "copy", [this] {
    if (const TCol *col = grid_.GetSelectedCol())
      QApplication::clipboard()->setText(
          QString::fromStdString(AsTextInSheets(grid_.GetCurrentRow().GetField(col->Field))));
  });
  // A clipboard that doesn't answer counts as empty text, and empty text is not pasted. The group
  // cell is left out because membership is set through ChangeGroups and not typed as text.
  Add("AcPaste", "clipboard", [this] {
    const TCol *col = grid_.GetSelectedCol();
    const std::string text = ClipboardAnswers() ? QApplication::clipboard()->text().toStdString() : "";
    if (col && !text.empty() && grid_.FieldOf(*col) != ContactField::Group) // a picture, say, empties no cell
      grid_.SetCellText(*col, grid_.GetSelectedRow(), std::string(WithoutTextMark(text)));
    emit ContactChanged();
  });
  // Both actions were added to the window by Add. Moving them to the grid with a shortcut context
  // of the grid and its children leaves copy and paste in other fields to those fields. Their
  // parent is still the window, so Action goes on finding them.
  for (const auto &[name, key] : {std::pair("AcCopy", QKeySequence::Copy), {"AcPaste", QKeySequence::Paste}}) {
    QAction *action = Action(name);
    window_.removeAction(action); // the keys are the fields' own outside the grid
    action->setShortcut(key);
    action->setShortcutContext(Qt::WidgetWithChildrenShortcut);
    grid_.addAction(action);
  }
  // The place is a function and not a number, because it has to be worked out from the selection
  // at the moment of the click. The lambdas don't check the range; Update disables the steps that
  // would lead past the first or last row.
  const auto go = [this](const char *name, const char *icon, std::function<int()> place) {
    Add(name, icon, [this, place] { grid_.SetSelectedRow(place()); });
  };
  go("AcFirst", "arrow-line-up", [] { return 0; });
  go("AcPrevious", "arrow-up", [this] { return grid_.GetSelectedRow() - 1; });
  go("AcNext", "arrow-down", [this] { return grid_.GetSelectedRow() + 1; });
  go("AcLast", "arrow-line-down", [this] { return grid_.GetRowCount() - 1; });
}

void TContactCommands::AddMarkCommands() {
  // Wraps each marking command so that RowsChanged follows it. A new command that changes marks
  // belongs in here, or the view and the counts wouldn't hear of it.
  const auto mark = [this](const char *name, const char *icon, std::function<void()> run) {
    Add(name, icon, [this, run] {
      run();
      emit RowsChanged();
    });
  };
  mark("AcMarkAll", "check-square", [this] { MarkAll(grid_, true, RowsToMark::All); });
  mark("AcMarkNone", "square", [this] { MarkAll(grid_, false, RowsToMark::All); });
  mark("AcMarkSelection", "selection", [this] { MarkSelection(grid_, OtherMarks::Go); });
  mark("AcInvertMarks", "selection-inverse", [this] { InvertMarks(grid_, RowsToMark::All); });
  Add("AcRemoveMarked", "trash", [this] { Delete(grid_.View().MarkedRows(), true); });
  Add("AcChangeGroupMarkedContact", "users-three", [this] { ChangeGroups(grid_.View().MarkedRows()); });
  // Both commands only set the switch and emit RowsChanged; choosing the rows to show is left to
  // whoever listens.
  const auto show = [this](const char *name, bool marked) {
    Add(name, marked ? "eye" : "users", [this, marked] {
      ShowsMarked = marked;
      emit RowsChanged();
    });
  };
  show("AcShowMarkedContact", true);
  show("AcShowAllContact", false);
}

void TContactCommands::AddGreetingCommands() {
  Add("AcGreetingSelected", "selection", [this] { SetGreetings(grid_.SelectedRows()); });
  Add("AcGreetingMarked", "check-square", [this] { SetGreetings(grid_.View().MarkedRows()); });
  // All means the rows that the grid shows now, not the whole table. They are copied into a list
  // first, the form that SetGreetings takes.
  Add("AcGreetingAll", "users", [this] {
    std::vector<TRow> rows;
    for (const TRow row : grid_.ShownRows()) rows.push_back(row);
    SetGreetings(rows);
  });
}

// The menu starts empty because its actions are made in the loop and not looked up. Call it once
// for a window: a second call would add a second set of actions with the same names.
QMenu *TContactCommands::ImportMenu() {
  QMenu *menu = Menu("AcImportMenu", "download-simple", {});
  for (const auto &[name, icon, source] : {std::tuple("AcSrcCampaign", "paper-plane-tilt", RecipientSource::Campaign),
                                           {"AcSrcText", "file-csv", RecipientSource::Text},
                                           {"AcSrcDb", "database", RecipientSource::Database},
                                           {"AcSrcContacts", "address-book", RecipientSource::WindowsContacts},
                                           {"AcSrcSQL", "file-sql", RecipientSource::Sql},
                                           {"AcSrcArchive", "archive", RecipientSource::Archive},
                                           {"AcSrcMailingLists", "cloud-arrow-down", RecipientSource::MailingLists}}) {
    QAction *action = Add(name, icon, [this, source = source] { Import(source); });
    // Decided once, when the menu is built. Update doesn't touch these actions.
    action->setEnabled(TContactImports(workspace_, crm_, groups_).CanChoose(source));
    menu->addAction(action);
  }
  return menu;
}

// Marked and all count the whole table, place and shown count in the grid. Take 10 contacts with 3
// marked, the marked ones alone on show and the first of them selected: place is 0 and shown is 3,
// so AcNext is on (0 < 2), AcPrevious is off, and AcMarkAll is on (3 < 10).
void TContactCommands::Update() const {
  const int marked = contacts_.Table.GetFlagCount(RowFlag::Marked), all = contacts_.Table.GetCount(),
            place = grid_.GetSelectedRow(), shown = grid_.GetRowCount();
  // A place of -1 means that no row is selected. Equal first and last rows mean that the selection
  // covers a single one, which duplicating and stepping need.
  const bool isOne = place >= 0 && grid_.GetFirstRow() == grid_.GetLastRow();
  // Each name must belong to an action under the window by now, as the result of the search is
  // used directly. AcExportMenu and AcShowSeekBar aren't made in this class, so the window has to
  // provide them before the first Update.
  const auto enable = [this](bool enabled, std::initializer_list<const char *> names) {
    for (const char *name : names) Action(name)->setEnabled(enabled);
  };
  enable(crm_.History()->CanUndo(), {"AcUndo"});
  enable(crm_.History()->CanRedo(), {"AcRedo"});
  enable(place >= 0, {"AcRemoveSelected", "AcChangeGroupSelectedContact", "AcMarkSelection", "AcGreetingSelected"});
  enable(isOne, {"AcDuplicateContact"});
  enable(marked > 0,
         {"AcRemoveMarked", "AcChangeGroupMarkedContact", "AcShowMarkedContact", "AcMarkNone", "AcGreetingMarked"});
  enable(all > 0, {"AcInvertMarks", "AcExportMenu"});
  enable(ShowsMarked, {"AcShowAllContact"});
  enable(marked < all, {"AcMarkAll"});
  enable(shown > 0, {"AcGreetingAll", "AcShowSeekBar"});
  enable(isOne && place > 0, {"AcFirst", "AcPrevious"});
  enable(isOne && place < shown - 1, {"AcNext", "AcLast"});
  enable(grid_.GetSelectMode() == SelectMode::Cell && place >= 0, {"AcCopy", "AcPaste"});
}

// On contacts

void TContactCommands::Return(std::optional<TContactHistory::TTouched> (TContactHistory::*way)(TCRM &)) {
  // The way is a pointer to Undo or Redo, so both share the same follow-up. An empty result means
  // that the step wasn't taken; the reason is then in LastError.
  const auto touched = (crm_.History()->*way)(crm_);
  if (!touched) {
    workspace_.Ask.Tell(crm_.LastError(), Picture::Stopped);
    return emit ContactChanged(); // by others
  }
  panel_.Show({}); // its contact may be gone
  const auto changed = [&](const char *table) { return touched->Tables.contains(table); };
  // A step that touched groups or campaigns ends here: the tree is rebuilt first, so that
  // listeners of GroupsChanged read the new one, and no row is selected.
  if (changed("GROUPE") || changed("CAMPAGNE")) { // all rows may name them
    groups_.CreateGroupTree();
    return emit GroupsChanged();
  }
  const std::vector<TRow> rows = contacts_.Follow(touched->Contacts);
  // The view of marked contacts is given up as soon as one contact that came back isn't marked,
  // since it would stay out of sight. With no rows at all the condition holds and the view stays
  // as it was.
  ShowsMarked &= std::ranges::all_of(rows, [](const TRow &row) { return row.GetFlag(RowFlag::Marked); });
  emit RowsChanged();
  // The index is a place among the rows on show, so it is asked for after RowsChanged has let
  // listeners bring the grid up to date.
  if (!rows.empty()) grid_.SetSelectedRow(grid_.getRowIndex(rows.front()));
  emit ContactChanged();
}

void TContactCommands::Insert(bool copies) {
  const TRow current = grid_.GetCurrentRow();
  // The new contact is placed by the current row's index in the table, not in the grid, which may
  // be sorted or filtered; -1 stands for no current row. Copying without a current row hands over
  // an empty row and so gives an empty contact.
  const TRow added = contacts_.Insert(current ? contacts_.Table.IndexOf(current) : -1, copies ? current : TRow());
  if (!added) return crm_.TellError("qsCRMAddContactError");
  // While the marked contacts alone are shown, an unmarked new one would be invisible and couldn't
  // be selected below. The mark must therefore be set before UpdateRows.
  if (ShowsMarked) added.SetFlag(RowFlag::Marked, true);
  grid_.UpdateRows();
  grid_.SetSelectedRow(grid_.getRowIndex(added));
  // Puts the cursor in the address cell, ready for typing. Where the grid has no such column the
  // selected column stays.
  if (const TCol *email = grid_.getColByField(static_cast<int>(ContactField::Email))) grid_.SetSelectedCol(*email);
  grid_.setFocus();
  emit ContactChanged();
  emit RowsChanged();
}

void TContactCommands::Delete(const std::vector<TRow> &rows, bool areMarked) {
  if (rows.empty()) return;
  const bool isOne = rows.size() == 1;
  // The text keys are put together from these parts. Three marked contacts give
  // "qsCRMRemoveMarkedContactMsgP" and "qsCRMRemoveMarkedContactTitleP"; one selected contact
  // gives "qsCRMRemoveSelectedContactTitleS". Renaming a text means looking here, as a search for
  // the whole key finds nothing.
  const std::string which = std::string(areMarked ? "qsCRMRemoveMarkedContact" : "qsCRMRemoveSelectedContact"),
                    number = isOne ? "S" : "P";
  const std::string count = NumberText(std::ssize(rows)),
                    forGood = contacts_.WouldGoForGood(rows) ? "\n\n" + Loc("qsCRMForGood") : "";
  const TAct act =
      AskAct(workspace_.Ask, {.text = isOne ? LocFormat("qsCRMRemoveContactMsg", TContactList::NameOf(rows[0]))
                                            : LocFormat(which + "MsgP", count) + forGood,
                              .caption = Loc(which + "Title" + number),
                              .acts = {"qsdestroy"},
                              .destroys = true});
  if (!act) return;
  // Remembered before the rows go. If rows 8 and 9 of 10 are deleted, place is 8 and 8 rows are
  // left, so row 7 gets selected. When nothing is left the result is -1, no row.
  const int place = grid_.GetFirstRow();
  // Emptied before the deletion, so that the panel doesn't hold on to a contact that is about to
  // go.
  panel_.Show({});
  if (!contacts_.Delete(rows)) crm_.TellError(which + "MsgError" + number);
  if (!forGood.empty()) crm_.History()->HasJustEnded(); // the person knows
  grid_.UpdateRows();
  grid_.SetSelectedRow(std::min(place, grid_.GetRowCount() - 1));
  emit ContactChanged();
  emit RowsChanged();
}

void TContactCommands::ChangeGroups(const std::vector<TRow> &rows) {
  if (rows.empty()) return;
  std::vector<int64_t> ids;
  for (const TRow &row : rows) ids.push_back(TContactList::IdOf(row));
  // OK without any change leaves everybody where they are.
  const std::optional<TMembership> present = groups_.MembershipOfAll(ids);
  // If the contacts all have the same membership, the form starts with it and replaces it. If they
  // differ there is nothing common to show, so it starts empty and only adds.
  TGroupTreeForm form(crm_, groups_, present.value_or(TMembership()), present ? GroupMode::Replace : GroupMode::Add);
  // Nobody leaves a group that a colleague chose meanwhile. Who was in one that is deleted here comes into the one above.
  TMembership shown = present ? *present : groups_.All();
  // Adds the groups above each group to the list while walking it. If group 7 lies in 4, and 4 in
  // a top group 2, [7] grows to [7, 4, 2]. The loop goes by index because push_back may move the
  // elements, and it compares with the growing size so that added parents are visited too. It runs
  // before the form opens, as the tree can be changed there.
  for (size_t i = 0; i < shown.size(); ++i)
    if (const TGroupNode *node = groups_.GetNodeByIDGr(shown[i]); node && node->ParentId >= 0)
      shown.push_back(node->ParentId);
  const bool isConfirmed = form.Execute();
  if (isConfirmed && !contacts_.SetGroups(rows, form.Chosen(), form.Mode(), shown))
    crm_.TellError("qsCRMUpdateContactError");
  // Asked whether or not the form was confirmed, because groups edited in it stay edited when the
  // choice for the contacts is cancelled.
  if (form.HasChangedGroups()) return emit GroupsChanged();
  panel_.Refresh();      // colleagues may have changed the tree
  emit ContactChanged(); // the rows stay where they are, also when they are sorted by group
}

void TContactCommands::SetGreetings(const std::vector<TRow> &rows) {
  const TActQuestion question{.text =
                                  LocFormat("qsCalculGreetingMsg", GetGreetingLabel(Greeting::Man),
                                            GetGreetingLabel(Greeting::Woman), GetGreetingLabel(Greeting::ManOrWoman)),
                              .caption = Loc("qsCalculGreetingTitle"),
                              .acts = {"qsFillIn"}};
  // Nothing is written until the question is answered with the act; leaving it ends the command.
  if (!AskAct(workspace_.Ask, question)) return;
  if (!contacts_.SetGreetings(rows)) crm_.TellError("qsCRMUpdateContactError");
  emit ContactChanged();
}

void TContactCommands::EmptyCell() {
  const TCol *col = grid_.GetSelectedCol();
  // The same exception for the group cell as in AcPaste. Empty text is written here on purpose,
  // which pasting never does.
  if (!col || !grid_.GetCurrentRow() || grid_.FieldOf(*col) == ContactField::Group) return;
  grid_.SetCellText(*col, grid_.GetSelectedRow(), "");
}

// In and out

void TContactCommands::Import(RecipientSource source) {
  const std::vector<TNamedContacts> named = TContactImports(workspace_, crm_, groups_).Import(source);
  // Emitted even when no list came in, because the import dialogs work with the group tree and may
  // have changed it before they were cancelled.
  emit GroupsChanged();
  if (named.empty()) return;
  panel_.Show({}); // its contact may become part of another
  // The panel must be empty by now, since joining may merge the contact it showed. What the
  // joining reports as moved goes straight on to the question.
  workspace_.Blacklists.AskAboutMoved(contacts_.JoinReaddressed(named));
  emit ContactChanged();
  emit RowsChanged();
}

// Selected is a matter of the grid; the other choices go through the whole table, whatever the
// grid shows. With Unmarked the right side of the comparison is false, so exactly the rows without
// the mark pass.
std::vector<TRow> TContactCommands::Chosen(ContactChoice choice) const {
  if (choice == ContactChoice::Selected) return grid_.SelectedRows();
  std::vector<TRow> rows;
  for (const TRow row : contacts_.Table.Rows())
    if (choice == ContactChoice::All || row.GetFlag(RowFlag::Marked) == (choice == ContactChoice::Marked))
      rows.push_back(row);
  return rows;
}

/// The message has gone to a former address of some, and they are added to its list.
static bool MayGetItAgain(TWorkspace &workspace, const std::vector<TMovedPerson> &moved) {
  // Keyed by the new address: somebody whose message went to two former addresses is counted and
  // named once.
  std::set<std::string, std::less<>> reached;
  for (const auto &[former, address] : moved)
    if (workspace.Campaign.Reached.HasReceived(former)) reached.insert(address);
  if (reached.empty()) return false;
  const std::vector<std::string> names(reached.begin(), reached.end());
  return AskAct(workspace.Ask, {.text = LocFormat("qsCRMReachedBefore", static_cast<int>(names.size()), NamesOf(names)),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = {"qsCRMReachedWrite"},
                                .leave = "qsCRMReachedLeave",
                                .enterLeaves = true})
      .has_value();
}

/// Of a "no" that was said at the former address.
void TContactCommands::AskAboutMoved() {
  std::vector<TRow> rows;
  // The set is emptied as it is taken, so a contact that changes while the question is open waits
  // for the next one. Contacts deleted in the meantime have no row any more and drop out.
  for (const int64_t id : std::exchange(moved_, {}))
    if (const TRow row = contacts_.RowOf(id)) rows.push_back(row);
  crm_.Succeeds([&] { workspace_.Blacklists.AskAboutMoved(FormerAddressesOf(crm_.Database(), rows)); });
}

/// Colleagues delete and correct contacts while this window is open.
bool TContactCommands::TakeNews() {
  if (contacts_.Load()) return true;
  workspace_.Ask.Tell(crm_.LastError(), Picture::Error);
  return false;
}

void TContactCommands::Export() {
  // The contacts are loaded here so that the form shows current numbers, and once more after it
  // closes, since it may have stood open for long. If either load fails, nothing is exported.
  if (!TakeNews()) return;
  const int marked = contacts_.Table.GetFlagCount(RowFlag::Marked), all = contacts_.Table.GetCount();
  const bool isSending = workspace_.Flags.GetAppFlag(AppFlag::Sending);
  std::vector<ContactField> shown; // what somebody has hidden doesn't leave unasked
  for (int i = 0; i < grid_.GetColCount(); ++i)
    if (const TCol &col = *grid_.GetCol(i); col.GetVisible()) shown.push_back(grid_.FieldOf(col));
  // The open campaign can't take people while it is being sent. The form then gets no number of
  // recipients instead of 0, which would mean an open but empty list.
  const bool takesPeople = workspace_.Campaign.IsOpen() && !isSending;
  TDialogExportCRM form({all, static_cast<int>(grid_.SelectedRows().size()), marked, all - marked},
                        takesPeople ? std::optional(workspace_.Campaign.Recipients.GetCount()) : std::nullopt, shown);
  if (!form.Execute() || !TakeNews()) return;
  if (form.Target() == ExportTarget::OtherFormat) return ExportFile(form.Choice());
  TImportedList people;
  std::vector<TRecipients::TMoved> moved;
  {
    // The wait cursor lives as long as this block, so it is gone before the questions further
    // down.
    const TWaitCursor wait;
    const std::vector<TRow> contacts = Chosen(form.Choice());
    if (!crm_.Succeeds([&] { moved = FormerAddressesOf(crm_.Database(), contacts); }))
      return workspace_.Ask.Tell(crm_.LastError(), Picture::Error);
    people.List = RecipientsFromContacts(contacts, form.Fields(), groups_);
    people.Source = Loc("qsCRMModule");
    people.NeedsAddress = true;
  }
  TRecipients &recipients = workspace_.Recipients;
  // Stays -1 when no list was changed, for instance when the question about adding or replacing
  // was left. The steps at the end ask for more than 0 and are then skipped.
  int added = -1;
  if (form.Target() == ExportTarget::NewCampaign) {
    if (!workspace_.Campaigns.NewCampaignCommand(TCampaigns::CopiedPeople::Nobody)) return;
    added = recipients.ReplaceWith(std::move(people));
  } else if (workspace_.Campaigns.DirtyWork()) {
    const TRecipients::ImportMode mode = recipients.AddorReplaceDests(people.List.GetCount());
    workspace_.Blacklists.ShowFates(); // what has come back from a former address goes to the new one
    // A copy, because people is moved into the recipients soon after, while the list is needed
    // again for the question about blacklists.
    people.Moved = moved;
    if (mode == TRecipients::ImportMode::Complete) {
      // When the person agrees to write to the new addresses although the former ones were
      // reached, the link between them is dropped before the list is handed over.
      if (MayGetItAgain(workspace_, moved)) people.Moved.clear();
      WriteAs(recipients.List(), people.List);
      added = recipients.Complete(std::move(people));
      if (added > 0)
        workspace_.Ask.Tell(Loc("qsCRMNbAddedContact") + " " + InterfaceLocale().toString(added).toStdString());
    } else if (mode == TRecipients::ImportMode::Replace) added = recipients.ReplaceWith(std::move(people));
  }
  if (added > 0) workspace_.Blacklists.AskAboutMoved(moved);
  if (added > 0) recipients.OfferToClean();
  // Comes last, so that the saved campaign includes what the two questions before it have changed.
  // A campaign that was open already isn't saved here.
  if (added > 0 && form.Target() == ExportTarget::NewCampaign) workspace_.Campaigns.SaveCampaign();
}

void TContactCommands::ExportFile(ContactChoice choice) {
  // The file is written from the grid. With only marked rows in it, a choice of all or of the
  // unmarked would lack rows, so the full view is brought back first.
  if (ShowsMarked && (choice == ContactChoice::All || choice == ContactChoice::Unmarked)) {
    ShowsMarked = false;
    emit RowsChanged();
  }
  // Columns follow the grid's order and captions. Hidden ones stay out, and the Id stays out even
  // when it is visible.
  std::vector<TExportColumn> columns;
  for (int i = 0; i < grid_.GetColCount(); ++i)
    if (const TCol &col = *grid_.GetCol(i); col.GetVisible() && grid_.FieldOf(col) != ContactField::Id)
      columns.push_back({col.Field, col.Caption});
  TRememberedCriteria none;
  // The scope is the choice moved up by one: a choice of value 2 becomes scope 3. The two enums
  // must keep the same order, so a value added to one of them needs its counterpart in the other.
  MarkExportPlusExecute(workspace_,
                        {.Mode = MarkExportMode::Contacts,
                         .Scope = static_cast<ExportScope>(static_cast<int>(choice) + 1),
                         .Grid = grid_,
                         .Remembered = none,
                         .Columns = std::move(columns),
                         .RegisterRules = [this](TDataFieldCalculatorLibrary &rules) {
                           // Ownership of the rule passes to the library; a new one is made each
                           // time the library asks.
                           rules.RegisterCalculator(std::make_unique<TDataRuleExportGroupeCRM>(crm_, groups_));
                         }});
}
