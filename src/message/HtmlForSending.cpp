#include "message/HtmlForSending.h"
#include "base/Utf8.h"
#include "engine/blocks/Md5.h"
#include "message/HtmlCharacters.h"
#include "message/HtmlParser.h"
#include "message/HtmlReferences.h"
#include "message/HtmlTokens.h"
#include "message/LinkPlaces.h"
#include "message/LocalAddresses.h"
#include "message/MergeFields.h"
#include "message/PhysicalUrl.h"
#include "message/Template.h"
#include "message/TrackingUrls.h"
#include "shared/Charsets.h"
#include "shared/Html.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <map>
#include <optional>
#include <utility>

namespace {

/// Newsletters stand in a column in the middle: finds the first one.
class TColumn {
public:
  int Width = 0; // in pixels; none in a page that fills the window

  void Look(const THTMLITEM &item) {
    if (Width || item.Kind != HtmlItemKind::OpeningTag) return;
    const std::string style = Replace(LowerText(item.StringbyName("style")), " ", "");
    const bool isTable = item.Tag == HtmlTag::TABLE, hasAlign = EqualNoCase(item.StringbyName("align"), "center"),
               hasMargins = style.find("margin:0auto") != style.npos || style.find("margin-left:auto") != style.npos ||
                            style.find("margin:auto") != style.npos;
    if (hasMargins || (isTable && (hasAlign || isAroundCentred_))) {
      constexpr int narrowest = 300, widest = 900;
      int width = isTable ? PixelsOf(item.StringbyName("width")) : 0;
      for (const std::string &rule : ParseTokens(style, ";"))
        if (rule.starts_with("max-width:") || (rule.starts_with("width:") && !width))
          width = PixelsOf(std::string_view(rule).substr(rule.find(':') + 1));
      if (width >= narrowest && width <= widest) Width = width;
    }
    isAroundCentred_ = !isTable && (hasAlign || item.Tag == HtmlTag::CENTER);
  }

private:
  static int PixelsOf(std::string_view size) {
    const size_t digits = std::min(size.find_first_not_of("0123456789"), size.size());
    const bool isPixels = digits == size.size() || size.substr(digits) == "px";
    return isPixels ? int(std::min<int64_t>(converttoint(size.substr(0, digits)), INT16_MAX)) : 0;
  }
  bool isAroundCentred_ = false; // the element before
};

/// The rule of that name in a style, with its name; empty without it.
std::string RuleIn(std::string_view style, std::string_view name) {
  for (const std::string &rule : ParseTokens(Replace(style, "&quot;", "'"), ";"))
    if (const size_t colon = rule.find(':'); colon != rule.npos && EqualNoCase(TrimView(rule.substr(0, colon)), name))
      return Trim(rule);
  return "";
}

/// For what follows the text of a page: the family and size in which most of it is written, and a place below its pictures.
std::string LookBelow(std::string_view html) {
  struct TOpen {
    std::string Name, Family, Size;
  };
  constexpr size_t deepest = 300; // no page nests deeper on purpose
  std::vector<TOpen> open{{}};
  std::map<std::string, std::ptrdiff_t> letters;
  bool hasFloating = false;
  for (const THtmlToken &token : HtmlTokens(html)) {
    const std::string_view source = html.substr(token.From, token.To - token.From);
    if (token.Kind == HtmlTokenKind::Text)
      letters[open.back().Family + open.back().Size] +=
          std::ranges::count_if(source, [](char c) { return c < 0 || c > '@'; });
    if (token.Kind == HtmlTokenKind::OpeningTag && open.size() < deepest) {
      TOpen element = open.back();
      element.Name = token.Name;
      for (const THtmlAttribute &attribute : HtmlAttributes(source)) {
        const std::string_view value = source.substr(attribute.ValueFrom, attribute.ValueTo - attribute.ValueFrom);
        const std::string family = attribute.Name == "face"    ? "font-family:" + std::string(value)
                                   : attribute.Name == "style" ? RuleIn(value, "font-family")
                                                               : "";
        if (!family.empty()) element.Family = family + ";";
        hasFloating |= attribute.Name == "align" && IsOneOf(token.Name, {"img", "table"}) &&
                       IsOneOf(LowerText(value), {"left", "right"});
        if (attribute.Name != "style") continue;
        hasFloating |= !RuleIn(value, "float").empty();
        if (const std::string size = RuleIn(value, "font-size"); size.ends_with("px") || size.ends_with("pt"))
          element.Size = size + ";";
      }
      if (!IsOneOf(token.Name, {"br", "img", "hr", "input", "meta", "link", "col"})) open.push_back(std::move(element));
    }
    const auto begin = std::ranges::find(open.rbegin(), open.rend(), token.Name, &TOpen::Name);
    if (token.Kind == HtmlTokenKind::ClosingTag && begin != open.rend()) open.erase(begin.base() - 1, open.end());
  }
  const auto most = std::ranges::max_element(letters, {}, &std::pair<const std::string, std::ptrdiff_t>::second);
  return (hasFloating ? "clear:both;" : "") + (most == letters.end() ? "" : Replace(most->first, "\"", "'"));
}

/// "href={Page}" of pages that were made as short as they can be: without quotes a value with a blank would end there.
void QuoteFields(THTMLITEM &item) {
  for (const TTAGPARAM &param : item.Params()) {
    const std::string_view written = item.Source.substr(param.From, param.Length);
    const bool hasFields = written.find('{') != written.npos && written.rfind('}') != written.npos &&
                           written.rfind('}') > written.rfind('{');
    if (hasFields && written[0] != '"' && written[0] != '\'') item.ChangeParam(param, written);
  }
}

class TSendingRewriter {
public:
  TSendingRewriter(const TMessageSnapshot &campaign, const TEmbeddedAddresses &embedded)
      : campaign_(campaign), embedded_(embedded) {}

