/*
 * Shows the current row of the grid as editable panels and writes what is typed into the shared
 * recipient list. Changes in the grid, the list or the columns start a short timer through Later;
 * Refresh then renews the panels if areColumnsOld_ is set, and shows the current row. row_ is the
 * person whose texts the panels hold. It may lag behind the grid until Refresh has run, so texts
 * are stored into row_ and not into the grid's row. new_ is a person who was added here and is
 * dropped again if still empty when the form leaves them.
 */
#include "recipients/windows/PersonForm.h"
#include "data/DataContents.h"
#include "recipients/ColumnRules.h"
#include "recipients/windows/FieldPanels.h"
#include "recipients/windows/RecipientsGrid.h"
#include "recipients/windows/RecipientsView.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/PostCommand.h"
#include "ui/PostOnce.h"
#include "ui/ToolRow.h"
#include "ui/grids/GridColumns.h"
#include "workspace/Workspace.h"
#include <QHideEvent>
#include <QMenu>
#include <QTimer>
#include <QToolButton>
#include <QVBoxLayout>
#include <algorithm>
#include <map>

namespace {

constexpr int Pause = 40; // milliseconds between two persons

// Qt takes a single "&" in a menu text as the sign of a shortcut letter, so "R&D" has to be passed
// as "R&&D".
QString Caption(const std::string &text) { return QString::fromStdString(text).replace('&', "&&"); }

} // namespace

// No panels are made here. areColumnsOld_ starts as true, so the first Refresh that finds the form
// visible makes them.
TPersonForm::TPersonForm(TWorkspace &workspace, TRecipientsView &view, bool forResults)
    : workspace_(workspace), recipients_(workspace.Recipients),
      columns_(workspace.Campaign, workspace.Recipients, workspace.Ask), grid_(view.Grid()), forResults_(forResults),
      fields_(new TFieldPanels), column_(new QVBoxLayout(this)), timer_(new QTimer(this)) {
  setObjectName("frm_destinataires");
  const auto close = new QToolButton;
  close->setObjectName("BtnCloseFrmDest");
  close->setIcon(Icon("x"));
  const auto bar = new TToolRow;
  bar->Add(MenuButton("cmd_add", "plus", &TPersonForm::FillAddMenu));
  bar->Add(MenuButton("cmd_delete", "minus", &TPersonForm::FillDeleteMenu));
  bar->AddStretch();
  bar->Add(close);
  column_->setContentsMargins(0, 0, 0, 0);
  column_->setSpacing(0);
  column_->addWidget(bar);
  column_->addWidget(fields_, 1);
  const auto texts = new TFormTexts(this, "frm_destinataires");
  texts->Fill();
  texts->OnLanguageChange = [this] { // greetings have other texts: all fields are made anew
    StoreAll();
    // A panel without a field fits no column, so TakeColumns removes it and makes another.
    // StoreAll has to come before, because Store skips panels whose field is negative.
    for (TFieldPanel *panel : fields_->Panels()) panel->Field = -1;
    areColumnsOld_ = true;
    Later();
  };

  timer_->setSingleShot(true);
  timer_->setInterval(Pause);
  connect(timer_, &QTimer::timeout, this, &TPersonForm::Refresh);
  connect(close, &QToolButton::clicked, this, &TPersonForm::CloseWanted);
  connect(fields_, &TFieldPanels::Moved, this, [this](TFieldPanel *panel) {
    // With an order of its own, the form can be rearranged without any effect on the columns.
    if (isSynchronised_) MoveColumn(*panel);
  });
  fields_->setContextMenuPolicy(Qt::CustomContextMenu);
  connect(fields_, &QWidget::customContextMenuRequested, this, &TPersonForm::ShowMenu);
  connect(this, &TPersonForm::Edited, &view, &TRecipientsView::RowsEdited);
  ConnectGrid();
}

// The list was given a reference to this form and must not call it once it is gone.
TPersonForm::~TPersonForm() { recipients_.List().RemoveListener(*this); }

