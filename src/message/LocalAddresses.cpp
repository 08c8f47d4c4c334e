#include "message/LocalAddresses.h"
#include "base/Files.h"
#include "message/HtmlReferences.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>

namespace {

constexpr std::string_view FileScheme = "file:/";

/// As much of a tag or line as a person needs to find it.
std::string Excerpt(std::string_view text) {
  constexpr size_t Longest = 150;
  std::string excerpt;
  for (char c : TrimView(text)) excerpt += static_cast<unsigned char>(c) < ' ' ? ' ' : c;
  if (excerpt.size() <= Longest) return excerpt;
  size_t end = Longest;
  while (end > 0 && (static_cast<unsigned char>(excerpt[end]) & 0xC0) == 0x80) --end;
  return excerpt.substr(0, end) + "...";
}

std::string_view AddressIn(std::string_view text, size_t at) {
  text.remove_prefix(at);
  return text.substr(0, text.find_first_of(" \t\r\n\"'<>)"));
}

/// Other attributes ("poster", "data" ...) and what styles and comments hold.
std::string AnyFileAddress(const THTMLITEM &item) {
  if (item.Kind == HtmlItemKind::Text || item.Kind == HtmlItemKind::ClosingTag) return {};
  const size_t at = PosFromNoCase(FileScheme, item.Source);
  return at == std::string_view::npos ? std::string() : std::string(AddressIn(item.Source, at));
}

} // namespace

TLocalAddress FindLocalAddressInText(std::string_view text) {
  std::string_view address;
  for (size_t at = PosFromNoCase(FileScheme, text); at != std::string_view::npos;
       at = PosFromNoCase(FileScheme, text, at + address.size())) {
    address = AddressIn(text, at);
    const auto path = PathOfReference(address);
    if (!path || !FileExists(FindWhateverCase(*path))) continue;
    const size_t start = text.rfind('\n', at) + 1, end = std::min(text.find('\n', at), text.size());
    return {std::string(address), Excerpt(text.substr(start, end - start))};
  }
  return {};
}

TLocalAddress FindLocalAddress(std::string_view html) {
  TLocalAddress found;
  THTMLPARSER::Rewrite(html, [&](THTMLITEM &item) {
    if (!found.Address.empty()) return;
    if (item.Kind == HtmlItemKind::Text) {
      found = FindLocalAddressInText(item.Source);
      return;
    }
    ChangeAddresses(item, [&](std::string_view address, AddressPlace) -> std::optional<std::string> {
      if (found.Address.empty() && KindOfReference(address) == ReferenceKind::LocalFile) found.Address = address;
      return {};
    });
    if (found.Address.empty()) found.Address = AnyFileAddress(item);
    if (!found.Address.empty()) found.Where = Excerpt(item.Source);
  });
  return found;
}

bool IsNote(const THTMLITEM &item) {
  if (item.Opens(HtmlTag::META)) {
    // Design shows none of them: they may be left of the letter from which this one was made.
    const std::string_view name = item.StringbyName("name"), property = item.StringbyName("property");
    return BeginsNoCase(name, "twitter:") || BeginsNoCase(property, "og:") ||
           std::ranges::any_of(std::array{"author", "changedby", "created", "changed", "generator", "description",
                                          "keywords", "copyright"},
                               [&](const char *note) { return EqualNoCase(name, note); });
  }
  const std::string_view text = item.Source;
  return item.Kind == HtmlItemKind::Comment && text.starts_with("<!--") && text != "<!-->" &&
         PosFromNoCase("[if", text) == text.npos && PosFromNoCase("[endif]", text) == text.npos;
}
