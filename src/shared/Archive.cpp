#include "shared/Archive.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <memory>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>
#include <zip.h>

namespace {

[[noreturn]] void FailArchive(const std::string &archive, const char *why) {
  throw EArchiveError(LocFormat("qsArchiveDamaged", FileNameOf(archive)) + " (" + why + ")");
}

/// Closing writes; an archive that is not closed is discarded.
class TZip {
public:
  TZip(const std::string &path, int flags, const std::string &shownPath) : path_(shownPath) {
    int code = 0;
    zip_ = zip_open(path.c_str(), flags, &code);
    if (zip_) return;
    const int systemError = errno;
    if (code == ZIP_ER_NOENT || code == ZIP_ER_OPEN)
      throw EFileError(path_, code == ZIP_ER_NOENT ? ENOENT : systemError);
    zip_error_t error;
    zip_error_init_with_code(&error, code);
    const std::string why = zip_error_strerror(&error);
    zip_error_fini(&error);
    FailArchive(path_, why.c_str());
  }
  ~TZip() {
    if (zip_) zip_discard(zip_);
  }
  TZip(const TZip &) = delete;
  TZip &operator=(const TZip &) = delete;

  operator zip_t *() const { return zip_; }
  /// Throws the library's last error unless the call went well.
  void Check(bool went) const {
    if (!went) FailArchive(path_, zip_strerror(zip_));
  }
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
  const auto length = static_cast<zip_uint16_t>(std::min<size_t>(comment.size(), UINT16_MAX));
  zip.Check(zip_set_archive_comment(zip, comment.data(), length) == 0);
}

/// The library tells how far it is; each entry counts alike, so that tells the entry too.
struct TWritingProgress {
  TProgress *shown;
  const std::vector<TArchiveEntry> &entries;
  size_t entry = SIZE_MAX;
  bool stopped = false;

  static void Report(zip_t *, double done, void *self) {
    auto &progress = *static_cast<TWritingProgress *>(self);
    const size_t count = progress.entries.size();
    const size_t entry = std::min(count - 1, static_cast<size_t>(done * static_cast<double>(count)));
    if (entry != progress.entry) progress.shown->Say(FileNameOf(progress.entries[entry].name));
    progress.entry = entry;
    if (!progress.shown->Step(static_cast<int64_t>(done * 1000), 1000)) progress.stopped = true;
  }
  static int IsStopped(zip_t *, void *self) { return static_cast<TWritingProgress *>(self)->stopped; }
};

bool MatchesMask(const std::string &name, const std::string &mask) {
  const std::string slashMask = WithForwardSlashes(mask);
  const std::string folder = FolderOf(slashMask);
  return IsFileMatch(FileNameOf(name), FileNameOf(slashMask)) &&
         (folder.empty() || EqualNoCase(FolderOf(name), folder));
}

/// Where an entry goes, relative to the folder. Empty for what is left out: folders and other programs' links.
std::string TargetNameOf(zip_t *zip, zip_uint64_t index, const std::string &archive) {
  const char *stored = zip_get_name(zip, index, ZIP_FL_ENC_GUESS);
  std::string name = WithForwardSlashes(stored ? stored : "");
  zip_uint8_t system = 0;
  zip_uint32_t attributes = 0;
  zip_file_get_external_attributes(zip, index, 0, &system, &attributes);
  const bool isLink = system == ZIP_OPSYS_UNIX && S_ISLNK(attributes >> 16);
  if (name.empty() || name.ends_with('/') || isLink) return "";
  if (name.size() > 1 && name[1] == ':') name.erase(0, 2);
  name = MakeFilename(name.substr(std::min(name.size(), name.find_first_not_of('/'))), "/in/");
  if (!IsInside(name, "/in/") || std::any_of(name.begin(), name.end(), [](unsigned char c) { return c < 32; }))
    throw EArchiveError(LocFormat("qsArchiveUnsafe", FileNameOf(archive)));
  return IsSaveLeftover(name) ? "" : name.substr(4);
}

struct TMember {
  zip_uint64_t index;
  std::string name;
  zip_stat_t info;
};

std::vector<TMember> WantedMembers(const TZip &zip, const std::string &archive, const TExtraction &what) {
  std::vector<TMember> members;
  const zip_int64_t count = zip_get_num_entries(zip, 0);
  if (count > what.maxFiles) throw EArchiveError(LocFormat("qsArchiveUnsafe", FileNameOf(archive)));
  for (zip_uint64_t index = 0; index < static_cast<zip_uint64_t>(count); ++index) {
    TMember member{index, TargetNameOf(zip, index, archive), {}};
    const auto matches = [&](const std::string &mask) { return MatchesMask(member.name, mask); };
    if (member.name.empty() || std::none_of(what.masks.begin(), what.masks.end(), matches)) continue;
    zip.Check(zip_stat_index(zip, index, 0, &member.info) == 0);
    if (!what.keepPaths) member.name = FileNameOf(member.name);
    members.push_back(std::move(member));
  }
  return members;
}

/// The announced size of all members, refused when it is beyond the limit or fills the disk.
int64_t CheckSize(const std::vector<TMember> &members, const std::string &archive, const std::string &folder,
                  const TExtraction &what) {
  uint64_t total = 0;
  for (const TMember &member : members) {
    if (member.info.size > static_cast<uint64_t>(what.maxBytes) - total)
      throw EArchiveError(LocFormat("qsArchiveUnsafe", FileNameOf(archive)));
    total += member.info.size;
  }
  struct statvfs disk;
  if (statvfs(folder.c_str(), &disk) == 0 && total > uint64_t{disk.f_bavail} * disk.f_frsize)
    throw EFileError(folder, ENOSPC);
  return static_cast<int64_t>(total);
}

class TExtractor {
public:
  TExtractor(const TZip &zip, const std::string &archive, int64_t total, TProgress *progress)
      : zip_(zip), archive_(archive), total_(total), progress_(progress) {}

