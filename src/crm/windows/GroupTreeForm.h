// Chooses groups, and makes, renames or deletes them on the way: all of it is stored with OK and forgotten with Cancel.
#pragma once
#include "crm/Groups.h"
#include "ui/TradForm.h"
#include <optional>

class QComboBox;
class TGroupTree;

class TGroupTreeForm : public TTradForm {
  Q_OBJECT
public:
  /// With a mode, first this one, the person says whether contacts keep their other groups.
  TGroupTreeForm(TCRM &crm, TCrmGroups &groups, const TMembership &chosen, std::optional<GroupMode> mode = {});
  /// False when it was cancelled.
  bool Execute();
  const TMembership &Chosen() const { return chosen_; }
  GroupMode Mode() const;
  /// Groups were made, renamed or deleted.
  bool HasChangedGroups() const { return hasChanged_; }

private:
  TCRM &crm_;
  TCrmGroups &groups_;
  TGroupTree *tree_;
  QComboBox *mode_;
  TMembership chosen_;
  bool hasChanged_ = false;
};
