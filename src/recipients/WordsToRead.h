// "odette@x.example (Annecy)": words beside the only address of a cell may be a "no" in a wording that no program knows. So a
// person reads them and says who may be written to. Then the address stands alone in its cell, and the words in a column of
// their own. All other cells stay as they are, and nobody writes to them (NotedAddresses.h).
#pragma once
#include "campaign/CampaignDocument.h"
#include "data/DataList.h"
#include "shared/Ask.h"
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

struct TWordsBeside {
  std::string Address, Words;
  bool MayBeCut = false; // "jean dupont@x.example": the word before may belong to the address
};
/// Nothing for a cell that can be written to, has several addresses or none that stands apart.
std::optional<TWordsBeside> WordsBesideAddress(std::string_view cell);

/// People who may be written to, by their cells.
using TReadWords = std::unordered_map<std::string, TWordsBeside>;

class TWordsToRead {
public:
  /// `known`: a list that has some of these people already. Nobody is asked about them again.
  TWordsToRead(const std::vector<std::string> &cells, const TDataList &known);
  TWordsToRead(const TDataList &list, int email, const TDataList &known);
  /// Of whom the person has said so before.
  TReadWords Read() const { return read_; }
  /// These, and those whom the person ticks now.
  TReadWords Ask(TAsk &ask) const;
  /// Of the others, whose words may be a "no": it holds for other lists, too.
  std::vector<TWordsBeside> MayRefuse(const TReadWords &read) const;

private:
  TReadWords read_;
  std::vector<std::pair<std::string, TWordsBeside>> open_;   // in the list's order, by cells
  std::vector<std::pair<std::string, TWordsBeside>> others_; // who shares a cell, and nobody can be written to there
};

/// The column for the words, which the list may lack: none that the message shows or a database fills. `isRenewed`: one fills all
/// that the list has.
std::string ColumnForWords(const TDataList &list, const TCampaignDocument &message, bool isRenewed = false);
/// Returns the column; -1 without words.
int KeepWords(TDataList &list, const std::vector<std::pair<TRow, std::string>> &words, const std::string &caption);
/// The same of a list that comes in, whose cells get the addresses alone.
int UseReadAddresses(TDataList &list, const TReadWords &read, const std::string &caption);
