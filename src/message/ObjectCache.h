// The campaign's copies of outside pictures and pages, in its folder "Html/Cache/": which file belongs to which address.
// Fetching, editing, building and publishing all ask here.
//
// A copy is named after its whole address, so the latest one holds. A name that no file system takes is cut, with a
// digest of the address at its end.
#pragma once
#include <optional>
#include <string>
#include <string_view>

class TObjectCache {
public:
  explicit TObjectCache(const std::string &campaignFolder) : campaignFolder_(campaignFolder) {}

  static std::string NameOf(std::string_view address);
  /// Where the copy lies, or will lie once the address was fetched.
  std::string FileOf(std::string_view address) const;
  bool Has(std::string_view address) const;
  /// Keeps the content that an address has now, and gives its file. Throws EFileError.
  std::string Put(std::string_view address, std::string_view content) const;

  /// The address behind a reference that an editor shows: the first of `known` whose copy it is. None when the
  /// reference is no copy, or nobody knows what it was made from.
  template <class TAddresses>
  std::optional<std::string> AddressOf(std::string_view reference, const TAddresses &known) const {
    if (const std::string name = NameOfCopy(reference); !name.empty())
      for (const std::string &address : known)
        if (IsNamed(address, name)) return address;
    return {};
  }

private:
  std::string NameOfCopy(std::string_view reference) const; // empty for one that isn't in the cache
  static bool IsNamed(std::string_view address, std::string_view name);
  std::string campaignFolder_;
};
