// A list with the form of its chosen person at one of its sides, or without. The place is the page's own; how large the
// form is outlives the program: in "Options.Ini", section "Dest_Edit".
#pragma once
#include <QSplitter>

class QAction;
class QMenu;
class TPersonForm;
class TWorkspace;

enum class FormPlace { Hidden = 0, Left = 1, Right = 2, Top = 3, Bottom = 4 };

class TFormDock : public QSplitter {
  Q_OBJECT
public:
  TFormDock(TWorkspace &workspace, QWidget &list, TPersonForm &form);
  void Show(FormPlace place);
  FormPlace Place() const { return place_; }
  TPersonForm &Form() const { return form_; }
  /// Where it stands, and how it goes with the list.
  QMenu *Menu() const { return menu_; }
  /// To be called when the program ends.
  void KeepSize();

private:
  void MakeMenu();
  QAction *Add(const char *name, const char *icon, std::function<void(bool on)> run);
  bool IsAtSide() const { return place_ == FormPlace::Left || place_ == FormPlace::Right; }
  int &Extent() { return IsAtSide() ? width_ : height_; }
  void ReadSize();

  TWorkspace &workspace_;
  QWidget &list_;
  TPersonForm &form_;
  QMenu *menu_;
  FormPlace place_ = FormPlace::Hidden;
  int width_ = 0, height_ = 0;
  bool isSized_ = false; // by the person
};
