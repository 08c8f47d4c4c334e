// The contents of one reference: their names, their order on the left, and the text of the chosen one.
#pragma once
#include "ui/TradForm.h"
#include <string>

class QAction;
class TContentList;
class TContentTabs;
class TWorkspace;

class TFEditRefTextSUB : public TTradForm {
  Q_OBJECT
public:
  /// Begins with this content, or with the first one.
  TFEditRefTextSUB(TWorkspace &workspace, const std::string &reference, const std::string &content = "");
  TContentTabs &Tabs() const { return *tabs_; }

private:
  QAction *AddCommand(const char *name, const char *icon, QKeySequence key, void (TFEditRefTextSUB::*run)());
  void End(bool ask);
  void accept() override;
  void reject() override;
  void LanguageChanged() override;
  void Update();
  void Choose(const std::string &content);
  void LoadPropertySelectedContent();
  /// True when the text is stored, or the person wants to lose the change.
  bool PrepareSaveContentText(bool ask);
  void Add();
  void Rename();
  void Delete();
  void DeleteAll();

  TWorkspace &workspace_;
  const std::string reference_;
  std::string content_, loadedText_; // the one that is edited, and its text as it was loaded or saved last
  TContentList *list_;
  TContentTabs *tabs_;
  QAction *add_, *rename_, *delete_, *deleteAll_;
};
