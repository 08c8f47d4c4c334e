// What the picture dialog asks of a picture in the message, and the attributes of its element that say so. What a person
// left as it was changes nothing there.
#pragma once
#include "composition/PictureSize.h"
#include <array>
#include <map>
#include <optional>
#include <string>

struct TPictureAlignment {
  const char *Value, *Caption; // the attribute "align", and the key of its text
};
inline constexpr std::array<TPictureAlignment, 11> PictureAlignments{{{"", "qsIMGAlignDefault"},
                                                                      {"absbottom", "qsIMGAlignabsbottom"},
                                                                      {"absmiddle", "qsIMGAlignabsmiddle"},
                                                                      {"baseline", "qsIMGAlignbaseline"},
                                                                      {"bottom", "qsIMGAlignbottom"},
                                                                      {"left", "qsIMGAlignleft"},
                                                                      {"middle", "qsIMGAlignmiddle"},
                                                                      {"right", "qsIMGAlignright"},
                                                                      {"texttop", "qsIMGAligntexttop"},
                                                                      {"top", "qsIMGAligntop"},
                                                                      {"center", "qsIMGAligncenter"}}};

struct TPictureProperties {
  using TAttributes = std::map<std::string, std::string>;
  using TChanges = std::map<std::string, std::optional<std::string>>; // none removes the attribute

  std::string Address, AltText;
  int Alignment = 0; // in PictureAlignments; -1 for another value
  int Border = 0, HSpace = 0, VSpace = 0;
  TPictureSize Size;

  static TPictureProperties Of(const TAttributes &element, QSize own);
  /// Of a picture that isn't in the message yet: no wider than a message usually is.
  static TPictureProperties New(QSize own);

  /// What has to change in an element that was read with Of. Its address is not among them.
  TChanges ChangesSince(const TPictureProperties &before, const TAttributes &element) const;
  /// All of them, for a new element; its address isn't among them.
  TAttributes Attributes() const;
};
