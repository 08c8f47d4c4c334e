// One field of the chosen person: its name, and a control to type the value into. What a person changes there, by
// whatever means, is told; what is shown is not.
#pragma once
#include "data/FieldDef.h"
#include <QFrame>
#include <string>

class QComboBox;
class QLabel;
class QLineEdit;
class QPlainTextEdit;
class QToolButton;

class TFieldPanel : public QFrame {
  Q_OBJECT
public:
  TFieldPanel(int field, ContentKind kind, const std::string &caption);
  const ContentKind Kind;
  int Field; // of the list; -1 once the column is gone

  void SetCaption(const std::string &caption);
  /// Shows a value as the list holds it. Of the same person as before the text stays as it was typed, with the caret,
  /// as long as it means the same.
  void ShowValue(std::string_view value, bool isSamePerson);
  /// What stands there, as the list is to hold it.
  std::string Value() const;
  /// The person has changed the text since the list's value was shown or taken.
  bool IsEdited() const { return isEdited_; }
  /// The list holds this now.
  void Taken(std::string_view value);

  void SetEditable(bool editable);
  bool IsEditable() const;
  void SetHasMenu(bool hasMenu);
  QWidget &Control() const { return *control_; }
  /// The same for all, and larger with a larger type.
  QSize sizeHint() const override;

signals:
  void Edited();
  void Entered();
  void Left();
  /// Return or Tab; with Shift to the field before.
  void StepWanted(int step);
  void EscapeWanted();
  void MenuWanted();

protected:
  bool eventFilter(QObject *control, QEvent *event) override;

private:
  QWidget *MakeControl();
  bool KeyPressed(int key, Qt::KeyboardModifiers modifiers);
  void Changed();
  void TakeKeys();
  void SetText(std::string_view value);
  void ShowGreeting(std::string_view value);

  QLabel *caption_;
  QToolButton *menu_;
  QLineEdit *line_ = nullptr;
  QPlainTextEdit *memo_ = nullptr;
  QComboBox *greetings_ = nullptr;
  QWidget *control_;
  std::string value_; // of the list
  bool isEdited_ = false, isShowing_ = false;
  bool isEditable_ = true;
  bool isCut_ = false; // only the beginning of the value is shown
};
