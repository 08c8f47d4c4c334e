/*
 * Makes a page from a mail that programs can show from a folder without the Internet. The
 * constructor parses the mail, collects its pictures, attached or fetched, and replaces their
 * addresses by file names. WritePage later puts the page and the pictures under these names into a
 * locked folder, and WriteMail the mail as it came. All fetching is done in the constructor, so
 * writing for several programs asks no server again.
 */
#include "service/previews/ShownMessage.h"
#include "engine/blocks/BlockDecode.h"
#include "engine/scoring/mime/BlockMsg.h"
#include "message/HtmlReferences.h"
#include "message/HtmlTokens.h"
#include "service/previews/LockedProgram.h"
#include "shared/Charsets.h"
#include "shared/Html.h"
#include "shared/Strings.h"
#include <fmt/format.h>

namespace {

constexpr int mostPictures = 200;
constexpr std::string_view marksUtf8 = "\xEF\xBB\xBF"; // above what the page says itself

/// Mail programs run no scripts and open nothing by themselves.
constexpr std::string_view policy = "<meta http-equiv=\"Content-Security-Policy\" content=\"default-src 'none'; "
                                    "img-src file: data:; style-src 'unsafe-inline'\">";

std::string TextOf(TBlockPart &part) {
  // A negative code page means that the charset isn't known; the text is then read as
  // WindowsCodePage.
  const int codePage = GetCodepageFromCharset(part.Charset.Name.View());
  return DecodeText(part.DecodeContent().View(), codePage < 0 ? WindowsCodePage : codePage);
}

/// Behind the document type, without which the page would be shown in another way.
std::string WithPolicy(const std::string &html) {
  size_t at = html.find_first_not_of(" \t\r\n");
  const bool hasType = at != std::string::npos && BeginsNoCase(std::string_view(html).substr(at), "<!doctype");
  const size_t end = hasType ? html.find('>', at) : std::string::npos;
  // In "<!DOCTYPE html><html>" the type ends at index 14, so the policy goes in at 15. Without a
  // type, or if it is never closed, it goes to the very front.
  at = end == std::string::npos ? 0 : end + 1;
  return html.substr(0, at) + std::string(policy) + html.substr(at);
}

std::pair<int32_t, int32_t> SizeOf(const std::string &picture) {
  constexpr size_t start = 1 << 16; // photos begin with what the camera has to say
  std::string text;
  // The functions that find the size take Base64, so the beginning of the file is encoded for
  // them. PNG is tried first, then JPEG; a size that isn't positive makes WithHeights leave the
  // tag alone.
  StrBase64(picture.substr(0, start), false, Base64Chars, '=', text);
  std::pair<int32_t, int32_t> size;
  if (!Base64PngSize(text, size.first, size.second)) Base64JpegSize(text, size.first, size.second);
  return size;
}

/// For programs that take the height of a picture without one from its file, however narrow it is shown.
std::string WithHeights(const std::string &html, const std::map<std::string, std::string> &pictures) {
  std::string page;
  // How far `html` has been copied. The views below point into `html`, so it stays unchanged and
  // the result grows in `page`.
  size_t copied = 0;
  for (const THtmlToken &token : HtmlTokens(html)) {
    if (token.Kind != HtmlTokenKind::OpeningTag || token.Name != "img") continue;
    const std::string_view tag = std::string_view(html).substr(token.From, token.To - token.From);
    std::map<std::string_view, std::string_view> values;
    const std::vector<THtmlAttribute> attributes = HtmlAttributes(tag);
    for (const THtmlAttribute &a : attributes) values[a.Name] = tag.substr(a.ValueFrom, a.ValueTo - a.ValueFrom);
    // Found by the new file name, so the addresses must have been replaced before. A picture that
    // is "missing" isn't in the map, and its tag stays as it is.
    const auto picture = pictures.find(std::string(values["src"]));
    const int64_t width = converttoint(values["width"]);
    if (picture == pictures.end() || width <= 0 || values["width"].ends_with('%') || !values["height"].empty())
      continue;
    const auto [fileWidth, fileHeight] = SizeOf(picture->second);
    if (fileWidth <= 0 || fileHeight <= 0) continue;
    constexpr size_t behindName = 4; // "<img"
    page += html.substr(copied, token.From + behindName - copied) +
            fmt::format(" height=\"{}\"", width * fileHeight / fileWidth);
    copied = token.From + behindName;
  }
  return page + html.substr(copied);
}

} // namespace

TShownMessage::TShownMessage(std::string mail, const TFetchPicture &fetch) : mail_(std::move(mail)) {
  std::string parsed = mail_; // the parser writes into it
  TMimeProfile profile = ScoringMail;
  profile.ConvertCharsets = false;
  TBlockMsg message(profile);
  message.Parse(parsed);
  if (!message.HtmlPart) {
    page_ = "<pre style=\"white-space:pre-wrap\">" + (message.TextPart ? HtmlToText(TextOf(*message.TextPart)) : "") +
            "</pre>";
    return;
  }
  // From address to file name. A picture used twice is kept once, and an address that failed isn't
  // asked again.
  std::map<std::string, std::string> names;
  const auto keep = [&](const std::string &address, const std::optional<std::string> &picture) -> std::string {
    if (!picture || pictures_.size() >= mostPictures) return names[address] = "missing";
    // Names go from picture0 to picture199. They come from the count and not from the mail, so a
    // sender can't choose the name of a file.
    const std::string name = "picture" + std::to_string(pictures_.size());
    pictures_[name] = *picture;
    return names[address] = name;
  };
  page_ = WithPolicy(ChangeAddressesOf(
      TextOf(*message.HtmlPart), [&](std::string_view text, AddressPlace place) -> std::optional<std::string> {
        const std::string address = Trim(text);
        // Links stay, as nothing is loaded for them, and so do pictures that the page carries
        // within itself.
        if (IsLink(place) || BeginsNoCase(address, "data:")) return std::nullopt;
        if (const auto known = names.find(address); known != names.end()) return known->second;
        if (BeginsNoCase(address, "cid:")) {
          // The part is found by its content id, which is what follows the four characters "cid:".
          for (TBlockPart *part : message.Parts)
            if (part->ContentId.View() == std::string_view(address).substr(4))
              return keep(address, part->DecodeContent().Str());
          return keep(address, std::nullopt);
        }
        const bool isWeb = BeginsNoCase(address, "http://") || BeginsNoCase(address, "https://");
        // The limit is tested before fetching, so a full message causes no more requests.
        // Addresses of other kinds, such as relative ones, become "missing".
        return keep(address, isWeb && pictures_.size() < mostPictures ? fetch(address) : std::nullopt);
      }));
}

void TShownMessage::WriteMail(const TLockedFolder &folder) const { folder.Write("message.eml", mail_); }

void TShownMessage::WritePage(const TLockedFolder &folder, bool withHeights) const {
  // Heights are added to a copy, so one program can get them and the next the page without them.
  folder.Write("page.html", std::string(marksUtf8) + (withHeights ? WithHeights(page_, pictures_) : page_));
  for (const auto &[name, picture] : pictures_) folder.Write(name, picture);
}