void TPersonForm::ConnectGrid() {
  recipients_.List().AddListener(*this);
  connect(&grid_, &TCustomGrille::Selected, this, &TPersonForm::Later);
  const auto takeColumns = [this] {
    // The flag stays set until a Refresh finds the form visible. A hidden form thus misses
    // nothing, though Later does nothing for it.
    areColumnsOld_ = true;
    Later();
  };
  connect(&grid_, &TCustomGrille::ColsChanged, this, takeColumns);
  connect(&recipients_, &TRecipients::DestFileChanged, this, takeColumns);
  // An address that is still being typed isn't in the list yet. This brings it there without
  // waiting until its field is left.
  connect(&workspace_.Campaign, &TCampaign::FlushEdits, this, &TPersonForm::StoreAll);
}

void TPersonForm::AddPersonActions(const std::vector<QAction *> &actions) { personActions_ = actions; }

// Place 0 is the row of buttons. A second bar would stand above the first.
void TPersonForm::AddBar(QWidget &bar) { column_->insertWidget(1, &bar); }

QSize TPersonForm::minimumSizeHint() const {
  // The height of all that isn't fields: the row of buttons and the added bars. The fields
  // themselves count with their least size instead of their own hint.
  const int bars = QFrame::minimumSizeHint().height() - fields_->minimumSizeHint().height();
  return fields_->LeastSize() + QSize(0, bars);
}

void TPersonForm::showEvent(QShowEvent *event) {
  QFrame::showEvent(event);
  // Spontaneous events come from the window system, when a minimised window returns for example. A
  // first person is chosen only when the program itself shows the form and no row is current.
  if (!event->spontaneous() && !grid_.GetCurrentRow() && grid_.GetRowCount()) grid_.SetSelectedRow(0);
  Refresh();
}

void TPersonForm::hideEvent(QHideEvent *event) {
  QFrame::hideEvent(event);
  // Minimising the window isn't leaving: typed texts stay in the panels, and a new person who is
  // still empty isn't dropped.
  if (!event->spontaneous()) Leave();
}

// What follows the list

void TPersonForm::Later() {
  // A running timer isn't started again. While an arrow key is held, a person is thus shown about
  // every 40 ms; a restart at each step would put it off until the key is released.
  if (!timer_->isActive() && isVisible()) timer_->start();
}

void TPersonForm::Refresh() {
  // A direct call does the work of the one that waits, which would only repeat it.
  timer_->stop();
  if (!isVisible()) return;
  if (std::exchange(areColumnsOld_, false)) TakeColumns();
  ShowRow(grid_.GetCurrentRow());
}

/// Texts belong to their column, wherever it is now. With other columns altogether the people are others too.
void TPersonForm::ColumnsChanged(const std::vector<int> &origins) {
  // `origins` holds for each present column its former number, negative for a new one. With {2, 0,
  // -1} the panel of field 2 gets 0, that of field 0 gets 1, and that of field 1 has lost its
  // column and gets -1.
  const bool areOthers = std::all_of(origins.begin(), origins.end(), [](int origin) { return origin < 0; });
  // Without a row Store writes nothing, so texts of the former people can't end up with the new
  // ones.
  if (areOthers) row_ = new_ = TRow();
  for (TFieldPanel *panel : fields_->Panels()) {
    const auto now = panel->Field < 0 ? origins.end() : std::find(origins.begin(), origins.end(), panel->Field);
    panel->Field = now == origins.end() ? -1 : static_cast<int>(now - origins.begin());
  }
  areColumnsOld_ = true;
  Later();
}

bool TPersonForm::CanChange(ContentKind kind) const {
  return !forResults_ || IsUserField(kind) || kind == ContentKind::Comments;
}

TFieldPanel *TPersonForm::MakePanel(int field) {
  const ContentKind kind = recipients_.List().GetFieldContent(field);
  const auto panel = new TFieldPanel(field, kind, GetColCaption(recipients_.List(), field, {}));
  panel->SetEditable(CanChange(kind));
  panel->SetHasMenu(!forResults_ && kind != ContentKind::Email);
  connect(panel, &TFieldPanel::Edited, this, [this, panel] {
    // Without a person there is nowhere to store the first letter: the question comes first. An
    // address waits until its field is left, since half of one is of no use in the list.
    if (!row_) AskForPerson();
    else if (panel->Kind != ContentKind::Email) Store(*panel);
  });
  connect(panel, &TFieldPanel::Left, this, [this, panel] { Store(*panel); });
  connect(panel, &TFieldPanel::Entered, this, [this, panel] { GoToColumn(*panel); });
  connect(panel, &TFieldPanel::StepWanted, this, [this, panel](int step) { Step(*panel, step); });
  connect(panel, &TFieldPanel::EscapeWanted, this, [this] { grid_.setFocus(); });
  connect(panel, &TFieldPanel::MenuWanted, this, [this, panel] { ShowFieldMenu(*panel); });
  return panel;
}

