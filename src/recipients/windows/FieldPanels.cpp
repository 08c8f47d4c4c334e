/*
 * Lays out the field panels in a scrolled grid, moves the focus between them and lets the mouse
 * reorder them. The order of panels_ decides everything: an index gives the cell, the tab order
 * and the next field. Arrange() works out how many rows and columns fit, and Place() puts the
 * panels there without counting anew. Add() and Remove() do neither, so Arrange() has to follow
 * them. A drag passes from the event filter through Drag(), which reorders while the mouse moves,
 * to Drop(), which reports the result.
 */
#include "recipients/windows/FieldPanels.h"
#include "ui/Look.h"
#include <QApplication>
#include <QMouseEvent>
#include <QScrollBar>
#include <algorithm>
#include <utility>

namespace {

constexpr int EdgeScroll = 12; // pixels at each move of the mouse beyond an edge

int Ceil(int count, int by) { return (count + by - 1) / by; }

} // namespace

// Seven fields with room for 3 columns at the side give 3 rows and 3 columns; with room for 2 rows
// above or below the list they give 2 rows and 4 columns. Room for less than one cell counts as
// one. Without fields the result is one cell, so Rows is never 0 where others divide by it.
TCells ArrangeCells(int fields, const TCells &room, bool isAtSide) {
  if (fields < 1) return {};
  if (isAtSide) {
    const int columns = std::clamp(room.Columns, 1, fields);
    return {Ceil(fields, columns), columns};
  }
  const int rows = std::clamp(room.Rows, 1, fields);
  return {rows, Ceil(fields, rows)};
}

TFieldPanels::TFieldPanels() {
  setFrameShape(NoFrame);
  setWidget(new QWidget);
  setFocusPolicy(Qt::NoFocus);
  setViewportMargins(Space::Near, Space::Tight, Space::Near, Space::Tight); // as the tool bar beside it
  // A panel made just to be measured: the size depends on the font, not on field or caption.
  cell_ = TFieldPanel(-1, ContentKind::None, "").sizeHint();
}

// The panels are deleted by their parent later, when panels_ is already gone, so this object has
// to stop filtering their events first.
TFieldPanels::~TFieldPanels() {
  for (TFieldPanel *panel : panels_) panel->removeEventFilter(this);
}

void TFieldPanels::Add(TFieldPanel &panel) {
  panel.setParent(widget());
  panel.installEventFilter(this);
  panel.setCursor(Qt::OpenHandCursor);
  // A child without a cursor of its own would show the open hand of the panel.
  panel.Control().setCursor(panel.Kind == ContentKind::Greeting ? Qt::ArrowCursor : Qt::IBeamCursor);
  panels_.push_back(&panel);
  panel.show();
}

void TFieldPanels::Remove(TFieldPanel &panel) {
  if (dragged_ == &panel) dragged_ = nullptr;
  std::erase(panels_, &panel);
  panel.removeEventFilter(this);
  // Deletion waits for the event loop, so the panel is hidden at once.
  panel.hide();
  panel.deleteLater(); // it may be the one that asked for it
}

void TFieldPanels::SetOrder(std::vector<TFieldPanel *> panels) {
  // Drag() calls this at each move of the mouse; most moves stay within a cell and cost no layout.
  if (panels == panels_) return;
  panels_ = std::move(panels);
  Place();
}

// Cells

void TFieldPanels::SetAtSide(bool isAtSide) {
  isAtSide_ = isAtSide;
  Arrange();
}

void TFieldPanels::Lock(bool isLocked) {
  isLocked_ = isLocked;
  // Catches up with the changes of size that were passed over while locked.
  if (!isLocked) Arrange();
}

void TFieldPanels::Arrange() {
  const auto fields = static_cast<int>(panels_.size());
  const auto cellsIn = [&](QSize room) {
    return ArrangeCells(fields, {room.height() / cell_.height(), room.width() / cell_.width()}, isAtSide_);
  };
  // This is the size without scroll bars, whether or not they are showing now. With the current
  // viewport the result would depend on the layout before.
  const QSize room = maximumViewportSize();
  const int bar = verticalScrollBar()->sizeHint().width();
  cells_ = cellsIn(room);
  // A scroll bar takes room of its own.
  if (isAtSide_ && cells_.Rows * cell_.height() > room.height()) cells_ = cellsIn(room - QSize(bar, 0));
  if (!isAtSide_ && cells_.Columns * cell_.width() > room.width()) cells_ = cellsIn(room - QSize(0, bar));
  Place();
}

QPoint TFieldPanels::PlaceOf(size_t index) const {
  const int place = static_cast<int>(index);
  // Columns fill first: with 3 rows, index 4 is column 1, row 1.
  return {place / cells_.Rows * cell_.width(), place % cells_.Rows * cell_.height()};
}

void TFieldPanels::Place() {
  const int columns = Ceil(static_cast<int>(panels_.size()), cells_.Rows); // of a locked form there may be more now
  const QSize size(std::max(columns, 1) * cell_.width(), cells_.Rows * cell_.height());
  widget()->resize(isDragging_ ? size.expandedTo(viewport()->size()) : size); // a field is seen wherever it is dragged
  QWidget *before = nullptr;
  for (size_t i = 0; i < panels_.size(); ++i) {
    // The dragged panel follows the mouse; its cell stays empty and shows where it would land.
    if (panels_[i] != dragged_ || !isDragging_) panels_[i]->setGeometry({PlaceOf(i), cell_});
    if (before) QWidget::setTabOrder(before, &panels_[i]->Control());
    before = &panels_[i]->Control();
  }
}

