// A row table with its file: one row a line, fields between separators, in the charset that the table's user
// names. What the columns are stands in the file, in a side file with the extension ".tabdeftvl", or is
// recognised from the first lines.
//
// The file:
//   - the definition block, when it is embedded (it is the whole of a side file):
//       #TABDEF <TAB> 1 <TAB> code of the separator <TAB> format flags
//       a line for each column: caption, type ("Str", "Int", "Dec", "Bool", "Date"), content kind, sub-kind,
//       merge operation, length of the longest value, width, values joined by "|"; separated by TAB
//       #END
//   - "#DEFLATE" when the rest is a zlib stream
//   - the header line, when there is one: the captions
//   - the rows, without quotes around fields, but for a value between quotes of its own in a tab-separated file: that is
//     written as spreadsheets do. Lines end with CR LF; LF alone is read too.
#pragma once
#include "base/Files.h"
#include "data/CustomDataList.h"
#include "shared/Charsets.h"
#include <optional>

/// Format flags: what a file holds beside its rows.
constexpr unsigned ffHeader = 1, ffEmbedded = 2, ffSideFile = 4, ffCompressed = 8;

struct TListFormat;
/// Fills the room with the next bytes and returns how many there were; less than asked only at the end.
using TByteSource = std::function<size_t(char *room, size_t length)>;

enum class HeaderLine { Recognised, Present, Absent };

struct TLoadOptions {
  char Separator = 0; // 0: recognised
  HeaderLine Header = HeaderLine::Recognised;
  bool Force = false; // also when the table holds this file already
};

class TDataList : public TCustomDataList {
public:
  /// The charset of the file, UTF-8 unless told otherwise. In a UTF-8 file a field that is none is read as Windows-1252.
  void SetCodePage(int codePage) { codePage_ = codePage; }
  int GetCodePage() const { return codePage_; }

  /// An absent or unreadable file gives an empty table and false; LastError tells why, and is empty for an absent one.
  bool LoadFromFile(const std::string &path, const TLoadOptions &options = {});
  /// The same from a text at hand.
  bool LoadFromText(std::string_view text, const TLoadOptions &options = {});
  void SetFileName(const std::string &path) { LoadFromFile(path); }
  const std::string &GetFileName() const { return fileName_; }
  /// Captions for the columns of the next file without definitions, joined by the separator.
  void SetLineFormat(std::string_view header) { lineFormat_ = header; }

  /// -1 on failure, and LastError tells why; the old file is then whole. Without a path the table's own file.
  /// A file that could not be read is never saved over, nor one whose charset lacks a character of the table,
  /// unless the loss is allowed.
  int Save(const std::string &path = "", bool onlyWhenModified = false, const TRowList *rows = nullptr);
  /// Puts the list, and its side file, among files that are replaced together. The caller tells when it is done.
  bool SaveInto(TFileSet &files, const std::string &name, const TRowList *rows = nullptr);
  void Saved(const std::string &path);
  void AllowLoss(bool allow) { allowLoss_ = allow; }
  /// What Save would write, without a side file. Throws where Save would fail.
  std::string Text() const;
  /// The first row with a character that the file's charset lacks.
  TRow FindLoss() const;
  const std::string &LastError() const { return lastError_; }

  unsigned GetFormatFlags() const { return formatFlags_; }
  void SetFormatFlags(unsigned flags) { formatFlags_ = flags; }
  /// Where the definitions go when the flags name no place: 0 nowhere, 1 header line, 2 embedded, 3 side file.
  void SeTDataSpecificationFormat(int format) { specification_ = format; }

  /// Another program has written the file since it was loaded or saved.
  bool GetChangedFromDisk() const;

  void Clear(bool columnsToo = false) override;

private:
  unsigned FlagsToWrite() const;
  bool Load(const std::function<TByteSource()> &open, const TLoadOptions &options,
            const std::optional<TListFormat> &side, size_t length);

  std::string fileName_, unreadable_, lineFormat_, lastError_;
  int codePage_ = Utf8CodePage;
  unsigned formatFlags_ = ffHeader;
  int specification_ = 0;
  int64_t fileTime_ = 0;
  bool allowLoss_ = false;
};
