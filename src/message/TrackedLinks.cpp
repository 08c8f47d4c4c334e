#include "message/TrackedLinks.h"
#include "message/LinkPlaces.h"
#include <algorithm>
#include <charconv>
#include <compare>
#include <cstddef>
#include <unordered_set>
#include <utility>

namespace {

constexpr int32_t HighestId = 1 << 30; // nobody but a stranger names higher ones

/// The part of an address that compares without letter case: scheme and host.
size_t CaselessLength(std::string_view url) {
  const size_t host = url.find("://");
  if (host == std::string_view::npos) return std::min(url.find(':') + 1, url.size());
  return std::min(url.find_first_of("/?#", host + 3), url.size());
}

char LowerAscii(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }

/// Sorted without letter case. Neither stands before the other only when both are the same address.
bool AddressBefore(std::string_view a, std::string_view b) {
  const auto order = std::lexicographical_compare_three_way(a.begin(), a.end(), b.begin(), b.end(), [](char x, char y) {
    return static_cast<unsigned char>(LowerAscii(x)) <=> static_cast<unsigned char>(LowerAscii(y));
  });
  return order != 0 ? order < 0 : a.substr(CaselessLength(a)) < b.substr(CaselessLength(b));
}

template <class TNumber> bool ReadNumber(std::string_view text, TNumber &number, int base) {
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
  return error == std::errc() && end == text.data() + text.size() && !text.empty();
}

} // namespace

void TTrackedLinks::TrackedLinksClear(bool openTracking, bool empty) {
  items_.clear();
  addresses_.clear();
  if (!empty) Add({std::string(OpeningUrl), openTracking, false, OpeningId, 0});
}

size_t TTrackedLinks::IndexOf(std::string_view url) const {
  const auto link = std::ranges::lower_bound(items_, url, AddressBefore, &TTrackedLink::Url);
  return link != items_.end() && !AddressBefore(url, link->Url) ? static_cast<size_t>(link - items_.begin())
                                                                : items_.size();
}

const TTrackedLink *TTrackedLinks::Find(std::string_view url) const {
  const size_t index = IndexOf(url);
  return index < items_.size() ? &items_[index] : nullptr;
}

const TTrackedLink *TTrackedLinks::FindId(int32_t id) const {
  const auto found = addresses_.find(id);
  return found == addresses_.end() ? nullptr : Find(found->second);
}

const TTrackedLink *TTrackedLinks::IsLinkForUSB() const {
  const auto found =
      std::find_if(items_.begin(), items_.end(), [](const auto &link) { return link.Tracked && link.Unsubscribe; });
  return found == items_.end() ? nullptr : &*found;
}

void TTrackedLinks::Add(TTrackedLink link) {
  if (Find(link.Url)) return;
  addresses_.try_emplace(link.LinkId, link.Url);
  const auto place = std::ranges::upper_bound(items_, link.Url, AddressBefore, &TTrackedLink::Url);
  items_.insert(place, std::move(link));
}

void TTrackedLinks::AddTrackedLink(std::string_view url, bool unsubscribe) {
  if (auto *link = const_cast<TTrackedLink *>(Find(url))) {
    link->Tracked = true;
    link->Unsubscribe = unsubscribe;
  } else {
    Add({std::string(url), true, unsubscribe, url == OpeningUrl ? OpeningId : GenTrackingLinkUID(), 0});
  }
}

void TTrackedLinks::AddNewLinks(const std::vector<std::string> &urls) {
  const std::vector<bool> used = UsedIds(items_.size() + urls.size());
  const int32_t first = FirstFreeId();
  size_t id = 0;
  std::unordered_set<std::string> added; // in the form in which addresses compare
  std::vector<TTrackedLink> links;
  for (const std::string &url : urls) {
    std::string compared = url;
    std::transform(url.begin(), url.begin() + static_cast<std::ptrdiff_t>(CaselessLength(url)), compared.begin(),
                   LowerAscii);
    if (Find(url) || !added.insert(std::move(compared)).second) continue;
    while (used[id]) ++id;
    links.push_back({url, true, false, first + static_cast<int32_t>(id++), 0});
    addresses_[links.back().LinkId] = url;
  }
  items_.insert(items_.end(), links.begin(), links.end());
  std::ranges::sort(items_, AddressBefore, &TTrackedLink::Url);
}

