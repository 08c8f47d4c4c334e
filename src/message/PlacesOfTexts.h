// Where texts for some people stand in a page: who reads none of them sees no empty box, line or point there, and what others
// read fits into its line.
#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

enum class TextAround { Words, Rows, Points }; // between which a text stands

struct TPlaceOfText {
  size_t From, To; // the field, with the elements that hold nothing else
  size_t FieldFrom, FieldTo;
  bool IsInLine;                                // paragraphs of its own would tear that apart
  std::string LineBefore = {}, LineBehind = {}; // what else holds it apart from its neighbours, in a plain text
  TextAround Around = TextAround::Words;
};

/// In their order. `isText` tells whether a field, without its braces, is such a text.
std::vector<TPlaceOfText> PlacesOfTexts(std::string_view html, const std::function<bool(std::string_view)> &isText);

bool IsRow(std::string_view html);
bool IsPoint(std::string_view html);
/// What makes words a row of as many columns, or a point, as `part` is one. Empty for any other.
std::pair<std::string, std::string> TagsOfPart(std::string_view part);
/// Rows and points that stand elsewhere, as somebody has used their text once more, are a table or a list there.
std::string WithFrame(std::string html, TextAround around);
/// The rows or points again. What has more than these stays as it is.
std::string WithoutFrame(std::string html);

/// The same in a plain text: one that has a line to itself takes that along, with the mark of a list, and the empty line behind
/// it. One that `needsRoom` (HasMoreThanLines) gets lines of its own, and an empty one behind it when it `isParagraph`.
std::vector<TPlaceOfText> LinesOfTexts(std::string_view text, const std::function<bool(std::string_view)> &isText,
                                       const std::function<bool(std::string_view)> &needsRoom,
                                       const std::function<bool(std::string_view)> &isParagraph);
/// The lines of a text stand below its first one, before which that stands.
std::string Indented(std::string text, std::string_view before);

/// Paragraphs in which such a text stands become boxes of the same look: a list would end them, and the rest of the text would
/// lose their look. `needsRoom` tells whether a field, without its braces, is one (HasMoreThanLines).
std::string WithRoomForTexts(std::string html, const std::function<bool(std::string_view)> &needsRoom);
bool HasMoreThanLines(std::string_view html);
/// It begins with a paragraph, a table or a list; rows and points don't.
bool IsParagraph(std::string_view html);

/// Paragraphs become lines. What has more than those stays as it is.
std::string AsLines(std::string_view html);
