// The list of the tracked links with their hits, and how links are called on the page.
#pragma once
#include "data/CustomDataList.h"
#include "message/TrackedLinks.h"
#include <map>
#include <string>
#include <vector>

class TSession;

enum class LinkKind : uint8_t { Link = 0, Unsubscribe = 1, Opening = 2 };
LinkKind KindOf(const TTrackedLink &link);

struct TLinkResult {
  int32_t LinkId = 0;
  LinkKind Kind = LinkKind::Link;
  int Number = 0;      // from 1; the opening has none and takes none
  std::string Caption; // "Link # 3", for menus
  std::string Address; // where it leads, or what happens there
  std::string Text;    // what it says in the message, or its picture's name
  std::string Short;   // the part of the address that tells it from others; none for a page of the online service
  std::string Note;    // " (no longer in the message)"
  int Hits = 0;
  std::string Percent; // of all clicks, "25 %"; none for the opening

  /// For lists with one column: all of it.
  std::string Title() const;
};

/// What the columns of links show.
enum class HitColumns : uint8_t { Counts, FirstDates, LastDates };
/// The caption of the column in which the recipient list holds this of the link.
std::string ColumnOf(int32_t link, HitColumns choice);

/// The links that count in their order (CountedLinks); the opening only when openings are followed. `unsubscribing` is
/// the kind of page by which people unsubscribe, when the service shows it.
std::vector<TLinkResult> UpdateLinksResults(const TTrackedLinks &links, bool openTracking,
                                            const std::string &unsubscribing = "");
/// Those of the open campaign. When its links aren't followed any more, those that people have hit.
std::vector<TLinkResult> LinksOf(TSession &session);

/// The same with the number of people who hit each link, by its id, in the place of the hits. Without such numbers the list
/// is empty.
std::vector<TLinkResult> CountPeople(std::vector<TLinkResult> links, const std::map<int32_t, int64_t> &people);

/// The columns of the recipient list in the order in which the results page shows them: the address, the sent flag, one for
/// each link of the list above, and then what else the person sees elsewhere (`shown`, in their order).
std::vector<int> ResultColumns(const TCustomDataList &list, const std::vector<int> &shown,
                               const std::vector<TLinkResult> &links, HitColumns choice);

/// To the nearest whole number, halves to the even one.
std::string GetPercent(int64_t hits, int64_t all);
