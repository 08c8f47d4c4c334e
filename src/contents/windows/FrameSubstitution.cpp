/*
 * Shows a campaign's conditional texts in three linked lists: references, the contents of the
 * chosen reference, and the rules of the chosen content. Data flows one way: Refresh fills the
 * references, ShowContents sets current_ and fills the contents, ShowRules fills the rules and the
 * sentence, and Update sets the state of the actions and the name box. Commands are QActions
 * registered with a condition for when they may run, and their work is posted. Changes of the
 * contents or of the campaign come back as signals that start the chain from Refresh. Actions must
 * be made before the widgets, which look them up by name.
 */
#include "contents/windows/FrameSubstitution.h"
#include "contents/ConditionalContents.h"
#include "contents/windows/AddOptionSUB.h"
#include "contents/windows/ContentList.h"
#include "contents/windows/EditRefTextSUB.h"
#include "contents/windows/NameBox.h"
#include "contents/windows/NoContents.h"
#include "contents/windows/RuleGrid.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/PostOnce.h"
#include "ui/ToolRow.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"
#include <QAction>
#include <QLabel>
#include <QListWidget>
#include <QMenu>
#include <QSignalBlocker>
#include <QSplitter>
#include <QStackedWidget>
#include <QToolButton>
#include <QVBoxLayout>

// The three Make...Actions calls come before the connections and MakeLists, because Action() finds
// just what has been added by then.
TFrameSubstitution::TFrameSubstitution(TWorkspace &workspace)
    : workspace_(workspace), references_(new QListWidget), contents_(new TContentList("LBContenu")),
      rules_(new TRuleGrid), sentence_(new QLabel), name_(new TNameBox("chat-circle-text")),
      pages_(new QStackedWidget) {
  setObjectName("FrameSubstitution");
  MakeReferenceActions();
  MakeContentActions();
  MakeRuleActions();
  const auto none = new TNoContents;
  connect(none, &TNoContents::NewWanted, this, &TFrameSubstitution::TextForSomeWanted);
  connect(none, &TNoContents::EmptyWanted, Action("AcAddItem"), &QAction::trigger);
  // The order counts: Refresh shows page 0 when there are no references and page 1 otherwise.
  pages_->addWidget(none);
  pages_->addWidget(MakeLists());
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->addWidget(pages_);

  connect(references_, &QListWidget::itemSelectionChanged, this, &TFrameSubstitution::ShowContents);
  connect(references_, &QListWidget::itemDoubleClicked, Action("AcEditItem"), &QAction::trigger);
  connect(contents_, &QListWidget::itemSelectionChanged, this, &TFrameSubstitution::ShowRules);
  connect(contents_, &QListWidget::itemDoubleClicked, Action("AcEditItem"), &QAction::trigger);
  connect(rules_, &TRuleGrid::Selected, this, &TFrameSubstitution::Update);
  // The grid's wishes trigger the same actions as the buttons and menus, so each command is
  // written once.
  for (const auto &[signal, action] : {std::pair(&TRuleGrid::AddWanted, "AcAddRule"),
                                       {&TRuleGrid::EditWanted, "AcEditRule"},
                                       {&TRuleGrid::DeleteWanted, "AcRemoveSelectedRule"},
                                       {&TRuleGrid::JoinWanted, "AcInvertJointureRule"}})
    connect(rules_, signal, Action(action), &QAction::trigger);
  // The commands needn't redraw the lists for a change that is announced here; Refresh reads
  // everything again from the workspace.
  connect(&workspace.Contents, &TConditionalContents::Changed, this, &TFrameSubstitution::Refresh);
  connect(&workspace.Campaign, &TCampaign::Opened, this, &TFrameSubstitution::Refresh);
  const auto texts = new TFormTexts(this, "FrameSubstitution");
  texts->OnLanguageChange = [this] { Refresh(); };
  texts->Fill();
  Refresh();
}

// Commands

/// Runs from the event loop, since it may open dialogs, and never twice at once.
void TFrameSubstitution::Work(const std::string &name, std::function<void()> run) {
  PostOnce(this, name, std::move(run));
}

