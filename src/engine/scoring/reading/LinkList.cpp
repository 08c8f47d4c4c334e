/*
 * Collects links and pictures by address and counts repeats instead of storing them twice; outside
 * plain mode, AddLink also adds the addresses nested in the parameters of a new one.
 */
#include "engine/scoring/reading/LinkList.h"
#include "engine/blocks/BlockSearch.h"

namespace {

constexpr std::string_view blockedMark = "blocked::"; // put before an address by a mail program
constexpr int deepestUrl = 32;

/// What follows the "=" of "=http" or "=www.".
bool CutUrlInParams(TBlock &url) {
  int32_t at = BlockStrPos(url, "=http");
  if (at < 0) at = BlockStrPos(url, "=www.");
  if (at >= 0) OffsetBlock(url, at + 1);
  return at >= 0;
}

} // namespace

TLink *TLinkList::AddOne(TBlock &url, TBlock text, bool &isNew) {
  if (!plain_)
    for (BlockTrim(url); BlockBeginByStr(url, blockedMark); BlockTrim(url))
      OffsetBlock(url, static_cast<int32_t>(blockedMark.size()));
  TLink *link = Find(url);
  isNew = !link;
  if (isNew) link = &Add(url);
  else ++link->Count;
  if (!plain_ || link->Texts.Count() == 0) link->Texts.AddBlock(text, !plain_, false);
  return link;
}

TLink *TLinkList::AddLink(TBlock url, TBlock text) {
  bool isNew;
  TLink *link = AddOne(url, text, isNew);
  // CutUrlInParams shortens `url` to the nested address, so each round looks inside the one just
  // added. An address already in the list ends the search, as does the depth limit.
  for (int depth = 0; isNew && !plain_ && depth < deepestUrl && CutUrlInParams(url); ++depth)
    AddOne(url, LinkText::InUrl, isNew);
  return link;
}

void TImgList::AddImg(TBlock url, TBlock linkUrl, TBlock alt) {
  TImg *image = Find(url);
  if (image) ++image->Count;
  else image = &Add(url);
  // Later sightings only fill in a link or an alternative text that is still empty.
  if (IsEmptyBlock(image->Link.Url)) BlockUrlParse(linkUrl, Dico(), image->Link);
  if (IsEmptyBlock(image->Alt)) image->Alt = alt;
}
