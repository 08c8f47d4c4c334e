/*
 * Builds one sorted list of rows for each lookup column, once at construction; SortedBy then hands
 * them out by column name.
 */
#include "data/DicoCodePostaux.h"
#include <tuple>
#include <vector>

TDicoCodePostaux::TDicoCodePostaux(const std::string &name) : TDico(name) { Initialize(); }

void TDicoCodePostaux::Initialize() {
  // Each entry holds the column, a second sort key or "", and whether rows with an empty field
  // belong: "Clé" sorts equal values by "Cp" and keeps all rows, "Ville32," leaves the empty ones
  // out.
  for (const auto &[column, second, all] : {std::tuple("Ville32,", "", false),
                                            {"Rattachement", "", false},
                                            {"Cp", "", true},
                                            {"Clé", "Cp", true},
                                            {"Code INSEE", "", true},
                                            {"Ville", "", true}}) {
    const int field = FindColumn(column);
    if (field < 0) continue;
    auto view = std::make_unique<TRowList>(*this);
    for (const TRow row : Rows())
      if (all || !row.IsEmptyField(field)) view->Append(row);
    if (!view->GetCount()) continue;
    std::vector<TSortKey> keys = {{.Field = field, .Type = CompareType::Plain}};
    // When the file lacks the second column, the list is sorted by the first alone.
    if (const int next = *second ? FindColumn(second) : -1; next >= 0)
      keys.push_back({.Field = next, .Type = CompareType::Plain});
    view->Sort(keys);
    views_[column] = std::move(view);
  }
}