// An action with a place gets a shortcut that works while that widget has the focus, and an entry
// in its context menu. Without a place it is reached just through a button or menu. The condition
// is kept beside the action and asked again at each Update.
QAction *TFrameSubstitution::Add(const char *name, const char *icon, std::function<void()> run,
                                 std::function<bool()> can, QWidget *place, QKeySequence key) {
  const auto action = new QAction(Icon(icon), "", this);
  action->setObjectName(name);
  connect(action, &QAction::triggered, this, [this, name, run = std::move(run)] { Work(name, run); });
  if (place) {
    action->setShortcut(key);
    action->setShortcutContext(Qt::WidgetShortcut);
    place->addAction(action);
  }
  actions_.emplace_back(action, std::move(can));
  return action;
}

// The name must be one given to Add; for another the result is null, and the callers use it
// unchecked.
QAction *TFrameSubstitution::Action(const char *name) const { return findChild<QAction *>(name); }

// current_ is empty when no reference or more than one is chosen, so this is false then too.
bool TFrameSubstitution::HasContent() const { return !current_.empty() && !contents_->Selected().empty(); }

void TFrameSubstitution::MakeReferenceActions() {
  TConditionalContents &all = workspace_.Contents;
  const auto always = [] { return true; };
  const auto hasReference = [this] { return !SelectedReferences().empty(); };
  // Editing and inserting need exactly one reference. EditItem takes the first of the selection
  // and the placeholder uses current_, which is empty for several.
  const auto hasOne = [this] { return SelectedReferences().size() == 1; };
  Add(
      "AcTextForSome", "user-plus", [this] { emit TextForSomeWanted(); }, always);
  Add(
      "AcEditItem", "pencil-simple", [this] { EditItem(); }, hasOne, references_);
  // For a reference named Gift this sends {ref_Gift}; the frame doesn't insert it itself.
  Add(
      "AcInsertItem", "arrow-square-in", [this] { emit InsertWanted("{ref_" + current_ + "}"); }, hasOne, references_);
  Add(
      "AcAddItem", "plus", [this, &all] { Select(all.AddReference()); }, always, references_, Qt::Key_Insert);
  // With several chosen, the first in list order is renamed, and the selection then moves to the
  // name that comes back.
  Add(
      "AcRenameItem", "textbox", [this, &all] { Select(all.RenameReference(SelectedReferences().front())); },
      hasReference, references_, Qt::Key_F2);
  Add(
      "AcDeleteItem", "trash", [this, &all] { all.DeleteReferences(SelectedReferences()); }, hasReference, references_,
      Qt::Key_Delete);
}

void TFrameSubstitution::MakeContentActions() {
  TConditionalContents &all = workspace_.Contents;
  // The edge is 0 for the first row and 1 for the last. Of three contents, row 0 can't move up and
  // row 2 can't move down, while row 1 can do both. The inner lambda reads the row anew at each
  // Update.
  const auto isMovable = [this](int edge) {
    return [this, edge] {
      return contents_->currentRow() >= 0 && contents_->currentRow() != (edge ? contents_->count() - 1 : 0);
    };
  };
  const auto move = [this, &all](bool up) {
    return [this, &all, up] { all.MoveContent(current_, contents_->Selected(), up); };
  };
  Add("AcMoveUpContent", "arrow-up", move(true), isMovable(0), contents_, Qt::ALT | Qt::Key_Up);
  Add("AcMoveDownContent", "arrow-down", move(false), isMovable(1), contents_, Qt::ALT | Qt::Key_Down);
  // A click toggles the check mark by itself; Update sets it again from the content's Inverted.
  Add(
      "AcInvertContent", "swap", [this, &all] { all.InvertContent(current_, contents_->Selected()); },
      [this] { return HasContent(); }, contents_)
      ->setCheckable(true);
}

