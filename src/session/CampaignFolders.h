// The campaigns of a folder: by which ids the online services know them, and which of two is the older one.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

/// Beside the files of a record: what its latest send says, and behind a blank the digests of its message. The settings of the
/// campaign tell it only once that has ended.
inline constexpr const char *SentWordsFile = ".words";
/// There, too: the sentences of that message (campaign/WordSketch.h).
inline constexpr const char *SentSentencesFile = ".sentences";

struct TCampaignFolder {
  std::string Name, CampaignId, TrackingId; // ids are empty for what is no campaign, or can't be read
  std::string FormerMessages;               // see campaign/FormerMessages.h
  std::string SignatureId, WebCopyId;       // what it has chosen
  std::string RecordId;                     // see campaign/Record.h
  std::string SentWords, SentFor;           // what it has sent last (campaign/WordSketch.h), and for which companies
};
/// Sorted by name. Reads the settings of all of them, many at once.
std::vector<TCampaignFolder> CampaignFolders(const std::string &campaignsFolder);

/// When the folder came to its disk, in nanoseconds since 1970; 0 where the disk doesn't know.
int64_t BirthOf(const std::string &folder);
