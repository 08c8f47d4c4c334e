// What a table shows while nobody is in it: a card with a title, a few words on what comes there, and the ways to fill it.
// Texts come by the name of its window: "lblEmptyTitle", "lblEmptyText" and those of the buttons.
#pragma once
#include <QAbstractItemView>
#include <QWidget>

class QAction;
class QHBoxLayout;
class QPushButton;
class QVBoxLayout;

class TEmptyCard : public QWidget {
  Q_OBJECT
public:
  explicit TEmptyCard(const char *icon);
  /// The first one is the way that most people take.
  QPushButton *AddButton(const char *name, const char *icon);
  /// A file hangs over the page.
  void SetDropping(bool dropping);

protected:
  void paintEvent(QPaintEvent *event) override;

private:
  const char *const icon_;
  QWidget *card_;
  QVBoxLayout *column_;
  QHBoxLayout *others_ = nullptr;
  bool dropping_ = false;
};

/// The same in one line, for small lists and trees: the text is seen while the view has no rows, with a button for the
/// command that adds the first one.
void ShowWhileEmpty(QAbstractItemView &view, const char *textKey, QAction *command = nullptr);
