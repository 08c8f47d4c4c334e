// Opens and saves a campaign of a million recipients, and writes the same bytes as one file, for comparison.
#include "base/Files.h"
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignFiles.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>

namespace {

// Measures how long a campaign of a million recipients takes to save, open and copy, and prints
// these beside a plain write of the recipients file. main fills a document in a temporary folder
// and saves it once, then hands each piece of work to MedianSeconds. That runs the work five times
// and returns the third of the sorted times, so one or two slow rounds don't shift the result.
double MedianSeconds(const std::function<void()> &work) {
  std::vector<double> times;
  for (int round = 0; round < 5; ++round) {
    const auto start = std::chrono::steady_clock::now();
    work();
    times.push_back(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  }
  std::sort(times.begin(), times.end());
  return times[2];
}

} // namespace

int main() {
  const TTemporaryFolder disk;
  TCampaignDocument document;
  document.Folder = disk / "campaign/";
  document.SaveNew();
  document.Recipients.InsertColumn(-1, FieldType::Str, ContentKind::Email, "Email");
  for (const char *caption : {"Nom", "Ville", "Envoyé"})
    document.Recipients.InsertColumn(-1, FieldType::Str, ContentKind::None, caption);
  for (int i = 0; i < 1'000'000; ++i)
    document.Recipients.AddLine("recipient" + std::to_string(i) + "@client.example\tDurand " +
                                std::to_string(i % 9999) + "\tVilleneuve-Saint-Georges\t");
  TScriptedAsk ask;
  document.Save(document.Folder, ask);
  // Read after the first save, so that the plain write below puts out the very bytes that a save
  // produces for the recipients.
  const std::string content = ReadFile(document.Folder + CampaignFile::Recipients);

  const double write = MedianSeconds([&] { WriteFile(disk / "copy.txt", content); });
  const double save = MedianSeconds([&] { document.Save(document.Folder, ask); });
  int rows = 0;
  const double load = MedianSeconds([&] {
    TCampaignDocument opened;
    opened.Load(document.Folder);
    rows = opened.Recipients.GetCount();
  });
  const double copy = MedianSeconds([&] { const TCampaignDocument shared = document; });
  // The shift by 20 divides by 1,048,576 and drops the remainder: 70,000,000 bytes print as 66 MB.
  std::printf(
      "%d rows, %zu MB: write %.2f s, save %.2f s (%.1f times), open %.2f s (%.1f times), copy for a worker %.3f s\n",
      rows, content.size() >> 20, write, save, save / write, load, load / write, copy);
}