  void Extract(const TMember &member, const std::string &path) {
    const std::unique_ptr<zip_file_t, int (*)(zip_file_t *)> source(zip_fopen_index(zip_, member.index, 0), zip_fclose);
    zip_.Check(source != nullptr);
    const int target = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (target < 0) throw EFileError(path, errno);
    try {
      Copy(source.get(), target, member, path);
    } catch (...) {
      close(target);
      unlink(path.c_str());
      throw;
    }
    const timespec times[2] = {{0, UTIME_NOW}, {member.info.mtime, 0}};
    if (member.info.valid & ZIP_STAT_MTIME) futimens(target, times);
    if (close(target) != 0) throw EFileError(path, errno);
  }

private:
  void Copy(zip_file_t *source, int target, const TMember &member, const std::string &path) {
    uint64_t left = member.info.size;
    zip_int64_t got;
    while ((got = zip_fread(source, buffer_.data(), buffer_.size())) > 0) {
      if (static_cast<uint64_t>(got) > left) throw EArchiveError(LocFormat("qsArchiveUnsafe", FileNameOf(archive_)));
      left -= static_cast<uint64_t>(got);
      done_ += got;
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

} // namespace

std::vector<TArchiveEntry> ArchiveEntriesOf(const std::string &folder) {
  const std::string root = AddEndSlash(folder);
  std::vector<TArchiveEntry> entries;
  for (const std::string &path : GetFiles(root, "*.*", true)) entries.push_back({path.substr(root.size()), {}, path});
  return entries;
}

void CompressStreams(const std::string &archive, const std::vector<TArchiveEntry> &entries,
                     const TArchiveOptions &options, TProgress *progress) {
  TFileSet target(FolderOf(archive));
  const std::string path = target.NewFileBeside(FileNameOf(archive));
  TZip zip(path, ZIP_CREATE | ZIP_EXCL, archive);
  for (const TArchiveEntry &entry : entries) {
    zip_source_t *source = entry.file.empty() ? zip_source_buffer(zip, entry.content.data(), entry.content.size(), 0)
                                              : zip_source_file(zip, entry.file.c_str(), 0, -1);
    zip.Check(source != nullptr);
    const zip_int64_t index = zip_file_add(zip, entry.name.c_str(), source, ZIP_FL_ENC_UTF_8);
    if (index < 0) zip_source_free(source);
    zip.Check(index >= 0);
    const bool isStored = options.method == CompressionMethod::Stored;
    zip.Check(zip_set_file_compression(zip, static_cast<zip_uint64_t>(index), isStored ? ZIP_CM_STORE : ZIP_CM_DEFLATE,
                                       options.method == CompressionMethod::Best ? 9 : 0) == 0);
  }
  SetComment(zip, options.comment);
  TWritingProgress reported{progress, entries};
  if (progress) {
    zip_register_progress_callback_with_state(zip, 0.001, TWritingProgress::Report, nullptr, &reported);
    zip_register_cancel_callback_with_state(zip, TWritingProgress::IsStopped, nullptr, &reported);
  }
  zip.Close();
  target.PutFile(FileNameOf(archive), path);
  target.Commit();
}

std::vector<std::string> ExtractArchive(const std::string &archive, const std::string &folder, const TExtraction &what,
                                        TProgress *progress) {
  const TZip zip(archive, ZIP_RDONLY, archive);
  const std::vector<TMember> members = WantedMembers(zip, archive, what);
  ForcePath(folder);
  TExtractor extractor(zip, archive, CheckSize(members, archive, folder, what), progress);
  TFileSet target(folder);
  std::vector<std::string> names;
  for (const TMember &member : members) {
    if (progress) progress->Say(FileNameOf(member.name));
    const std::string path = target.NewFileBeside(member.name);
    extractor.Extract(member, path);
    target.PutFile(member.name, path);
    names.push_back(member.name);
  }
  target.Commit();
  return names;
}

std::string ReadArchiveComment(const std::string &archive) {
  const TZip zip(archive, ZIP_RDONLY, archive);
  int length = 0;
  const char *comment = zip_get_archive_comment(zip, &length, ZIP_FL_ENC_RAW);
  return comment ? std::string(comment, static_cast<size_t>(length)) : "";
}

void WriteArchiveComment(const std::string &archive, const std::string &comment) {
  TFileSet target(FolderOf(archive));
  const std::string path = target.NewFileBeside(FileNameOf(archive));
  CopyFile(archive, path);
  target.PutFile(FileNameOf(archive), path);
  TZip zip(path, 0, archive);
  SetComment(zip, comment);
  zip.Close();
  target.Commit();
}

void DeleteTmpArchiveDirectory(const std::string &applicationData) {
  DelTree(AddEndSlash(applicationData) + "Archive/");
}
