// Options: where campaigns, archives and the other work of people lie.
#pragma once
#include "shared/Folders.h"
#include "ui/dialogs/FormOptionsAffichage.h"
#include <vector>

class QLineEdit;
class TWorkspace;

class TFoldersOptionsPage : public TOptionsPage {
  Q_OBJECT
public:
  explicit TFoldersOptionsPage(TWorkspace &workspace);
  bool Check() override;
  void Apply() override;

private:
  struct TField {
    std::string TFolders::*folder;
    QLineEdit *edit;
  };
  TWorkspace &workspace_;
  std::vector<TField> fields_;
};
