/*
 * Keeps a text file in the person's own folder, with lines that name computers and lines that name
 * folders of records, and answers from it whose records are known. Before the file is searched,
 * KnowPresent takes in the computers that a folder of records holds, once for that folder.
 * Computers that turn up there later stay unknown until KnowComputersOf adds them.
 */
#include "campaign/KnownComputers.h"
#include "base/Disks.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "campaign/RecordFile.h"
#include "shared/FileTrees.h"
#include "shared/Strings.h"
#include <algorithm>
#include <set>

namespace {

using TLines = std::set<std::string>;

TLines ReadKnown(const std::string &folder) {
  const std::vector<std::string> lines = ParseTokens(ReadFileIfExists(folder + "computers").value_or(""), "\n");
  return {lines.begin(), lines.end()};
}

void Add(const std::string &folder, TLines more) {
  try {
    ForcePath(folder);
    const TFolderLock lock(folder); // another program of this person may do the same
    // Read again under the lock: lines that another program has added meanwhile stay in the union,
    // and nothing is written when that brings no new line.
    const TLines known = ReadKnown(folder);
    more.insert(known.begin(), known.end());
    std::string text;
    for (const std::string &line : more) text += line + "\n";
    if (more != known) WriteFile(folder + "computers", text);
  } catch (const EFileError &) { // the person is asked again
  }
}

void KnowPresent(const std::string &records, const std::string &folder) {
  // The folder's path in the file marks it as taken in. Without this return, newcomers would
  // become known without a question.
  if (ReadKnown(folder).contains(records)) return;
  // The mark and the computers go into one set, so that a single Add writes them together.
  TLines present{records, ThisComputer()}; // after a restore this may be another one
  for (const TSubFolder &record : GetFolders(records)) present.merge(ComputersOf(records + record.name + "/"));
  Add(folder, std::move(present));
}

} // namespace

void KnowPresentComputers(const std::string &campaignsFolder, const std::string &ownData) {
  KnowPresent(campaignsFolder + RecordsFolder + "/", ownData + "Sent/");
}

bool IsKnownComputer(const TRecordPlaces &places, const std::string &computer) {
  if (computer == ThisComputer()) return true;
  if (places.Own.empty() || computer.find('/') != computer.npos) return false; // folders stand among them
  const std::string folder = FolderAbove(places.Own);
  KnowPresent(FolderAbove(places.Shared), folder);
  return ReadKnown(folder).contains(computer);
}

bool MayMeetColleagues(const TRecordPlaces &places) {
  if (IsOnShare(places.Shared)) return true;
  if (places.Own.empty()) return false;
  const std::string folder = FolderAbove(places.Own);
  KnowPresent(FolderAbove(places.Shared), folder);
  return std::ranges::any_of(
      ReadKnown(folder), [](const std::string &line) { return line.find('/') == line.npos && line != ThisComputer(); });
}

void KnowComputersOf(const TRecordPlaces &places) {
  if (!places.Own.empty()) Add(FolderAbove(places.Own), ComputersOf(places.Shared));
}
