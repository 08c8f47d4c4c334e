/*
 * Deletes columns of link results when their link is unknown or no longer tracked, provided that
 * no row has a value in them.
 */
#include "recipients/GoneLinks.h"
#include "data/ColumnNames.h"
#include "shared/Strings.h"

void DropLinksCols(TDataList &list, const TTrackedLinks &links) {
  std::vector<int> gone;
  for (int field = 0; field < list.GetfieldCount(); ++field) {
    const TFieldDef &column = list.Fields()[field];
    const bool isDate = column.InContent({ContentKind::FirstHitDate, ContentKind::LastHitDate});
    if (!isDate && column.Content != ContentKind::TrackedLink) continue;
    const std::string_view id = isDate ? LinkIdOfDateCaption(column.FName) : std::string_view(column.FName);
    const TTrackedLink *link = links.FindId(static_cast<int32_t>(converttoint(id)));
    if (!link || (!link->Tracked && link->LinkId != TTrackedLinks::OpeningId)) gone.push_back(field);
  }
  for (const TRow row : list.Rows()) {
    if (gone.empty()) return;
    // `gone` is ascending, so a row that ends before its first column has nothing to say. A value
    // takes its column off.
    if (row.GetfieldCount() > gone.front()) std::erase_if(gone, [&](int field) { return !row.IsEmptyField(field); });
  }
  constexpr size_t most = 20'000'000; // looks at rows: beyond, people would wait
  if (gone.size() * static_cast<size_t>(list.GetCount()) > most) return;
  list.BeginUpdate();
  // From the last one back, because a deletion shifts the columns behind it.
  for (size_t i = gone.size(); i-- > 0;) list.DeleteColumn(gone[i]);
  list.EndUpdate();
}
