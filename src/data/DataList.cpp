/*
 * Loads a table from a file or a text and writes it back. Both ways of loading end in Load, which
 * settles the format first and then takes the rows in blocks. Save goes through SaveInto, which
 * writes a new file beside the old one and hands it to a TFileSet, whose commit puts it in place.
 * The file's name and time and the mark of a failed load tie the table to its file: they decide
 * whether a load or save can be skipped or must be refused.
 */
#include "data/DataList.h"
#include "base/Errors.h"
#include "base/FolderIn.h"
#include "base/Paths.h"
#include "data/ListLoader.h"
#include "data/ListWriter.h"
#include "shared/Loc.h"
#include <algorithm>

namespace {

std::string SideFileOf(const std::string &path) { return FolderOf(path) + ExtractFilenameNoExt(path) + ".tabdeftvl"; }

/// A side file that can't be read is as good as none: the list names its columns itself.
std::optional<TListFormat> ReadSideFile(const std::string &path, int codePage) {
  try {
    const std::optional<std::string> text = ReadFileIfExists(SideFileOf(path));
    size_t length = 0;
    return text ? ReadDefinitions(*text, codePage, length) : std::nullopt;
  } catch (const EFileError &) {
    return std::nullopt;
  }
}

} // namespace

void TDataList::Clear(bool columnsToo) {
  TCustomDataList::Clear(columnsToo);
  // Without a name the table no longer counts as holding the file, so the next load of the same
  // path reads it again. unreadable_ stays: emptying the table doesn't open the way to save over a
  // file that failed to load.
  fileName_.clear();
  fileTime_ = 0;
}

bool TDataList::LoadFromFile(const std::string &path, const TLoadOptions &options) {
  // Loading the same path again without Force keeps the rows as they are, with their edits.
  if (!options.Force && !fileName_.empty() && path == fileName_) return true;
  // formatFlags_ still describes the table from before this load. Recovery comes first, so that
  // the time, the side file and the rows are all read after it.
  if (formatFlags_ & ffSideFile) TFileSet::Recover(FolderOf(path));
  // Taken before the rows are read: when another program writes during the load, the times differ
  // afterwards and GetChangedFromDisk notices.
  const int64_t time = FileTime(path);
  lastError_.clear();
  bool loaded = false;
  if (FileExists(path)) {
    loaded = Load([&] { return FileSource(path); }, options, ReadSideFile(path, codePage_),
                  static_cast<size_t>(FileSize(path)));
  } else {
    BeginUpdate();
    Clear(true);
    EndUpdate();
  }
  // An absent file leaves lastError_ empty and so can be saved to later; one that failed to load
  // can't.
  unreadable_ = lastError_.empty() ? "" : path;
  // Clear empties the name on both ways above, so it can be set only now. An absent file is
  // remembered too, as the target of a Save without a path.
  fileName_ = path;
  fileTime_ = time;
  return loaded;
}

bool TDataList::LoadFromText(std::string_view text, const TLoadOptions &options) {
  lastError_.clear();
  return Load([&] { return TextSource(text); }, options, std::nullopt, text.size());
}

bool TDataList::Load(const std::function<TByteSource()> &open, const TLoadOptions &options,
                     const std::optional<TListFormat> &side, size_t length) {
  BeginUpdate();
  SetState(1);
  Clear(true);
  try {
    TListLoader loader(open(), codePage_, length);
    TListFormat format = loader.ReadFormat(options, lineFormat_, side);
    SetSplit(format.Separator);
    // Header and compression follow the file, while a place for definitions that was set before
    // stays. Flags 5 (header, side file) with 8 from the file give 4 | 8 = 12.
    formatFlags_ = (formatFlags_ & ~(ffHeader | ffCompressed)) | format.Flags;
    SetColumns(std::move(format.Columns));
    ReserveRows(length / 100); // a guess that spares most of the growing
    while (const TListLoader::TLines lines = loader.Next()) AddLoadedRows(lines.bytes, lines.length);
    DropEmptyEnd();
  } catch (const std::exception &error) {
    // Blocks of rows may have been added before the error; the Clear after this drops them, so
    // that a failed load leaves no half table.
    lastError_ = error.what();
    Clear(true);
  }
  SetDirtyQev(false);
  ClearState(1);
  EndUpdate();
  return lastError_.empty();
}

