#include "crm/CampaignRows.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "campaign/CampaignDocument.h"
#include "crm/CRM.h"
#include "crm/CrmTexts.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include <algorithm>

namespace {

constexpr int64_t NoLink = -2;

int64_t GetIDLiOfUnsubscribeLink(const TTrackedLinks &links) {
  const auto &items = links.Items();
  const auto found = std::ranges::find_if(items, &TTrackedLink::Unsubscribe);
  return found == items.end() ? NoLink : found->LinkId;
}

/// The stored campaign with this date of sending, -1 when there is none.
int64_t CampaignAlreadyPresents(TDatabase &database, const std::string &id, std::string_view sent) {
  TStatement find = database.Prepare("SELECT IDCa FROM CAMPAGNE WHERE CampagneID = ? AND DateEnvoi = ?");
  return find.Run(id, sent) ? find.Number(0) : -1;
}

} // namespace

int64_t ImportCampaignIntoBase(TCRM &crm, const TCampaignDocument &campaign) {
  const TCampaignPreferences &settings = campaign.Preferences;
  std::string made;
  for (const std::string &part : DecodeCampaignID(settings.CampaignId)) made += part.size() < 2 ? "0" + part : part;
  if (made.size() != TCRM::NeverSent.size()) throw ETovarelle(Loc("qsCRMCampaignUndated"));
  // The file may keep the zone behind the twelve digits.
  const std::string sent =
      ReadStamp(settings.StartSendCmp) ? settings.StartSendCmp.substr(0, 12) : std::string(TCRM::NeverSent);
  const int64_t unsubscribes = GetIDLiOfUnsubscribeLink(campaign.Content.Links),
                kind = settings.Tracking.UnsubscribeKind;

  TDatabase &database = crm.Database();
  int64_t id = CampaignAlreadyPresents(database, settings.CampaignId, TCRM::NeverSent);
  if (id < 0) id = CampaignAlreadyPresents(database, settings.CampaignId, sent);
  if (id >= 0) {
    database.Prepare("UPDATE CAMPAGNE SET DateEnvoi = ?, IDLiUSB = ?, USBType = ? WHERE IDCa = ?")
        .Run(sent, unsubscribes, kind, id);
  } else {
    id = crm.GetNextIncrementalNumber("CAMPAGNE", "IDCa");
    database
        .Prepare("INSERT INTO CAMPAGNE(IDCa, CampagneID, Nom, Date, IDLiUSB, DateEnvoi, USBType) VALUES(?,?,?,?,?,?,?)")
        .Run(id, settings.CampaignId, ToCrm(LastFolder(campaign.Folder)), made, unsubscribes, sent, kind);
  }
  database.Prepare("INSERT OR REPLACE INTO FUSEAU(IDCa, Zone) VALUES(?, ?)").Run(id, settings.StartSendZone);
  return id;
}

void ImportLinkIntoBase(TCRM &crm, const TCampaignDocument &campaign, int64_t id) {
  crm.Database().Prepare("DELETE FROM LIEN WHERE IDCa = ?").Run(id);
  TStatement add = crm.Database().Prepare("INSERT OR REPLACE INTO LIEN(IDCa, IDLi, Nom) VALUES(?, ?, ?)");
  for (const TTrackedLink &link : campaign.Content.Links.Items())
    if (link.Tracked || link.Hits > 0) add.Run(id, int64_t{link.LinkId}, ToCrm(link.Url));
}
