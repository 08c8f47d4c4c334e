// A list with the form of its chosen person at one of its sides, or without. Each page has a place of its own for it; that and
// how large the form is outlive the program: in "Options.Ini", section "Dest_Edit".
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
  /// `placeKey`: of the page.
  TFormDock(TWorkspace &workspace, QWidget &list, TPersonForm &form, const char *placeKey);
  void Show(FormPlace place);
  FormPlace Place() const { return place_; }
  TPersonForm &Form() const { return form_; }
  /// Where it stands, and how it goes with the list.
  QMenu *Menu() const { return menu_; }
  /// To be called when the program ends.
  void KeepState();

protected:
  void showEvent(QShowEvent *event) override;

private:
  void MakeMenu();
  QAction *Add(const char *name, const char *icon, std::function<void(bool on)> run);
  bool IsAtSide() const { return place_ == FormPlace::Left || place_ == FormPlace::Right; }
  int &Extent() { return IsAtSide() ? width_ : height_; }
  void ReadState();

  TWorkspace &workspace_;
  QWidget &list_;
  TPersonForm &form_;
  QMenu *menu_;
  const char *const placeKey_;
  FormPlace place_ = FormPlace::Hidden, kept_ = FormPlace::Hidden;
  int width_ = 0, height_ = 0;
  bool isSized_ = false; // by the person
};
