// A rectangular frame with eight handles that a person moves and resizes over a picture, as numbers alone: a window
// hands in the mouse and paints what it finds here.
//
// The bounds are outer ones. The visible frame lies BorderOffset inside them, which is half the side of a handle. Mouse
// positions count from the top left corner of the bounds.
#pragma once
#include <QRect>
#include <functional>

/// Clockwise.
enum class TFrameHandle { TopLeft, Top, TopRight, Right, BottomRight, Bottom, BottomLeft, Left, None };

class TSizableGraphic {
public:
  static constexpr int BorderOffset = 3;

  std::function<void()> OnMoved, OnSized; // after a drag that changed something
  std::function<void()> OnChangingSizeAndPos;

  const QRect &Bounds() const { return bounds_; }
  QRect VisibleFrame() const;
  QRect HandleSquare(TFrameHandle handle) const; // within the bounds
  /// Handles of edges are caught twice as wide as they are drawn.
  TFrameHandle WhatPoignee(QPoint mouse) const;
  bool IsOnImage(QPoint mouse) const;

  bool Selected() const { return selected_; }
  void Select(bool selected);

  /// 1 switches the grid off.
  void SetGrid(int size);
  /// The smallest visible frame.
  void SetMinSize(QSize size);
  /// The frame stays within (0, 0) and this size.
  void SetZone(QSize size);
  /// Height divided by width; exactly 1 leaves both free.
  void SetRatio(double ratio);
  void PosOnGrid(const QRect &bounds);
  QPoint GetNearestGridPos(QPoint position) const;

  void Press(QPoint mouse);
  void Move(QPoint mouse);
  void Release();
  /// The visible frame gets a corner at each of these places.
  void Draw(QPoint from, QPoint to);

private:
  enum class TDrag { Idle, Moving, Resizing };

  bool HasGrid() const { return gridSize_ != 1; }
  bool KeepsRatio() const { return !HasGrid() && ratio_ != 1; }
  int Snapped(int position) const;
  int OnGrid(int position) const { return HasGrid() ? Snapped(position) : position; }
  QSize SmallestBounds() const { return minSize_ + QSize(2 * BorderOffset, 2 * BorderOffset); }

  void MoveTo(QPoint corner);
  void PoigneeResize(QPoint mouse, TFrameHandle handle);
  int DraggedStart(int wanted, int end, int smallest) const;
  int DraggedLength(int wanted, int start, int smallest, int zone) const;
  QSize SizeInRatio(QSize wanted, TFrameHandle handle, QSize room) const;
  void Changing() const;

  QRect bounds_{0, 0, 50, 50};
  QSize minSize_{9, 9}, zone_{200, 150};
  int gridSize_ = 10;
  double ratio_ = 1;
  bool selected_ = false;

  TDrag drag_ = TDrag::Idle;
  TFrameHandle dragged_ = TFrameHandle::None;
  QPoint pressedAt_;
  QRect pressedBounds_;
};
