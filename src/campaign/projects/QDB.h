// The record store in which old campaigns lie: items (byte strings) under text keys, beside them "admin" items, which are
// settings. A file is read whole and written anew when it is closed.
//
//   TQDB store;
//   store.ReadOnly = true;
//   store.SetFileName(path);
//   if (store.ExactMatch("*Html")) html = store.Get();
//
// The file; all numbers have 32 bits, the lowest byte first:
//   "QDB" 0
//   "QPW" 0, SHA-1 of the SHA-1 of the password   only with a password: data and index are enciphered then
//   length of the data, the data
//   "QIX" 0, length of the index, the index:
//     number of entries, then for each: key, 0, place and size in the data, flags (1 admin, 2 compressed)
#pragma once
#include "base/Errors.h"
#include "campaign/projects/QDBCoding.h"
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class EQDBError : public ETovarelle {
public:
  using ETovarelle::ETovarelle;
};
struct EQDBFileError : EQDBError {
  using EQDBError::EQDBError;
};
struct EQDBIndexError : EQDBError {
  using EQDBError::EQDBError;
};
struct EQDBInvalidPW : EQDBError {
  using EQDBError::EQDBError;
};
struct EQDBBadKey : EQDBError {
  using EQDBError::EQDBError;
};
struct EQDBNoFile : EQDBIndexError {
  using EQDBIndexError::EQDBIndexError;
};
struct EQDBNoData : EQDBIndexError {
  using EQDBIndexError::EQDBIndexError;
};
struct EQDBOutOfBounds : EQDBIndexError {
  using EQDBIndexError::EQDBIndexError;
};
struct EQDBReadOnly : EQDBIndexError {
  using EQDBIndexError::EQDBIndexError;
};

/// Expanded items that were read lately, up to a number of bytes.
class TCacheList {
public:
  const std::string *Fetch(const std::string &key);
  /// Those that weren't used for longest make room. One that is larger than everything isn't kept.
  void Store(const std::string &key, const std::string &item);
  void Remove(const std::string &key);
  void Flush();

  size_t Limit = 65'536;
  int Hits = 0, LookUps = 0, Evictions = 0;

private:
  struct TCache {
    int64_t stamp;
    std::string item;
  };
  std::map<std::string, TCache> items_;
  size_t bytes_ = 0;
  int64_t uses_ = 0;
};

/// What a control for walking through the store shows.
struct TQDBState {
  bool AtFirst = false, AtLast = false;
  bool CanInsert = false, CanDelete = false, CanEdit = false, CanPost = false; // "cancel" goes with "post"
  bool IsOpen = false;
};

class TQDB {
public:
  TQDB() = default;
  ~TQDB();
  TQDB(const TQDB &) = delete;
  TQDB &operator=(const TQDB &) = delete;

  bool ReadOnly = false;         // also true for a file that is write-protected
  bool SaveOnClose = true;       // else changes are dropped
  bool ExpandedFileNames = true; // names are made absolute
  bool UseGrepMatch = false;     // the filter is a pattern
  bool AggressiveUpdate = false; // with a filter, tells at once whether another item follows
  std::string Filter;            // of the keys, for FirstItem to PrevItem; see QDBFilter.h

  // Told or asked; none is needed.
  std::function<std::string()> OnDemandPassword;
  std::function<bool()>
      BeforeOverWrite; // another program has written the file since: true to write over it all the same
  std::function<void()> OnFileAssigned, OnFound, OnNavigate, OnDeleted;
  enum class Progress { Loading = 0, Saving = 1 };
  std::function<void(int tenths, Progress kind)> ProgressUpdate;
  std::function<void(const TQDBState &state)> QDBStateChanged;

  /// Closes the file that is open, and opens this one; it is made when there is none. Without an extension it gets ".QDB".
  /// After a failure no file is open.
  void SetFileName(const std::string &name);
  const std::string &GetFileName() const { return fileName_; }
  void CloseQDB();

  // Items. Those about the current one throw EQDBNoData when there are none.
  int GetCount() const { return static_cast<int>(items_.size()); }
  bool ExactMatch(std::string_view key);
  std::string Get();
  std::string GetStrByKey(std::string_view key);
  std::string GetKey(int index) const;
  bool GetKeyCase() const { return caseSensitive_; }
  void SetItemIndex(int index);
  int GetItemIndex() const { return current_; }
  const std::string &CurrentKey() const { return currentKey_; }
  void FirstItem();
  void LastItem();
  void NextItem();
  void PrevItem();

  void DoDelete();
  // Changing items is up to who shows them: these tell the controls what is going on.
  void DoEdit();
  void DoInsert();
  void DoPost();
  void DoCancel();

  // Settings
  bool AdminKeyExists(std::string_view key) const { return FindAdmin(key) != nullptr; }
  std::string AdminGetItem(std::string_view key) const;
  bool AdminGetBoolean(std::string_view key) const;
  int32_t AdminGetInteger(std::string_view key) const;
  std::string AdminGetString(std::string_view key) const;

  TCacheList Cache;
  /// Of a hundred look-ups, how many found their item.
  int CacheFrequency() const;

private:
  enum TFlag : uint32_t { Admin = 1, Compressed = 2 };
  struct TIndex {
    std::string key, sortKey;
    uint32_t offset = 0, size = 0, flags = 0;
  };
  using TIndexList = std::vector<TIndex>;

  void OpenQDB();
  void LoadIndex(const std::string &file);
  void ReadEntries(const std::string &index);
  void Sort(TIndexList &list, bool caseSensitive) const;
  void SaveIndex();
  std::string TargetName() const;
  static std::string SortKey(std::string_view key, bool caseSensitive);
  const TIndex *FindAdmin(std::string_view key) const;
  const TIndex &Setting(std::string_view key) const;
  std::string_view Bytes(const TIndex &entry) const { return std::string_view(data_).substr(entry.offset, entry.size); }
  bool Passes(int index) const;
  void Go(int from, int step, bool &atEnd);
  void NeedFile() const;
  void UpdateNavigator();
  void ReportProgress(size_t done, size_t total, Progress kind) const;

  std::string fileName_, data_;
  std::optional<TQDBDigest> key_; // of the password
  TIndexList items_, admin_;
  int64_t fileTime_ = 0, fileSize_ = 0;
  int current_ = 0;
  std::string currentKey_;
  bool isOpen_ = false, caseSensitive_ = false, writeProtected_ = false;
  bool atFirst_ = false, atLast_ = false, isEditing_ = false, isInserting_ = false;
};
