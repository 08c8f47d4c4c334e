// The XML files inside a ZIP archive, of which spreadsheets are made. They may be far larger than memory, so they are
// read piece by piece. Names come without their name-space prefix.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

/// Told of what stands in a file, in its order.
class TXmlEvents {
public:
  /// Name and value in turn; null at the end.
  class TAttributes {
  public:
    explicit TAttributes(const char **list) : list_(list) {}
    /// Empty when there is none.
    std::string_view operator[](std::string_view name) const;

  private:
    const char **list_;
  };
  virtual ~TXmlEvents() = default;
  virtual void Start(std::string_view name, const TAttributes &attributes) = 0;
  virtual void End(std::string_view name) = 0;
  /// May come in pieces.
  virtual void Text(std::string_view text) = 0;

  // Set by the reader
  int64_t BytesRead = 0, BytesTotal = 0;
  /// A longer file is taken for a damaged one: what is kept of it must have room in memory.
  int64_t LongestFile = INT64_MAX;
  /// To be set when nothing more is wanted.
  bool IsDone = false;
};

class TZippedXml {
public:
  /// Throws ETovarelle when it is no archive.
  explicit TZippedXml(const std::string &path);
  ~TZippedXml();
  bool Has(const std::string &name) const;
  /// Throws ETovarelle when it is missing or damaged. What `events` throws comes out too. `step` is called for each piece, of
  /// which a single text may have thousands, and may throw EAbort.
  void Read(const std::string &name, TXmlEvents &events, const std::function<bool()> &step = {}) const;

private:
  [[noreturn]] void Fail() const;
  std::string path_;
  struct zip *zip_ = nullptr;
};
