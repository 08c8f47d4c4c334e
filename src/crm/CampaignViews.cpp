#include "crm/CampaignViews.h"
#include "crm/CrmTexts.h"
#include "shared/Loc.h"
#include "shared/Waiting.h"
#include <algorithm>

namespace {

constexpr const char *CampaignColumns =
    "SELECT IDCa, Nom, Date, DateEnvoi, IDLiUSB, USBType, Zone FROM CAMPAGNE LEFT JOIN FUSEAU USING(IDCa) ";

std::string StampOr(std::string_view stamp) { return std::string(stamp.empty() ? TCRM::NeverSent : stamp); }

TCrmCampaign ReadCampaign(const TStatement &row) {
  const std::string zone(row.Text(6));
  return {row.Number(0),
          FromCrm(row.Text(1)),
          StampOr(row.Text(2)),
          StampHere(StampOr(row.Text(3)), zone),
          row.Number(4),
          row.Number(5),
          zone};
}

/// What people read of a link: only ordinary ones show their address.
TCrmLink Describe(const TCrmCampaign &campaign, int64_t id, std::string_view address) {
  if (id == -1) return {id, LinkRole::Opening, Loc("qsTrackingLinkOpenning")};
  if (id != campaign.UnsubscribeLink) return {id, LinkRole::Link, FromCrm(address)};
  const auto confirmed = [](const char *how) { return Loc("qsHitUnsubscribe") + " (" + Loc(how) + ")"; };
  return {id, LinkRole::Unsubscribes,
          campaign.UnsubscribeKind == 0   ? FromCrm(address)
          : campaign.UnsubscribeKind == 1 ? confirmed("qsDirectConfirm")
          : campaign.UnsubscribeKind == 2 ? confirmed("qsIndirectValidConfirm")
                                          : ""};
}

} // namespace

std::string TCrmCampaign::Label() const {
  if (Sent == TCRM::NeverSent) return Name + " " + Loc("qsCRMNoSentF");
  const std::string date = GetDateCRMFormated(Sent, true);
  return date.empty() ? Loc("qsCRMSentNok") : Name + " " + Loc("qsCRMSentOn") + " " + date;
}

std::optional<TCrmCampaign> TCampaignViews::GetInfoCampaignByIDCa(int64_t campaign) {
  std::optional<TCrmCampaign> info;
  crm_.Succeeds([&] {
    TStatement find = crm_.Database().Prepare(std::string(CampaignColumns) + "WHERE IDCa = ?");
    if (find.Run(campaign)) info = ReadCampaign(find);
  });
  return info;
}

std::vector<TCrmItem> TCampaignViews::CampaignsOf(std::optional<int64_t> contact) {
  std::vector<TCrmItem> items;
  crm_.Succeeds([&] {
    TStatement find = crm_.Database().Prepare(
        CampaignColumns + std::string(contact ? "WHERE IDCa IN (SELECT IDCa FROM CAMPAGNEASS WHERE IDCo = ?)" : ""));
    for (bool more = contact ? find.Run(*contact) : find.Run(); more; more = find.Next())
      items.push_back({find.Number(0), ReadCampaign(find).Label()});
  });
  return items;
}

std::vector<TCrmLink> TCampaignViews::LinksOf(int64_t campaign, bool withHits) {
  const auto info = GetInfoCampaignByIDCa(campaign);
  std::vector<TCrmLink> links;
  if (!info) return links;
  crm_.Succeeds([&] {
    TStatement find = crm_.Database().Prepare("SELECT IDLi, Nom FROM LIEN WHERE IDCa = ?");
    for (bool more = find.Run(campaign); more; more = find.Next())
      links.push_back(Describe(*info, find.Number(0), find.Text(1)));
    if (!withHits) return;
    TStatement hits = crm_.Database().Prepare("SELECT IDLi, COUNT(*) FROM ACTIVITE WHERE IDCa = ? GROUP BY IDLi");
    for (bool more = hits.Run(campaign); more; more = hits.Next())
      if (const auto link = std::ranges::find(links, hits.Number(0), &TCrmLink::Id); link != links.end())
        link->Hits = hits.Number(1);
  });
  return links;
}

TCrmLink TCampaignViews::LinkOf(int64_t campaign, int64_t link) {
  TCrmLink found{link};
  if (const auto info = GetInfoCampaignByIDCa(campaign))
    crm_.Succeeds([&] {
      TStatement find = crm_.Database().Prepare("SELECT Nom FROM LIEN WHERE IDCa = ? AND IDLi = ?");
      found = Describe(*info, link, find.Run(campaign, link) ? find.Text(0) : std::string_view());
    });
  return found;
}

bool TCampaignViews::PrepareHits() {
  constexpr int64_t few = 300'000; // are looked through in a moment
  bool isNeeded = false;
  crm_.Succeeds([&] {
    TStatement last = crm_.Database().Prepare("SELECT COALESCE(MAX(rowid), 0) FROM ACTIVITE");
    last.Run();
    isNeeded = last.Number(0) > few && !crm_.HasHitsByContact();
  });
  return !isNeeded || ShowWait(crm_.Ask(), [&] {
    return crm_.Succeeds([&] {
      crm_.Database().Execute("CREATE TEMP TABLE HitsByContact AS SELECT IDCo, IDCa, Date, IDLi FROM main.ACTIVITE;"
                              "CREATE INDEX temp.IDX_HITS ON HitsByContact(IDCo, IDCa);");
    });
  });
}

std::vector<TCrmHit> TCampaignViews::HitsOf(int64_t contact, int64_t campaign) {
  std::vector<TCrmHit> hits;
  const std::vector<TCrmLink> links = LinksOf(campaign, false);
  const std::string zone = GetInfoCampaignByIDCa(campaign).value_or(TCrmCampaign()).Zone;
  crm_.Succeeds([&] {
    TStatement find = crm_.Database().Prepare(std::string("SELECT Date, IDLi FROM ") +
                                              (crm_.HasHitsByContact() ? "temp.HitsByContact" : "main.ACTIVITE") +
                                              " WHERE IDCo = ? AND IDCa = ? ORDER BY Date DESC");
    for (bool more = find.Run(contact, campaign); more; more = find.Next())
      if (const auto link = std::ranges::find(links, find.Number(1), &TCrmLink::Id); link != links.end())
        hits.push_back({link->Role, GetDateCRMFormated(StampHere(find.Text(0), zone), true), link->Text});
  });
  return hits;
}
