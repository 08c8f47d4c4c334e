// The auction site that is imitated most has marks of its own: its request handler stands in every address.
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/judging/LsMsg.h"
#include "engine/scoring/judging/PhishingLinks.h"
#include <algorithm>

namespace {

constexpr std::string_view Label = "ebay", Domain = "ebay.com", DescriptionLabel = "ebaydesc",
                           PictureHost = "ebaystatic.com";
constexpr std::string_view Handler = "eBayISAPI", HandlerFile = "eBayISAPI.dll";
constexpr std::string_view MisspeltFiles[] = {"eBaylSAPI.dll", "eBayISAPl.dll"};
// Shops whose names only end like it.
constexpr std::string_view OtherShops[] = {"thebay.com", "tradebay.com"};
constexpr std::string_view WebMailRedirect = "https://deref-gmx.net/mail/client/";

const std::string LabelDot = std::string(Label) + ".";

// Tests just the beginning, so the site's domains count under any country ending.
bool IsOwn(TBlock domain) { return BlockBeginByStr(domain, Label); }

// The label needs a dot behind it but may stand anywhere, so longer names that end in it count
// too. "thebay.com" contains "ebay." as well and is let out by name.
bool NamesSite(TBlock domain) {
  return BlockContainStr(domain, LabelDot) &&
         std::none_of(std::begin(OtherShops), std::end(OtherShops),
                      [&](std::string_view shop) { return BlockCompareStr(domain, shop); });
}

} // namespace

bool TlsMsg::IsAuctionMail() {
  for (int32_t i = 0; i < Links->Count(); ++i)
    if (NamesSite(Links->GetLink(i)->Url.Domain)) return true;
  if (NamesSite(FromBox.Domain) || BlockContainStr(FromBox.Name, "@" + LabelDot)) return true;
  for (int32_t i = 0; i < getImgList().Count(); ++i)
    if (BlockContainStr(getImgList().GetImg(i)->Url.Url, PictureHost)) return true;
  return false;
}

// True means that the mail has to do with the site, forged or not; a forgery shows in the score
// alone.
bool TlsMsg::CheckAuctionPhishing() {
  if (!IsAuctionMail()) return false;
  bool forged = false;
  for (int32_t i = 0; i < Links->Count() && !forged; ++i) forged = IsAuctionForgery(*Links->GetLink(i));
  // The images are looked at only when no link was a forgery and the sender's domain names the
  // site: then a respond button that leads elsewhere is one.
  if (!forged && BlockContainStr(FromBox.Domain, LabelDot))
    for (int32_t i = 0; i < getImgList().Count() && !forged; ++i) {
      const TImg &image = *getImgList().GetImg(i);
      forged = BlockContainStr(image.Url.Url, "btnrespondNow.gif") && IsNotEmptyBlock(image.Link.Domain) &&
               !IsOwn(image.Link.Domain);
    }
  if (forged) AddPhishing(400, "$Ebay Phishing", "Phishing.ebay");
  return true;
}

bool TlsMsg::IsAuctionForgery(const TLink &link) {
  const TBlockUrl &url = link.Url;
  const TBlock text = link.Texts.Count() > 0 ? link.Texts[0] : TBlock();
  // The handler is the site's own, so its name in a path under another domain is a forgery, but
  // for description hosts, hosts that begin with "url" and scripts.
  if (BlockContainStr(url.Path, Handler) && !BlockBeginByStr(url.Domain, LabelDot) &&
      !BlockBeginByStr(url.Domain, DescriptionLabel) && IsNotEmptyBlock(url.Domain) &&
      !BlockBeginByStr(url.Host, "url") && url.Protocol != upJavascript)
    return true;
  TBlock ending;
  BlockAfterStr(url.Host, std::string(Domain) + ".", false, ending);
  // What follows the full domain and a dot in the host must be listed under TLD, or the domain is
  // only the front part of another.
  if (IsNotEmptyBlock(ending) && !Dico->HashFind("TLD", ending)) return true;
  constexpr size_t longPath = 16;
  if (IsSuspiciousIpLink(url, longPath, Links->Count()) &&
      ((IsNotEmptyBlock(text) && !BlockContain(text, url.Host)) || BlockContainStr(text, HandlerFile)))
    return true;
  // These have a small l where the handler's name has a capital I, once in the middle and once at
  // the end.
  for (std::string_view file : MisspeltFiles)
    if (BlockContainStr(text, file) || BlockContainStr(url.Url, file)) return true;
  if (BlockContainStr(text, "dispute thread") && !IsOwn(url.Domain)) return true;
  // From here on the link's text is compared with its target, which makes sense only if the text
  // is an address itself.
  if (!BlockBeginByStr(text, "http://") && !BlockBeginByStr(text, "https://")) return false;
  TBlockUrl shown;
  BlockUrlParse(text, Dico, shown);
  return IsOwn(shown.Domain) && IsNotEmptyBlock(url.Domain) && !IsOwn(url.Domain) && url.Protocol != upMailto &&
         !BlockBeginByStr(url.Url, WebMailRedirect);
}
