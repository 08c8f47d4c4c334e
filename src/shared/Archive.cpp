/*
 * Writes, proves and unpacks ZIP archives through libzip. Both directions work on new files that a
 * TFileSet puts in place at Commit, the last step that can still be refused by a check.
 * WantedMembers decides for extraction, for reading one file and for the proof which entries count
 * and under what name, so the three agree. Sizes are checked twice: CheckSize judges what the
 * archive announces before a byte is written, and TExtractor holds the real bytes to it. A stop by
 * the person ends as EAbort, also out of the library's callbacks.
 */
#include "shared/Archive.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/Charsets.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <memory>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>
#include <zip.h>
#include <zlib.h>

namespace {

[[noreturn]] void FailArchive(const std::string &archive, const char *why) {
  throw EArchiveError(LocFormat("qsArchiveDamaged", FileNameOf(archive)) + " (" + why + ")");
}

/// Closing writes; an archive that is not closed is discarded.
class TZip {
public:
  // Opens `path` but names `shownPath` in errors: a new archive is written under a passing name
  // that would tell the person nothing.
  TZip(const std::string &path, int flags, const std::string &shownPath) : path_(shownPath) {
    int code = 0;
    zip_ = zip_open(path.c_str(), flags, &code);
    if (zip_) return;
    // Saved at once, as later calls may overwrite errno.
    const int systemError = errno;
    if (code == ZIP_ER_NOENT || code == ZIP_ER_OPEN)
      throw EFileError(path_, code == ZIP_ER_NOENT ? ENOENT : systemError);
    // A failed zip_open leaves no handle to ask, so the text comes from the code alone. It belongs
    // to the error object and is copied before that is released.
    zip_error_t error;
    zip_error_init_with_code(&error, code);
    const std::string why = zip_error_strerror(&error);
    zip_error_fini(&error);
    FailArchive(path_, why.c_str());
  }
  ~TZip() {
    if (zip_) zip_discard(zip_);
  }
  // Two copies would discard the same handle.
  TZip(const TZip &) = delete;
  TZip &operator=(const TZip &) = delete;

  operator zip_t *() const { return zip_; }
  /// Throws the library's last error unless the call went well.
  void Check(bool went) const {
    if (!went) FailArchive(path_, zip_strerror(zip_));
  }
  // Nothing is written before this call. When it fails the handle stays open, so zip_ keeps it for
  // the destructor to discard; only success clears it. The order of the tests matters: a stop by
  // the person is not reported as damage, and a system error such as a full disk keeps its own
  // code.
  void Close() {
    if (zip_close(zip_) != 0) {
      const zip_error_t *error = zip_get_error(zip_);
      if (zip_error_code_zip(error) == ZIP_ER_CANCELLED) throw EAbort();
      if (zip_error_system_type(error) == ZIP_ET_SYS) throw EFileError(path_, zip_error_code_system(error));
      Check(false);
    }
    zip_ = nullptr;
  }

private:
  zip_t *zip_ = nullptr;
  std::string path_;
};

void SetComment(const TZip &zip, const std::string &comment) {
  // The format counts the comment's length in 16 bits: of 70000 bytes the first 65535 are kept.
  const auto length = static_cast<zip_uint16_t>(std::min<size_t>(comment.size(), UINT16_MAX));
  zip.Check(zip_set_archive_comment(zip, comment.data(), length) == 0);
}

constexpr int64_t progressSteps = 1000;
constexpr int64_t stepsBeforeProof = 700; // of the same

/// The library tells how far it is; each entry counts alike, so that tells the entry too.
struct TWritingProgress {
  TProgress *shown;
  const std::vector<TArchiveEntry> &entries;
  int64_t steps; // at the end of writing
  // Matches no index, so the first report always says a name.
  size_t entry = SIZE_MAX;
  bool stopped = false;

