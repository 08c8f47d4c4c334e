// Questions about the columns of the list that need a window of their own. The program opens its dialogs, a test
// answers from a script.
#pragma once
#include "data/ColumnPairs.h"
#include <optional>
#include <string>
#include <vector>

/// What a column is called, and what it holds.
struct TColumnNaming {
  std::string Name;
  ContentKind Kind = ContentKind::None;
};

class TRecipientDialogs {
public:
  virtual ~TRecipientDialogs() = default;
  /// One of the captions; none when the person gives up.
  virtual std::optional<int> ShowSelectColmunDest(const std::vector<std::string> &captions, const std::string &message,
                                                  const std::string &caption) = 0;
  /// No column is known to hold the addresses: one of the captions, or none of them. `likely` has the most of them; none
  /// when nobody has an address at all.
  /// Throws EAbort when the person gives up.
  virtual std::optional<int> AskEmailColumn(const std::string &why, const std::vector<std::string> &captions,
                                            std::optional<int> likely) = 0;
  virtual std::optional<TColumnNaming> NameColumn(const TColumnNaming &now) = 0;
  /// Which column of another list fills which of this one, as proposed. False when the person gives up.
  virtual bool PairColumns(TColumnPairs &pairs) = 0;
  /// The same for a list that is fetched again and again: no new columns.
  virtual bool PairRefreshed(TColumnPairs &pairs) = 0;
};