void TFieldPanels::resizeEvent(QResizeEvent *event) {
  QScrollArea::resizeEvent(event);
  if (!isLocked_) Arrange();
}

void TFieldPanels::changeEvent(QEvent *event) {
  QScrollArea::changeEvent(event);
  if (event->type() != QEvent::FontChange && event->type() != QEvent::StyleChange) return;
  cell_ = TFieldPanel(-1, ContentKind::None, "").sizeHint();
  Arrange();
}

QSize TFieldPanels::LeastSize() const {
  const QMargins margins = viewportMargins();
  const int bar = verticalScrollBar()->sizeHint().width();
  return cell_.grownBy(margins) + QSize(bar, bar);
}

// The focus

bool TFieldPanels::IsLast(const TFieldPanel &panel) const {
  const auto place = std::find(panels_.begin(), panels_.end(), &panel);
  // A panel that is not in the list counts as the last one.
  return place == panels_.end() ||
         std::none_of(place + 1, panels_.end(), [](const TFieldPanel *next) { return next->IsEditable(); });
}

void TFieldPanels::Step(const TFieldPanel &from, int step) {
  const auto count = static_cast<int>(panels_.size());
  const auto start = static_cast<int>(std::find(panels_.begin(), panels_.end(), &from) - panels_.begin());
  for (int i = 1; i <= count; ++i) {
    // The second remainder keeps the index positive when stepping back: from 0 of 5 fields, -1
    // becomes 4. The last round comes to the starting field itself, so the search ends even when
    // no other can be changed.
    TFieldPanel &next = *panels_[static_cast<size_t>(((start + step * i) % count + count) % count)];
    if (!next.IsEditable()) continue;
    next.Control().setFocus(step > 0 ? Qt::TabFocusReason : Qt::BacktabFocusReason);
    return ensureWidgetVisible(&next, 0, 0);
  }
}

// The mouse

bool TFieldPanels::eventFilter(QObject *object, QEvent *event) {
  const auto panel = qobject_cast<TFieldPanel *>(object);
  if (!panel) return QScrollArea::eventFilter(object, event);
  const auto mouse = static_cast<QMouseEvent *>(event);
  // A press just notes the panel and the grip. Whether it is a click or a drag is settled by
  // Drag() and Drop(). A single field has nowhere to go.
  if (event->type() == QEvent::MouseButtonPress && mouse->button() == Qt::LeftButton && panels_.size() > 1) {
    dragged_ = panel;
    grip_ = mouse->position().toPoint();
    return true;
  }
  if (event->type() == QEvent::MouseMove && dragged_ == panel) {
    Drag(*panel, mouse->globalPosition().toPoint());
    return true;
  }
  if (event->type() == QEvent::MouseButtonRelease && dragged_ == panel && mouse->button() == Qt::LeftButton) {
    Drop();
    return true;
  }
  return QScrollArea::eventFilter(object, event);
}

void TFieldPanels::Drag(TFieldPanel &panel, QPoint mouse) {
  const QPoint place = widget()->mapFromGlobal(mouse) - grip_;
  if (!isDragging_) {
    // Up to this distance nothing moves, so a slightly shaky click still counts as a click in
    // Drop().
    if ((place - panel.pos()).manhattanLength() < QApplication::startDragDistance()) return;
    isDragging_ = true;
    panel.setCursor(Qt::ClosedHandCursor);
    panel.setAutoFillBackground(true);
    panel.setFrameStyle(QFrame::Panel | QFrame::Raised);
    panel.raise();
    Place();
  }
  panel.move(place);
  // Asks for the whole cell and 12 pixels around it to be visible, so the area scrolls on while
  // the panel is pushed against an edge.
  ensureVisible(place.x() + cell_.width() / 2, place.y() + cell_.height() / 2, cell_.width() / 2 + EdgeScroll,
                cell_.height() / 2 + EdgeScroll);
  const QPoint middle = place + QPoint(cell_.width(), cell_.height()) / 2;
  const int column = std::max(middle.x(), 0) / cell_.width();
  const int row = std::clamp(middle.y() / cell_.height(), 0, cells_.Rows - 1);
  // The cell under the panel's middle becomes an index: with 3 rows, column 1 and row 2 give 5.
  // The last column may be partly empty, so with 5 fields that becomes 4. This is also a valid
  // place to insert after the panel has been taken out.
  const size_t target = std::min(static_cast<size_t>(column * cells_.Rows + row), panels_.size() - 1);
  std::vector<TFieldPanel *> order = panels_;
  std::erase(order, &panel);
  order.insert(order.begin() + static_cast<std::ptrdiff_t>(target), &panel);
  SetOrder(std::move(order));
}

void TFieldPanels::Drop() {
  TFieldPanel *panel = std::exchange(dragged_, nullptr);
  // The drag never began, so it was a click on the name and the field gets the focus. Both states
  // are cleared before Place(), which would otherwise leave the panel where the mouse let go.
  if (!std::exchange(isDragging_, false)) return panel->Control().setFocus(Qt::MouseFocusReason);
  panel->setCursor(Qt::OpenHandCursor);
  panel->setAutoFillBackground(false);
  panel->setFrameStyle(QFrame::NoFrame);
  Place();
  emit Moved(panel);
}
