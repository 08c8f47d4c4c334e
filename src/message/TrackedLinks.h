// The links that the online service follows: every address that was ever found in the message, with the
// id by which results name it. A link that leaves the message stays in the list untracked, so that its id
// is never given to another. The entry "-1" stands for the opening of the message; one named "former" says that all ids up to
// its own are taken, whether the list names them or not.
//
// Stored form of an entry: tracked, id, address, unsubscribe, hits, joined by the separator "¤" (the single
// byte A4; C2 A4 is read too). The id is hexadecimal: -1 is "FFFFFFFF". The address may hold the byte A4 itself:
// two fields are taken from the left, two from the right, the rest is the address.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

struct TTrackedLink {
  std::string Url;
  bool Tracked = true;
  bool Unsubscribe = false;
  int32_t LinkId = 0;
  int32_t Hits = 0;
  bool operator==(const TTrackedLink &) const = default;
};

class TTrackedLinks {
public:
  static constexpr int32_t OpeningId = -1;
  static constexpr std::string_view OpeningUrl = "-1", TakenIds = "former";

  const std::vector<TTrackedLink> &Items() const { return items_; }
  bool operator==(const TTrackedLinks &other) const { return items_ == other.items_; }

  /// Leaves the entry of the opening alone, or nothing at all with `empty`.
  void TrackedLinksClear(bool openTracking, bool empty = false);
  void AddTrackedLink(std::string_view url, bool unsubscribe);
  /// Many at once. They get their ids in this order; those with an entry are left as they are.
  void AddNewLinks(const std::vector<std::string> &urls);
  void RemoveTrackedLink(std::string_view url);
  void ModifyTrackedLink(std::string_view oldUrl, std::string_view newUrl, bool unsubscribe);
  /// The link gets another address and keeps its id. When that address has an entry already, this one takes over.
  void ChangeAddress(std::string_view oldUrl, std::string_view newUrl);
  void UnsubscribeTrackedLink(std::string_view url, bool value);
  /// Links that aren't among the addresses become untracked; the opening stays as it is.
  void UntrackAllBut(const std::vector<std::string> &addresses);
  void SetHits(int32_t id, int32_t hits);
  /// For another message. Links that unsubscribed keep mark and id, since people have got mails with these, but under an address
  /// that no page has: a link of the new message that leads to the same one is another.
  void EndUnsubscribing();
  /// Somebody else may have written the list. Whatever ids people have in their mails, and whatever page this one becomes, none of
  /// them leads anywhere new: the links get others. Their former entries stay for hits and unsubscriptions that still come.
  void NumberAnew();
  /// The address that such an entry shows.
  static std::string_view WhereItLed(std::string_view url);

  /// The entry of an address. Scheme and host compare without letter case, the rest as it stands.
  const TTrackedLink *Find(std::string_view url) const;
  const TTrackedLink *FindId(int32_t id) const;
  /// The tracked entry that unsubscribes.
  const TTrackedLink *IsLinkForUSB() const;
  int32_t GenTrackingLinkUID() const;
  int GetTrackedLinksActiveCount(bool withOpening) const;

  /// One stored entry; bytes in the campaign's charset are the caller's matter.
  static std::string EntryToText(const TTrackedLink &link);
  /// False for an entry whose id or hits can't be read.
  static bool TextToEntry(std::string_view text, char separator, TTrackedLink &link);
  void Add(TTrackedLink link);

private:
  int32_t FirstFreeId() const;
  std::vector<bool> UsedIds(size_t count) const;       // from the first free one on
  size_t IndexOf(std::string_view url) const;          // the number of items when there is none
  std::vector<TTrackedLink> items_;                    // sorted by address without letter case
  std::unordered_map<int32_t, std::string> addresses_; // by id: results name thousands of links by it
};

/// Scheme and host compare without letter case.
bool IsSameLink(std::string_view a, std::string_view b);

/// Only such links can be tracked.
bool SupportedTrackingProtocol(std::string_view url);
