// One contact with all its fields, its groups, and what it opened and clicked. A field is stored when the person leaves
// it: only what was changed, so that nothing else can be lost.
#pragma once
#include "crm/CampaignViews.h"
#include "crm/ContactList.h"
#include <QTabWidget>

class QComboBox;
class QFormLayout;
class QGridLayout;
class QLineEdit;
class QPlainTextEdit;
class QTreeWidget;
class TGroupTree;

class TContactPanel : public QTabWidget {
  Q_OBJECT
public:
  /// With `allCampaigns` the activities offer every campaign, else those that the contact was in.
  TContactPanel(TCRM &crm, TCrmGroups &groups, TContactList &contacts, bool allCampaigns);
  /// No row, or several chosen ones: nobody.
  void Show(const TRow &row);
  /// Stores what was typed. False when it was refused; the field then shows the old value.
  bool Save();
  /// Campaigns or groups have come or gone.
  void Refresh();
  /// Brings up the field of a column of the grid.
  void ShowField(ContactField field);
  TGroupTree &Groups() const { return *tree_; }

signals:
  void Stored();
  /// The person went to the field of this column.
  void FieldEntered(ContactField field);
  void DetailsWanted(int64_t campaign);
  /// Another has gone into the shown contact, or somebody else has deleted it.
  void RowsGone(int64_t contact);

protected:
  bool eventFilter(QObject *watched, QEvent *event) override;

private:
  void MakeFields();
  QGridLayout *AddSheet(const char *name);
  void AddField(QGridLayout &sheet, ContactField field, const char *name, int row, int column);
  QWidget *MakeActivities();
  QString TextOf(ContactField field) const;
  void SetText(ContactField field, const QString &text);
  void ShowValues(const std::optional<TCrmContact> &contact);
  bool Store(ContactField field);
  void StoreGroups();
  void ShowCampaigns();
  void ShowHits();
  void FillHits();

  TCRM &crm_;
  TCrmGroups &groups_;
  TContactList &contacts_;
  TCampaignViews campaigns_;
  const bool allCampaigns_;
  TRow row_;
  QTabWidget *sheets_;
  std::array<QWidget *, ContactFieldCount> fields_{};
  std::array<QString, ContactFieldCount> stored_;    // what the fields show of the stored contact,
  std::array<std::string, ContactFieldCount> cells_; // and its row then
  TMembership memberOf_;
  TGroupTree *tree_;
  QComboBox *campaign_;
  QTreeWidget *hits_;
  bool isShowing_ = false, isStoring_ = false, hasNewGroups_ = false;
};
