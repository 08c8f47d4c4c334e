// A recipient column's caption is its placeholder {caption} in the campaign: when the column gets another name, the
// campaign follows: HTML, text version, header fields, links, the rules of conditional contents, the language column.
#pragma once
#include "campaign/CampaignDocument.h"
#include "recipients/ColumnRules.h"

/// All at once, so that columns may exchange their names. A name that several columns had meant the first of them.
/// True when something had to be replaced.
bool ReplaceEverywhereNewNames(TCampaignDocument &campaign, const TEquivNames &names);

/// Those of the captions that the message or the rules of its texts for some use, "{Ville}, {Nom}"; empty without one.
std::string UsedPlaceholders(const TCampaignDocument &campaign, const std::vector<std::string> &captions);

/// Makes a loaded campaign's list one that sending and tracking can use (see ColumnRules.h), and mends its
/// addresses; whom an interrupted send has reached is in the list then. True when texts of the campaign changed with
/// it. Throws EAbort when the person stops it.
bool PrepareRecipients(TCampaignDocument &campaign, TProgress *progress = nullptr);
