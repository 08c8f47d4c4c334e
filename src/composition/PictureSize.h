// The size in which a message shows a picture, as a person enters it: in pixels, or in percent of the space there is.
//
//   TPictureSize size({400, 300});
//   size.SetWidth(200); // the height becomes 150
#pragma once
#include <QSize>
#include <algorithm>
#include <string>

class TPictureSize {
public:
  struct TMeasure {
    int Value = 0; // 0: as large as the other measure makes it
    bool IsPercent = false;
    bool operator==(const TMeasure &) const = default;
  };

  /// In its own size.
  explicit TPictureSize(QSize own = {});
  /// By the attributes "width" and "height" of its element.
  TPictureSize(QSize own, const std::string &width, const std::string &height);

  QSize Own() const { return own_; }
  const TMeasure &Width() const { return width_; }
  const TMeasure &Height() const { return height_; }
  int MostWidth() const { return Most(width_, own_.width()); }
  int MostHeight() const { return Most(height_, own_.height()); }
  /// Changes the other one too while proportions are kept.
  void SetWidth(int value);
  void SetHeight(int value);
  /// The size stays as well as it can. While proportions are kept, a page works out the measure that has another unit.
  void SetUnits(bool widthInPercent, bool heightInPercent);

  /// Percents have no proportion.
  bool CanKeepProportions() const { return !width_.IsPercent && !height_.IsPercent; }
  bool KeepsProportions() const { return keeps_ && CanKeepProportions(); }
  /// In pixels, and in the shape of the picture.
  bool IsProportional() const;
  /// Switched on, the measure that still is the picture's own follows the one that was changed.
  void KeepProportions(bool keeps);

  /// The same width for another picture, whose height follows.
  TPictureSize For(QSize own) const;
  /// The picture after work on its file: a photo may have many more pixels than its place in the message, which stays, but
  /// none is shown larger than it is.
  TPictureSize InFile(QSize own) const;
  /// The picture is shown as it is.
  bool IsOwn() const;
  /// How many pixels a file in this size has: percents are those of the picture.
  QSize Pixels() const;
  /// "width" and "height" of the element; empty for none, as for those that the picture has by itself.
  std::string WidthAttribute() const { return Attribute(width_, own_.width()); }
  std::string HeightAttribute() const { return Attribute(height_, own_.height()); }

  bool operator==(const TPictureSize &) const = default;

private:
  static int Most(const TMeasure &measure, int own) { return measure.IsPercent ? 100 : std::max(own, 5000); }
  static std::string Attribute(const TMeasure &measure, int own);
  void SetUnit(TMeasure &measure, const TMeasure &other, bool isPercent, int own) const;
  int HeightFor(int width) const;
  int WidthFor(int height) const;

  QSize own_;
  TMeasure width_, height_;
  bool keeps_ = true;
};
