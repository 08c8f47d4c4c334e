#include "ui/grids/GridColumns.h"
#include "ui/Icons.h"

namespace {

const char *IconOfContent(ContentKind kind) {
  switch (kind) {
  case ContentKind::Greeting: return "handshake";
  case ContentKind::FirstName:
  case ContentKind::LastName: return "user";
  case ContentKind::Address:
  case ContentKind::ExtraAddress:
  case ContentKind::ExtraAddress2: return "house";
  case ContentKind::Zip: return "mailbox";
  case ContentKind::City: return "map-pin";
  case ContentKind::Country: return "globe-simple";
  case ContentKind::Phone: return "phone";
  case ContentKind::Mobile: return "device-mobile";
  case ContentKind::Fax: return "printer";
  case ContentKind::Email: return "at";
  case ContentKind::Url:
  case ContentKind::Domain: return "globe";
  case ContentKind::Company: return "buildings";
  case ContentKind::Job: return "briefcase";
  case ContentKind::BirthDate: return "calendar";
  case ContentKind::Comments: return "note";
  case ContentKind::CrmGroup: return "users-three";
  default: return "tag";
  }
}

} // namespace

TCol &AddContent(TDataView &grid, ContentKind kind, const std::string &caption, int width, bool editable) {
  int field = GetFieldByContent(grid, kind);
  if (field < 0) field = AddContent(grid.Table(), kind, caption);
  TCol *shown = grid.getColByField(field);
  TCol &col = shown ? *shown : grid.InsertCol(-1, field);
  col.Caption = caption;
  col.ReadOnly = !editable;
  col.SetVisible(true);
  col.SetWidth(width < 0 ? grid.Table().Fields()[field].Width : width);
  return col;
}

TCol *getColByContent(const TDataView &grid, ContentKind kind) {
  for (int i = 0; i < grid.GetColCount(); ++i)
    if (TCol *col = grid.GetCol(i); col->Field >= 0 && grid.Table().GetFieldContent(col->Field) == kind) return col;
  return nullptr;
}

void DeleteThenSelectNearestVisibleCol(TDataView &grid) {
  TCol *col = grid.GetSelectedCol();
  if (!col) return;
  const int place = col->Position();
  grid.DeleteCol(*col);
  for (int distance = 0; distance <= grid.GetColCount(); ++distance)
    for (int near : {place + distance, place - distance - 1})
      if (const TCol *other = grid.GetCol(near); other && other->GetVisible()) return grid.SelectCol(near);
}

QIcon GetPictureByContentID(ContentKind kind) { return Icon(IconOfContent(kind)); }
