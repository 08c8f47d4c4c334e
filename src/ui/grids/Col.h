// A column of a grid: what it shows, how wide it is and how the rows are sorted by it. Its caption, kind and
// pictures are plain values: call UpdateCols of the grid after changing them.
#pragma once
#include <QIcon>
#include <string>

class TCustomGrille;

enum class CellKind { Text = 0, Check = 3, Date = 4 };
enum class SortImage { None = -1, Ascending = 2, Descending = 3 };
enum class SortKind { None = 0, Value = 1, Length = 2, RightToLeft = 3, Random = 4, Frequency = 5, Marks = 6 };

class TCol {
public:
  /// The columns that a grid has beside its data.
  static constexpr int MarkField = -2, IndexField = -3;

  explicit TCol(TCustomGrille &grid, int field = -1) : Field(field), grid_(grid) {}
  TCol(const TCol &) = delete;
  TCol &operator=(const TCol &) = delete;

  std::string Caption;
  int Field; // of the row table; -1 for none
  CellKind Kind = CellKind::Text;
  bool ReadOnly = false, Sizable = true, Movable = true, Sortable = true;
  int Tag = 0;
  QIcon TrueImage, FalseImage; // of a check cell; a tick box without them

  bool Descending = false;
  SortImage Arrow = SortImage::None;
  SortKind Sort = SortKind::None;

  void SetWidth(int width);
  void SetMinWidth(int width);
  int GetWidth() const { return width_; }
  void SetVisible(bool visible);
  bool GetVisible() const { return visible_; }
  /// Among all columns of the grid, from 0.
  int Position() const;
  bool IsSortable() const { return Sortable; }

private:
  friend class TCustomGrille;
  TCustomGrille &grid_;
  int width_ = 135, minWidth_ = 24, maxWidth_ = 4000;
  bool visible_ = true;
};
