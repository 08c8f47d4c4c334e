// Shows a page of the online service above up to three buttons, and tells which of them was pressed: why the account
// doesn't allow something, or what people should know before they send. The page may name, order, hide and re-target
// the buttons; what each of them means is decided here.
#pragma once
#include "ui/TradForm.h"
#include "ui/web/IE4WebBrowser.h"
#include <array>

class QCheckBox;
class QPushButton;

/// One mode of the dialog: keys of the button texts, none for a hidden one.
struct TServicePageMode {
  int Number = 0;
  std::string Address = {};
  std::array<std::string, 3> Buttons = {}; // go on, cancel, abort
  std::string NoMoreText = {};             // of the box, none without
  /// What the page may read besides "p1" to "p5".
  std::vector<std::pair<std::string, std::string>> Properties = {};
};

class TfShowTracking : public TTradForm {
  Q_OBJECT
public:
  explicit TfShowTracking(const TServicePageMode &mode);
  bool IsNoMoreTicked() const;
  TIE4WebBrowser &Browser() const { return *browser_; }

  // What the page may do with a button: "ok", "cancel" or "abort"
  bool BtnLabel(const std::string &button, const std::string &text, bool localise);
  bool BtnPosFromLeft(const std::string &button, int position);
  bool BtnAction(const std::string &button, const std::string &address);
  bool BtnVisible(const std::string &button, bool visible);

private:
  struct TButton {
    QPushButton *widget = nullptr;
    std::string action; // an address that it opens instead of closing the dialog
    int position = 0;
  };
  TButton *Find(const std::string &name);
  void AddMethods(const TServicePageMode &mode);
  void BtnClick(const TButton &button, int result);
  void CalcButtonsPos();

  const int mode_;
  std::array<TButton, 3> buttons_;
  TIE4WebBrowser *browser_;
  QCheckBox *noMore_;
  QWidget *row_;
};

class TWorkspace;
/// The mode for the open campaign and account.
TServicePageMode ServicePageMode(const TWorkspace &workspace, int number, const std::string &address);
/// 1 to 3: the button. With the box of mode 3 ticked and the send to go on, tracking is off here and in new campaigns.
int ShowTrackingForm(TWorkspace &workspace, int number, const std::string &address = "");
