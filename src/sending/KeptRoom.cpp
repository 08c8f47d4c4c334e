/*
 * Reserves disk blocks in an unnamed file and gives them back by closing it.
 */
#include "sending/KeptRoom.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include <cstdint>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

TKeptRoom::TKeptRoom(const std::string &campaignFolder)
    : handle_(open(campaignFolder.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, S_IRUSR | S_IWUSR)) {
  constexpr int64_t history = 1 << 20;
  const int64_t list = 2 * FileSize(campaignFolder + CampaignFile::Recipients); // it grows by what is noted of people
  // For a list of 3 MB it tries 7 MB first, then 1 MB; if both fail, nothing is reported.
  for (const int64_t size : {list + history, history})
    if (handle_ < 0 || fallocate(handle_, 0, 0, size) == 0) return;
}

TKeptRoom::~TKeptRoom() {
  if (handle_ >= 0) close(handle_);
}
