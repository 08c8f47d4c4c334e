#include "ui/grids/Col.h"
#include "ui/grids/CustomGrille.h"
#include <algorithm>

void TCol::SetWidth(int width) {
  width_ = std::clamp(width, minWidth_, std::max(minWidth_, maxWidth_));
  grid_.ShowCol(*this);
}

void TCol::SetMinWidth(int width) {
  minWidth_ = width;
  SetWidth(width_);
}

void TCol::SetVisible(bool visible) {
  visible_ = visible;
  grid_.ShowCol(*this);
}

int TCol::Position() const { return grid_.PositionOf(*this); }
