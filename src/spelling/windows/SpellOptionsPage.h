// Options: the dictionaries, what is checked and corrected, and the person's own words.
#pragma once
#include "spelling/SpellSettings.h"
#include "ui/dialogs/FormOptionsAffichage.h"
#include <map>
#include <set>

class QBoxLayout;
class QCheckBox;
class QListWidget;
class QPushButton;
class QVBoxLayout;
class TSpelling;

class TSpellOptionsPage : public TOptionsPage {
  Q_OBJECT
public:
  enum : int { Number = 6 }; // of the page in the options dialog
  explicit TSpellOptionsPage(TSpelling &spelling);
  void Apply() override;

private:
  void AddDictionaries(QVBoxLayout &column);
  void AddWords(QVBoxLayout &column);
  QCheckBox *Add(const char *name, bool checked, QBoxLayout &layout, std::function<void(bool)> set);
  void ShowWords();
  void Remove();

  TSpelling &spelling_;
  TSpellSettings settings_;
  std::set<std::string> words_;
  std::map<std::string, std::string> corrections_;
  QListWidget *list_;
  QPushButton *remove_;
};
