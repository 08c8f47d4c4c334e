// What the recipients page shows while the list is empty: how to fill it.
#pragma once
#include <QWidget>

class QPushButton;

class TEmptyList : public QWidget {
  Q_OBJECT
public:
  TEmptyList();
  /// A file hangs over the page.
  void SetDropping(bool dropping);

signals:
  void ImportWanted();
  void SourceWanted();
  void PasteWanted();
  void InsertWanted();

protected:
  void paintEvent(QPaintEvent *event) override;

private:
  QWidget *card_;
  bool dropping_ = false;
};
