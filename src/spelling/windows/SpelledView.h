// A view whose words are checked while the person writes: mistakes are underlined after a pause, slips of typing
// corrected. The text itself has none of it.
#pragma once
#include "spelling/SpellWalk.h"
#include <QTimer>
#include <QWidget>

class TSpelledView : public TSpellTarget {
  Q_OBJECT
public:
  /// Lives as long as the widget. `version` is the key of its name: "qsTextVersion".
  TSpelledView(TSpelling &spelling, QWidget &widget, const char *version);

  QWidget &Widget() const { return widget_; }
  const char *Version() const { return version_; }
  /// The mistake on which a pop-up menu is being opened.
  const std::optional<TSpellMistake> &Chosen() const { return chosen_; }
  virtual void ReplaceChosen(const std::string &by) = 0;

signals:
  /// Another view edits the text now.
  void Left();

protected:
  bool eventFilter(QObject *object, QEvent *event) override;
  /// Something has changed, or other words are in sight.
  void Touch() { pause_.start(); }
  /// Underlines what is in sight.
  virtual void Mark() = 0;
  /// Other words are right now.
  virtual void MarkAgain() { Touch(); }
  bool IsOn() { return spelling_.Settings().LiveSpelling; }
  bool IsShown() const { return widget_.isVisible(); }

  TSpelling &spelling_;
  std::optional<TSpellMistake> chosen_;

private:
  QWidget &widget_;
  const char *version_;
  QTimer pause_;
};
