#include "message/HtmlForSending.h"
#include "engine/blocks/Md5.h"
#include "message/Addresses.h"
#include "message/Entities.h"
#include "message/HtmlParser.h"
#include "message/MergeFields.h"
#include "message/TrackingUrls.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "shared/Utf8.h"
#include <optional>

namespace {

constexpr std::string_view OwnUnsubscribeLink = "http://yourunsubscribelink";

class TSendingRewriter {
public:
  TSendingRewriter(const TMessageSnapshot &campaign, const TEmbeddedAddresses &embedded)
      : campaign_(campaign), embedded_(embedded) {}

  std::string Rewrite() {
    std::string html = THTMLPARSER::Rewrite(campaign_.Html, [this](THTMLITEM &item) { Item(item); });
    if (!ended_) html += EndOfBody() + "</HTML>";
    return html;
  }

private:
  void Item(THTMLITEM &item) {
    if (item.Tag == HtmlTag::SBVAR) return item.Replace("");
    if (item.Kind == HtmlItemKind::ClosingTag && (item.Tag == HtmlTag::BODY || item.Tag == HtmlTag::HTML)) {
      if (!ended_) item.InsertBefore(EndOfBody());
      ended_ = true;
    } else if (item.Kind == HtmlItemKind::StyleText) {
      item.Replace(Style(item.Source));
    } else if (item.Kind == HtmlItemKind::Text && campaign_.EncodeMoreThan127) {
      item.Replace(WithReferences(item.Source));
    } else if (item.Kind == HtmlItemKind::OpeningTag) {
      OpeningTag(item);
    }
  }

  void OpeningTag(THTMLITEM &item) {
    switch (item.Tag) {
    case HtmlTag::BODY:
      Object(item, "background");
      if (campaign_.WebCopy) item.InsertAfter(campaign_.WebCopy->Html);
      break;
    case HtmlTag::HEAD:
      if (campaign_.Purpose == BuildPurpose::BrowserPreview || campaign_.Purpose == BuildPurpose::HeatPicture)
        item.Replace("<HEAD><META content=\"text/html; charset=" + campaign_.Charset + "\" http-equiv=Content-Type>");
      break;
    case HtmlTag::LINK:
      Object(item, "href");
      Object(item, "src");
      break;
    case HtmlTag::A:
    case HtmlTag::AREA: Link(item, "href"); break;
    case HtmlTag::FORM: Link(item, "action"); break;
    case HtmlTag::TABLE:
    case HtmlTag::TD:
    case HtmlTag::TR: Object(item, "background"); break;
    case HtmlTag::IMG:
    case HtmlTag::BGSOUND:
    case HtmlTag::INPUT:
    case HtmlTag::SCRIPT:
    case HtmlTag::EMBED: Object(item, "src"); break;
    case HtmlTag::PARAM:
      if (const std::string name = LowerText(item.StringbyName("name")); name == "filename" || name == "movie" || name == "src")
        Object(item, "value");
      break;
    default: break;
    }
  }

  void Object(THTMLITEM &item, std::string_view attribute) { Change(item, attribute, ObjectAddress(item.StringbyName(attribute))); }

  void Link(THTMLITEM &item, std::string_view attribute) { Change(item, attribute, LinkAddress(item.StringbyName(attribute))); }

  static void Change(THTMLITEM &item, std::string_view attribute, const std::optional<std::string> &address) {
    if (address) item.ChangeParam(attribute, *address);
  }

  std::string AsWritten(std::string_view address) const {
    return campaign_.CorrectLinkSeparator ? CorrectAmpersands(address) : std::string(address);
  }

  /// What stands in an object's place, none when it stays as it is written.
  std::optional<std::string> ObjectAddress(std::string_view address) const {
    if (address.empty() || address[0] == '#') return {};
    const std::string physical = PhysicalUrl(address, campaign_.HtmlBase);
    if (const auto part = embedded_.find(physical); part != embedded_.end()) return part->second;
    return physical == address ? std::nullopt : std::optional(AsWritten(physical));
  }

  std::optional<std::string> LinkAddress(std::string_view address) const {
    if (address.empty() || address[0] == '#') return {};
    const std::string physical = PhysicalUrl(address, campaign_.HtmlBase);
    if (campaign_.Purpose == BuildPurpose::Send && campaign_.Tracking.Active) {
      if (const auto *link = TrackedLink(physical)) {
        if (!campaign_.Tracking.Suspended) return Tracked(physical, link->LinkId, link->Unsubscribe);
        if (LowerText(physical) == OwnUnsubscribeLink) return UnsubscribeByMail();
      }
    }
    return physical == address ? std::nullopt : std::optional(AsWritten(physical));
  }

  const TTrackedLink *TrackedLink(std::string_view address) const {
    const TTrackedLink *link = campaign_.Links.Find(address);
    if (!link && address.ends_with('/')) link = campaign_.Links.Find(address.substr(0, address.size() - 1));
    return link && link->Tracked ? link : nullptr;
  }

