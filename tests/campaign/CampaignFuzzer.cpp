// The folder of a campaign from somebody else, its files with a byte 1 between them: it opens or tells an error, and what
// opens can be saved and opens again.
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignFiles.h"
#include "support/FuzzedFiles.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  static const TTemporaryFolder disk(MemoryDisk());
  std::filesystem::remove_all(disk / "a");
  const std::string folder = disk / "a/";
  for (const char *part : {CampaignFolder::Included, CampaignFolder::Cache, CampaignFolder::Attached,
                           CampaignFolder::Text, CampaignFolder::Recipients, CampaignFolder::Tracking})
    std::filesystem::create_directories(folder + part);
  std::string_view bytes = BytesOf(data, size);
  for (const char *name : {CampaignFile::Html, CampaignFile::Preferences, CampaignFile::Header, CampaignFile::Included,
                           CampaignFile::Text, CampaignFile::Recipients, CampaignFile::RecipientColumns,
                           CampaignFile::History, CampaignFile::Rules, CampaignFile::Received, CampaignFile::Reached}) {
    const std::string_view part = TakePart(bytes);
    if (!part.empty() || name == CampaignFile::Html)
      std::ofstream(folder + name, std::ios::binary).write(part.data(), static_cast<std::streamsize>(part.size()));
  }
  TSilentAsk ask;
  try {
    TCampaignDocument campaign;
    campaign.Load(folder);
    campaign.FindLoss();
    campaign.AllDestHaveReceived();
    campaign.Save(folder, ask);
    TCampaignDocument back;
    back.Load(folder);
  } catch (const ETovarelle &) {
  }
  return 0;
}
