// The different links and pictures of a message, each once, in the order in which they first came.
#pragma once
#include "engine/blocks/FoldedKey.h"
#include "engine/scoring/reading/BlockUrl.h"
#include <memory>
#include <unordered_map>
#include <vector>

/// What stands as the text of a link that shows none.
namespace LinkText {
inline constexpr std::string_view Hidden = "HttpTxtHide";                // shown, but split by tags
inline constexpr std::string_view WithoutLink = "HttpTxtWithoutHref";    // written in the text
inline constexpr std::string_view OtherThanLink = "HttpTxtDiffFromHref"; // shown over a link that leads elsewhere
inline constexpr std::string_view Refresh = "HttpRefresh";               // the page moves on there by itself
inline constexpr std::string_view InUrl = "HttpInUrl";                   // in the parameters of another address
} // namespace LinkText

struct TLink {
  TBlockUrl Url;
  TBlockList Texts; // what was shown for it
  TBlock TextBefore;
  int32_t Count = 1;
};

struct TImg {
  TBlockUrl Url;
  TBlockUrl Link; // the link around it
  TBlock Alt;
  int32_t Count = 1;
};

/// Items with an address, found by it whatever its case.
template <class TItem> class TUrlItems {
public:
  int32_t Count() const { return static_cast<int32_t>(items_.size()); }
  /// Null when there is no such item.
  TItem *Get(int32_t index) const {
    return index >= 0 && index < Count() ? items_[static_cast<size_t>(index)].get() : nullptr;
  }
  TItem *Find(TBlock url) const {
    const auto found = byUrl_.find(url);
    return found == byUrl_.end() ? nullptr : found->second;
  }
  void Delete(int32_t index) {
    byUrl_.erase(Get(index)->Url.Url);
    items_.erase(items_.begin() + index);
  }
  void Clear() {
    byUrl_.clear();
    items_.clear();
  }
  void SetDico(const TLsDico *dico) { dico_ = dico; }
  const TLsDico *Dico() const { return dico_; }

  /// A cleared one when there is no such item.
  void GetUrl(int32_t index, TBlockUrl &url) const { url = Get(index) ? Get(index)->Url : TBlockUrl(); }
  /// What the domains of the web addresses were registered under.
  void GetUrls(TBlockList &list) const {
    list.Clear();
    for (const auto &item : items_)
      if (item->Url.IsWeb()) list.AddBlock(item->Url.Tld, true, false);
  }

protected:
  TItem &Add(TBlock url) {
    TItem &item = *items_.emplace_back(std::make_unique<TItem>());
    BlockUrlParse(url, dico_, item.Url);
    byUrl_.emplace(url, &item);
    return item;
  }

private:
  std::vector<std::unique_ptr<TItem>> items_;
  std::unordered_map<TBlock, TItem *, TFoldedHash, TFoldedEqual> byUrl_;
  const TLsDico *dico_ = nullptr;
};

class TLinkList : public TUrlItems<TLink> {
public:
  /// `plain`: links as they stand, each with the first text only.
  explicit TLinkList(bool plain = false) : plain_(plain) {}

  TLink *GetLink(int32_t index) const { return Get(index); }
  /// Also adds an address found in the parameters of a new one.
  TLink *AddLink(TBlock url, TBlock text);

private:
  TLink *AddOne(TBlock &url, TBlock text, bool &isNew);

  bool plain_;
};

class TImgList : public TUrlItems<TImg> {
public:
  TImg *GetImg(int32_t index) const { return Get(index); }
  void GetLink(int32_t index, TBlockUrl &link) const { link = Get(index) ? Get(index)->Link : TBlockUrl(); }
  void AddImg(TBlock url, TBlock linkUrl, TBlock alt);
};