/// Fields that are still there keep their texts and, unless the order is that of the columns, their places.
void TPersonForm::TakeColumns() {
  const TDataList &list = recipients_.List();
  const std::vector<int> fields = grid_.ShownFields();
  std::map<int, TFieldPanel *> present;
  // Goes through a copy, because Remove changes the list of panels.
  for (TFieldPanel *panel : std::vector(fields_->Panels())) {
    // A panel whose field is -1 is never among the shown ones and goes. So does one whose column
    // now holds another kind of content.
    const bool isShown = std::find(fields.begin(), fields.end(), panel->Field) != fields.end();
    if (isShown && list.GetFieldContent(panel->Field) == panel->Kind) present[panel->Field] = panel;
    else fields_->Remove(*panel);
  }
  const bool wasEmpty = present.empty();
  std::vector<TFieldPanel *> order;
  for (const int field : fields) {
    // For a field without a panel, the map makes a null entry here. Through the reference, the new
    // panel is entered into the map as well.
    TFieldPanel *&panel = present[field];
    if (panel) {
      panel->SetCaption(GetColCaption(list, field, {}));
    } else {
      panel = MakePanel(field);
      panel->ShowValue(row_.GetField(field), false);
      fields_->Add(*panel);
    }
    order.push_back(panel);
  }
  // In an order of its own, the form leaves the panels where they are. Only if none was left does
  // it start from the order of the columns.
  if (isSynchronised_ || wasEmpty) fields_->SetOrder(std::move(order));
  fields_->Arrange();
}

void TPersonForm::Synchronise(bool on) {
  isSynchronised_ = on;
  areColumnsOld_ = true;
  Later();
}

void TPersonForm::MoveColumn(const TFieldPanel &panel) {
  const std::vector<TFieldPanel *> &panels = fields_->Panels();
  const auto place = std::find(panels.begin(), panels.end(), &panel);
  const bool isFirst = place == panels.begin();
  TCol *col = grid_.getColByField(panel.Field);
  // The neighbour tells where the column belongs: the field before it or, for the first field, the
  // one behind it.
  const TCol *other = grid_.getColByField((isFirst ? *(place + 1) : *(place - 1))->Field);
  if (!col || !other) return;
  const int from = col->Position(), to = other->Position();
  // Both positions are those before the move, and taking the column out shifts the ones behind it
  // by one. From 1 to behind a neighbour at 4 gives 4, from 5 to behind one at 2 gives 3, from 0
  // to before one at 3 gives 2.
  grid_.MoveCol(*col, isFirst ? to - (from < to) : to + (from > to));
  workspace_.Campaign.SetDirty(true);
}

// The person

void TPersonForm::ShowRow(const TRow &row) {
  const bool isSame = row && row == row_;
  // Must come before row_ changes, since the texts in the panels are written into row_.
  if (!isSame) Leave();
  row_ = row;
  std::vector<std::string_view> values;
  row.GetFields(values);
  // A text that is being typed stays while the person is the same, or while there is none and
  // AskForPerson has yet to decide. A row with fewer values than columns shows empty fields.
  for (TFieldPanel *panel : fields_->Panels())
    if (panel->Field >= 0 && !(panel->IsEdited() && (isSame || !row)))
      panel->ShowValue(panel->Field < std::ssize(values) ? values[static_cast<size_t>(panel->Field)] : "", isSame);
  const bool isEmptyList = !recipients_.List().GetCount();
  // In an empty list the fields can be used all the same: typing there leads to the first person.
  // This needs an open campaign and doesn't hold beside results.
  fields_->widget()->setEnabled(row || (isEmptyList && workspace_.Campaign.IsOpen() && !forResults_));
  emit Shown(row);
}

