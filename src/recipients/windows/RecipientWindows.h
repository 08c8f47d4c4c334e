// The dialogs through which the recipient list asks about its columns.
#pragma once
#include "recipients/RecipientDialogs.h"

class TRecipientWindows : public TRecipientDialogs {
public:
  std::optional<int> ShowSelectColmunDest(const std::vector<std::string> &captions, const std::string &message,
                                          const std::string &caption) override;
  std::optional<int> AskEmailColumn(const std::string &why, const std::vector<std::string> &captions,
                                    std::optional<int> likely) override;
  std::optional<TColumnNaming> NameColumn(const TColumnNaming &now) override;
  bool PairColumns(TColumnPairs &pairs) override;
  bool PairRefreshed(TColumnPairs &pairs) override;
};