  std::string Tracked(std::string_view address, int32_t linkId, bool unsubscribe) const {
    if (campaign_.Mode != SendMode::Routing) return GetTRKURL(campaign_, address, linkId, true, unsubscribe);
    const std::string marked = GetTRKURL(campaign_, address, linkId, false, unsubscribe);
    return GetTRKURLFinal(campaign_, marked, "{email}", "{md5}", "", AddressPart::Address) +
           GetTRKURLFinal(campaign_, marked, "{email}", "{md5}", "", AddressPart::Language);
  }

  std::string UnsubscribeByMail() const {
    const auto encoded = [](std::string_view key) { return Replace(HTTPEncode(Loc(key), true), "%7Bemail%7D", "{email}"); };
    return "mailto:" + campaign_.Tracking.UsbAdmin + "?subject=" + encoded("qsUSBMailtoSubject") +
           std::string(LinkSeparator(campaign_)) + "body=" + encoded("qsUSBMailtoBody");
  }

  static std::string Pixel(std::string_view address) {
    return "<img src=\"" + std::string(address) + "\" border=\"0\" width=\"1\" height=\"1\">";
  }

  std::string EndOfBody() const {
    const auto &tracking = campaign_.Tracking;
    std::string text;
    if (campaign_.Purpose == BuildPurpose::RenderingPreview)
      text += Pixel(tracking.RenderingImages + "_" + tracking.RenderingSession + "_.gif") + "\r\n";
    if (campaign_.Purpose == BuildPurpose::Send && tracking.Active && !tracking.Suspended && tracking.OpenTracking)
      text += Pixel(Tracked("", TTrackedLinks::OpeningId, false)) + "\r\n";
    if (campaign_.Signature) text += Replace(campaign_.Signature->Html, "\\n", "\r\n") + "\r\n";
    return text;
  }

  /// Only the address inside "background-image: url(...)" changes.
  std::string Style(std::string_view style) const {
    constexpr std::string_view Property = "background-image";
    const std::string lower = LowerAscii(style);
    std::string out;
    size_t from = 0;
    for (size_t at = lower.find(Property); at != std::string::npos; at = lower.find(Property, at + 1)) {
      const size_t colon = lower.find_first_not_of(" \t\r\n", at + Property.size());
      if (colon == std::string::npos || lower[colon] != ':') continue;
      const size_t url = lower.find_first_not_of(" \t\r\n", colon + 1);
      if (url == std::string::npos || lower.compare(url, 4, "url(") != 0) continue;
      const size_t end = lower.find(')', url);
      if (end == std::string::npos) break;
      const size_t first = lower.find_first_not_of(" \t\r\n'\"", url + 4);
      const size_t last = lower.find_last_not_of(" \t\r\n'\"", end - 1);
      if (first >= end || last < first) continue;
      if (const auto address = ObjectAddress(style.substr(first, last - first + 1))) {
        out += style.substr(from, first - from);
        out += *address;
        from = last + 1;
      }
    }
    out += style.substr(from);
    return out;
  }

  static std::string LowerAscii(std::string_view text) {
    std::string lower(text);
    for (char &c : lower)
      if (c >= 'A' && c <= 'Z') c = static_cast<char>(c + 32);
    return lower;
  }

  /// Characters above 127 as references, except in the names of fields.
  static std::string WithReferences(std::string_view text) {
    std::string out;
    size_t fieldEnd = 0;
    for (size_t at = 0; at < text.size();) {
      if (text[at] == '{' && at >= fieldEnd) {
        const size_t end = text.find_first_of("{}", at + 1);
        if (end != std::string_view::npos && text[end] == '}') fieldEnd = end;
      }
      const size_t start = at;
      const char *next = text.data() + at;
      const char32_t character = NextCharacter(next, text.data() + text.size());
      at = static_cast<size_t>(next - text.data());
      if (character < 128 || character >= InvalidByte || start < fieldEnd) out += text.substr(start, at - start);
      else out += "&#" + std::to_string(static_cast<uint32_t>(character)) + ";";
    }
    return out;
  }

  const TMessageSnapshot &campaign_;
  const TEmbeddedAddresses &embedded_;
  bool ended_ = false;
};

} // namespace

std::string HtmlForSending(const TMessageSnapshot &campaign, const TEmbeddedAddresses &embedded) {
  return TSendingRewriter(campaign, embedded).Rewrite();
}

std::string CalcEmbedFileID(std::string_view address, std::string_view hostName) {
  // The last two labels of the machine's name.
  size_t dot = hostName.rfind('.');
  if (dot != std::string_view::npos && dot > 0) dot = hostName.rfind('.', dot - 1);
  if (dot != std::string_view::npos) hostName.remove_prefix(dot + 1);
  return MD5DigestToStr(MD5String(LowerText(address))) + "@" + std::string(hostName);
}
