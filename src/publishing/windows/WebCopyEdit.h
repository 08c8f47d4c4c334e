// How a web copy is published and how the message leads to it: the text of the link with what stands around it, the site
// and its language.
#pragma once
#include "session/Session.h"
#include "ui/TradForm.h"
#include <map>

class QCheckBox;
class QComboBox;
class QFormLayout;
class QLineEdit;
class QRadioButton;
class QToolButton;

class TWebCopyEdit : public TTradForm {
  Q_OBJECT
public:
  TWebCopyEdit(TSession &session, const TWebCopyInfos &copy);
  /// True when it was confirmed; `copy` changes only then.
  static bool EditWebCopy(TSession &session, TWebCopyInfos &copy);

protected:
  void accept() override;

private:
  struct TPiece {
    TWebCopyTextItem item;
    QWidget *row = nullptr;
    QLineEdit *text = nullptr;
    QToolButton *font = nullptr;
  };
  void AddPiece(QFormLayout &form, TPiece &piece, const char *label, const char *field, const char *button);
  void ChooseFont(TWebCopyTextItem &item);
  void ShowAdvanced();
  void UpdateFTPControls(const std::string &chosen);
  TWebCopyInfos GetFromControls() const;

  TSession &session_;
  TWebCopyInfos copy_;
  TPiece before_, link_, after_;
  QLineEdit *name_;
  QCheckBox *advanced_;
  QRadioButton *php_, *asp_;
  QComboBox *sites_;
  QFormLayout *form_;
};
