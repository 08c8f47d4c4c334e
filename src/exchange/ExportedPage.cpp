/*
 * Rewrites the message's HTML in one pass, in which Address decides what becomes of each address
 * and collects the files to put beside the page. The result is encoded in the project's charset,
 * with a meta tag added when the page names none. When that charset can't hold the text, a copy of
 * the message set to UTF-8 is exported instead.
 */
#include "exchange/ExportedPage.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "exchange/ObjectNames.h"
#include "message/HtmlParser.h"
#include "message/LocalAddresses.h"
#include "shared/Charsets.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"

namespace {

class TExport {
public:
  TExport(const TMessageContent &content, const std::string &folder) : content_(content), folder_(folder) {}

  TPageFiles Run() {
    const std::string html = THTMLPARSER::Rewrite(PageWithoutNotes(content_.GetSource()), [this](THTMLITEM &item) {
      if (item.Opens(HtmlTag::META)) namesCharset_ |= PosFromNoCase("charset=", item.Source) != std::string_view::npos;
      ChangeAddresses(item, [this](std::string_view address, AddressPlace place) { return Address(address, place); });
    });
    const std::string &charset = content_.GetProjectCharset();
    page_.Html = EncodeText(namesCharset_ ? html : WithHead(html, "<meta charset=\"" + charset + "\">"),
                            GetCodepageFromCharset(charset));
    return std::move(page_);
  }

private:
  std::optional<std::string> Address(std::string_view written, AddressPlace place) {
    const std::string address(written);
    std::string file;
    if (const auto path = PathOfReference(address)) {
      file = FindWhateverCase(*path);
      // The address is still replaced below when the file is cleared or missing, so no path of
      // this machine stays in the page.
      if (!IsInside(file, content_.CampaignFolder + "Html/")) file.clear(); // no part of the message, as the list isn't
    } else {
      // Returning nothing leaves the address as written.
      if (IsLink(place) || !content_.ObjList().contains(address)) return {};
      file = content_.CacheFile(address);
      if (!FileExists(file)) return {};
    }
    const std::string name = names_.NameOf(address, file);
    // A picture used twice is listed once, since the second insert of its name fails.
    if (FileExists(file) && taken_.insert(name).second) page_.Pictures.push_back({name, file});
    return AddressAt(place, folder_ + HTTPEncode(name), true);
  }

  const TMessageContent &content_;
  const std::string &folder_;
  TPageFiles page_;
  TObjectNames names_;
  std::set<std::string> taken_;
  bool namesCharset_ = false;
};

} // namespace

TPageFiles ExportedPage(const TMessageContent &content, const std::string &folder) {
  bool isLost = false;
  // A trial whose result is dropped: only isLost matters.
  EncodeText(content.GetSource(), GetCodepageFromCharset(content.GetProjectCharset()), &isLost);
  if (!isLost) return TExport(content, folder).Run();
  TMessageContent unicode = content;
  // Cleared before the charset is set, so that the copy's change isn't reported as one of the
  // campaign's.
  unicode.OnChange = nullptr;
  unicode.SetProjectCharset("UTF-8"); // the page names it then
  return TExport(unicode, folder).Run();
}
