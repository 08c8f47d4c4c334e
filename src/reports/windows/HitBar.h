// What the form beside the results tells of the chosen person: whether the message was sent and opened, which links were
// clicked, and who unsubscribed. One line, however many links there are: the others are scrolled into view.
#pragma once
#include "data/Row.h"
#include "data/SentState.h"
#include <QScrollArea>
#include <vector>

class QToolButton;
class TRecipientsGrid;
class TWorkspace;

/// What a sent flag says, in words: a key.
const char *HintKeyOf(SentState state);

class THitBar : public QScrollArea {
  Q_OBJECT
public:
  THitBar(TWorkspace &workspace, TRecipientsGrid &grid);
  /// No row without a person.
  void ShowPerson(const TRow &row);
  /// After links or columns have changed.
  void Outdated() { areOld_ = true; }

signals:
  void LinkClicked(int linkId);

protected:
  void wheelEvent(QWheelEvent *event) override;

private:
  struct TButton {
    QToolButton *Button;
    int Field;
    int LinkId; // 0: the sent flag
    const char *Icon;
  };
  void MakeButtons();
  void Add(const std::string &caption, int linkId, const char *icon, const QString &text, const QString &hint);

  TWorkspace &workspace_;
  TRecipientsGrid &grid_;
  std::vector<TButton> buttons_;
  bool areOld_ = true;
};