void TFrameSubstitution::MakeRuleActions() {
  TConditionalContents &all = workspace_.Contents;
  const auto hasContent = [this] { return HasContent(); };
  const auto rule = [this] { return rules_->SelectedRule(); };
  const auto hasRules = [this] { return rules_->GetRowCount() > 0; };
  // Takes the methods that need just the reference and the content, such as deleting, opening or
  // saving rules. Both names are read when the command runs, not when it is made.
  const auto onRules = [this, &all](bool (TConditionalContents::*run)(const std::string &, const std::string &)) {
    return [this, &all, run] { (all.*run)(current_, contents_->Selected()); };
  };
  const auto moveRule = [this, &all, rule](bool up) {
    return [this, &all, rule, up] {
      // The row is read before the move, and the selection follows the rule: from row 2 upwards it
      // becomes row 1. The conditions below keep the target inside the grid.
      const int from = rule(), to = from + (up ? -1 : 1);
      all.MoveRule(current_, contents_->Selected(), size_t(from), up);
      rules_->SelectRows(to, to);
    };
  };
  Add(
      "AcAddRule", "plus", [this] { EditRule(true); }, hasContent, rules_);
  Add(
      "AcEditRule", "pencil-simple", [this] { EditRule(false); }, [rule] { return rule() >= 0; }, rules_);
  Add(
      "AcRemoveSelectedRule", "trash",
      [this, &all] {
        // Removes the selected rows from first to last in one go. The condition asks for a first
        // row of at least 0, since -1 would turn into a huge size_t.
        all.DeleteRules(current_, contents_->Selected(), size_t(rules_->GetFirstRow()), size_t(rules_->GetLastRow()));
      },
      [this] { return rules_->GetFirstRow() >= 0; }, rules_);
  Add("AcRemoveAllRule", "trash-simple", onRules(&TConditionalContents::DeleteAllRules), hasRules, rules_);
  // The first rule has none before it to be joined with, so this needs row 1 or a later one.
  Add(
      "AcInvertJointureRule", "intersect",
      [this, &all, rule] { all.ChangeRuleJointure(current_, contents_->Selected(), size_t(rule())); },
      [rule] { return rule() > 0; }, rules_)
      ->setCheckable(true);
  Add(
      "AcMoveUpRule", "arrow-up", moveRule(true), [rule] { return rule() > 0; }, rules_, Qt::ALT | Qt::Key_Up);
  Add(
      "AcMoveDownRule", "arrow-down", moveRule(false),
      [this, rule] { return rule() >= 0 && rule() < rules_->GetRowCount() - 1; }, rules_, Qt::ALT | Qt::Key_Down);
  // Rules can be opened into a content that has none yet, while saving needs at least one. Neither
  // has a place, so they are found in the rule menu.
  Add("AcOpenRule", "folder-open", onRules(&TConditionalContents::OpenRules), hasContent);
  Add("AcSaveRule", "export", onRules(&TConditionalContents::SaveRules), hasRules);
}

QToolButton *TFrameSubstitution::MenuButton(const char *name, const char *icon,
                                            const std::vector<const char *> &actions) {
  // The frame is the parent because a QToolButton doesn't take ownership of the menu it is given.
  const auto menu = new QMenu(this);
  // An empty name stands for a separator.
  for (const char *action : actions)
    if (*action) menu->addAction(Action(action));
    else menu->addSeparator();
  const auto button = new QToolButton;
  button->setObjectName(name);
  button->setIcon(Icon(icon));
  button->setMenu(menu);
  button->setPopupMode(QToolButton::InstantPopup);
  return button;
}

QWidget *TFrameSubstitution::MakeLists() {
  // The buttons take text, icon, enabled state and check mark from their action, so Update needn't
  // know them.
  const auto row = [this](const std::vector<const char *> &actions) {
    const auto made = new TToolRow;
    for (const char *action : actions) {
      const auto button = new QToolButton;
      button->setDefaultAction(Action(action));
      made->Add(button);
    }
    return made;
  };
  const auto stack = [](std::initializer_list<QWidget *> widgets) {
    const auto all = new QWidget;
    const auto column = new QVBoxLayout(all);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    for (QWidget *widget : widgets) column->addWidget(widget);
    return all;
  };
  references_->setObjectName("LVReference");
  // Several references can be chosen, for instance to delete them together; the lists below then
  // stay without a reference.
  references_->setSelectionMode(QAbstractItemView::ExtendedSelection);
  // The references run from left to right and wrap like words; Adjust lays them out again when the
  // width changes.
  references_->setFlow(QListView::LeftToRight);
  references_->setWrapping(true);
  references_->setResizeMode(QListView::Adjust);
  references_->setSpacing(2);
  references_->setFrameShape(QFrame::NoFrame);
  // Each context menu is built from the actions that Add has put on that widget, in the order they
  // were added.
  for (QWidget *list : std::initializer_list<QWidget *>{references_, contents_, rules_})
    list->setContextMenuPolicy(Qt::ActionsContextMenu);

  TToolRow *above = row({"AcTextForSome", "AcEditItem", "AcInsertItem"});
  above->setObjectName("tbSelLists");
  above->AddStretch();
  above->Add(MenuButton("TBXMenuReference", "list", {"AcAddItem", "AcRenameItem", "AcDeleteItem"}));
  TToolRow *orders = row({"AcMoveUpContent", "AcMoveDownContent"});
  TToolRow *who = row({"AcAddRule", "AcEditRule", "AcInvertJointureRule", "AcInvertContent"});
  who->setObjectName("tbxToolbar_menu");
  who->AddStretch();
  who->Add(MenuButton("TBXMenuRule", "list",
                      {"AcMoveUpRule", "AcMoveDownRule", "", "AcRemoveSelectedRule", "AcRemoveAllRule", "",
                       "AcOpenRule", "AcSaveRule"}));
  name_->setObjectName("PbReferenceName");
  name_->setContentsMargins(Space::Row, 0, Space::Row, 0);

  sentence_->setObjectName("LRuleSentence");
  // As plain text, so that characters such as < in the sentence aren't read as markup.
  sentence_->setTextFormat(Qt::PlainText);
  sentence_->setWordWrap(true);
  sentence_->setTextInteractionFlags(Qt::TextSelectableByMouse);
  sentence_->setContentsMargins(Space::Row, Space::Near, Space::Row, Space::Near);

  const auto below = new QSplitter;
  below->addWidget(stack({orders, contents_}));
  below->addWidget(stack({who, rules_, sentence_}));
  below->setSizes({300, 600});
  below->setStretchFactor(1, 1);
  below->setChildrenCollapsible(false);
  const auto all = new QSplitter(Qt::Vertical);
  all->addWidget(stack({above, references_}));
  all->addWidget(stack({name_, below}));
  all->setSizes({140, 460});
  all->setStretchFactor(1, 1);
  all->setChildrenCollapsible(false);
  return all;
}