  // `done` runs from 0 to 1. With 4 entries and 700 steps, 0.5 gives entry 2 and step 350; 1.0
  // would give entry 4 and is held at 3. A stop is only noted here, because an exception must not
  // pass through the C library: IsStopped hands it on, zip_close fails as cancelled, and Close
  // throws EAbort.
  static void Report(zip_t *, double done, void *self) {
    auto &progress = *static_cast<TWritingProgress *>(self);
    const size_t count = progress.entries.size();
    const size_t entry = std::min(count - 1, static_cast<size_t>(done * static_cast<double>(count)));
    if (entry != progress.entry) progress.shown->Say(FileNameOf(progress.entries[entry].name));
    progress.entry = entry;
    const auto step = static_cast<int64_t>(done * static_cast<double>(progress.steps));
    if (!progress.shown->Step(step, progressSteps)) progress.stopped = true;
  }
  static int IsStopped(zip_t *, void *self) { return static_cast<TWritingProgress *>(self)->stopped; }
};

bool MatchesMask(const std::string &name, const std::string &mask) {
  const std::string slashMask = WithForwardSlashes(mask);
  const std::string folder = FolderOf(slashMask);
  return IsFileMatch(FileNameOf(name), FileNameOf(slashMask)) &&
         (folder.empty() || EqualNoCase(FolderOf(name), folder));
}

// Raw, so that the library converts nothing and TargetNameOf can apply the code page it was given.
// A missing name becomes empty, which TargetNameOf leaves out.
std::string StoredName(zip_t *zip, zip_uint64_t index) {
  const char *stored = zip_get_name(zip, index, ZIP_FL_ENC_RAW);
  return stored ? stored : "";
}

/// Where an entry goes, relative to the folder; a folder ends with "/". Empty for other programs' links, which are left
/// out.
std::string TargetNameOf(zip_t *zip, zip_uint64_t index, const std::string &archive, int codePage) {
  std::string name = StoredName(zip, index);
  name = WithForwardSlashes(IsValidUtf8(name) ? name : DecodeText(name, codePage));
  zip_uint8_t system = 0;
  zip_uint32_t attributes = 0;
  zip_file_get_external_attributes(zip, index, 0, &system, &attributes);
  // Unix keeps the file mode in the upper 16 bits: 0xA1FF0000 gives 0xA1FF, octal 120777, a link.
  const bool isLink = system == ZIP_OPSYS_UNIX && S_ISLNK(attributes >> 16);
  if (name.find_first_not_of('/') == name.npos || isLink) return "";
  // "C:\Docs\a.txt" has forward slashes by now and becomes "/Docs/a.txt"; the next line takes the
  // leading slash too.
  if (name.size() > 1 && name[1] == ':') name.erase(0, 2);
  // The name is placed in an imagined folder "/in/" and must still lie there afterwards; the last
  // line cuts these four characters off again. A bare "C:" is empty by now, and min turns the
  // failed search into 0, since substr throws beyond the end.
  name = MakeFilename(name.substr(std::min(name.size(), name.find_first_not_of('/'))), "/in/");
  // One such name refuses the whole archive, not just its entry.
  if (!IsInside(name, "/in/") || std::any_of(name.begin(), name.end(), [](unsigned char c) { return c < 32; }))
    throw EArchiveError(LocFormat("qsArchiveUnsafe", FileNameOf(archive)));
  return IsSaveLeftover(name) ? "" : name.substr(4);
}

// The index is the place in the archive, while the name is already the target below the folder, no
// longer the stored one.
struct TMember {
  zip_uint64_t index;
  std::string name;
  zip_stat_t info;
  bool IsFolder() const { return name.ends_with('/'); }
};

// Keeps the archive's order, which Prove relies on. Names are checked before the masks are asked,
// so a name that leads outside throws even when nobody wants that entry.
std::vector<TMember> WantedMembers(const TZip &zip, const std::string &archive, const TExtraction &what) {
  std::vector<TMember> members;
  const zip_int64_t count = zip_get_num_entries(zip, 0);
  // Counts all entries, also those that the masks leave out.
  if (count > what.maxFiles) throw EArchiveError(LocFormat("qsArchiveUnsafe", FileNameOf(archive)));
  for (zip_uint64_t index = 0; index < static_cast<zip_uint64_t>(count); ++index) {
    TMember member{index, TargetNameOf(zip, index, archive, what.namesCodePage), {}};
    const auto matches = [&](const std::string &mask) { return MatchesMask(member.name, mask); };
    if (member.name.empty() || (member.IsFolder() && !what.keepPaths) ||
        std::none_of(what.masks.begin(), what.masks.end(), matches))
      continue;
    zip.Check(zip_stat_index(zip, index, 0, &member.info) == 0);
    // Only after the masks were compared, which may name a folder.
    if (!what.keepPaths) member.name = FileNameOf(member.name);
    members.push_back(std::move(member));
  }
  return members;
}

/// The announced size of all members, refused when it is beyond the limit or fills the disk. Only what somebody has made to
/// harm grows to hundreds of its size.
int64_t CheckSize(const std::vector<TMember> &members, const std::string &archive, const std::string &folder,
                  const TExtraction &what) {
  uint64_t total = 0;
  for (const TMember &member : members) {
    // Subtracting instead of adding can't overflow, as the total never exceeds the limit. With a
    // limit of 100 and 60 counted, 40 are left and a member of 50 is refused.
    if (member.info.size > static_cast<uint64_t>(what.maxBytes) - total)
      throw EArchiveError(LocFormat("qsArchiveUnsafe", FileNameOf(archive)));
    total += member.info.size;
  }
  constexpr uint64_t harmless = 256 << 20, mostGrowth = 200;
  // Up to 256 MiB any growth passes. Beyond that, 1 GiB divided by 200 is 5368709: an archive of
  // 5000000 bytes is refused, one of 6000000 is taken.
  if (total > harmless && total / mostGrowth > static_cast<uint64_t>(FileSize(archive)))
    throw EArchiveError(LocFormat("qsArchiveUnsafe", FileNameOf(archive)));
  struct statvfs disk;
  // When the system can't tell the free space, the test is skipped and a full disk shows while
  // writing.
  if (statvfs(folder.c_str(), &disk) == 0 && total > uint64_t{disk.f_bavail} * disk.f_frsize)
    throw EFileError(folder, ENOSPC);
  return static_cast<int64_t>(total);
}

// One extractor serves all members of a run: the count of bytes done goes on from file to file, so
// that the progress covers the whole, and the buffer is reused. It keeps references to the archive
// and its name, which must outlive it.
class TExtractor {
public:
  TExtractor(const TZip &zip, const std::string &archive, int64_t total, TProgress *progress)
      : zip_(zip), archive_(archive), total_(total), progress_(progress) {}

