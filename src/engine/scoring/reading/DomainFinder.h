// Finds the web addresses and domains written in a text, also those that are disguised: "exam ple . com",
// "w w w.example.com".
//
//   TDomainFinder finder(text, dico);
//   for (TBlock domain; finder.Next(domain);) ...
#pragma once
#include "engine/scoring/reading/Ahead.h"
#include "engine/scoring/reading/BlockUrl.h"

class TDomainFinder {
public:
  /// The text is written to: a find loses the bytes that don't belong to an address.
  TDomainFinder(TBlock text, const TLsDico *dico);

  bool Next(TBlock &domain);
  /// What follows the last find.
  TBlock Rest() const { return TBlock(next_, static_cast<int32_t>(end_ - next_)); }

private:
  struct TName;

  bool FindInBrackets(TBlock &domain);
  bool FindUrl(TBlock &domain);
  bool FindDomain(TBlock &domain);
  const char *FindSuffix(const char *dot) const;
  TName FindName(const char *dot) const;
  bool IsSuffix(TBlock text) const;
  bool StandsAlone(const char *suffix, const char *end) const;
  const char *EndOfRun(const char *from);
  TBlock Clean(const char *start, const char *suffixEnd, const char *end);

  const char *start_, *next_, *end_;
  const TLsDico *dico_;
  TAhead greater_, runEnd_, at_, hostEnd_;
};

/// The next domain of the text, which moves behind it; empty when none is left.
void BlockHostDomain(TBlock &text, const TLsDico *dico, TBlock &domain);
