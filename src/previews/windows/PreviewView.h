// The tab of the send page on which people see their message in other mail programs.
#pragma once
#include "previews/PreviewEvents.h"
#include "shared/Loc.h"
#include <QWidget>
#include <vector>

class QLabel;
class QPushButton;
class QScrollArea;
class TCapturePanel;
class TimGauge;
class TWorkspace;

class TPreviewView : public QWidget {
  Q_OBJECT
public:
  explicit TPreviewView(TWorkspace &workspace);
  TPreviewEvents &Events() { return events_; }

signals:
  /// Something must be mended first.
  void PlaceWanted();

protected:
  void showEvent(QShowEvent *event) override;
  bool eventFilter(QObject *watched, QEvent *event) override;

private:
  void Launch(bool byButton);
  void CreateThumbs();
  void SetThumbPos();
  void ShowStatus();
  void Select(int index);
  void Move(int key);
  void Open(int index);
  int Columns() const;

  TWorkspace &workspace_;
  TPreviewEvents events_;
  QPushButton *launch_;
  QLabel *status_, *empty_;
  TimGauge *gauge_;
  QScrollArea *scroll_;
  QWidget *grid_;
  std::vector<TCapturePanel *> panels_;
  int selected_ = -1;
  TLanguageObserver language_;
};