int TDataList::Save(const std::string &path, bool onlyWhenModified, const TRowList *rows) {
  const std::string target = path.empty() ? fileName_ : path;
  // Skipped only when nothing has changed, the target is the table's own file and that file still
  // exists.
  if (onlyWhenModified && !IsDirty() && target == fileName_ && FileExists(target)) return 0;
  try {
    // The catch below takes this throw too, so the caller gets -1 and finds the reason in
    // lastError_.
    if (!unreadable_.empty() && target == unreadable_) throw ETovarelle(LocFormat("qsDTL_NotReadBefore", target));
    MakeLastFolder(FolderOf(target));
    TFileSet files(FolderOf(target));
    if (!SaveInto(files, FileNameOf(target), rows)) return -1;
    files.Commit();
  } catch (const std::exception &error) {
    lastError_ = error.what();
    return -1;
  }
  // Saving chosen rows is an export: the table keeps its own file name and its unsaved changes.
  if (!rows) Saved(target);
  return 0;
}

unsigned TDataList::FlagsToWrite() const {
  // A place that the flags name already wins over specification_. Otherwise 2 adds ffEmbedded, and
  // a number out of range is clamped: 7 counts as 3, the side file.
  if (formatFlags_ & (ffEmbedded | ffSideFile)) return formatFlags_;
  constexpr unsigned places[] = {0, ffHeader, ffEmbedded, ffSideFile};
  return formatFlags_ | places[std::clamp(specification_, 0, 3)];
}

std::string TDataList::Text() const {
  std::string text;
  TListWriter writer([&text](std::string_view bytes) { text += bytes; }, codePage_, allowLoss_);
  writer.Write(*this, Rows(), FlagsToWrite());
  return text;
}

bool TDataList::SaveInto(TFileSet &files, const std::string &name, const TRowList *rows) {
  lastError_.clear();
  const std::string beside = files.NewFileBeside(name);
  // Callers with a file set of their own don't pass the check in Save, so it is made here again,
  // on the folder of the new file and the final name.
  if (!unreadable_.empty() && FolderOf(unreadable_) == FolderOf(beside) &&
      FileNameOf(unreadable_) == FileNameOf(name)) {
    lastError_ = LocFormat("qsDTL_NotReadBefore", unreadable_);
    return false;
  }
  const unsigned flags = FlagsToWrite();
  try {
    TSafeFile file(beside);
    TListWriter writer([&file](std::string_view bytes) { file.Write(bytes); }, codePage_, allowLoss_);
    writer.Write(*this, rows ? *rows : Rows(), flags);
    file.Commit();
  } catch (const EFileError &error) { // name the file that the person knows
    lastError_ = EFileError(FolderOf(beside) + FileNameOf(name), error.SystemError()).what();
    return false;
  } catch (const std::exception &error) {
    lastError_ = error.what();
    return false;
  }
  // Only a file that was written to its end joins the set. The side file goes into the same set,
  // so that rows and definitions are replaced together.
  files.PutFile(name, beside);
  if (flags & ffSideFile) files.Put(SideFileOf(name), WriteDefinitions(Fields(), GetSplit(), flags, codePage_));
  return true;
}

void TDataList::Saved(const std::string &path) {
  fileName_ = path;
  // Read after the file is in place, so that the table's own save isn't taken for a change by
  // another program. Whoever uses SaveInto has to commit before calling this.
  fileTime_ = FileTime(path);
  SetDirty(false);
}

TRow TDataList::FindLoss() const {
  bool lost = false;
  // The comma drops the encoded text and tests the flag that EncodeText raises.
  for (const TRow row : Rows())
    if (EncodeText(row.TabLine(), codePage_, &lost), lost) return row;
  return {};
}

bool TDataList::GetChangedFromDisk() const {
  // A time of 0 means that none is known, and a file deleted since doesn't count as changed.
  return !fileName_.empty() && fileTime_ && FileExists(fileName_) && FileTime(fileName_) != fileTime_;
}