void TFrameSubstitution::EditItem() {
  // Needs a selection, as front() of an empty list is undefined; the action's condition asks for
  // exactly one.
  const std::string name = SelectedReferences().front();
  // Opens with the content that is selected here. How the dialog ended isn't asked: FitCharset
  // runs either way.
  TFEditRefTextSUB(workspace_, name, contents_->Selected()).ShowModal();
  workspace_.Campaigns.FitCharset();
}

// Handles a new rule and a change to an existing one. The row and the name are read before the
// form opens, so the result goes to the rule it was opened for.
void TFrameSubstitution::EditRule(bool isNew) {
  const std::string name = contents_->Selected();
  const TContenu *content = workspace_.Contents.Content(current_, name);
  const int row = rules_->SelectedRule();
  // Checked again because the command is posted: the selection may have changed since the click.
  if (!content || (!isNew && row < 0)) return;
  // A null rule means that the form begins a new one.
  TFAddOptionSUB form(workspace_.Contents, current_, name, isNew ? nullptr : &content->Rules[size_t(row)]);
  if (form.ShowModal() != Modal::Ok) return;
  if (!isNew) return workspace_.Contents.SetRule(current_, name, size_t(row), form.Rule());
  workspace_.Contents.AddRule(current_, name, form.Rule());
  // The new rule is selected as the last row, counted after the rule was added.
  rules_->SelectRows(rules_->GetRowCount() - 1, rules_->GetRowCount() - 1);
}

// What is shown

void TFrameSubstitution::showEvent(QShowEvent *event) {
  QWidget::showEvent(event);
  Refresh(); // columns may have gone meanwhile
}

// The names come in list order, not in the order in which they were clicked.
std::vector<std::string> TFrameSubstitution::SelectedReferences() const {
  std::vector<std::string> names;
  for (int i = 0; i < references_->count(); ++i)
    if (references_->item(i)->isSelected()) names.push_back(references_->item(i)->text().toStdString());
  return names;
}

// Ignores case. If no name matches, the selection and the focus stay where they are. A match
// replaces the whole selection, and the change of selection then shows its contents.
void TFrameSubstitution::Select(const std::string &reference) {
  for (int i = 0; i < references_->count(); ++i)
    if (EqualNoCase(references_->item(i)->text().toStdString(), reference)) {
      references_->setCurrentRow(i, QItemSelectionModel::ClearAndSelect);
      references_->setFocus();
    }
}

