/*
 * Recognises the merge tags that others will fill in, so that encoders can leave them whole, and
 * makes the names that such tags bear. Of collects the known names of a campaign; FindIn then
 * walks a text and asks LengthAt at each opening sign.
 */
#include "message/MergeTags.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>
#include <fmt/format.h>

TMergeTags::TMergeTags(char open, const std::vector<std::string> &names) : open_(open) {
  for (const auto &name : names) names_.insert(LowerText(name));
}

TMergeTags TMergeTags::Of(const TMessageSnapshot &campaign, int codePage) {
  if (campaign.Mode == SendMode::Direct) return {};
  const bool routing = campaign.Mode == SendMode::Routing;
  std::vector<std::string> names = {"email", "md5", "webcopydatanum", "webcopykey"};
  for (const auto &column : campaign.Columns) {
    names.push_back(routing ? EncodeToken(column.Caption, codePage) : column.Caption);
    // A body may be searched after its encoding, when a caption such as "Prénom" has other bytes.
    if (!routing) names.push_back(EncodeText(column.Caption, codePage)); // in a body that is encoded already
  }
  return TMergeTags(routing ? '[' : '{', names);
}

size_t TMergeTags::LengthAt(std::string_view text) const {
  if (open_ == '\0' || text.empty() || text[0] != open_) return 0;
  if (text.starts_with("[[")) return 2;
  const size_t end = text.find_first_of(open_ == '[' ? "[]" : "{}", 1);
  // A second opening sign ends the attempt; FindIn moves on by one character and tries again
  // there.
  if (end == std::string_view::npos || text[end] == open_) return 0;
  const std::string name = LowerText(text.substr(1, end - 1));
  const bool isReference = open_ == '[' && (name.starts_with("ref_") || name.starts_with("/ref_"));
  return names_.contains(name) || name.starts_with("lnk_") || isReference ? end + 1 : 0;
}

std::vector<TKeptSpan> TMergeTags::FindIn(std::string_view text) const {
  std::vector<TKeptSpan> spans;
  if (open_ == '\0') return spans;
  for (size_t at = text.find(open_); at != std::string_view::npos; at = text.find(open_, at)) {
    const size_t length = LengthAt(text.substr(at));
    if (length > 0) spans.push_back({at, length});
    at += std::max<size_t>(length, 1);
  }
  return spans;
}

std::string EncodeToken(std::string_view name, int codePage) {
  constexpr char Digits[] = "0123456789ABCDEF";
  std::string token;
  for (char c : EncodeText(name, codePage)) {
    const auto byte = static_cast<unsigned char>(c);
    const bool plain = (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_';
    if (plain) token += c;
    else (token += '_') += {Digits[byte >> 4], Digits[byte & 15]};
  }
  return token;
}

std::string ContentToken(std::string_view name, std::string_view content, int codePage) {
  constexpr size_t prefix = std::string_view("ref_").size();
  // Doubling "_" keeps names apart: "ref_Shop_new" with "in" gives "ref_Shop__new_in", "ref_Shop"
  // with "new_in" gives "ref_Shop_new_in".
  const std::string reference = Replace(name.substr(std::min(prefix, name.size())), "_", "__");
  return EncodeToken(fmt::format("{}{}_{}", name.substr(0, prefix), reference, content), codePage);
}
