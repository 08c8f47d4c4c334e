// Whom a campaign's archive may name, be it by a key: whoever opens it may be one customer of an agency, and its list and its
// lists of former people may have been another one's. Those who
//   - stand in its list, or have received it
//   - were deleted there by hand while it belonged to today's sender
//   - have said no to him
#pragma once
#include <map>
#include <string>

class TCampaignDocument;

/// The files about people as the archive has them, by name. `campaign`: as stored, with its record. `saidNo`: what the archive
/// tells of who has said no. Marks of those who never got the message stay away unless `keepsMarks`: they have complained to
/// anybody, and who opens the archive would take them for its readers. Throws ETovarelle.
std::map<std::string, std::string> FilesOfItsPeople(TCampaignDocument campaign, const std::string &blacklistsFolder,
                                                    const std::string &saidNo, bool keepsMarks);