  std::string Rewrite() {
    std::string html = THTMLPARSER::Rewrite(PageWithoutNotes(campaign_.Html), [this](THTMLITEM &item) { Item(item); });
    if (!ended_) html += EndOfBody() + "</HTML>";
    return html;
  }

private:
  void Item(THTMLITEM &item) {
    if (item.Tag == HtmlTag::SBVAR) return item.Replace("");
    column_.Look(item);
    if (item.Tag == HtmlTag::TITLE) isTitle_ = item.Kind == HtmlItemKind::OpeningTag;
    if (isTitle_ && item.Kind == HtmlItemKind::Text) // one that never ends holds the whole page
      return item.Replace(std::exchange(hasTitle_, true) ? "" : Title());
    if (item.Kind == HtmlItemKind::ClosingTag && (item.Tag == HtmlTag::BODY || item.Tag == HtmlTag::HTML)) {
      if (!ended_) item.InsertBefore(EndOfBody());
      ended_ = true;
    } else if (item.Kind == HtmlItemKind::Text && campaign_.EncodeMoreThan127) {
      item.Replace(WithReferences(item.Source));
    } else {
      QuoteFields(item);
      ChangeAddresses(item, [this](std::string_view address, AddressPlace place) { return Address(address, place); });
      if (item.Opens(HtmlTag::BODY) && campaign_.WebCopy) item.InsertAfter(campaign_.WebCopy->Html);
      const bool forBrowser =
          campaign_.Purpose == BuildPurpose::BrowserPreview || campaign_.Purpose == BuildPurpose::HeatPicture;
      if (item.Opens(HtmlTag::HEAD) && forBrowser)
        item.Replace("<HEAD><META content=\"text/html; charset=" + campaign_.Charset + "\" http-equiv=Content-Type>");
    }
  }

  /// Design doesn't show that of the page, which may be left of the letter from which this one was made. The subject has its
  /// fields here, too, but for texts for some people, which are HTML.
  std::string Title() const {
    for (const auto &[name, value] : campaign_.HeaderLines) {
      if (!EqualNoCase(name, "Subject")) continue;
      std::string title = value;
      for (const std::string_view field : FieldsOf(value))
        if (IsTextForSome(field)) title = Replace(title, "{" + std::string(field) + "}", "");
      constexpr std::string_view leftOver = " ,:;-"; // beside a name
      title.erase(0, title.find_first_not_of(leftOver));
      return HtmlToText(TrimRightChars(title, leftOver));
    }
    return "";
  }

  bool IsTextForSome(std::string_view field) const {
    const auto isIt = [&](const TReference &text) { return EqualNoCase(text.ID(), field); };
    return campaign_.References && std::ranges::any_of(campaign_.References->Items, isIt);
  }

