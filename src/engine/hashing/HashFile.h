// A hash table that lives in a file: the addresses this workstation has written to, the known domain
// endings. Keys are stored as the conversion table shows them, in lower case by default. Each key has a
// number, or a record of fixed size.
//
// The file, all numbers little-endian and 32 bits wide, offsets counted from the second byte:
//   "H"
//   header     total size without the "H", options, slots, capacity, entries, record size,
//              offset and size of the slots, of the keys, of the records (offset 0 without records)
//   slots      each: its own index (-1 empty, -2 deleted), length of the key, offset of the key in its
//              area, and the number or the offset of the record in its area
//   keys       in the order of their slots, without separators
//   records    the same
#pragma once
#include "engine/hashing/HashTab.h"

class THashFile : public THashTab {
public:
  explicit THashFile(uint32_t options = LowerKeys) : THashTab(options) { convertsKeys_ = true; }

  /// -1: no records. Raises an error when there are entries already.
  void SetRecSize(int32_t size);
  int32_t RecSize() const { return recordSize_; }

  /// Adds the key with a number of 0 or an empty record; `index` is that of the key, new or not.
  bool NewKey(TBlock key, int32_t &index);
  /// Adds the key with the number, or tells the number of a key that exists.
  bool insertData(TBlock key, uint32_t &data);
  /// Sets the number of the key, whether it is new (true) or not.
  bool Insert(TBlock key, uint32_t data);
  bool InsertStr(std::string_view key) { return Insert(key, 0); }
  void Clear() override;

  /// The record of an entry, to read and write until the next insertion; null without records.
  char *GetRecord(int32_t index);

  /// Replaces the file as a whole. An empty set writes nothing. No name: the one last saved to or loaded from.
  void SaveToFile(const std::string &path = "");
  void SaveToStream(std::string &image) const;
  /// False, and the table as it was, when there is no such file; false, and the table empty, when it is damaged.
  bool LoadFromFile(const std::string &path);
  bool LoadFromBuf(std::string_view image);
  /// Uses a table that is part of the program where it stands, and refuses every later change.
  void LoadFromConstBuf(std::string_view image);
  const std::string &FileName() const { return fileName_; }

private:
  template <class TWrite> void WriteImage(TWrite write) const;
  bool LoadOwnImage(std::string &&image);
  bool LoadInPlace(std::string_view image);
  bool TakeImage(std::string_view image);
  bool TakeSlots(std::string_view slots, std::string_view keys);
  bool HasRecords() const { return recordSize_ > 0; }

  int32_t recordSize_ = -1;
  std::string image_; // holds the keys that were loaded
  std::string records_;
  std::string fileName_;
};
