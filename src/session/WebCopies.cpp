/*
 * Builds the line that links to a campaign's web copy and keeps the list of copies in step with
 * its XML file. GetContent joins the pieces of a copy with the link, once as HTML and once as
 * plain text, and the link's folder comes from WebCopyFolder. The list has two base classes: the
 * shared one decides when to read, write and merge, while the XML one reaches the items through
 * Publish, which knows only `items_`. Ids are compared without regard to letter case.
 */
#include "session/WebCopies.h"
#include "campaign/CampaignPreferences.h"
#include "session/CampaignIds.h"
#include "session/WebCopyLink.h"
#include "shared/Dates.h"
#include "shared/Html.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <utility>

namespace {

constexpr const char *DefaultName = "qsWebCopyDefaultName", *DefaultText = "qsWebCopyDefault";

/// 0 to 6, where HTML counts from 1.
int SizeIndex(int points) {
  // Finds the nearest size, the smaller one on a tie: 13 points lie between 12 and 14 and give
  // index 2, 17 lie nearer to 18 and give 4. From 36 up it is the last index. Below 8 it is 0;
  // std::max is needed there because 3 points, nearer to 0 than to 8, would give -1.
  constexpr int sizes[] = {8, 10, 12, 14, 18, 24, 36};
  constexpr int last = static_cast<int>(std::size(sizes)) - 1;
  const int above = static_cast<int>(std::upper_bound(std::begin(sizes), std::end(sizes), points) - std::begin(sizes));
  if (above > last) return last;
  const int below = above == 0 ? 0 : sizes[above - 1];
  return std::max(0, sizes[above] - points < points - below ? above : above - 1);
}

} // namespace

void TWebCopyTextItem::Publish(TXmlProperties &properties) {
  // Serves reading and writing alike: `stored` goes in with quotes and may come back with the
  // file's value.
  std::string stored = "\"" + Text + "\"";
  properties.Text("Text", stored);
  // Only the outer pair is removed, and a value without it is taken whole. The size check keeps a
  // single quote from counting as both ends.
  const bool isQuoted = stored.size() > 1 && stored.starts_with('"') && stored.ends_with('"');
  Text = isQuoted ? stored.substr(1, stored.size() - 2) : stored; // the text may have quotes of its own
  properties.Text("FontName", FontName);
  properties.Color("FontColor", FontColor);
  // The words follow the bits 1, 2, 4 and 8.
  properties.Set("FontStyle", FontStyle, {"fsBold", "fsItalic", "fsUnderline", "fsStrikeOut"});
  properties.Integer("FontSize", FontSize);
}

std::string TWebCopyTextItem::Html() const {
  // Without text there is no empty Font element in the message.
  if (Text.empty()) return "";
  std::string html = "<Font face=\"" + HtmlToText(FontName) + "\" size=" + std::to_string(SizeIndex(FontSize) + 1) +
                     " color=" + ColorToHtml(FontColor) + ">";
  std::string end = "</Font>";
  for (const auto &[style, tag] : {std::pair(Bold, "B"), {Underline, "U"}, {Italic, "I"}}) {
    if (!(FontStyle & style)) continue;
    html += std::string("<") + tag + ">";
    end = std::string("</") + tag + ">" + end;
  }
  return html + HtmlToText(Text) + end;
}

void TWebCopyInfos::Publish(TXmlProperties &properties) {
  properties.Text("ID", ID);
  properties.Text("Name", Name);
  properties.Text("FTPNickName", FTPNickName);
  properties.Enum("PageType", PageType, {"wcptASP", "wcptPHP"});
  properties.Object("Before", Before);
  properties.Object("Link", Link);
  properties.Object("After", After);
  properties.Bool("UseAdvanced", UseAdvanced);
}

std::string TWebCopyInfos::GetFTP2WebLink(const TUploadFtpSite &site, std::string_view campaignId,
                                          std::string_view separator) const {
  return WebAddressOf(site) + WebCopyFolder(campaignId) + "/" + TWebCopyCode(PageType).GetPageName() +
         "?n={$webcopydatanum}" + std::string(separator) + "md5={$webcopykey}";
}

