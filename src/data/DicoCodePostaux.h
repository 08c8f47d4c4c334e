// The French postal codes: towns with their codes, in the orders in which they are looked up. Not every file has all
// columns.
#pragma once
#include "data/Dico.h"
#include <array>
#include <map>
#include <memory>

class TDicoCodePostaux : public TDico {
public:
  explicit TDicoCodePostaux(const std::string &name = "Cat2/d3");

  static constexpr std::array<const char *, 12> Columns = {
      "Ville",  "Ville32,",         "Cp",          "Clé",         "Rattachement", "Distribution",
      "Bureau", "Ville avec cedex", "Département", "Ville INSEE", "Code INSEE",   "Population"};
  /// Cities that count as one, whatever their districts. Fields as they stand: town, code, delivery, "", "", department,
  /// name, INSEE code, people.
  static constexpr std::array<const char *, 3> WholeCities = {
      "PARIS (TOUS ARRONDISSEMENTS)\t75000\tPARIS\t\t\t75\tParis (tous arrondissements)\t75056\t2152423",
      "LYON (TOUS ARRONDISSEMENTS)\t69000\tLYON\t\t\t69\tLyon (tous arrondissements)\t69123\t415487",
      "MARSEILLE (TOUS ARRONDISSEMENTS)\t13000\tMARSEILLE\t\t\t13\tMarseille (tous arrondissements)\t13055\t800550"};

  /// The rows in the order of "Ville", "Cp", "Code INSEE" or "Clé", and those with a value in that of "Ville32," or
  /// "Rattachement". None when the file lacks the column, or has no value there.
  const TRowList *SortedBy(std::string_view column) const {
    const auto found = views_.find(column);
    return found == views_.end() ? nullptr : found->second.get();
  }

private:
  void Initialize();
  std::map<std::string, std::unique_ptr<TRowList>, std::less<>> views_;
};