  std::optional<std::string> Address(std::string_view address, AddressPlace place) const {
    if (address[0] == '#') return {};
    const bool isFollowed = IsLink(place); // buttons for Outlook have the address of a link that others see
    const std::string physical = PhysicalUrl(address, campaign_.HtmlBase);
    if (isFollowed && campaign_.Purpose == BuildPurpose::Send && IsMailToUnsubscribe(address))
      return MailOfReader(address, campaign_.Language, LinkSeparator(campaign_));
    if (isFollowed && campaign_.Purpose == BuildPurpose::Send && campaign_.Tracking.Active) {
      if (const auto *link = TrackedLink(physical)) {
        if (!campaign_.Tracking.Suspended) return Tracked(physical, link->LinkId, link->Unsubscribe);
        const bool isOfService = link->Unsubscribe && campaign_.Tracking.UsbKind != UnsubscribeKind::Own;
        if (isOfService || IsSameLink(TrimRightChars(physical, "/"), UnsubscribePlaceholder))
          return UnsubscribeByMail();
      }
    }
    if (const auto part = embedded_.find(physical); !IsLink(place) && part != embedded_.end()) return part->second;
    if (physical == address) return {};
    return AddressAt(place, physical, campaign_.CorrectLinkSeparator);
  }

  const TTrackedLink *TrackedLink(std::string_view address) const {
    const TTrackedLink *link = campaign_.Links.Find(address);
    if (!link && address.ends_with('/')) link = campaign_.Links.Find(address.substr(0, address.size() - 1));
    return link && link->Tracked ? link : nullptr;
  }

  std::string Tracked(std::string_view address, int32_t linkId, bool unsubscribe) const {
    return GetTRKURL(campaign_, address, linkId, true, unsubscribe);
  }

  std::string UnsubscribeByMail() const {
    return MailOfReader("mailto:" + campaign_.Tracking.UsbAdmin +
                            "?subject=" + HTTPEncode(LocOfPages(campaign_.Language, "qsUSBMailtoSubject"), true),
                        campaign_.Language, LinkSeparator(campaign_));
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
    if (campaign_.Signature)
      text += InColumn(WithEmbedded(WithWayOut(campaign_.Signature->Html, campaign_), embedded_)) + "\r\n";
    return text;
  }

  /// Below the text that it belongs to and below pictures beside that, in its letters, and not at the edge of a telephone.
  std::string InColumn(std::string signature) const {
    if (TrimView(signature).empty()) return signature;
    const std::string look = LookBelow(campaign_.Html);
    if (!look.empty()) signature = "<div style=\"" + look + "\">" + signature + "</div>";
    if (!column_.Width) return signature;
    const std::string width = std::to_string(column_.Width);
    return "<table role=\"presentation\" align=\"center\" width=\"" + width +
           "\" cellpadding=\"0\" cellspacing=\"0\" border=\"0\" style=\"width:100%;max-width:" + width +
           "px;margin:0 auto\"><tr><td align=\"left\" style=\"padding:0 20px\">" + signature + "</td></tr></table>";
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
  TColumn column_;
  bool ended_ = false, isTitle_ = false, hasTitle_ = false;
};

} // namespace

std::string HtmlForSending(const TMessageSnapshot &campaign, const TEmbeddedAddresses &embedded) {
  return TSendingRewriter(campaign, embedded).Rewrite();
}

std::string WithEmbedded(std::string_view html, const TEmbeddedAddresses &embedded) {
  const auto change = [&](std::string_view address, AddressPlace place) -> std::optional<std::string> {
    const auto part = IsLink(place) ? embedded.end() : embedded.find(address);
    return part == embedded.end() ? std::nullopt : std::optional(part->second);
  };
  return THTMLPARSER::Rewrite(html, [&](THTMLITEM &item) {
    QuoteFields(item);
    ChangeAddresses(item, change);
  });
}

std::string CalcEmbedFileID(std::string_view address, std::string_view hostName) {
  // The last two labels of the machine's name.
  size_t dot = hostName.rfind('.');
  if (dot != std::string_view::npos && dot > 0) dot = hostName.rfind('.', dot - 1);
  if (dot != std::string_view::npos) hostName.remove_prefix(dot + 1);
  return MD5DigestToStr(MD5String(address)) + "@" + std::string(hostName);
}
