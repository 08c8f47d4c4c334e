// A row of tool buttons. Where there is no room for all texts, the buttons show their pictures alone, the last ones
// first and those of one choice together; the text is then their tool tip, unless the owner gives them another one.
#pragma once
#include <QFrame>
#include <functional>
#include <vector>

class QAction;
class QHBoxLayout;
class QMenu;
class QToolButton;

class TToolRow : public QFrame {
  Q_OBJECT
public:
  explicit TToolRow(QWidget *parent = nullptr);
  /// Gives the button the look of the row.
  void Add(QToolButton *button);
  /// A new button; a click calls `run`.
  QToolButton *Add(const char *name, const char *icon, std::function<void()> run = {});
  /// A new one that opens the menu and has its picture.
  QToolButton *Add(const char *name, QMenu *menu);
  /// A new one for the command.
  void Add(QAction *command);
  void AddSpace();
  /// What follows stands at the right.
  void AddStretch();
  QSize minimumSizeHint() const override;

protected:
  void resizeEvent(QResizeEvent *event) override;
  bool event(QEvent *event) override;

private:
  int WidthWithTexts(size_t texts) const;
  void Arrange();
  QHBoxLayout *row_;
  std::vector<QToolButton *> buttons_;
  std::vector<QString> tips_; // that the row gave them
};
