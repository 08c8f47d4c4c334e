#include "message/PageForAll.h"
#include "message/HtmlReferences.h"
#include "message/HtmlTokens.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <optional>
#include <unordered_map>
#include <vector>

namespace {

std::string ValueOf(std::string_view tag, std::string_view name) {
  for (const THtmlAttribute &attribute : HtmlAttributes(tag))
    if (attribute.Name == name)
      return LowerText(TrimView(tag.substr(attribute.ValueFrom, attribute.ValueTo - attribute.ValueFrom)));
  return "";
}

/// Mail programs read nothing else in the head of a page.
bool IsForMail(std::string_view name, std::string_view tag) {
  if (name == "meta")
    return tag.find("harset") != tag.npos || !IsOneOf(ValueOf(tag, "http-equiv"), {"", "refresh"}) ||
           IsOneOf(ValueOf(tag, "name"), {"viewport", "color-scheme", "supported-color-schemes", "format-detection",
                                          "generator", "x-apple-disable-message-reformatting"});
  const std::string kind = ValueOf(tag, "rel");
  return name != "link" || kind.find("stylesheet") != kind.npos || kind.find("icon") != kind.npos;
}

bool IsLeftOut(std::string_view name, std::string_view tag) {
  if (IsOneOf(name, {"script", "template", "iframe"}) || !IsForMail(name, tag)) return true;
  if (name == "input" && ValueOf(tag, "type") == "hidden") return true;
  for (const THtmlAttribute &attribute : HtmlAttributes(tag))
    if (attribute.Name == "hidden") return true;
  return false;
}

/// As it was written, but for these.
std::string TagForAll(std::string_view name, std::string_view tag) {
  const bool isTyped = name == "input" && !IsOneOf(ValueOf(tag, "type"), {"submit", "button", "reset", "image"});
  std::string out;
  size_t done = 0;
  for (const THtmlAttribute &attribute : HtmlAttributes(tag)) {
    if (!attribute.Name.starts_with("on") && !attribute.Name.starts_with("data-") && attribute.Name != "nonce" &&
        !(isTyped && attribute.Name == "value"))
      continue;
    out += TrimRightChars(tag.substr(done, attribute.From - done), " \t\r\n");
    done = attribute.To;
  }
  return out.append(tag.substr(done));
}

/// For each opening tag the closing one, or itself without one.
std::vector<size_t> Ends(const std::vector<THtmlToken> &tokens) {
  std::vector<size_t> ends(tokens.size());
  std::unordered_map<std::string_view, std::vector<size_t>> open;
  for (size_t i = 0; i < tokens.size(); ++i) {
    ends[i] = i;
    std::vector<size_t> &same = open[tokens[i].Name];
    if (tokens[i].Kind == HtmlTokenKind::OpeningTag) same.push_back(i);
    if (tokens[i].Kind != HtmlTokenKind::ClosingTag || same.empty()) continue;
    ends[same.back()] = i;
    same.pop_back();
  }
  return ends;
}

/// Names that nothing but a login has.
bool IsLogin(std::string_view part) {
  const std::string name = LowerText(part.substr(0, part.find('=')));
  constexpr size_t longId = 16; // "sid=12" is a page
  return IsOneOf(name, {"jsessionid", "phpsessid", "sessionid", "session_id", "cftoken", "_token", "access_token",
                        "auth_token", "authenticity_token", "id_token", "refresh_token"}) ||
         name.starts_with("aspsessionid") || name.find("csrf") != name.npos || name.find("xsrf") != name.npos ||
         (name == "sid" && part.size() > name.size() + longId);
}

} // namespace

std::string AddressWithoutLogin(std::string_view address) {
  const size_t scheme = address.find("://");
  if (!BeginsNoCase(address, "http") || scheme == address.npos) return std::string(address);
  const size_t begin = scheme + 3, path = std::min(address.find_first_of("/?#", begin), address.size());
  std::string_view host = address.substr(begin, path - begin);
  host.remove_prefix(host.rfind('@') + 1); // npos + 1 is 0
  std::string out(address.substr(0, begin));
  out += host;
  for (size_t at = path; at < address.size();) { // with the sign before each part
    const size_t end = std::min(address.find_first_of(";?&#", at + 1), address.size());
    const std::string_view part = address.substr(at, end - at);
    if (at == path || !IsLogin(part.substr(1))) {
      const bool isFirst = part[0] == '&' && out.find('?') == out.npos; // the one before it is gone
      out.append(isFirst ? "?" : part.substr(0, 1)).append(part.substr(1));
    }
    at = end;
  }
  return out;
}

std::string PageForAll(std::string_view html) {
  std::string out;
  const std::vector<THtmlToken> tokens = HtmlTokens(html);
  const std::vector<size_t> ends = Ends(tokens);
  for (size_t i = 0; i < tokens.size(); ++i) {
    const THtmlToken &token = tokens[i];
    const std::string_view text = html.substr(token.From, token.To - token.From);
    if (token.Kind != HtmlTokenKind::OpeningTag) {
      out += text;
    } else if (IsLeftOut(token.Name, text)) {
      const bool isOpen = ends[i] == i && i + 1 < tokens.size() && tokens[i + 1].Kind == HtmlTokenKind::RawText;
      i = isOpen ? i + 1 : ends[i];
    } else {
      out += TagForAll(token.Name, text);
    }
  }
  return ChangeAddressesOf(out, [](std::string_view address, AddressPlace place) -> std::optional<std::string> {
    const std::string forAll = AddressWithoutLogin(address);
    return forAll == address ? std::nullopt : std::optional(AddressAt(place, forAll, true));
  });
}
