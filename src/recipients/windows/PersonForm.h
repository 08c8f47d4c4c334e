// The chosen person of a list, field by field: what is typed here stands in the list at once, an address when its field
// is left. The form knows the row and the column of each text that it shows, whatever happens to the list around them,
// and lets go of those that are gone.
//
// It follows the person at most 25 times a second: holding an arrow key down in the list stays as fast as without it.
#pragma once
#include "data/CustomDataList.h"
#include "recipients/RecipientColumns.h"
#include <QFrame>

class QAction;
class QMenu;
class QTimer;
class QToolButton;
class QVBoxLayout;
class TFieldPanel;
class TFieldPanels;
class TRecipientsGrid;
class TRecipientsView;
class TWorkspace;

class TPersonForm : public QFrame, private TTableListener {
  Q_OBJECT
public:
  /// Beside results only the fields that people add for notes of their own can be changed.
  TPersonForm(TWorkspace &workspace, TRecipientsView &view, bool forResults);
  ~TPersonForm() override;
  TFieldPanels &Fields() const { return *fields_; }
  /// Commands on the person, for the pop-up menu.
  void AddPersonActions(const std::vector<QAction *> &actions);
  /// Above the fields.
  void AddBar(QWidget &bar);
  /// Fields and columns keep the same order.
  void Synchronise(bool on);
  /// What waits for a pause is shown now.
  void Refresh();
  /// Smaller it is of no use.
  QSize minimumSizeHint() const override;

signals:
  void CloseWanted();
  /// Another person, or other values; no row without one.
  void Shown(const TRow &row);
  /// The person has changed the list.
  void Edited();

protected:
  void showEvent(QShowEvent *event) override;
  void hideEvent(QHideEvent *event) override;

private:
  void ColumnsChanged(const std::vector<int> &origins) override;
  void RowsChanged() override { Later(); }
  void RowChanged(const TRow &) override { Later(); }
  void Later();

  // Fields
  void ConnectGrid();
  void TakeColumns();
  TFieldPanel *MakePanel(int field);
  void MoveColumn(const TFieldPanel &panel);
  bool CanChange(ContentKind kind) const;

  // The person
  void ShowRow(const TRow &row);
  void Leave();
  void Store(TFieldPanel &panel);
  void StoreAll();
  void AskForPerson();
  void AddPerson(const TRow &behind);
  void Step(TFieldPanel &panel, int step);
  void GoToColumn(const TFieldPanel &panel);

  // Menus
  QToolButton *MenuButton(const char *name, const char *icon, void (TPersonForm::*fill)(QMenu &));
  void FillAddMenu(QMenu &menu);
  void FillDeleteMenu(QMenu &menu);
  void AddField(ContentKind kind);
  void ShowFieldMenu(TFieldPanel &panel);
  void ShowMenu();

  TWorkspace &workspace_;
  TRecipients &recipients_;
  TRecipientColumns columns_;
  TRecipientsGrid &grid_;
  const bool forResults_;
  TFieldPanels *fields_;
  QVBoxLayout *column_;
  QTimer *timer_;
  std::vector<QAction *> personActions_;
  TRow row_, new_; // the new one has been made here
  bool areColumnsOld_ = true, isSynchronised_ = true;
};
