// The objects of the message in a grid, with a preview of the chosen one. Outside objects are switched between
// travelling inside the message and staying on the web by a double click or Space, and fetched anew by a double click
// on their name. It follows the campaign by itself.
#pragma once
#include "campaign/MessageObjects.h"
#include "online/PageObjects.h"
#include "shared/Loc.h"
#include <QPixmap>
#include <QWidget>
#include <string>
#include <vector>

class QLabel;
class QPlainTextEdit;
class QStackedWidget;
class TCol;
class TCustomGrille;

class TObjectsGrid : public QWidget {
  Q_OBJECT
public:
  TObjectsGrid(TSession &session, const TInternetContext &internet, QWidget *parent = nullptr);

  /// The chosen object; none without one.
  const TMessageObject *Object() const;
  void Choose(const std::string &address);
  /// The preview shows a picture, which can be edited.
  bool IsPictureShown() const;
  /// All outside objects at once.
  void EmbedAll(bool embedded);
  /// Shows copies that were fetched meanwhile. Changes of the content are seen without it.
  void Refresh();

signals:
  /// The right button on the first column: publishing the chosen object, and editing its picture.
  void MenuWanted(const QPoint &at);
  /// Another object is chosen, or its preview has changed.
  void ObjectChanged();

protected:
  bool eventFilter(QObject *object, QEvent *event) override;

private:
  enum TColumn { Embedded, Name, Place, Bytes };
  std::string Text(const TMessageObject &object, int column) const;
  QString Hint(const TMessageObject &object, int column) const;
  void Clicked(int column, int row, bool isDouble);
  void Switch();
  void FetchAnew();
  void SelectObj();
  void FitColumns();
  void ShowPicture();

  TSession &session_;
  TPageObjects download_;
  std::vector<TMessageObject> objects_;
  TCustomGrille *grid_;
  QStackedWidget *preview_;
  QLabel *picture_;
  QPlainTextEdit *text_;
  QPixmap shown_;
  TLanguageObserver language_{[this] { Refresh(); }};
};
