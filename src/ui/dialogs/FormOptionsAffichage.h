// The options dialog: a list of pages at the left, the chosen page beside it. Who owns settings brings their page.
// A page is made when it is first looked at, so that one nobody opened changes nothing.
#pragma once
#include "ui/TradForm.h"
#include <functional>
#include <string>
#include <vector>

class QLabel;
class QListWidget;
class QStackedWidget;

/// Its focus proxy, if it has one, is the field for which people are sent to the page.
class TOptionsPage : public QWidget {
  Q_OBJECT
public:
  using QWidget::QWidget;
  /// False keeps the dialog open on this page, which has told the person why.
  virtual bool Check() { return true; }
  /// Stores what was changed; called after all pages were checked.
  virtual void Apply() = 0;
  virtual bool HasNewLanguage() const { return false; }
};

struct TOptionsEntry {
  int number;              // by which callers open it
  std::string title, icon; // language key, picture of the program's family
  std::function<TOptionsPage *()> make;
};

class TFormOptionsAffichage : public TTradForm {
  Q_OBJECT
public:
  enum : int { NewLanguage = 4 };
  TFormOptionsAffichage(const std::vector<TOptionsEntry> &entries, int number);
  /// 2 cancelled, 4 confirmed with a new interface language, else confirmed.
  int Run() { return ShowModal(); }

protected:
  void accept() override;
  void LanguageChanged() override;

private:
  void ShowPage(int index);
  std::vector<TOptionsEntry> entries_;
  std::vector<TOptionsPage *> pages_; // null until looked at
  QListWidget *list_;
  QLabel *title_;
  QStackedWidget *stack_;
};