void TTrackedLinks::RemoveTrackedLink(std::string_view url) {
  if (auto *link = const_cast<TTrackedLink *>(Find(url))) link->Tracked = link->Unsubscribe = false;
}

void TTrackedLinks::ModifyTrackedLink(std::string_view oldUrl, std::string_view newUrl, bool unsubscribe) {
  RemoveTrackedLink(oldUrl);
  AddTrackedLink(newUrl, unsubscribe);
}

void TTrackedLinks::ChangeAddress(std::string_view oldUrl, std::string_view newUrl) {
  const size_t index = IndexOf(oldUrl);
  if (index == items_.size()) return;
  TTrackedLink link = items_[index];
  if (const size_t taken = IndexOf(newUrl); taken < items_.size() && taken != index) {
    if (link.Tracked) ModifyTrackedLink(link.Url, newUrl, link.Unsubscribe);
    return;
  }
  items_.erase(items_.begin() + static_cast<std::ptrdiff_t>(index));
  if (const auto known = addresses_.find(link.LinkId); known != addresses_.end() && known->second == link.Url)
    addresses_.erase(known);
  link.Url = newUrl;
  Add(std::move(link));
}

void TTrackedLinks::UnsubscribeTrackedLink(std::string_view url, bool value) {
  if (auto *link = const_cast<TTrackedLink *>(Find(url))) link->Unsubscribe = value;
}

void TTrackedLinks::EndUnsubscribing() {
  for (const TTrackedLink &link : std::vector<TTrackedLink>(items_))
    if (link.Unsubscribe && !IsSameLink(link.Url, UnsubscribePlaceholder))
      ChangeAddress(link.Url, AddressOfFormer(link.Url, link.LinkId));
}

void TTrackedLinks::NumberAnew() {
  constexpr int32_t mostUnnamed = 9999; // mails may have ids that were taken out of the list
  const std::string former = std::string(TakenIds) + "-";
  const std::vector<TTrackedLink> all = std::exchange(items_, {});
  addresses_.clear();
  int32_t last = mostUnnamed;
  for (const TTrackedLink &link : all)
    if (link.LinkId < HighestId) last = std::max(last, link.LinkId + 1);
  Add({std::string(TakenIds), false, false, last, 0});
  for (TTrackedLink link : all) {
    if (link.LinkId == OpeningId) {
      Add(std::move(link));
      continue;
    }
    if (link.Url == TakenIds) continue;
    const bool isFormer = link.Url.starts_with(former);
    if (isFormer || link.Tracked || link.Unsubscribe ||
        link.Hits > 0) // people read where it led, and no page leads there
      Add({isFormer ? link.Url : former + std::to_string(link.LinkId) + " " + link.Url, false, link.Unsubscribe,
           link.LinkId, link.Hits});
    if (isFormer) continue;
    link.LinkId = ++last;
    link.Hits = 0;
    Add(std::move(link));
  }
}

std::string_view TTrackedLinks::WhereItLed(std::string_view url) {
  const size_t space = url.find(' ');
  return url.starts_with(TakenIds) && space != url.npos ? url.substr(space + 1) : url;
}

void TTrackedLinks::UntrackAllBut(const std::vector<std::string> &addresses) {
  std::vector<bool> kept(items_.size() + 1);
  for (const auto &address : addresses) kept[IndexOf(address)] = true;
  for (size_t i = 0; i < items_.size(); ++i)
    if (!kept[i] && items_[i].LinkId != OpeningId) items_[i].Tracked = false;
}

