// A help zone: a few sentences with a picture, which a person can close. Closing one closes all; the help
// button of the main window brings them back.
#pragma once
#include "shared/Loc.h"
#include "ui/HtmlLabel.h"
#include <QFrame>

class QToolButton;

class TDrawHintZone : public QFrame {
  Q_OBJECT
  Q_PROPERTY(QString caption READ Caption WRITE SetCaption)
public:
  explicit TDrawHintZone(QWidget *parent = nullptr);
  QString Caption() const { return text_->Caption(); }
  void SetCaption(const QString &html) { text_->SetCaption(html); }
  /// A picture of the program's family.
  void SetIcon(const std::string &name);

signals:
  void LinkClicked(const QString &anchor);

protected:
  void paintEvent(QPaintEvent *event) override;
  void changeEvent(QEvent *event) override;

private:
  void DrawPicture();
  void NameClose();
  QLabel *picture_;
  THtmlLabel *text_;
  QToolButton *close_;
  std::string icon_ = "lightbulb";
  TLanguageObserver language_;
};
