// The about box. Its web link also takes the hidden clicks of the support team.
#pragma once
#include "ui/TradForm.h"

class TAboutForm : public TTradForm {
  Q_OBJECT
public:
  /// With `showKeys` the hints tell the language keys of the texts.
  explicit TAboutForm(bool showKeys = false);

signals:
  /// Left click on the link with Ctrl (false) or Shift (true): every recipient's sent flag.
  void RazSent(bool sent);
  /// Right click with Shift: shows or hides the tools of the developers.
  void ToggleDevTools();

protected:
  bool eventFilter(QObject *object, QEvent *event) override;

private:
  void LabelWebBrixMouseDown(Qt::MouseButton button, Qt::KeyboardModifiers modifiers);
  void OpenSite();
  QObject *link_;
};
