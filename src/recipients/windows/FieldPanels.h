// The fields of a form in cells of one size. They fill columns from top to bottom: beside the list as many columns as
// the width holds, above or below it as many rows as the height holds. A field is dragged to another place by its name.
#pragma once
#include "recipients/windows/FieldPanel.h"
#include <QScrollArea>
#include <vector>

struct TCells {
  int Rows = 1, Columns = 1;
  bool operator==(const TCells &) const = default;
};
/// Of so many fields in a room for `room` cells.
TCells ArrangeCells(int fields, const TCells &room, bool isAtSide);

class TFieldPanels : public QScrollArea {
  Q_OBJECT
public:
  TFieldPanels();
  ~TFieldPanels() override;
  /// In their order.
  const std::vector<TFieldPanel *> &Panels() const { return panels_; }
  /// Becomes the owner.
  void Add(TFieldPanel &panel);
  void Remove(TFieldPanel &panel);
  void SetOrder(std::vector<TFieldPanel *> panels);

  void SetAtSide(bool isAtSide);
  /// The fields stay where they are when the size changes.
  void Lock(bool isLocked);
  /// Into their cells, after fields came, went or moved.
  void Arrange();
  QSize Cell() const { return cell_; }
  /// In which one field is seen whole, also beside scroll bars.
  QSize LeastSize() const;

  /// To the next field that can be changed, or the one before; behind the last one comes the first.
  void Step(const TFieldPanel &from, int step);
  /// No field that can be changed follows.
  bool IsLast(const TFieldPanel &panel) const;

signals:
  /// By the mouse.
  void Moved(TFieldPanel *panel);

protected:
  void resizeEvent(QResizeEvent *event) override;
  void changeEvent(QEvent *event) override;
  bool eventFilter(QObject *panel, QEvent *event) override;

private:
  QPoint PlaceOf(size_t index) const;
  void Place();
  void Drag(TFieldPanel &panel, QPoint mouse);
  void Drop();

  std::vector<TFieldPanel *> panels_;
  QSize cell_;
  TCells cells_;
  bool isAtSide_ = false, isLocked_ = false;
  TFieldPanel *dragged_ = nullptr;
  QPoint grip_; // where the mouse holds it
  bool isDragging_ = false;
};
