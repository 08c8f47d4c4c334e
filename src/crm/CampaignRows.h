// A campaign's own rows in the contact store: the campaign and its followed links. These throw ETovarelle.
#pragma once
#include <cstdint>

class TCampaignDocument;
class TCRM;

/// Returns the campaign's id. One that was sent a second time gets a row of its own; one that came in
/// before it was sent gets its date.
int64_t ImportCampaignIntoBase(TCRM &crm, const TCampaignDocument &campaign);
void ImportLinkIntoBase(TCRM &crm, const TCampaignDocument &campaign, int64_t id);
