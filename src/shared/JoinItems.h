// Records that several programs keep in one file, which each of them writes whole: signatures, servers, web copies, texts
// for some. What others have changed there stays, and only what was changed here is written:
//
//   const TFolderLock lock(folder);
//   items = JoinItems(asLastSeen, items, ReadAnew(), [](const TSignature &item) { return item.Id; });
//
// Who is changed by both is as here, unless `joinBoth` knows better. A missing file is none without records: don't call it.
#pragma once
#include <algorithm>
#include <functional>
#include <vector>

template <class TItem, class TKeyOf, class TIsSame = std::equal_to<>>
std::vector<TItem> JoinItems(
    const std::vector<TItem> &before, const std::vector<TItem> &mine, const std::vector<TItem> &theirs, TKeyOf keyOf,
    TIsSame isSame = {},
    const std::function<TItem(const TItem *before, const TItem &mine, const TItem &theirs)> &joinBoth =
        [](const TItem *, const TItem &own, const TItem &) { return own; }) {
  const auto find = [&](const std::vector<TItem> &items, const TItem &item) -> const TItem * {
    const auto found = std::ranges::find(items, keyOf(item), keyOf);
    return found == items.end() ? nullptr : &*found;
  };
  std::vector<TItem> joined;
  for (const TItem &item : theirs) {
    const TItem *own = find(mine, item), *former = find(before, item);
    if (own) joined.push_back(former && isSame(*own, *former) ? item : joinBoth(former, *own, item));
    else if (!former || !isSame(item, *former)) joined.push_back(item); // else it was deleted here
  }
  for (const TItem &item : mine)
    if (const TItem *former = find(before, item); !find(theirs, item) && !(former && isSame(item, *former)))
      joined.push_back(item); // else the others have deleted it
  return joined;
}
