/*
 * Gathers the local pictures of signature and conditional contents by walking their HTML
 * addresses. Those of the signature come first, with an empty ShownBy, which stands for everybody;
 * then each content that the pages reach adds its own, or its place to a picture already listed.
 */
#include "message/ContentPictures.h"
#include "message/HtmlReferences.h"
#include "message/MergeFields.h"
#include "shared/StoredPaths.h"
#include <unordered_map>

namespace {

std::vector<std::string> PicturesIn(std::string_view html) {
  std::vector<std::string> addresses;
  // Used only to visit the addresses: each gets an empty answer, and the returned HTML is dropped.
  ChangeAddressesOf(html, [&](std::string_view address, AddressPlace place) -> std::optional<std::string> {
    if (!IsLink(place) && KindOfReference(address) == ReferenceKind::LocalFile) addresses.emplace_back(address);
    return {};
  });
  return addresses;
}

} // namespace

std::vector<TContentPicture> ContentPictures(const TMessageSnapshot &campaign) {
  std::vector<TContentPicture> pictures;
  if (campaign.Signature)
    for (const std::string &address : PicturesIn(campaign.Signature->Html)) pictures.push_back({address, {}});
  if (!campaign.References) return pictures;
  const std::vector<TReference> &all = campaign.References->Items;
  std::unordered_map<std::string, size_t> known;
  for (size_t i = 0; i < pictures.size(); ++i) known.try_emplace(pictures[i].Address, i);
  std::vector<std::string_view> pages{campaign.Html};
  if (campaign.Signature) pages.emplace_back(campaign.Signature->Html);
  for (const TReference *reference : ReferencesIn(pages, *campaign.References))
    for (size_t i = 0; i < reference->Contents.size(); ++i)
      for (const std::string &address : PicturesIn(reference->Contents[i].Text)) {
        // The subtraction gives an index only because ReferencesIn points into these same Items.
        const std::pair place(int(reference - all.data()), int(i));
        // An address already listed keeps its one entry. If its ShownBy is empty, no place is
        // added, as that would narrow a picture for everybody to some readers.
        const auto [picture, isNew] = known.try_emplace(address, pictures.size());
        if (isNew) pictures.push_back({address, {place}});
        else if (auto &shownBy = pictures[picture->second].ShownBy; !shownBy.empty()) shownBy.push_back(place);
      }
  return pictures;
}
