// The left side of the main window: the open campaign, the buttons of the pages, and the box that shows the help zones.
#pragma once
#include <QWidget>
#include <vector>

class QButtonGroup;
class QCheckBox;
class QLabel;
class QShortcut;
class QVBoxLayout;

class TSideBar : public QWidget {
  Q_OBJECT
public:
  explicit TSideBar(QWidget *campaignButton);
  /// The index of the new button.
  int AddPage(const char *name, const char *icon);
  /// Which button stands first, second ...
  void SetOrder(const std::vector<int> &order);
  /// Marks the button of the page that is shown.
  void Select(int page);
  /// The box appears with the first zone that there is to show.
  void SetHasHintZones(bool has);
  /// Beside all pages as long as it holds. It asks nothing, and moves nothing that somebody may be about to click.
  void ShowNotice(const QString &notice);

signals:
  /// The page isn't shown before Select says so.
  void PageWanted(int page);

protected:
  bool eventFilter(QObject *receiver, QEvent *event) override;
  void paintEvent(QPaintEvent *event) override;

private:
  QVBoxLayout *buttons_;
  QButtonGroup *pages_;
  QCheckBox *hintZones_;
  QLabel *notice_;
  int selected_ = -1;
  std::vector<QShortcut *> keys_; // of the pages, in the order of their buttons
};
