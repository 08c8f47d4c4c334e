#include "message/TrackingUrls.h"
#include "message/FieldWalk.h"
#include "message/MergeFields.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"

namespace {

constexpr std::string_view Params = "¤PARAMS¤";
constexpr std::string_view Confirmed1 = "¤USB1-", Confirmed2 = "¤USB2-", MarkEnd = "¤", InnerLink = "¤LNK¤";
constexpr std::string_view InnerHit = "\xA4K\xA4"; // the service reads these bytes, whatever the charset

bool IsServiceUnsubscribe(const TMessageSnapshot &campaign, bool unsubscribe) {
  const auto kind = campaign.Tracking.UsbKind;
  return unsubscribe && (kind == UnsubscribeKind::Service || kind == UnsubscribeKind::ServiceConfirmed);
}

std::string_view UnsubscribeMark(const TMessageSnapshot &campaign) {
  return campaign.Tracking.UsbKind == UnsubscribeKind::ServiceConfirmed ? Confirmed2 : Confirmed1;
}

std::string Join(std::initializer_list<std::string_view> parts) {
  std::string text;
  for (auto part : parts) text += part;
  return text;
}

std::string RelayMarked(const TMessageSnapshot &campaign, std::string_view url, int32_t linkId, bool unsubscribe) {
  const std::string link = campaign.Tracking.IdInLinks() + "\t" + std::to_string(linkId) + "\t";
  if (!IsServiceUnsubscribe(campaign, unsubscribe)) return link + std::string(url);
  return Join({UnsubscribeMark(campaign), std::to_string(campaign.Tracking.UsbTheme), MarkEnd, link, InnerLink});
}

/// Cuts "¤USBn-<theme>¤" off and gives the theme.
std::string_view TakeTheme(std::string_view &marked) {
  marked.remove_prefix(Confirmed1.size());
  const size_t end = std::min(marked.find(MarkEnd), marked.size());
  const std::string_view theme = marked.substr(0, end);
  marked.remove_prefix(std::min(end + MarkEnd.size(), marked.size()));
  return theme;
}

std::string RelayFinal(const TMessageSnapshot &campaign, std::string_view marked, std::string_view email,
                       std::string_view md5) {
  const auto &tracking = campaign.Tracking;
  const auto hit = [&](std::string_view kind, std::string_view link) { return Join({kind, "\t", md5, "\t", link}); };
  const bool plain = !marked.starts_with(Confirmed1) && !marked.starts_with(Confirmed2);
  if (plain) return tracking.HitUrl + EncodeURLBase64(hit("3", marked), true);
  const bool confirmed = marked.starts_with(Confirmed2);
  const std::string_view theme = TakeTheme(marked);
  const std::string page = Join({tracking.wwwRoot, theme, "/usb.htm?l=", LowerText(InterfaceLanguage())});
  if (!confirmed) {
    const std::string target = Join({page, "&p=cf&mel=", email, "&adm=", tracking.UsbAdmin});
    return tracking.HitUrl + EncodeURLBase64(hit("3", Replace(marked, InnerLink, target)), true);
  }
  const std::string inner = Replace(marked, InnerLink, Join({page, "&p=vcf&mel=", email}));
  const std::string link = Join({tracking.HitUrl, InnerHit, hit("3", inner)});
  const std::string whole = Join({page, "&p=vl&mel=", email, "&adm=", tracking.UsbAdmin, "&lnk=", link});
  return tracking.UsbUrl + EncodeURLBase64("2\t" + whole, true);
}

} // namespace

std::string_view LinkSeparator(const TMessageSnapshot &campaign) {
  return campaign.CorrectLinkSeparator ? "&amp;" : "&";
}

std::string GetTRKURL(const TMessageSnapshot &campaign, std::string_view url, int32_t linkId, bool withMarkers,
                      bool unsubscribe) {
  std::string marked;
  if (campaign.Mode == SendMode::Relay) {
    marked = RelayMarked(campaign, url, linkId, unsubscribe);
  } else {
    const std::string_view separator = LinkSeparator(campaign);
    marked = Join({campaign.Tracking.IdInLinks(), separator, std::to_string(linkId)});
    if (IsServiceUnsubscribe(campaign, unsubscribe)) {
      marked = Join({UnsubscribeMark(campaign), MarkEnd, marked});
    } else if (const auto fields = MergeFieldsOf(url, campaign); !fields.empty()) {
      marked += Params;
      const char *query = url.data() + std::min(url.find('?'), url.size());
      for (const auto &field : fields)
        marked += Join({separator, "{", {&PathMark, field.data() < query ? 1u : 0u}, field, "}"});
    }
  }
  return withMarkers ? Join({MarkedLinkStart, marked, MarkedLinkEnd}) : marked;
}

std::string GetTRKURLFinal(const TMessageSnapshot &campaign, std::string_view marked, std::string_view email,
                           std::string_view md5, std::string_view language, AddressPart part) {
  if (campaign.Mode == SendMode::Relay) return RelayFinal(campaign, marked, email, md5);
  const auto &tracking = campaign.Tracking;
  const std::string_view separator = LinkSeparator(campaign);
  const bool placeholder = LowerText(md5).find("{md5}") != std::string::npos;
  const std::string digest = placeholder ? std::string(md5) : HTTPEncode(md5, true);
  if (campaign.Mode == SendMode::Routing) language = "{$calclng}";

  std::string address, recipient, rest;
  const bool plain = !marked.starts_with(Confirmed1) && !marked.starts_with(Confirmed2);
  if (plain) {
    const size_t params = marked.find(Params);
    std::string_view fields;
    if (params != std::string_view::npos) {
      fields = marked.substr(params + Params.size());
      fields = fields.substr(0, fields.find(MarkedLinkEnd));
      marked = marked.substr(0, params);
    }
    address = Join({tracking.HitUrl, "3", separator, marked});
    recipient = Join({separator, digest, fields});
  } else {
    const bool confirmed = marked.starts_with(Confirmed2);
    marked.remove_prefix(Confirmed1.size() + MarkEnd.size());
    recipient = Join({separator, digest, separator, email});
    if (confirmed) {
      address = Join({tracking.UsbUrl, "2", separator, marked, separator, std::to_string(tracking.UsbTheme), separator,
                      tracking.UsbAdmin, separator, language});
    } else {
      address = Join({tracking.HitUrl, "3", separator, marked});
      rest = Join({separator, tracking.UsbAdmin, separator, language});
    }
  }
  const bool routing = campaign.Mode == SendMode::Routing;
  switch (part) {
  case AddressPart::Address: return routing ? address + recipient : address;
  case AddressPart::Language: return rest;
  case AddressPart::Recipient: return routing ? std::string() : recipient;
  case AddressPart::Whole: break;
  }
  return address + recipient + rest;
}

std::string GetBuildUSBLink(const TMessageSnapshot &campaign) {
  const auto *link = campaign.Links.IsLinkForUSB();
  if (!link) return {};
  TMessageSnapshot as = campaign;
  if (as.Tracking.UsbKind == UnsubscribeKind::None) as.Tracking.UsbKind = UnsubscribeKind::Service;
  const std::string marked = GetTRKURL(as, link->Url, link->LinkId, true, true);
  return campaign.Mode == SendMode::Relay ? ReplaceNoCase(marked, "{$calclng}", "{Lnk_calclng}") : marked;
}
