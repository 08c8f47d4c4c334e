#include "shared/DebugStore.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/Archive.h"
#include "shared/Dates.h"
#include "shared/FileTrees.h"
#include "shared/OptionsFile.h"
#include <algorithm>
#include <sys/stat.h>

TDebugStore::TDebugStore(const std::string &applicationData)
    : applicationData_(AddEndSlash(applicationData)), sessions_(applicationData_ + "DBG/Sessions/"),
      current_(sessions_ + "Current/") {}

void TDebugStore::MemDataForDebugIfNecessary(std::string_view mode) {
  DeleteDataForDebugIfNecessary();
  if (TOptionsFile(applicationData_).Read().ReadInteger("HOT", "MemNbSessions") <= 0) return;
  DelTree(current_); // of a program that was killed
  ForcePath(current_);
  chmod(sessions_.c_str(), 0700);
  name_ = FormatDateTime("yyyymmddhhnnss", TDateTime::Now()) + "-" + std::string(mode);
  report_.clear();
  open_ = true;
}

void TDebugStore::AddStream(const std::string &name, std::string_view content) {
  if (open_) WriteFile(current_ + FileNameOf(name), content);
}

void TDebugStore::AddLine(std::string_view line) {
  if (open_) report_.append(line).append("\r\n");
}

void TDebugStore::StoreDataForDebugIfNecessary(bool ok) {
  if (!open_) return;
  AddLine(ok ? "Result=OK" : "Result=Failed");
  std::vector<TArchiveEntry> entries = ArchiveEntriesOf(current_);
  entries.push_back({"Report.txt", report_});
  CompressStreams(sessions_ + name_ + ".zip", entries);
  DeleteDataForDebugIfNecessary();
  const int64_t kept = TOptionsFile(applicationData_).Read().ReadInteger("HOT", "MemNbSessions");
  DropOldest(static_cast<size_t>(std::max<int64_t>(kept, 1)));
}

void TDebugStore::DropOldest(size_t kept) {
  // Their names begin with their time.
  const std::vector<std::string> records = GetFiles(sessions_, "*.zip");
  for (size_t i = 0; i + kept < records.size(); ++i) DeleteFile(records[i]);
}

void TDebugStore::DeleteDataForDebugIfNecessary() {
  if (open_) DelTree(current_);
  open_ = false;
}
