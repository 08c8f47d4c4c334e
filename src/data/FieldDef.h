// The definition of a column: what it is called, what its values are and how wide a grid shows it.
#pragma once
#include "data/ContentKind.h"
#include "shared/DateReader.h"
#include "shared/NumberReader.h"
#include <initializer_list>
#include <string>
#include <vector>

/// What was found out about a column. Two are the same whatever it says.
struct TColumnHint {
  bool IsSo = false;
  bool operator==(const TColumnHint &) const { return true; }
};

struct TFieldDef {
  std::string FName; // the caption
  FieldType Type = FieldType::Str;
  ContentKind Content = ContentKind::None;
  uint8_t ContentOption = 0;
  int MergeOperation = 0;
  int MaxLength = 25;                 // of the longest value
  int Width = 135;                    // on the screen
  int Place = -1;                     // among the columns of a grid, from 0; -1: that of the table
  std::vector<std::string> ValueList; // when it isn't empty, values are chosen from it
  /// How its values are meant, as far as more is known of it than they show themselves.
  TDateReader Dates = TDateReader();
  TNumberReader Numbers = {};
  TColumnHint HasNames = {}; // of people, though its caption doesn't say so: see NoteNames in recipients/Namesakes.h

  /// The caption, or the name of the content when there is none.
  std::string GetCaption() const;
  bool InContent(std::initializer_list<ContentKind> kinds) const;
  /// What two digits of a year mean here: nobody is still to be born.
  TDateReader::Years Years() const;
  /// Sent flags, keys and results, which the program keeps itself: nobody types into the column, names or deletes it,
  /// and it means nothing in another campaign.
  bool IsOwn() const { return InContent({ContentKind::Sent, ContentKind::Md5}) || InContent(ResultKinds); }
  /// Takes over everything but the caption and the longest value.
  void Assign(const TFieldDef &other);
  bool operator==(const TFieldDef &) const = default;
};

/// Empties the value list.
inline void ClearEnum(TFieldDef &field) { field.ValueList.clear(); }
/// A free column gets a type, a content and a caption.
void setFieldDef(TFieldDef &field, FieldType type, ContentKind content, std::string_view caption);
