#include "message/EditorLinks.h"
#include "base/Paths.h"
#include "message/HtmlParser.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <unordered_map>

namespace {

std::vector<std::string_view> AddressAttributes(const THTMLITEM &item) {
  if (item.Kind != HtmlItemKind::OpeningTag) return {};
  switch (item.Tag) {
  case HtmlTag::BODY:
  case HtmlTag::TABLE:
  case HtmlTag::TD: return {"background"};
  case HtmlTag::LINK: return {"href", "src"};
  case HtmlTag::A:
  case HtmlTag::AREA: return {"href"};
  case HtmlTag::IMG: return {"longdesc", "src", "usemap"};
  case HtmlTag::FORM: return {"action"};
  case HtmlTag::INPUT: return {"src", "usemap"};
  case HtmlTag::SCRIPT:
  case HtmlTag::EMBED:
  case HtmlTag::BGSOUND: return {"src"};
  case HtmlTag::PARAM:
    for (std::string_view name : {"filename", "movie", "src"})
      if (EqualNoCase(item.StringbyName("name"), name)) return {"value"};
    return {};
  default: return {};
  }
}

} // namespace

std::string CorrectEditorLinks(std::string_view html, const std::string &campaignFolder,
                               const std::vector<std::string> &known) {
  std::unordered_map<std::string, std::string> byCopy;
  for (const auto &address : known) byCopy.emplace(GetFileName(address), address);
  return THTMLPARSER::Rewrite(html, [&](THTMLITEM &item) {
    for (std::string_view attribute : AddressAttributes(item)) {
      std::string address(item.StringbyName(attribute));
      if (address.empty()) continue;
      if (IsUrlFromCache(address, campaignFolder)) {
        const auto original = byCopy.find(FileNameOf(address));
        if (original != byCopy.end()) item.ChangeParam(attribute, CorrectAmpersands(original->second));
      } else if (IsUrlFromIncluded(address, campaignFolder)) {
        item.ChangeParam(attribute, FileUrl(address));
      }
    }
  });
}
