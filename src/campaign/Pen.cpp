#include "campaign/Pen.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "campaign/RecordFile.h"
#include "shared/Machine.h"
#include "shared/Strings.h"
#include <fmt/format.h>
#include <random>

namespace {

constexpr const char *penNoteName = ".pen";

std::string LockNameOf(const std::string &word) { return std::string(penNoteName) + "-" + word; }

struct TPenNote {
  std::string Word, Person, Computer;
};

/// A missing or unreadable one names nobody.
TPenNote ReadPenNote(const std::string &folder) {
  try {
    const std::vector<std::string> lines = StringToList(ReadFileIfExists(folder + penNoteName).value_or(""), '\n');
    const bool isWord = !lines.empty() && lines[0].find_first_not_of("0123456789abcdef") == std::string::npos;
    if (lines.size() >= 2 && isWord) return {lines[0], lines[1], lines.size() > 2 ? lines[2] : ""};
  } catch (const EFileError &) {
  }
  return {};
}

TPen::THolder HolderOf(const TPenNote &note, const std::string &folder) {
  return {note.Person, UTCToLocal(TDateTime::FromUnixTime(FileTime(folder + penNoteName) / 1'000'000))};
}

TPen::THeld HolderIn(const std::string &folder) {
  const TPenNote note = ReadPenNote(folder);
  const std::string lock = LockNameOf(note.Word);
  if (note.Word.empty() || !FileExists(folder + lock)) return std::nullopt;
  if (!TLockFile(folder, lock, TLockFile::Kind::Alone).IsTaken()) return std::nullopt; // his program has ended
  return HolderOf(note, folder);
}

} // namespace

TPen::TTaken TPen::Try(const std::string &folder, bool takesOver) {
  TTaken taken;
  taken.Folder = folder;
  const TFolderLock lock(folder);
  const std::string word = fmt::format("{:08x}{:08x}", std::random_device()(), std::random_device()());
  taken.Lock = std::make_unique<TLockFile>(folder, LockNameOf(word), TLockFile::Kind::Alone);
  if (!taken.Lock->IsHeld()) return taken;
  if (!takesOver && (taken.Holder = HolderIn(folder))) return taken;
  try {
    WriteFile(folder + penNoteName, word + "\n" + GetPersonHere() + "\n" + ThisComputer() + "\n");
    taken.Word = word;
  } catch (const EFileError &) {
    // Saving says what is wrong with the folder.
  }
  return taken;
}

void TPen::Keep(TTaken taken) {
  looking_.Drop(); // it may have seen what was before
  folder_ = std::move(taken.Folder);
  word_ = std::move(taken.Word);
  lock_ = std::move(taken.Lock);
}

void TPen::Take(const std::string &folder, std::function<void(const THeld &)> then) {
  if (taking_.Running()) return;
  taking_ = jobs_.Start<TTaken>([folder](TJob &, TTaken &taken) { taken = Try(folder, false); },
                                {.OnEnd = [this, then = std::move(then)](TTaken &taken) {
                                  const THeld holder = taken.Holder;
                                  Keep(std::move(taken));
                                  then(holder);
                                }});
}

void TPen::LookAt(const std::string &folder, std::function<void(const THeld &other, bool isOurs)> then) {
  struct TSeen {
    THeld Other;
    bool IsOurs = false;
  };
  if (looking_.Running()) return;
  const auto look = [folder, word = folder == folder_ ? word_ : ""](TJob &, TSeen &seen) {
    seen.IsOurs = !word.empty() && ReadPenNote(folder).Word == word;
    if (!seen.IsOurs) seen.Other = HolderIn(folder);
  };
  looking_ =
      jobs_.Start<TSeen>(look, {.OnEnd = [then = std::move(then)](TSeen &seen) { then(seen.Other, seen.IsOurs); }});
}

TPen::THeld TPen::Take(const std::string &folder) {
  if (folder == folder_ && IsOurs()) return std::nullopt;
  LetGo();
  TTaken taken = Try(folder, false);
  const THeld holder = taken.Holder;
  Keep(std::move(taken));
  return holder;
}

void TPen::TakeOver(const std::string &folder) {
  LetGo();
  Keep(Try(folder, true));
}

void TPen::LetGo() {
  taking_.Drop();
  looking_.Drop();
  if (IsOurs()) {
    try {
      DeleteFile(folder_ + penNoteName);
    } catch (const EFileError &) {
      // Its lock goes all the same.
    }
  }
  word_.clear();
  folder_.clear();
  lock_.reset();
}

bool TPen::IsOurs() const { return WasTaken() && ReadPenNote(folder_).Word == word_; }

TPen::THeld TPen::OtherHolder(const std::string &folder) const {
  return folder == folder_ && IsOurs() ? std::nullopt : HolderIn(folder);
}

TPen::THeld TPen::OtherWriter(const std::string &folder) const {
  if (THeld holder = OtherHolder(folder)) return holder;
  const TPenNote note = ReadPenNote(folder);
  if (note.Computer.empty() || note.Computer == ThisComputer()) return std::nullopt; // here the lock tells
  return HolderOf(note, folder);
}
