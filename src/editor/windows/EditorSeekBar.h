// Looks for a text in the view that is edited.
#pragma once
#include <QFrame>

class QLineEdit;
class QToolButton;
class TEditView;

class TEditorSeekBar : public QFrame {
  Q_OBJECT
public:
  TEditorSeekBar(TEditView &view, const char *field);
  /// Shows the bar with the keyboard in its field, or hides it.
  /// With the keyboard in its field, also when it is open already.
  void Open();
  /// There is a text to look for, and the view can be searched.
  bool CanSearch() const;
  void Launch() { Search(true, false); }
  void Next() { Search(false, false); }
  void Previous() { Search(false, true); }
  void Close();

protected:
  void keyPressEvent(QKeyEvent *event) override;

private:
  void Search(bool fromStart, bool backward);
  void Update();
  TEditView &view_;
  QLineEdit *text_;
  QString sought_; // empty when there was no further place: the next search begins at the top
  QToolButton *next_, *previous_;
};