  void Extract(const TMember &member, const std::string &path) {
    const std::unique_ptr<zip_file_t, int (*)(zip_file_t *)> source(zip_fopen_index(zip_, member.index, 0), zip_fclose);
    zip_.Check(source != nullptr);
    // O_EXCL fails when anything already has this name, even a link, so nothing existing is
    // written through.
    const int target = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (target < 0) throw EFileError(path, errno);
    // A stop or an error midway leaves no half file behind.
    try {
      Copy(source.get(), target, member, path);
    } catch (...) {
      close(target);
      unlink(path.c_str());
      throw;
    }
    // Access time now, modification time from the archive. Set after the last write, which would
    // renew it; a failure here doesn't cost the file.
    const timespec times[2] = {{0, UTIME_NOW}, {member.info.mtime, 0}};
    if (member.info.valid & ZIP_STAT_MTIME) futimens(target, times);
    // Some file systems report a failed write only on closing.
    if (close(target) != 0) throw EFileError(path, errno);
  }

private:
  void Copy(zip_file_t *source, int target, const TMember &member, const std::string &path) {
    uint64_t left = member.info.size;
    zip_int64_t got;
    while ((got = zip_fread(source, buffer_.data(), buffer_.size())) > 0) {
      // Tested before writing: CheckSize approved the announced size only, and an entry may unpack
      // to more.
      if (static_cast<uint64_t>(got) > left) throw EArchiveError(LocFormat("qsArchiveUnsafe", FileNameOf(archive_)));
      left -= static_cast<uint64_t>(got);
      done_ += got;
      // write may take fewer bytes than it is offered, so the rest is offered again.
      for (zip_int64_t at = 0; at < got;) {
        const ssize_t written = write(target, buffer_.data() + at, static_cast<size_t>(got - at));
        if (written < 0) throw EFileError(path, errno);
        at += written;
      }
      if (progress_ && !progress_->Step(done_, total_)) throw EAbort();
    }
    if (got < 0) FailArchive(archive_, zip_file_strerror(source));
  }

