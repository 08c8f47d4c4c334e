// Where a picture lies in the window that shows it, and how large. Plain numbers: the viewer paints by them.
#pragma once
#include <algorithm>
#include <cmath>
#include <utility>

class TPictureFrame {
public:
  struct TPoint {
    int X = 0, Y = 0;
  };

  void SetPicture(int width, int height) { width_ = width, height_ = height, Fit(); }
  bool IsEmpty() const { return width_ < 1 || height_ < 1; }
  /// The whole picture again, as far beside the middle as it was.
  void SetWindow(int width, int height) {
    windowWidth_ = width, windowHeight_ = height;
    if (IsEmpty()) return;
    const double before = std::exchange(zoom_, FitZoom());
    Scale(zoom_ / before);
  }

  /// The whole picture, in the middle.
  void Fit() {
    offset_ = {};
    if (!IsEmpty()) zoom_ = FitZoom();
  }
  /// By a quarter. False at the limits: then nothing changes.
  bool ZoomUnZoom(bool in) {
    const double zoom = in ? zoom_ * Step : zoom_ / Step;
    if (zoom < Smallest || zoom > Largest) return false;
    Scale(zoom / zoom_);
    zoom_ = zoom;
    return true;
  }
  /// This point of the window moves to its middle.
  void Center(TPoint point) {
    offset_.X += windowWidth_ / 2 - point.X;
    offset_.Y += windowHeight_ / 2 - point.Y;
  }

  double Zoom() const { return zoom_; }
  TPoint Offset() const { return offset_; }
  void SetOffset(TPoint offset) { offset_ = offset; }
  int Width() const { return static_cast<int>(std::lround(width_ * zoom_)); }
  int Height() const { return static_cast<int>(std::lround(height_ * zoom_)); }
  int Left() const { return (windowWidth_ - Width()) / 2 + offset_.X; }
  int Top() const { return (windowHeight_ - Height()) / 2 + offset_.Y; }

private:
  static constexpr double Step = 1.25, Smallest = 0.05, Largest = 4;
  /// By its height, unless it would be too wide then.
  double FitZoom() const {
    const double zoom = static_cast<double>(std::max(windowHeight_, 1)) / height_;
    return width_ * zoom > windowWidth_ ? static_cast<double>(std::max(windowWidth_, 1)) / width_ : zoom;
  }
  void Scale(double factor) {
    offset_ = {static_cast<int>(std::lround(offset_.X * factor)), static_cast<int>(std::lround(offset_.Y * factor))};
  }

  int width_ = 0, height_ = 0, windowWidth_ = 1, windowHeight_ = 1;
  double zoom_ = 1;
  TPoint offset_;
};
