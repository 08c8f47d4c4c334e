/*
 * Makes short names for links. `ShortAddresses` goes over the addresses twice: first it gathers
 * for each host the folder and parameters that all its addresses share, then it leaves these out
 * of each one. The host is left out, too, for the site with the most links. `TextsOfLinks` gives
 * the words from the page instead, and `CutInMiddle` limits the length of either.
 */
#include "reports/LinkNames.h"
#include "message/LinkPlaces.h"
#include "shared/Strings.h"
#include <algorithm>
#include <set>
#include <utility>

namespace {

constexpr size_t MostShown = 60; // characters

struct TWebAddress {
  std::string Host, Path; // with "/" at the beginning
  std::vector<std::string> Parameters;
};

// "/a/b.html?x=1&y=2" behind a host gives the path "/a/b.html" and the parameters "x=1" and "y=2".
// A "#" part isn't split off: it stays with the path or the last parameter.
TWebAddress Split(std::string_view address) {
  TWebAddress parts;
  if (const size_t scheme = address.find("://"); scheme != address.npos) address.remove_prefix(scheme + 3);
  const size_t host = std::min(address.find_first_of("/?#"), address.size());
  parts.Host = address.substr(0, host);
  address.remove_prefix(host);
  const size_t query = std::min(address.find('?'), address.size());
  parts.Path = address.substr(0, query);
  if (query < address.size()) parts.Parameters = StringToList(address.substr(query + 1), '&');
  return parts;
}

/// What all addresses of one site have: a folder, and parameters.
struct TCommon {
  std::string Folder;
  std::set<std::string> Parameters;
  size_t Count = 0;

  void Add(const TWebAddress &address) {
    const std::set<std::string> own(address.Parameters.begin(), address.Parameters.end());
    if (Count++ == 0) {
      // Empty when the path has no "/", as `npos + 1` is 0.
      Folder = address.Path.substr(0, address.Path.rfind('/') + 1);
      Parameters = own;
      return;
    }
    // "/news/may/a.html" and "/news/march/b.html" share "/news/ma", which is cut back to "/news/",
    // so no name begins inside a word. The folder thus remains the beginning of every path that
    // was added.
    const auto end = std::ranges::mismatch(Folder, address.Path).in1;
    Folder.erase(end, Folder.end());
    Folder.erase(Folder.rfind('/') + 1);
    std::erase_if(Parameters, [&](const std::string &parameter) { return !own.contains(parameter); });
  }
};

/// `isHome`: most links lead to this site.
std::string Shorter(const TWebAddress &address, const TCommon &common, bool isHome) {
  // A single address shares everything with itself, and little would be left of it, so it keeps
  // its path and parameters.
  std::string text = common.Count < 2 ? address.Path : address.Path.substr(common.Folder.size());
  if (!isHome) text = address.Host + (text.empty() || text.starts_with('/') ? "" : "/") + text;
  char before = '?';
  for (const std::string &parameter : address.Parameters)
    if (common.Count < 2 || !common.Parameters.contains(parameter)) (text += std::exchange(before, '&')) += parameter;
  // The home page of the main site may have lost all its parts; then the host stands for it.
  return text.empty() ? address.Host : text;
}

} // namespace

std::map<std::string, std::string> TextsOfLinks(std::string_view html) {
  std::map<std::string, std::string> texts;
  for (TLinkPlace &place : LinkPlaces(html))
    if (std::string &known = texts[place.Address]; known.empty()) known = std::move(place.Text);
  return texts;
}

std::vector<std::string> ShortAddresses(const std::vector<std::string> &addresses) {
  const auto isWeb = [](const std::string &address) { return BeginsNoCase(address, "http"); };
  std::map<std::string, TCommon> sites;
  for (const std::string &address : addresses)
    if (const TWebAddress parts = Split(address); isWeb(address)) sites[parts.Host].Add(parts);
  // Of sites with equally many links the first by name wins. Without web addresses this is
  // `end()`, which is checked below.
  const auto home = std::ranges::max_element(sites, {}, [](const auto &site) { return site.second.Count; });
  std::vector<std::string> result;
  for (const std::string &address : addresses) {
    const TWebAddress parts = Split(address);
    // A site with one link is no home, so when each link leads elsewhere all show their hosts.
    const bool isHome = home != sites.end() && home->second.Count > 1 && home->first == parts.Host;
    result.push_back(CutInMiddle(isWeb(address) ? Shorter(parts, sites[parts.Host], isHome) : address, MostShown));
  }
  return result;
}

std::string CutInMiddle(std::string_view text, size_t most) {
  std::vector<size_t> characters; // where each begins
  // Bytes of the form 10xxxxxx continue a character in UTF-8, so no cut falls inside one.
  for (size_t i = 0; i < text.size(); ++i)
    if ((text[i] & 0xC0) != 0x80) characters.push_back(i);
  if (characters.size() <= most) return std::string(text);
  // For 60 characters, 30 stay in front and 29 at the end, with the ellipsis between. `most` has
  // to be 3 or more for the end to get one.
  const size_t end = (most - 1) / 2;
  return std::string(text.substr(0, characters[most - 1 - end])) + "…" +
         std::string(text.substr(characters[characters.size() - end]));
}