  const TZip &zip_;
  const std::string &archive_;
  const int64_t total_;
  int64_t done_ = 0;
  TProgress *progress_;
  std::vector<char> buffer_ = std::vector<char>(256 * 1024);
};

/// Adds what lies in the folder; false when that is nothing.
bool AddEntriesOf(const std::string &root, const std::string &below, std::vector<TArchiveEntry> &entries) {
  const std::vector<std::string> files = GetFiles(root + below, "*.*");
  // The root is cut off the path: "/d/a/b.txt" below "/d/" is named "a/b.txt".
  for (const std::string &path : files) entries.push_back({path.substr(root.size()), {}, path});
  std::vector<std::string> folders; // hidden ones too: the folder may be deleted afterwards
  std::error_code missing;
  // With the error code, a folder that can't be opened counts as empty instead of throwing. Links
  // to folders aren't followed, so a circle of links can't recurse without end.
  for (const auto &entry : std::filesystem::directory_iterator(root + below, missing))
    if (entry.is_directory() && !entry.is_symlink() && !IsSaveLeftover(entry.path().string()))
      folders.push_back(entry.path().filename().string());
  std::ranges::sort(folders);
  for (const std::string &folder : folders) {
    const std::string name = below + folder + "/";
    // A folder that added nothing gets an entry of its own, since no file's path would bring it
    // back.
    if (!AddEntriesOf(root, name, entries)) entries.push_back({.name = name});
  }
  return !files.empty() || !folders.empty();
}

uint32_t CheckSumOf(const TArchiveEntry &entry) {
  const auto add = [](uLong sum, std::string_view bytes) {
    return crc32_z(sum, reinterpret_cast<const Bytef *>(bytes.data()), bytes.size());
  };
  if (entry.file.empty()) return static_cast<uint32_t>(add(0, entry.content));
  std::ifstream file(entry.file, std::ios::binary);
  if (!file) throw EFileError(entry.file, errno);
  std::string buffer(256 * 1024, '\0');
  uLong sum = 0;
  // The last read usually comes up short and ends the loop, but its bytes still count: 300 KiB are
  // added as 256 and 44. An empty file keeps the sum 0.
  do {
    file.read(buffer.data(), static_cast<std::streamsize>(buffer.size()));
    sum = add(sum, {buffer.data(), static_cast<size_t>(file.gcount())});
  } while (file);
  if (file.bad()) throw EFileError(entry.file, EIO);
  return static_cast<uint32_t>(sum);
}

/// Throws unless extracting the written file gives the entries again.
void Prove(const std::string &path, const std::string &archive, const std::vector<TArchiveEntry> &entries,
           TProgress *progress) {
  const TZip zip(path, ZIP_RDONLY, archive);
  TExtraction all;
  // A surplus entry is refused while listing; a missing one shows in the count below.
  all.maxFiles = static_cast<int64_t>(entries.size());
  const std::vector<TMember> members = WantedMembers(zip, archive, all);
  // Starts at 1 so that the division below never meets 0. With 1000 bytes in all and 500 read, 500
  // * 300 / 1001 is 149, shown as step 849.
  uint64_t total = 1, done = 0;
  for (const TMember &member : members) total += member.info.size;
  if (members.size() != entries.size()) FailArchive(archive, "count");
  std::vector<char> buffer(256 * 1024);
  for (size_t i = 0; i < entries.size(); ++i) {
    const TMember &member = members[i];
    // Compared by position, so each name must come back from TargetNameOf unchanged: an entry
    // given as "a\b" would return as "a/b" and fail.
    if (member.name != entries[i].name) FailArchive(archive, entries[i].name.c_str());
    if (member.IsFolder()) continue;
    const std::unique_ptr<zip_file_t, int (*)(zip_file_t *)> source(zip_fopen_index(zip, member.index, 0), zip_fclose);
    zip.Check(source != nullptr);
    uint64_t size = 0; // the library compares the check sum at the end
    for (zip_int64_t got; (got = zip_fread(source.get(), buffer.data(), buffer.size())) != 0;) {
      if (got < 0) FailArchive(archive, zip_file_strerror(source.get()));
      size += static_cast<uint64_t>(got);
      const auto part = static_cast<int64_t>((done + size) * (progressSteps - stepsBeforeProof) / total);
      if (progress && !progress->Step(stepsBeforeProof + part, progressSteps)) throw EAbort();
    }
    // The library has compared the data with the stored sum; this ties that sum to the source,
    // which is read anew. A file that changed since it was packed fails here.
    if (size != member.info.size || CheckSumOf(entries[i]) != member.info.crc)
      FailArchive(archive, entries[i].name.c_str());
    done += size;
  }
}

} // namespace

