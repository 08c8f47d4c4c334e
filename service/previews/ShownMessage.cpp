#include "service/previews/ShownMessage.h"
#include "engine/scoring/mime/BlockMsg.h"
#include "message/HtmlReferences.h"
#include "service/previews/LockedProgram.h"
#include "shared/Charsets.h"
#include "shared/Html.h"
#include "shared/Strings.h"

namespace {

constexpr int mostPictures = 200;
constexpr std::string_view marksUtf8 = "\xEF\xBB\xBF"; // above what the page says itself

/// Mail programs run no scripts and open nothing by themselves.
constexpr std::string_view policy = "<meta http-equiv=\"Content-Security-Policy\" content=\"default-src 'none'; "
                                    "img-src file: data:; style-src 'unsafe-inline'\">";

std::string TextOf(TBlockPart &part) {
  const int codePage = GetCodepageFromCharset(part.Charset.Name.View());
  return DecodeText(part.DecodeContent().View(), codePage < 0 ? WindowsCodePage : codePage);
}

/// Behind the document type, without which the page would be shown in another way.
std::string WithPolicy(const std::string &html) {
  size_t at = html.find_first_not_of(" \t\r\n");
  const bool hasType = at != std::string::npos && BeginsNoCase(std::string_view(html).substr(at), "<!doctype");
  const size_t end = hasType ? html.find('>', at) : std::string::npos;
  at = end == std::string::npos ? 0 : end + 1;
  return html.substr(0, at) + std::string(policy) + html.substr(at);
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
  std::map<std::string, std::string> names;
  const auto keep = [&](const std::string &address, const std::optional<std::string> &picture) -> std::string {
    if (!picture || pictures_.size() >= mostPictures) return names[address] = "missing";
    const std::string name = "picture" + std::to_string(pictures_.size());
    pictures_[name] = *picture;
    return names[address] = name;
  };
  page_ = WithPolicy(ChangeAddressesOf(
      TextOf(*message.HtmlPart), [&](std::string_view text, AddressPlace place) -> std::optional<std::string> {
        const std::string address = Trim(text);
        if (IsLink(place) || BeginsNoCase(address, "data:")) return std::nullopt;
        if (const auto known = names.find(address); known != names.end()) return known->second;
        if (BeginsNoCase(address, "cid:")) {
          for (TBlockPart *part : message.Parts)
            if (part->ContentId.View() == std::string_view(address).substr(4))
              return keep(address, part->DecodeContent().Str());
          return keep(address, std::nullopt);
        }
        const bool isWeb = BeginsNoCase(address, "http://") || BeginsNoCase(address, "https://");
        return keep(address, isWeb && pictures_.size() < mostPictures ? fetch(address) : std::nullopt);
      }));
}

void TShownMessage::WriteMail(const TLockedFolder &folder) const { folder.Write("message.eml", mail_); }

void TShownMessage::WritePage(const TLockedFolder &folder) const {
  folder.Write("page.html", std::string(marksUtf8) + page_);
  for (const auto &[name, picture] : pictures_) folder.Write(name, picture);
}
