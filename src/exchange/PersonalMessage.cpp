#include "exchange/PersonalMessage.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "engine/blocks/Md5.h"
#include "exchange/ObjectNames.h"
#include "message/Base64File.h"
#include "message/HtmlReferences.h"
#include "message/MessagePolicy.h"
#include "message/MsgBuilder.h"
#include "message/QuotedPrintable.h"
#include "message/Template.h"
#include "session/Session.h"
#include "shared/FileTrees.h"
#include "shared/Html.h"
#include "shared/Programs.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"

namespace {

/// No mail program runs scripts or fills frames, and neither may a page that is opened from disk.
const std::string Head = "<meta charset=\"UTF-8\"><meta http-equiv=\"Content-Security-Policy\" content=\"" +
                         std::string(PolicyOfMessage) + "\">";

std::string PageOfText(std::string_view text) {
  return "<!DOCTYPE html><html><body style=\"font-family:monospace;white-space:pre-wrap\">" + HtmlToText(text) +
         "</body></html>";
}

} // namespace

TPersonalMessage::TPersonalMessage(TSession &session, const TRow &row, BuildPurpose purpose) {
  emit session.Campaign.FlushEdits();
  message_ = session.Snapshot(purpose);
  if (!row) return;
  std::vector<std::string_view> fields;
  row.GetFields(fields);
  fields_.assign(fields.begin(), fields.end());
  row_ = static_cast<int>(session.Campaign.Recipients.IndexOf(row)) + 1;
}

/// A program that shows the mail may offer to unsubscribe, and a picture of the service may have come with a page that was
/// a mail itself: both would tell the service of somebody who did nothing.
TMessageSnapshot TPersonalMessage::Unfollowed() const {
  TMessageSnapshot message = message_;
  message.Tracking.Active = false;
  message.Links = {};
  const std::string &service = message.Tracking.HitUrl;
  if (!service.empty())
    message.Html = ChangeAddressesOf(message.Html, [&](std::string_view address, AddressPlace place) {
      const bool counts = !IsLink(place) && BeginsNoCase(address, service);
      return counts ? std::optional<std::string>("about:blank") : std::nullopt;
    });
  return message;
}

namespace {

/// What of a message a recipient's fields are put into.
struct TFilled {
  TFilled(const std::vector<std::string> &values, int row)
      : fields(values.begin(), values.end()), recipient{fields, row} {}
  std::vector<std::string_view> fields;
  TRecipient recipient;
};

} // namespace

std::string TPersonalMessage::Fill(const std::string &address) const {
  if (row_ < 0) return address;
  TTemplateContext context(message_);
  const TFilled filled(fields_, row_);
  return TTemplate(address, context, TextForm::Plain).Render(&filled.recipient);
}

std::string TPersonalMessage::Build(TMessageSnapshot message, bool html) const {
  TMsgBuilder::TOptions options;
  options.Html = html;
  const TFilled filled(fields_, row_);
  return TMsgBuilder(std::move(message), options).Text(&filled.recipient);
}

std::string TPersonalMessage::Mail(bool html) const { return Build(Unfollowed(), html); }

std::string TPersonalMessage::Source(bool html) const { return Build(message_, html); }

std::string TPersonalMessage::Text() const {
  TMsgBuilder::TOptions options;
  options.Html = false;
  TMessageSnapshot message = Unfollowed();
  message.Attachments.clear();
  const TFilled filled(fields_, row_);
  return TMsgBuilder(std::move(message), options).BodyText(TextForm::Plain, &filled.recipient);
}

TPersonalMessage::TPage TPersonalMessage::Page(const std::string &pictures, bool html) const {
  if (!html || !HasHtml()) return {WithHead(PageOfText(Text()), Head), {}};
  TMessageSnapshot message = Unfollowed();
  message.Attachments.clear();
  message.NewContentIds = true; // so that the page names each object by its part
  // Outside pictures that the campaign has a copy of come along: an archive may load nothing, and servers count who does.
  message.EmbeddedObjects = message.Objects;
  const TFilled filled(fields_, row_);
  const TMsgBuilder builder(std::move(message));

  TPage page;
  TObjectNames names;
  std::map<std::string, std::string, std::less<>> addresses;
  for (const TMsgBuilder::TObject &object : builder.Objects()) {
    page.Pictures.push_back({names.NameOf(object.Address, object.File), object.File});
    addresses[object.Reference] = pictures + HTTPEncode(page.Pictures.back().Name);
  }
  const std::string source = builder.BodyText(TextForm::Html, &filled.recipient);
  page.Html = WithHead(ChangeAddressesOf(source,
                                         [&](std::string_view address, AddressPlace place) {
                                           const auto found = addresses.find(address);
                                           if (found != addresses.end())
                                             return std::optional(AddressAt(place, found->second, true));
                                           // A file of this machine that didn't travel: nobody else sees it either.
                                           const bool isMissing =
                                               !IsLink(place) && KindOfReference(address) == ReferenceKind::LocalFile;
                                           return isMissing ? std::optional<std::string>("about:blank") : std::nullopt;
                                         }),
                       Head);
  return page;
}

std::string TPersonalMessage::SavePage(const std::string &folder, const std::string &name, bool html) const {
  const std::string files = folder + name + "_files/", path = folder + name + ".html";
  Page(FolderInPage(files), html).Save(path, files);
  return path;
}

std::string TPersonalMessage::WebArchive() const {
  const TPage page = Page("cid:");
  const std::string boundary = "----=_Page_" + MD5DigestToStr(MD5String(page.Html));
  const std::string next = "\r\n--" + boundary;
  std::string archive = "MIME-Version: 1.0\r\nContent-Type: multipart/related; type=\"text/html\"; boundary=\"" +
                        boundary + "\"\r\n" + next + "\r\nContent-Type: text/html; charset=\"UTF-8\"\r\n" +
                        "Content-Transfer-Encoding: quoted-printable\r\n\r\n" + QuotedPrintable(page.Html);
  for (const TPage::TPicture &picture : page.Pictures) {
    const std::string name = HTTPEncode(picture.Name);
    archive += next + "\r\nContent-Type: " + NewExtToMimeType(ExtensionOf(picture.Name)) +
               "\r\nContent-Transfer-Encoding: base64\r\nContent-ID: <" + name + ">\r\n\r\n";
    Base64OfFile(picture.File, [&](std::string_view lines) { archive += lines; });
  }
  return archive + next + "--\r\n";
}
