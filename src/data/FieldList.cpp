/*
 * Finds columns by caption, by content or as names of people, and joins the captions into a header
 * line. Captions come from GetCaption, so a column without one answers to the name of its content.
 */
#include "data/FieldList.h"
#include "data/Folding.h"
#include "shared/Charsets.h"

int TFieldList::FindByCaption(std::string_view caption) const {
  // Without this an empty text would match a column that has neither a caption nor a named
  // content.
  if (caption.empty()) return -1;
  const std::string lower = LowerText(caption);
  for (int i = 0; i < GetCount(); ++i)
    if (LowerText(GetItem(i).GetCaption()) == lower) return i;
  return -1;
}

int TFieldList::FindByContent(ContentKind content, int option) const {
  for (int i = 0; i < GetCount(); ++i)
    if (GetItem(i).Content == content && GetItem(i).ContentOption == option) return i;
  return -1;
}

std::vector<int> TFieldList::OfNames() const {
  std::vector<int> columns;
  // First names come before last names wherever they stand: LastName in column 0 and FirstName in
  // column 2 give 2, 0.
  for (const ContentKind kind : {ContentKind::FirstName, ContentKind::LastName})
    for (int field = 0; field < GetCount(); ++field)
      if (GetItem(field).Content == kind) columns.push_back(field);
  // The hints count only when no content matched, and the test for empty ends the loop after the
  // first hit, so they give one column at most.
  for (int field = 0; columns.empty() && field < GetCount(); ++field)
    if (GetItem(field).HasNames.IsSo) columns.push_back(field);
  return columns;
}

std::string TFieldList::Header(char separator) const {
  std::string header;
  for (const TFieldDef &field : fields_) {
    if (&field != &fields_.front()) header += separator;
    // A separator or line break inside a caption becomes a blank; it would otherwise add a field
    // or a line to the header.
    for (char c : field.GetCaption()) header += c == separator || c == '\r' || c == '\n' ? ' ' : c;
  }
  return header;
}
