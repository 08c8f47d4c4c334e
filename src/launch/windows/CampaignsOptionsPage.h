// Options: of which campaigns each start fetches results, and of which the bounces of the routing platform.
#pragma once
#include "ui/dialogs/FormOptionsAffichage.h"
#include <string>
#include <vector>

class QCheckBox;
class QVBoxLayout;
class TSelCmpFrame;
class TWorkspace;
struct TOptions;

class TCampaignsOptionsPage : public TOptionsPage {
  Q_OBJECT
public:
  enum : int { Number = 7 }; // of the page in the options dialog
  explicit TCampaignsOptionsPage(TWorkspace &workspace);
  void Apply() override;

private:
  struct TPart {
    bool TOptions::*All;
    const char *Section; // of "Options.Ini", with the chosen ones
    QCheckBox *Box;
    TSelCmpFrame *Campaigns;
    std::vector<std::string> Chosen;
  };
  void Add(const char *name, bool TOptions::*all, const char *section, bool onlyTracked, QVBoxLayout &column);
  TWorkspace &workspace_;
  std::vector<TPart> parts_;
};
