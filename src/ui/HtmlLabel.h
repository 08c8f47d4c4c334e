// A label whose text is the small HTML of the language table (see RichText.h); its row is "<label>.Caption".
// A click on "<link>...</link>" or "<a href=...>" emits linkActivated with the anchor.
#pragma once
#include "ui/RichText.h"
#include <QFocusEvent>
#include <QLabel>

class THtmlLabel : public QLabel {
  Q_OBJECT
  Q_PROPERTY(QString caption READ Caption WRITE SetCaption)
public:
  explicit THtmlLabel(QWidget *parent = nullptr) : QLabel(parent) {
    setTextFormat(Qt::RichText);
    setWordWrap(true);
  }
  QString Caption() const { return caption_; }
  void SetCaption(const QString &html) {
    caption_ = html;
    setText("<div style='line-height:125%'>" + RichText(html.toStdString()) + "</div>");
    // Only a link takes the keyboard.
    setTextInteractionFlags(text().contains("<a ") ? Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard
                                                   : Qt::NoTextInteraction);
  }

protected:
  void focusInEvent(QFocusEvent *event) override { // it is seen at once where the person stands
    QLabel::focusInEvent(event);
    const bool isBack = event->reason() == Qt::BacktabFocusReason;
    if (isBack || event->reason() == Qt::TabFocusReason) focusNextPrevChild(!isBack);
  }

private:
  QString caption_;
};
