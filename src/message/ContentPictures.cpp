#include "message/ContentPictures.h"
#include "message/HtmlCharacters.h"
#include "message/HtmlReferences.h"
#include "message/MergeFields.h"
#include "shared/StoredPaths.h"
#include <algorithm>

namespace {

std::vector<std::string> PicturesIn(std::string_view html) {
  std::vector<std::string> addresses;
  ChangeAddressesOf(html, [&](std::string_view address, AddressPlace place) -> std::optional<std::string> {
    if (!IsLink(place) && KindOfReference(address) == ReferenceKind::LocalFile) addresses.emplace_back(address);
    return {};
  });
  return addresses;
}

/// The references that the text names, and those that their contents name.
std::vector<const TReference *> UsedReferences(const std::string &html, const TReferences &all) {
  std::vector<const TReference *> used;
  const auto find = [&](const std::string &text) {
    for (const std::string_view field : FieldsOf(text)) {
      const TReference *reference = all.GetReferenceWithID(DecodeEntities(field));
      if (reference && std::ranges::find(used, reference) == used.end()) used.push_back(reference);
    }
  };
  find(html);
  for (size_t i = 0; i < used.size(); ++i)
    for (const TContenu &content : used[i]->Contents) find(content.Text);
  return used;
}

} // namespace

std::vector<TContentPicture> ContentPictures(const TMessageSnapshot &campaign) {
  std::vector<TContentPicture> pictures;
  if (campaign.Signature)
    for (const std::string &address : PicturesIn(campaign.Signature->Html)) pictures.push_back({address, {}});
  if (!campaign.References) return pictures;
  const std::vector<TReference> &all = campaign.References->Items;
  for (const TReference *reference : UsedReferences(campaign.Html, *campaign.References))
    for (size_t i = 0; i < reference->Contents.size(); ++i)
      for (const std::string &address : PicturesIn(reference->Contents[i].Text)) {
        const std::pair place(int(reference - all.data()), int(i));
        const auto known = std::ranges::find(pictures, address, &TContentPicture::Address);
        if (known == pictures.end()) pictures.push_back({address, {place}});
        else if (!known->ShownBy.empty()) known->ShownBy.push_back(place);
      }
  return pictures;
}
