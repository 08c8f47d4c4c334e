// Goes through a text from mistake to mistake. The window of the text stays in use beside it; after changes there the
// dialog goes on with what stands there then.
#pragma once
#include "spelling/SpellWalk.h"
#include "ui/TradForm.h"

class QBoxLayout;
class QLabel;
class QLineEdit;
class QListWidget;
class QPushButton;
class TSpelledView;

class TTovarelleSpellDialog : public TTradForm {
  Q_OBJECT
public:
  /// `showOptions` opens the options for spelling; without it there is no button for them.
  TTovarelleSpellDialog(TSpelling &spelling, TSpelledView &view, std::function<void()> showOptions);
  /// Looks for the first mistake and shows itself there; without any the person is told.
  void Start();

signals:
  void Finished();

protected:
  void changeEvent(QEvent *event) override;
  bool eventFilter(QObject *object, QEvent *event) override;

private:
  QWidget *MakeFields();
  QLayout *MakeCommands();
  QLayout *MakeLastRow(std::function<void()> showOptions);
  QPushButton *Add(const char *name, QBoxLayout &layout, std::function<void()> run);
  void PromptWord();
  void ShowSuggestions(const std::vector<std::string> &found);
  void Enable(bool on);
  void PlaceBelow(const QRect &word);
  std::string By() const;

  TSpelling &spelling_;
  TSpellWalk walk_;
  QLabel *notFoundText_;
  QLineEdit *notFound_, *replaceWith_;
  QListWidget *suggestions_;
  QPushButton *undo_, *options_ = nullptr, *ignoreAll_, *ignore_, *changeAll_, *change_, *add_, *autoCorrect_;
  bool isDeactivated_ = false, hasSuggestions_ = false;
};