std::vector<TArchiveEntry> ArchiveEntriesOf(const std::string &folder) {
  std::vector<TArchiveEntry> entries;
  // The end slash belongs to the root, whose length is cut off each path.
  AddEntriesOf(AddEndSlash(folder), "", entries);
  std::sort(entries.begin(), entries.end(), [](const auto &a, const auto &b) { return a.name < b.name; });
  return entries;
}

void CompressStreams(const std::string &archive, const std::vector<TArchiveEntry> &entries,
                     const TArchiveOptions &options, TProgress *progress) {
  TFileSet target(FolderOf(archive));
  const std::string path = target.NewFileBeside(FileNameOf(archive));
  TZip zip(path, ZIP_CREATE | ZIP_EXCL, archive);
  for (const TArchiveEntry &entry : entries) {
    if (entry.name.ends_with('/')) {
      zip.Check(zip_dir_add(zip, entry.name.c_str(), ZIP_FL_ENC_UTF_8) >= 0);
      continue;
    }
    // Only describes the source; the bytes are read when Close writes. A length of -1 takes the
    // whole file.
    zip_source_t *source = entry.file.empty() ? zip_source_buffer(zip, entry.content.data(), entry.content.size(), 0)
                                              : zip_source_file(zip, entry.file.c_str(), 0, -1);
    zip.Check(source != nullptr);
    // Without the overwrite flag a second entry of the same name is refused, which gives a
    // negative index.
    const zip_int64_t index =
        zip_file_add(zip, entry.name.c_str(), source, IsValidUtf8(entry.name) ? ZIP_FL_ENC_UTF_8 : ZIP_FL_ENC_GUESS);
    // The archive owns the source only once it is added. After a failure it must be freed here,
    // before Check throws.
    if (index < 0) zip_source_free(source);
    zip.Check(index >= 0);
    const bool isStored = options.method == CompressionMethod::Stored;
    zip.Check(zip_set_file_compression(zip, static_cast<zip_uint64_t>(index), isStored ? ZIP_CM_STORE : ZIP_CM_DEFLATE,
                                       options.method == CompressionMethod::Best ? 9 : 6) == 0);
  }
  SetComment(zip, options.comment);
  // The library keeps this address and uses it during Close, so it must live until then.
  TWritingProgress reported{progress, entries, options.prove ? stepsBeforeProof : progressSteps};
  if (progress) {
    zip_register_progress_callback_with_state(zip, 0.001, TWritingProgress::Report, nullptr, &reported);
    zip_register_cancel_callback_with_state(zip, TWritingProgress::IsStopped, nullptr, &reported);
  }
  // Must come before the proof, which opens the finished file by its path.
  zip.Close();
  target.PutFile(FileNameOf(archive), path); // gone with the set when the proof fails
  if (options.prove) Prove(path, archive, entries, progress);
  // Asked after the long work and right before Commit, to notice an archive that appeared
  // meanwhile.
  if (options.isNew && FileExists(archive)) throw EFileError(archive, EEXIST);
  target.Commit();
}

