// What the relay and the routing platform look for in a message to fill it in: "{Ville}" for the one, "[Ville]" for
// the other, in any letter case. Encoders leave these tags as they are and never cut them.
#pragma once
#include "message/MessageSnapshot.h"
#include "message/QuotedPrintable.h"
#include <set>
#include <string>
#include <string_view>
#include <vector>

class TMergeTags {
public:
  TMergeTags() = default;
  /// `open` is "{" or "[".
  TMergeTags(char open, const std::vector<std::string> &names);
  /// Those of a campaign; none when this program fills in the fields itself.
  static TMergeTags Of(const TMessageSnapshot &campaign, int codePage);

  /// Length of the tag with which the text begins, or of "[[", which stands for "[". 0 when it begins with neither.
  size_t LengthAt(std::string_view text) const;
  std::vector<TKeptSpan> FindIn(std::string_view text) const;

private:
  char open_ = '\0';
  std::set<std::string> names_; // in lower case
};

/// The name of a merge tag: letters, digits and "_"; each other byte, in the campaign's charset, as "_E9".
std::string EncodeToken(std::string_view name, int codePage);
/// That of one of the contents of a reference, which stands in the message as `name`, such as "ref_Shop". "Shop_new" with "in"
/// and "Shop" with "new_in" have different ones.
std::string ContentToken(std::string_view name, std::string_view content, int codePage);
