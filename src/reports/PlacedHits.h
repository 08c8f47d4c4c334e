// The hits that people have placed on the map, town by town, and the marks that follow from a selection there. A hit is
// known by itself, not by its place in the results: those may be read again meanwhile.
#pragma once
#include "data/RowView.h"
#include "reports/Hits.h"
#include "reports/map/MapSelection.h"
#include "reports/map/TrackingTowns.h"
#include "shared/Ask.h"

class TPlacedHits {
public:
  explicit TPlacedHits(std::shared_ptr<const TMapData> map) : towns_(std::move(map)) {}

  /// Whose hits are placed, and on which link.
  struct TChoice {
    std::optional<std::vector<TRecipientKey>> People = {}; // none: everybody
    std::optional<int32_t> Link = {};
  };
  /// `results` are lines of "Results.txt" in their order. Adds to what is placed; a hit stands once in its town. False
  /// when the person has stopped it: then this object is of no use any more, so work on a copy.
  bool AddResults(std::string_view results, TChoice choice, TProgress *progress = nullptr);
  void Clear();

  const TTrackingTowns &Towns() const { return towns_; }
  /// Hits that the choices mean and no town of the map has.
  int64_t Elsewhere() const { return elsewhere_; }
  bool IsEmpty() const { return towns_.Towns().empty(); }

  /// Marks those whose hits lie in selected towns, and nobody else. Who stands in several rows of the list gets a mark
  /// for each of his hits, until all of them have one.
  void MarkTargeted(const TMapSelection &selection, TRowView &view) const;

private:
  struct TPlacedHit {
    TRecipientKey Recipient;
    int32_t Minute, Link;
    int32_t Number; // of several that are alike otherwise
    int32_t Town;   // -1 elsewhere
    auto operator<=>(const TPlacedHit &) const = default;
  };
  TTrackingTowns towns_;
  std::vector<TPlacedHit> hits_; // ordered
  int64_t elsewhere_ = 0;
};

/// The keys of these rows, to be told whose hits are wanted.
std::vector<TRecipientKey> KeysOf(const TDataList &list, const std::vector<TRow> &rows);