/// What was typed is the former person's; one that got no value was none.
void TPersonForm::Leave() {
  // Stored before the test for emptiness; otherwise a person whose only text is still in its panel
  // would be dropped.
  StoreAll();
  if (!new_) return;
  // new_ is cleared before the list changes, so a Leave that this might set off finds nothing more
  // to drop.
  recipients_.DropIfEmpty(std::exchange(new_, TRow()));
  emit Edited(); // the page counts people
}

void TPersonForm::StoreAll() {
  for (TFieldPanel *panel : fields_->Panels()) Store(*panel);
}

void TPersonForm::Store(TFieldPanel &panel) {
  if (!panel.IsEdited() || !row_ || panel.Field < 0) return;
  recipients_.TypeInto(row_, panel.Field, panel.Value());
  // The panel gets what the row holds now and not what was typed, so that both agree.
  panel.Taken(row_.GetField(panel.Field));
  emit Edited();
}

/// Once the key has come to its end: what was typed until then counts.
void TPersonForm::AskForPerson() {
  PostOnce(this, "person", [this] {
    // A person may have come since the key was pressed. Then the texts are stored and nobody is
    // asked.
    if (row_ || recipients_.List().GetCount()) return StoreAll();
    const TActQuestion question{.text = Loc("qsAddRecipientAsNoneDeclared"),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = {"qsSendAddAddress"}};
    if (AskAct(workspace_.Ask, question)) return AddPerson({});
    // The person declined, so the typed texts belong to nobody.
    for (TFieldPanel *panel : fields_->Panels()) panel->ShowValue("", false);
  });
}

void TPersonForm::AddPerson(const TRow &behind) {
  columns_.CreateDataField(ContentKind::Email);
  const TRow row = recipients_.InsertPerson(behind);
  // row_ is still the former person here, so their last texts go to them. Without `behind` the
  // typed texts are meant for the new person, and Leave would be too early.
  if (behind) Leave();
  row_ = new_ = row; // texts that were typed without a person are hers now
  StoreAll();
  grid_.SetSelectedRow(grid_.getRowIndex(row));
  emit Edited();
  // Not left to the timer: Step moves on through the fields right after this, and they must show
  // the new person by then.
  Refresh();
}

void TPersonForm::Step(TFieldPanel &panel, int step) {
  // Stored first, so that IsEmpty sees the text just typed. A step beyond the last field adds
  // another person only if this one has a value.
  Store(panel);
  if (step > 0 && !forResults_ && row_ && !row_.IsEmpty() && fields_->IsLast(panel)) AddPerson(row_);
  fields_->Step(panel, step);
}

void TPersonForm::GoToColumn(const TFieldPanel &panel) {
  if (timer_->isActive()) Refresh(); // what is typed now is for the person chosen in the list
  const TCol *col = grid_.getColByField(panel.Field);
  if (!col || grid_.GetSelectedCol() == col) return;
  grid_.EndEdit(true);
  grid_.SetSelectedColInPlace(*col);
}

// Menus

QToolButton *TPersonForm::MenuButton(const char *name, const char *icon, void (TPersonForm::*fill)(QMenu &)) {
  const auto button = new QToolButton;
  button->setObjectName(name);
  button->setIcon(Icon(icon));
  button->setPopupMode(QToolButton::InstantPopup);
  const auto menu = new QMenu(button);
  button->setMenu(menu);
  // Filled each time it opens, because the columns that can be added or deleted change.
  connect(menu, &QMenu::aboutToShow, this, [this, menu, fill] { (this->*fill)(*menu); });
  return button;
}

