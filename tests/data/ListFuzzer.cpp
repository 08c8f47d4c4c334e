// Any bytes taken for a list's file: they are read, changed, saved and read again without harm, and a list written by
// the program comes back as it was.
#include "data/DataList.h"
#include <cstdlib>

namespace {

void Demand(bool holds) {
  if (!holds) std::abort();
}

void CheckSame(const TDataList &a, const TDataList &b) {
  Demand(a.GetCount() == b.GetCount());
  for (int row = 0; row < a.GetCount(); ++row)
    for (int field = 0; field < a.GetfieldCount(); ++field)
      Demand(a.Get(row).GetField(field) == b.Get(row).GetField(field));
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  if (size < 2) return 0;
  const std::string_view text(reinterpret_cast<const char *>(data) + 2, size - 2);
  TDataList list;
  list.SetCodePage(data[0] & 1 ? WindowsCodePage : Utf8CodePage);
  if (!list.LoadFromText(text, {.Separator = data[0] & 2 ? ';' : '\0'})) return 0;
  for (int row = 0; row < list.GetCount(); row += 3)
    list.Get(row).SetField(data[1] % 8, DecodeMixed(text.substr(0, 20)));
  if (list.GetfieldCount()) list.Rows().Sort(0, data[1] & 8 ? CompareType::RightToLeft : CompareType::Plain);
  if (list.GetfieldCount() > 1 && data[1] & 16) list.DeleteColumn(1);

  list.SetSplit('\t');
  list.SetCodePage(Utf8CodePage);
  list.SetFormatFlags(ffHeader | ffEmbedded | (data[1] & 32 ? ffCompressed : 0));
  while (list.GetCount() && list.Get(list.GetCount() - 1).IsEmpty()) { // empty rows at the end aren't kept
    list.Get(list.GetCount() - 1).SetFlag(RowFlag::ToDelete, true);
    list.Rows().PackToDelete();
  }
  TDataList back;
  Demand(back.LoadFromText(list.Text()));
  Demand(back.GetfieldCount() == list.GetfieldCount());
  CheckSame(list, back);
  return 0;
}