/// Keeps what is chosen; in the place of one that is gone the next one is.
void TFrameSubstitution::Refresh() {
  const std::vector<const TReference *> all = workspace_.Contents.Listed();
  // Selection and row are read before the list is cleared, which would lose both.
  const std::vector<std::string> selected = SelectedReferences();
  const int row = references_->currentRow();
  {
    // Without the blocker, clearing and refilling would run ShowContents on half-filled lists. It
    // is called once at the end instead.
    const QSignalBlocker quiet(references_);
    references_->clear();
    for (const TReference *reference : all) {
      const auto item =
          new QListWidgetItem(Icon("chat-circle-text", Tone::Accent), QString::fromStdString(reference->Name));
      references_->addItem(item);
      const bool wasSelected = std::ranges::find(selected, reference->Name) != selected.end();
      // Select adds to the selection without clearing it, so several chosen references survive.
      // The comparison above is exact: a renamed reference isn't found again by its old name.
      if (wasSelected) references_->setCurrentItem(item, QItemSelectionModel::Select);
    }
    // If none of the chosen names is left, the old row number decides. With row 1 of four deleted,
    // row 1 is now the next reference; with row 3 deleted, clamp(3, 0, 2) gives the new last one.
    // At the first filling, -1 becomes 0. The check for an empty list also keeps clamp's upper
    // bound from falling below its lower one.
    if (SelectedReferences().empty() && !all.empty())
      references_->setCurrentRow(std::clamp(row, 0, int(all.size()) - 1), QItemSelectionModel::ClearAndSelect);
  }
  pages_->setCurrentIndex(all.empty() ? 0 : 1);
  ShowContents();
}

void TFrameSubstitution::ShowContents() {
  const std::vector<std::string> selected = SelectedReferences();
  // Only a single chosen reference has its contents shown; otherwise current_ is empty, which also
  // turns off the commands that rest on HasContent.
  current_ = selected.size() == 1 ? selected.front() : "";
  contents_->Show(workspace_.Contents.References().GetReferenceWithName(current_), workspace_.Campaign.RuleCaptions());
  ShowRules();
}

// The sentence appears for two or more rules, or for one rule in an inverted content. Without a
// content the label is hidden and emptied.
void TFrameSubstitution::ShowRules() {
  const TContenu *content = workspace_.Contents.Content(current_, contents_->Selected());
  rules_->Show(content, workspace_.Campaign.RuleCaptions());
  // One rule stands there as a sentence already.
  sentence_->setVisible(content && (content->Rules.size() > 1 || (content->Inverted && !content->Rules.empty())));
  sentence_->setText(content ? QString::fromStdString(SentenceOf(*content)) : QString());
  Update();
}

void TFrameSubstitution::Update() {
  // Asks the conditions after the lists have been filled, since they read the current rows and
  // selections.
  for (const auto &[action, can] : actions_) action->setEnabled(can());
  const TContenu *content = workspace_.Contents.Content(current_, contents_->Selected());
  // setChecked doesn't emit triggered, so showing the state doesn't run the command.
  Action("AcInvertContent")->setChecked(content && content->Inverted);
  const int rule = rules_->SelectedRule();
  // Row 0 has no join, and a row beyond the content's rules counts as none. The button then gets
  // its general caption and no check mark; otherwise it reads as AND or OR.
  const bool hasJoin = content && rule > 0 && size_t(rule) < content->Rules.size(),
             isAnd = hasJoin && content->Rules[size_t(rule)].And;
  QAction *join = Action("AcInvertJointureRule");
  join->setChecked(isAnd);
  join->setText(QString::fromStdString(Loc(!hasJoin ? "qsSUBButtonJointureCaption"
                                           : isAnd  ? "qsSUBButtonANDCaption"
                                                    : "qsSUBButtonORCaption")));

  const TReference *reference = workspace_.Contents.References().GetReferenceWithName(current_);
  // With no reference or several chosen, the name box is emptied.
  if (!reference) return name_->Show({});
  int invalid = 0;
  const std::vector<std::string> captions = workspace_.Campaign.RuleCaptions();
  // Counts over all contents of the reference, not just the selected one: two invalid rules in one
  // content and one in another give 3. The captions passed along are what the rules are checked
  // against.
  for (const TContenu &each : reference->Contents) invalid += each.GetCountInvalidRuleOfContent(captions);
  std::vector<TNameBox::TPart> parts{{QString::fromStdString(reference->Name)}};
  // The error part is added from one invalid rule on; 1 takes the singular text, 3 the plural.
  if (invalid > 0)
    parts.push_back({QString::fromStdString(std::to_string(invalid) + " " +
                                            Loc(invalid == 1 ? "qsSUBCountErrorRule" : "qsSUBCountErrorRules")),
                     TNameBox::Look::Error});
  name_->Show(std::move(parts));
}
