// The imported campaigns as people look at them: their labels, their links with the number of hits, and what one contact
// did in one of them.
#pragma once
#include "crm/CRM.h"
#include <optional>
#include <vector>

/// An entry of a list to choose from.
struct TCrmItem {
  int64_t Id = 0;
  std::string Text;
};

struct TCrmCampaign {
  int64_t Id = 0;
  std::string Name, Made, Sent; // stamps; Sent is NeverSent before
  int64_t UnsubscribeLink = -2, UnsubscribeKind = -1;
  std::string Zone; // see StampHere
  /// "Spring sent on 14/10/2009 12:30"
  std::string Label() const;
};

enum class LinkRole : char { Opening = 'O', Unsubscribes = 'U', Link = 'L' };

struct TCrmLink {
  int64_t Id = 0;
  LinkRole Role = LinkRole::Link;
  std::string Text;
  int64_t Hits = 0;
};

struct TCrmHit {
  LinkRole Role = LinkRole::Link;
  std::string Date, Text;
};

class TCampaignViews {
public:
  explicit TCampaignViews(TCRM &crm) : crm_(crm) {}

  std::optional<TCrmCampaign> GetInfoCampaignByIDCa(int64_t campaign);
  /// Those that the contact was in, or all.
  std::vector<TCrmItem> CampaignsOf(std::optional<int64_t> contact);
  /// With the opening, and with hits counted when wanted.
  std::vector<TCrmLink> LinksOf(int64_t campaign, bool withHits);
  /// One of them, with its address.
  TCrmLink LinkOf(int64_t campaign, int64_t link);
  /// The hits have no index, and a look for one person's goes through all. Where there are many, this makes a copy that is
  /// found by contact, behind the wait window; it lives until hits change.
  bool PrepareHits();
  /// Newest first.
  std::vector<TCrmHit> HitsOf(int64_t contact, int64_t campaign);

private:
  TCRM &crm_;
};
