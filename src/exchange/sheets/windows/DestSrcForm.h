// Asks where a list shall come from. What this machine can't read isn't offered, and what has nothing to read is grey.
#pragma once
#include "exchange/sheets/ListSources.h"
#include "ui/TradForm.h"
#include <functional>
#include <optional>

class QVBoxLayout;

class TDestSrcForm : public TTradForm {
  Q_OBJECT
public:
  /// Asked for every source; a caller that leaves some out, or has some of its own, answers for them.
  using TOfferOf = std::function<Offer(RecipientSource)>;
  explicit TDestSrcForm(TOfferOf offerOf);
  explicit TDestSrcForm(const TListSources &sources)
      : TDestSrcForm([&sources](RecipientSource source) { return sources.OfferOf(source); }) {}

  /// None when the person gave up.
  std::optional<RecipientSource> Run();

private:
  void AddEntries(QVBoxLayout &column);
  void Choose(RecipientSource source);
  const TOfferOf offerOf_;
};
