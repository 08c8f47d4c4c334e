// Options: after how many days an address that bounced through the routing platform is written to again, by cause.
#pragma once
#include "deliverability/lists/RoutingBounces.h"
#include "ui/dialogs/FormOptionsAffichage.h"

class QCheckBox;
class TNumberEdit;
class TWorkspace;

class TBounceCausesPage : public TOptionsPage {
  Q_OBJECT
public:
  explicit TBounceCausesPage(TWorkspace &workspace);
  void Apply() override;

private:
  QWidget *MakeCause(const TBounceCause &cause, TRoutingCauseSetting &setting);
  struct TField {
    TRoutingCauseSetting *Setting;
    QCheckBox *Active;
    TNumberEdit *Days;
  };
  const std::string file_;
  TRoutingCauseSettings settings_;
  std::vector<TField> fields_;
};
