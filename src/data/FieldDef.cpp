/*
 * Works out what a column is called and how two-digit years in it are read, and copies or resets
 * its definition.
 */
#include "data/FieldDef.h"
#include "data/DataContents.h"
#include <algorithm>

std::string TFieldDef::GetCaption() const { return FName.empty() ? TDataContents::NameFromContent(Content) : FName; }

bool TFieldDef::InContent(std::initializer_list<ContentKind> kinds) const {
  return std::find(kinds.begin(), kinds.end(), Content) != kinds.end();
}

TDateReader::Years TFieldDef::Years() const {
  // The caption counts beside the content, so a second column of birth dates with another content
  // also gets Years::Past.
  const bool isOfBirth = Content == ContentKind::BirthDate || TDataContents::TellsOfBirth(FName);
  return isOfBirth ? TDateReader::Years::Past : TDateReader::Years::Near;
}

void TFieldDef::Assign(const TFieldDef &other) {
  // Place stays as well, so the column keeps its position in a grid. A new member has to be added
  // here by hand, though the defaulted comparison takes it in by itself.
  Type = other.Type;
  Content = other.Content;
  ContentOption = other.ContentOption;
  MergeOperation = other.MergeOperation;
  Width = other.Width;
  ValueList = other.ValueList;
  Dates = other.Dates;
  Numbers = other.Numbers;
  HasNames = other.HasNames;
}

void setFieldDef(TFieldDef &field, FieldType type, ContentKind content, std::string_view caption) {
  // ContentOption, the value list, the widths and the readers keep what they had.
  field.Type = type;
  field.MergeOperation = 0;
  field.Content = content;
  field.FName = caption;
}
