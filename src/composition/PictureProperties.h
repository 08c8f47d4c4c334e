// What the picture dialog asks of a picture in the message, and the attributes of its element that say so. What a person
// left as it was changes nothing there.
#pragma once
#include "composition/PictureSize.h"
#include <array>
#include <map>
#include <optional>
#include <string>
#include <string_view>

struct TPictureAlignment {
  const char *Value, *Caption; // the attribute "align", and the key of its text
  bool IsCentred = false;      // by the style: the attribute would only lift the picture in its line
};
inline constexpr std::array<TPictureAlignment, 11> PictureAlignments{{{"", "qsIMGAlignDefault"},
                                                                      {"left", "qsIMGAlignleft"},
                                                                      {"", "qsIMGAligncenter", true},
                                                                      {"right", "qsIMGAlignright"},
                                                                      {"top", "qsIMGAligntop"},
                                                                      {"texttop", "qsIMGAligntexttop"},
                                                                      {"middle", "qsIMGAlignmiddle"},
                                                                      {"absmiddle", "qsIMGAlignabsmiddle"},
                                                                      {"baseline", "qsIMGAlignbaseline"},
                                                                      {"bottom", "qsIMGAlignbottom"},
                                                                      {"absbottom", "qsIMGAlignabsbottom"}}};

/// A file has other pixels than before: each of its pictures in the page keeps its place as far as they fill it. Percents stay.
std::string WithPictureSize(std::string_view html, std::string_view address, QSize before, QSize own);

/// That wide where there is room, and narrower on telephones. Some mail programs heed "max-width" in tables only beside a
/// width in percent. The rest of the style stays.
std::string FluidPictureStyle(std::string_view style, int width);

struct TPictureProperties {
  using TAttributes = std::map<std::string, std::string>;
  using TChanges = std::map<std::string, std::optional<std::string>>; // none removes the attribute

  std::string Address, AltText;
  int Alignment = 0; // in PictureAlignments; -1 for another value
  int Border = 0, HSpace = 0, VSpace = 0;
  TPictureSize Size;

  static TPictureProperties Of(const TAttributes &element, QSize own);
  /// The width of the column that mails are usually written in.
  static constexpr int UsualWidth = 600;
  /// Of a picture that isn't in the message yet: no wider than the room there is for it.
  static TPictureProperties New(QSize own, int room = UsualWidth);

  /// What has to change in an element that was read with Of. Its address is not among them.
  TChanges ChangesSince(const TPictureProperties &before, const TAttributes &element) const;
  /// All of them, for a new element; its address isn't among them.
  TAttributes Attributes() const;
};