void TTrackedLinks::SetHits(int32_t id, int32_t hits) {
  if (auto *link = const_cast<TTrackedLink *>(FindId(id))) link->Hits = hits;
}

int32_t TTrackedLinks::FirstFreeId() const {
  const TTrackedLink *taken = Find(TakenIds);
  return taken && taken->LinkId >= 0 && taken->LinkId < HighestId ? taken->LinkId + 1 : 0;
}

std::vector<bool> TTrackedLinks::UsedIds(size_t count) const {
  std::vector<bool> used(count);
  const int64_t first = FirstFreeId();
  for (const auto &link : items_)
    if (const int64_t place = link.LinkId - first; place >= 0 && place < std::ssize(used))
      used[static_cast<size_t>(place)] = true;
  return used;
}

int32_t TTrackedLinks::GenTrackingLinkUID() const {
  const std::vector<bool> used = UsedIds(items_.size() + 1); // one is free
  return FirstFreeId() + static_cast<int32_t>(std::find(used.begin(), used.end(), false) - used.begin());
}

int TTrackedLinks::GetTrackedLinksActiveCount(bool withOpening) const {
  return static_cast<int>(std::count_if(items_.begin(), items_.end(), [&](const auto &link) {
    return link.Tracked && (withOpening || link.LinkId != OpeningId);
  }));
}

std::string TTrackedLinks::EntryToText(const TTrackedLink &link) {
  constexpr char Separator = '\xA4';
  char id[9];
  auto *end = std::to_chars(id, id + sizeof id, static_cast<uint32_t>(link.LinkId), 16).ptr;
  std::transform(id, end, id, [](char c) { return c >= 'a' ? static_cast<char>(c - 32) : c; });
  std::string text = link.Tracked ? "1" : "0";
  text += Separator;
  text.append(id, end);
  text += Separator;
  text += link.Url;
  text += Separator;
  text += link.Unsubscribe ? '1' : '0';
  text += Separator;
  return text + std::to_string(link.Hits);
}

bool TTrackedLinks::TextToEntry(std::string_view text, char separator, TTrackedLink &link) {
  // A file written as UTF-8 holds the separator as C2 A4.
  const auto fieldEnd = [&](std::string_view field) {
    return separator == '\xA4' && field.ends_with('\xC2') ? field.substr(0, field.size() - 1) : field;
  };
  const size_t first = text.find(separator);
  const size_t second = first == std::string_view::npos ? first : text.find(separator, first + 1);
  if (second == std::string_view::npos) return false;
  const std::string_view tracked = fieldEnd(text.substr(0, first));
  const std::string_view id = fieldEnd(text.substr(first + 1, second - first - 1));
  std::string_view url = text.substr(second + 1), unsubscribe = "0", hits = "0";
  const size_t last = url.rfind(separator);
  const size_t beforeLast =
      last == std::string_view::npos || last == 0 ? std::string_view::npos : url.rfind(separator, last - 1);
  if (beforeLast != std::string_view::npos) {
    const std::string_view flag = fieldEnd(url.substr(beforeLast + 1, last - beforeLast - 1));
    if (flag == "0" || flag == "1") { // else an older entry without these two, whose address holds the separator
      unsubscribe = flag;
      hits = url.substr(last + 1);
      url = fieldEnd(url.substr(0, beforeLast));
    }
  }
  uint32_t number = 0;
  if (!ReadNumber(id, number, 16) || !ReadNumber(hits, link.Hits, 10)) return false;
  link.LinkId = static_cast<int32_t>(number);
  link.Tracked = tracked != "0";
  link.Unsubscribe = unsubscribe != "0";
  link.Url = url;
  return true;
}

bool IsSameLink(std::string_view a, std::string_view b) { return !AddressBefore(a, b) && !AddressBefore(b, a); }

bool SupportedTrackingProtocol(std::string_view url) {
  for (std::string_view scheme : {"http://", "https://", "mailto:", "ftp://"})
    if (url.starts_with(scheme)) return true;
  return false;
}
