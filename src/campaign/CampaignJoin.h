// Two people have changed one campaign: what others have stored since both had the same comes together with what was done
// here. Settings and header fields meet key by key, message and rules as a whole. The list has a join of its own
// (recipients/ListJoin.h).
#pragma once
#include "campaign/CampaignDocument.h"

struct JoinedPart {
  enum : unsigned { Message = 1, Header = 2, Settings = 4, Rules = 8 }; // rules: those of the texts for some
};

/// What people would see to be different. Counts, sessions and what the program notes by itself are none.
unsigned DifferingParts(const TCampaignDocument &one, const TCampaignDocument &other);

class TCampaignJoin {
public:
  TCampaignJoin(const TCampaignDocument &before, const TCampaignDocument &mine, const TCampaignDocument &theirs);

  /// Parts that both have changed, each otherwise.
  unsigned Disputed() const { return disputed_; }
  /// What is new for this program; with `takesDisputed` those too.
  unsigned News(bool takesDisputed) const { return news_ | (takesDisputed ? disputed_ : 0); }

  /// Header fields and settings come into `mine`.
  void TakeHeader(TCampaignDocument &mine, bool takesDisputed) const;
  void TakeSettings(TCampaignPreferences &mine, TMessageContent &content, bool takesDisputed) const;

private:
  struct TFields {
    TIni agreed, claimed; // without and with what is disputed
  };
  TFields Join(unsigned part, const TIni &before, const TIni &mine, const TIni &theirs);
  void JoinWhole(unsigned part, const std::string &before, const std::string &mine, const std::string &theirs);

  unsigned news_ = 0, disputed_ = 0;
  TFields header_, settings_;
};
