// Who has received the campaign, known by the keys of their addresses. The sent flags stand in the rows of the list,
// and a row can be deleted, replaced by another file's or given another address: here is kept what those rows knew,
// so that the person isn't written to a second time when the address comes back, be it weeks later.
#pragma once
#include "data/DataList.h"
#include "engine/hashing/HashTab.h"

class TReachedPeople {
public:
  void Clear();
  /// Nothing for a row that wasn't sent to.
  void Remember(const TRow &row);
  void Remember(const TDataList &list);
  /// Of all rows those with this key: a look at one address need not take in a million others.
  void RememberKey(const TDataList &list, std::string_view key);
  /// Rows of reached people that don't say so.
  int CountForgotten(const TDataList &list) const;
  /// Gives these rows their flags back.
  void Restore(TDataList &list) const;
  void Restore(const TRow &row) const;

  /// The form in which a campaign keeps it: a line for each person, with the key and the flag.
  std::string Text();
  void ReadText(std::string_view text);
  bool IsChanged() const { return isChanged_; } // since it was read or written

private:
  const char *Flag(const TRow &row, int sent, int md5) const;
  THashTab reached_{THashTab::ExactKeys};
  bool isChanged_ = false;
};

/// Who stands in several rows was reached when one of them says so.
void ShareSentFlags(TDataList &list);