TSignatureText TWebCopyInfos::GetContent(const TUploadFtpSite &site, std::string_view campaignId,
                                         std::string_view separator) const {
  // The plain text always gets "&" as separator, since "&amp;" would stand there literally and
  // spoil the address; `separator` is for the HTML alone.
  const std::string before = UseAdvanced ? Before.Text : "", after = UseAdvanced ? After.Text : "";
  return {"\r\n<P align=center>\r\n" + (UseAdvanced ? Before.Html() : "") + "<A href=\"" +
              GetFTP2WebLink(site, campaignId, separator) + "\">" + Link.Html() + "</A>" +
              (UseAdvanced ? After.Html() : "") + "</P>\r\n",
          before + Link.Text + " ( \"" + GetFTP2WebLink(site, campaignId, "&") + "\" )" + after + "\r\n\r\n"};
}

bool TWebCopies::Read(const std::string &file, TItems &items) {
  // Loading fills `items_` through Publish, so the present list is set aside first and put back at
  // the end, when the loaded one goes to `items`.
  TItems own = std::exchange(items_, {});
  const bool isWhole = TXmlClassManager::Load(file, *this, "WebCopies");
  // Campaigns and the merging of lists need an id, so copies stored without one get it here.
  for (TWebCopyInfos &copy : items_)
    if (copy.ID.empty()) copy.ID = NewItemId();
  // Whatever the file holds, the list has the model afterwards, even when the file is missing or
  // was damaged.
  if (!ExistsID(DefaultId)) {
    TWebCopyInfos &copy = items_.emplace_back();
    copy.ID = DefaultId;
    copy.Name = DefaultName;
    copy.Link.Text = DefaultText;
  }
  items = std::exchange(items_, std::move(own));
  return isWhole;
}

void TWebCopies::Write(const std::string &file) { TXmlClassManager::Save(file, *this, "WebCopies", "UTF-8"); }

void TWebCopies::SetFreeKey(TWebCopyInfos &copy, const TItems &) const { copy.ID = NewItemId(); }

bool TWebCopies::Load(const std::string &applicationData) { return Open(applicationData + FileName); }

void TWebCopies::Save(const std::string &applicationData, TAsk *ask) { Store(applicationData + FileName, ask); }

const TWebCopyInfos *TWebCopies::GetItemByID(std::string_view id) const {
  const auto found = std::ranges::find_if(items_, [&](const auto &copy) { return EqualNoCase(copy.ID, id); });
  return found == items_.end() ? nullptr : &*found;
}

std::string TWebCopies::GetItemIDByName(std::string_view name) const {
  const auto found = std::ranges::find_if(items_, [&](const auto &copy) { return EqualNoCase(copy.Name, name); });
  return found == items_.end() ? "" : found->ID;
}

// NoId counts as existing though GetItemByID may find nothing for it, so a true result doesn't
// promise a pointer.
bool TWebCopies::ExistsID(std::string_view id) const { return id == TCampaignPreferences::NoId || GetItemByID(id); }

std::string TWebCopies::AddItem(TWebCopyInfos copy) {
  // Any id that came along is replaced, so a changed duplicate of an existing copy can be passed
  // in and becomes a separate one.
  copy.ID = NewItemId();
  return items_.emplace_back(std::move(copy)).ID;
}

// Does nothing when no copy has that id.
void TWebCopies::Replace(const TWebCopyInfos &copy) {
  for (TWebCopyInfos &item : items_)
    if (EqualNoCase(item.ID, copy.ID)) item = copy;
}

bool TWebCopies::DeleteItemByID(std::string_view id) {
  return std::erase_if(items_, [&](const auto &copy) { return EqualNoCase(copy.ID, id); }) > 0;
}

// The link in the message is built with this name, so files must be put into a folder named by it
// as well. The parts are joined as they come, without leading zeros being added.
std::string WebCopyFolder(std::string_view campaignId) {
  const auto [year, month, day, hour, minute] = DecodeCampaignID(campaignId);
  return year + "-" + month + "-" + day + "_" + hour + "-" + minute;
}
