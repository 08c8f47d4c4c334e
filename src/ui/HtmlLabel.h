// A label whose text is the small HTML of the language table (see RichText.h); its row is "<label>.Caption".
// A click on "<link>...</link>" or "<a href=...>" emits linkActivated with the anchor.
#pragma once
#include "ui/RichText.h"
#include <QLabel>

class THtmlLabel : public QLabel {
  Q_OBJECT
  Q_PROPERTY(QString caption READ Caption WRITE SetCaption)
public:
  explicit THtmlLabel(QWidget *parent = nullptr) : QLabel(parent) {
    setTextFormat(Qt::RichText);
    setWordWrap(true);
    setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
  }
  QString Caption() const { return caption_; }
  void SetCaption(const QString &html) {
    caption_ = html;
    setText("<div style='line-height:125%'>" + RichText(html.toStdString()) + "</div>");
  }

private:
  QString caption_;
};