std::vector<std::string> ExtractArchive(const std::string &archive, const std::string &folder, const TExtraction &what,
                                        TProgress *progress) {
  const TZip zip(archive, ZIP_RDONLY, archive);
  const std::vector<TMember> members = WantedMembers(zip, archive, what);
  // Made before CheckSize, which asks for the free space at this path, but after the names have
  // passed.
  ForcePath(folder);
  TExtractor extractor(zip, archive, CheckSize(members, archive, folder, what), progress);
  TFileSet target(folder);
  std::vector<std::string> names, folders;
  for (const TMember &member : members) {
    if (member.IsFolder()) {
      folders.push_back(member.name);
      continue;
    }
    if (progress) progress->Say(FileNameOf(member.name));
    const std::string path = target.NewFileBeside(member.name);
    extractor.Extract(member, path);
    target.PutFile(member.name, path);
    names.push_back(member.name);
  }
  target.Commit();
  // Empty folders wait for Commit, so a failed extraction doesn't make them. They aren't among the
  // returned names.
  for (const std::string &name : folders) ForcePath(AddEndSlash(folder) + name);
  return names;
}

// The bytes come back undecoded. Names don't pass through TargetNameOf, so links and names that
// extraction would refuse are listed too.
std::vector<std::string> ForeignNamesIn(const std::string &archive) {
  const TZip zip(archive, ZIP_RDONLY, archive);
  std::vector<std::string> names;
  const zip_int64_t count = zip_get_num_entries(zip, 0);
  for (zip_uint64_t index = 0; index < static_cast<zip_uint64_t>(count); ++index)
    if (std::string name = StoredName(zip, index); !IsValidUtf8(name)) names.push_back(WithForwardSlashes(name));
  return names;
}

std::string ReadFromArchive(const std::string &archive, const std::string &name) {
  constexpr uint64_t largest = 1'000'000;
  const TZip zip(archive, ZIP_RDONLY, archive);
  for (const TMember &member : WantedMembers(zip, archive, {.masks = {name}})) {
    // The name served as a mask, and "Content.txt" also finds "Sub/Content.txt"; only the full
    // path counts. A file above 1000000 bytes is passed over as if it were missing.
    if (!EqualNoCase(member.name, name) || member.info.size > largest) continue;
    const std::unique_ptr<zip_file_t, int (*)(zip_file_t *)> source(zip_fopen_index(zip, member.index, 0), zip_fclose);
    zip.Check(source != nullptr);
    std::string content(member.info.size, '\0');
    const zip_int64_t got = zip_fread(source.get(), content.data(), content.size());
    if (got < 0) FailArchive(archive, zip_file_strerror(source.get()));
    return content.substr(0, static_cast<size_t>(got));
  }
  return "";
}

std::string ReadArchiveComment(const std::string &archive) {
  const TZip zip(archive, ZIP_RDONLY, archive);
  int length = 0;
  // The length is taken from the library, as a raw comment may contain zero bytes.
  const char *comment = zip_get_archive_comment(zip, &length, ZIP_FL_ENC_RAW);
  return comment ? std::string(comment, static_cast<size_t>(length)) : "";
}