void TPersonForm::FillAddMenu(QMenu &menu) {
  menu.clear();
  const auto add = [&](const std::string &text, const QIcon &icon, const std::vector<ContentKind> &kinds) {
    QAction *action = menu.addAction(icon, Caption(text));
    action->setEnabled(!kinds.empty());
    connect(action, &QAction::triggered, this, [this, kinds] {
      PostCommand(this, "field", [this, kinds] {
        for (const ContentKind kind : kinds) AddField(kind);
      });
    });
  };
  // Gathers those of address, first name and last name that are still missing. If none is, the
  // list stays empty and its entry is greyed out.
  std::vector<ContentKind> basic;
  for (const ContentKind kind :
       workspace_.Campaign.IsOpen() ? columns_.MissingContents() : std::vector<ContentKind>()) {
    if (kind == ContentKind::Email || kind == ContentKind::FirstName || kind == ContentKind::LastName)
      basic.push_back(kind);
    if (CanChange(kind))
      add(IsUserField(kind) ? Loc("qsUserField") : TDataContents::NameFromContent(kind), GetPictureByContentID(kind),
          {kind});
  }
  if (forResults_) return;
  menu.addSeparator();
  add(Loc("qsDefaultFields"), {}, basic);
}

void TPersonForm::AddField(ContentKind kind) {
  const int field = columns_.AddContent(kind);
  workspace_.Campaign.SetDirty(true);
  if (IsUserField(kind)) columns_.ColumnProperties(field); // it is up to the person what it is for
  Refresh();
}

void TPersonForm::FillDeleteMenu(QMenu &menu) {
  menu.clear();
  for (const TFieldPanel *panel : fields_->Panels()) {
    if (panel->Field < 0 || panel->Kind == ContentKind::Email || !CanChange(panel->Kind)) continue; // or has just gone
    // The command keeps the caption and not the number, since columns may have moved before it
    // runs. If no column has this caption any more, nothing happens.
    const std::string caption = recipients_.List().getFieldCaption(panel->Field);
    QAction *action = menu.addAction(GetPictureByContentID(panel->Kind), Caption(caption));
    connect(action, &QAction::triggered, this, [this, caption] {
      PostCommand(this, "field", [this, caption] {
        if (const int field = recipients_.List().Fields().FindByCaption(caption); field >= 0)
          columns_.ColumnDeletion(field);
      });
    });
  }
  if (forResults_) return;
  // Counted before the separator and the last entry come in, as they are actions, too.
  const bool hasSeveral = menu.actions().size() > 1;
  menu.addSeparator();
  QAction *all = menu.addAction(QString::fromStdString(Loc("qsDeleteAllFields")));
  all->setEnabled(hasSeveral);
  connect(all, &QAction::triggered, this,
          [this] { PostCommand(this, "field", [this] { columns_.DeleteAllColumns(); }); });
}

void TPersonForm::ShowFieldMenu(TFieldPanel &panel) {
  GoToColumn(panel);
  if (panel.Field < 0) return; // its column has just gone
  const auto menu = new QMenu(this);
  // popup returns at once, so the menu has to delete itself when it closes.
  menu->setAttribute(Qt::WA_DeleteOnClose);
  const auto add = [&](const char *text, const char *icon, bool (TRecipientColumns::*run)(int)) {
    QAction *action = menu->addAction(Icon(icon), QString::fromStdString(Loc(text)));
    connect(action, &QAction::triggered, this, [this, caption = recipients_.List().getFieldCaption(panel.Field), run] {
      PostCommand(this, "field", [this, caption, run] {
        if (const int field = recipients_.List().Fields().FindByCaption(caption); field >= 0) (columns_.*run)(field);
      });
    });
  };
  add("qsFieldProperties", "pencil-simple", &TRecipientColumns::ColumnProperties);
  add("qsDeleteField", "trash", &TRecipientColumns::ColumnDeletion);
  menu->popup(QCursor::pos());
}

void TPersonForm::ShowMenu() {
  const auto menu = new QMenu(this);
  menu->setAttribute(Qt::WA_DeleteOnClose);
  for (const char *name : {"cmd_add", "cmd_delete"}) {
    const auto button = findChild<QToolButton *>(name);
    // The menus of the buttons get their entries in aboutToShow. Sent by hand, it fills them
    // before they serve as submenus. addMenu doesn't take them over, so they stay with their
    // buttons when this menu is deleted.
    emit button->menu()->aboutToShow();
    QAction *action = menu->addMenu(button->menu());
    action->setText(button->text());
    action->setIcon(button->icon());
  }
  if (!personActions_.empty()) menu->addSeparator();
  for (QAction *action : personActions_) menu->addAction(action);
  menu->popup(QCursor::pos());
}
