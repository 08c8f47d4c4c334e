// Reads a list's file block by block, so that a large list never stands in memory twice: finds out how it is
// written, and hands out its rows as stored lines in UTF-8.
#pragma once
#include "data/ListFormat.h"
#include "data/ListParser.h"
#include <functional>
#include <memory>

/// The file's bytes. Throws EFileError when it can't be opened or read.
TByteSource FileSource(const std::string &path);
TByteSource TextSource(std::string_view text);

class TListLoader {
public:
  /// `expected` is about how many bytes will come.
  TListLoader(TByteSource source, int codePage, size_t expected);

  /// Reads the file's beginning. `side` are the definitions of its side file, if it has one.
  TListFormat ReadFormat(const TLoadOptions &options, std::string_view captions,
                         const std::optional<TListFormat> &side);
  /// The next lines, none at the end. The header line isn't among them.
  struct TLines {
    std::shared_ptr<char[]> bytes;
    size_t length = 0;
    explicit operator bool() const { return length > 0; }
  };
  TLines Next();

private:
  void Fill();
  void SkipMark();
  void Skip(size_t length) { start_ += length; }
  std::string_view Ahead() const { return {block_.get() + start_, used_ - start_}; }
  TLines Decoded(TLines lines) const;

  TByteSource source_;
  int codePage_;
  std::shared_ptr<char[]> block_; // what is read and not handed out yet
  size_t blockSize_, start_ = 0, used_ = 0;
  bool atEnd_ = false, skipLine_ = false;
  TListParser parser_;
};
