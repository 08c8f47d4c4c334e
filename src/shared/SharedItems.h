// Entries that all campaigns use and several people change: signatures, servers, web copies. They lie in one file, which
// each program writes whole, so each begins with what stands there now:
//
//   signatures.TakeOthers();  // when somebody begins to edit one, now and then, and before each send
//   signatures.Store(ask);    // once he has done: under the lock of the folder
//
// Entries that weren't touched here are as others have written them. One that was changed by both stays whole: the person
// says whose version holds, and two are never joined. A new one gets another name when somebody has taken it meanwhile.
#pragma once
#include "base/Errors.h"
#include "base/FileStamp.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "shared/WhoseVersion.h"
#include <algorithm>
#include <string>
#include <utility>
#include <vector>

template <class TItem> class TSharedItems {
public:
  virtual ~TSharedItems() = default;
  /// True for news. A file that is missing or damaged, or can't be read, changes nothing, nor does one before what was
  /// done here is stored.
  bool TakeOthers();

protected:
  using TItems = std::vector<TItem>;
  virtual TItems &Own() = 0;
  /// False when not all could be read. Throws EFileError.
  virtual bool Read(const std::string &file, TItems &items) = 0;
  virtual void Write(const std::string &file) = 0;
  virtual std::string KeyOf(const TItem &item) const = 0;
  virtual std::string NameOf(const TItem &item) const { return KeyOf(item); }
  virtual bool IsSame(const TItem &one, const TItem &other) const = 0;
  /// Gives a new one another key than all of these have.
  virtual void SetFreeKey(TItem &item, const TItems &taken) const = 0;

  /// From here on the entries are those of this file. False when it is damaged.
  bool Open(const std::string &file);
  /// Throws EFileError, and EAbort when the person hasn't said whose version holds: then all is as before.
  void Store(const std::string &file, TAsk *ask);

private:
  const TItem *Find(const TItems &items, const TItem &item) const {
    const auto found = std::ranges::find_if(items, [&](const TItem &other) { return KeyOf(other) == KeyOf(item); });
    return found == items.end() ? nullptr : &*found;
  }
  bool AreSame(const TItems &one, const TItems &other) const {
    return std::ranges::equal(one, other, [this](const TItem &a, const TItem &b) { return IsSame(a, b); });
  }
  TItems WithOthers(const TItems &theirs, TAsk *ask);

  std::string file_;
  TFileStamp stamp_; // of the file as it was last seen, with
  TItems seen_;      // what stood there
};

template <class TItem> bool TSharedItems<TItem>::Open(const std::string &file) {
  file_ = file;
  stamp_ = TFileStamp::Of(file);
  Own().clear();
  const bool isWhole = Read(file, Own());
  seen_ = Own();
  return isWhole;
}

template <class TItem> bool TSharedItems<TItem>::TakeOthers() {
  const TFileStamp stamp = TFileStamp::Of(file_);
  if (!stamp || stamp == stamp_ || !AreSame(Own(), seen_)) return false;
  TItems theirs;
  bool isWhole = false;
  try {
    isWhole = Read(file_, theirs);
  } catch (const EFileError &) {
    return false;
  }
  stamp_ = stamp;
  if (!isWhole) return false;
  const bool isNew = !AreSame(theirs, seen_);
  seen_ = Own() = std::move(theirs);
  return isNew;
}

template <class TItem> void TSharedItems<TItem>::Store(const std::string &file, TAsk *ask) {
  for (;;) {
    const TFileStamp stamp = TFileStamp::Of(file);
    TItems theirs;
    TItems all = stamp && Read(file, theirs) ? WithOthers(theirs, ask) : Own();
    const TFolderLock lock(FolderOf(file)); // nobody holds it while a person thinks
    if (TFileStamp::Of(file) != stamp) continue;
    Own() = std::move(all);
    Write(file_ = file);
    stamp_ = TFileStamp::Of(file);
    seen_ = Own();
    return;
  }
}

template <class TItem>
typename TSharedItems<TItem>::TItems TSharedItems<TItem>::WithOthers(const TItems &theirs, TAsk *ask) {
  TItems all;
  for (const TItem &item : theirs) {
    const TItem *own = Find(Own(), item), *former = Find(seen_, item);
    if (!own && former && IsSame(item, *former)) continue; // deleted here
    const bool isMine = own && former && !IsSame(*own, *former);
    const bool isDisputed = isMine && !IsSame(item, *former) && !IsSame(item, *own);
    all.push_back(isMine && (!isDisputed || DoesMineHold(ask, NameOf(*own))) ? *own : item);
  }
  for (const TItem &item : Own()) {
    const TItem *former = Find(seen_, item), *other = Find(theirs, item);
    if (former ? other || IsSame(item, *former) : other && IsSame(item, *other))
      continue; // there, or others deleted it
    all.push_back(item);
    if (!former && other) SetFreeKey(all.back(), all);
  }
  return all;
}
