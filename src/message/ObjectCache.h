// The campaign's copies of outside pictures and pages, in its folder "Html/Cache/": which file belongs to which address.
// Fetching, editing, building and publishing all ask here.
//
// A copy is named after its whole address, so the latest one holds. A name that no file system takes is cut, with a
// digest of the address at its end.
#pragma once
#include <optional>
#include <set>
#include <string>
#include <string_view>

class TObjectCache {
public:
  explicit TObjectCache(const std::string &campaignFolder) : campaignFolder_(campaignFolder) {}

  /// For many addresses, of which a page may show thousands that were never fetched: what comes later isn't found.
  void ReadNames() { areMany_ = true; }

  static std::string NameOf(std::string_view address);
  /// Where the copy lies, or will lie once the address was fetched.
  std::string FileOf(std::string_view address) const;
  bool Has(std::string_view address) const;
  /// Keeps the content that an address has now, and gives its file. Throws EFileError.
  std::string Put(std::string_view address, std::string_view content) const;

private:
  std::string campaignFolder_;
  bool areMany_ = false;
  mutable std::optional<std::set<std::string>> names_; // in lower case, once any is looked for
};
