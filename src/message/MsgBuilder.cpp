/*
 * Builds a MIME message from a snapshot in two stages. The constructor lays it out once as a list
 * of segments: text that is the same for everybody, headers and bodies held as templates, and
 * files to follow in Base64. Substitute then walks these segments for a recipient, leaves out
 * pictures not meant for that person and writes the rest through TMessageWriter. Relay and routing
 * campaigns get their tags during the layout and hold no templates. Finished messages may hold
 * views into the segments, so the builder must outlive them.
 */
#include "message/MsgBuilder.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "message/Base64File.h"
#include "message/ContentPictures.h"
#include "message/HtmlReferences.h"
#include "message/LinkPlaces.h"
#include "message/LocalAddresses.h"
#include "message/MergeFields.h"
#include "message/MessageWriter.h"
#include "message/ObjectCache.h"
#include "message/PhysicalUrl.h"
#include "message/PictureFormats.h"
#include "message/PlatformText.h"
#include "message/Template.h"
#include "message/TextOfHtml.h"
#include "message/TrackingUrls.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Programs.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <ctime>
#include <filesystem>
#include <random>

namespace {

constexpr std::string_view AnyType = "application/octet-stream";
constexpr std::string_view Pictures = "Html/Included/", Copies = "Html/Cache/", Attachments = "Attached/";
// With two numbers of 22 digits a boundary reaches exactly 70: 11 for "----=_Part_", 22, 1 for
// "_", 22, 1 for ".", 10 for the time and 3 more digits.
constexpr int LongestNumber = 22; // of a boundary, which has at most 70 characters
constexpr std::string_view EightBitEncoding = "Content-Transfer-Encoding: 8bit\r\n\r\n";

std::string Digits(std::mt19937 &random, int count) {
  std::string digits;
  for (int i = 0; i < std::min(count, LongestNumber); ++i) digits += static_cast<char>('0' + random() % 10);
  return digits;
}

/// A charset that nobody knows, perhaps from a damaged file, would make every letter unreadable.
TMessageSnapshot WithKnownCharset(TMessageSnapshot campaign) {
  if (GetCodepageFromCharset(campaign.Charset) < 0) campaign.Charset = "UTF-8";
  return campaign;
}

/// A name that can stand between quotes as it is.
bool IsPlainName(std::string_view name) {
  return std::all_of(name.begin(), name.end(), [](char c) { return c >= ' ' && c <= '~' && c != '"' && c != '\\'; });
}

/// Links on the disk are followed: they may lead anywhere.
bool IsInOneOf(const std::string &path, const std::string &root, std::initializer_list<std::string_view> folders) {
  std::error_code gone; // a folder may be moved at any moment
  const auto real = [&](const std::string &name) { return std::filesystem::weakly_canonical(name, gone).string(); };
  const std::string file = real(path), start = AddEndSlash(real(root));
  // The slash at the end of each folder matters: without it "Html/Included" would also admit a
  // neighbour such as "Html/IncludedOld".
  return std::any_of(folders.begin(), folders.end(),
                     [&](auto folder) { return BeginsNoCase(file, start + std::string(folder)); });
}

/// Mail programs may then unsubscribe without a page; they ask for a secure address.
bool UnsubscribesByPost(const TMessageSnapshot &campaign) {
  const TTrackingInfos &tracking = campaign.Tracking;
  const std::string_view service = tracking.UsbKind == UnsubscribeKind::Service            ? tracking.HitUrl
                                   : tracking.UsbKind == UnsubscribeKind::ServiceConfirmed ? tracking.UsbUrl
                                                                                           : std::string_view();
  // With the person's own page, or with no unsubscribing at all, `service` is empty and the answer
  // is false.
  return BeginsNoCase(service, "https://") && !GetBuildUSBLink(campaign).empty();
}

/// Who gets a message that isn't followed says no by mail: mail programs have a button for it, also where the text has no link.
std::string UnsubscribesByMail(const TMessageSnapshot &campaign) {
  const TTrackingInfos &tracking = campaign.Tracking;
  if (tracking.UsbKind == UnsubscribeKind::None || tracking.UsbAdmin.empty()) return "";
  const std::string mail = MailToUnsubscribe(tracking.UsbAdmin);
  // A header line with a field of the recipient shows that each message has one reader. Only then
  // may the address name that reader; otherwise it stays the same for all.
  const bool isOfReader = std::ranges::any_of( // else one message may serve a hundred people
      campaign.HeaderLines, [&](const auto &line) { return !MergeFieldsOf(line.second, campaign).empty(); });
  if (!isOfReader) return "<" + mail + ">";
  const std::string email =
      std::string("{") + (campaign.Mode == SendMode::Direct ? std::string(1, PathMark) : "") + "email}";
  // Some programs send the subject alone. "r&d@firm.example" in an address
  const std::string ofReader = Replace(MailOfReader(mail, campaign.Language, "&"), "{email}", email);
  // Puts the proof at the end of the subject, which is what stands before "&body=".
  return "<" + Replace(ofReader, "&body=", "%20({$messageproof})&body=") + ">";
}

/// The text version has the link by which the HTML unsubscribes: where it holds that address or the placeholder for one, else
/// at its end.
std::string TextWithUnsubscribeLink(const TMessageSnapshot &campaign) {
  constexpr std::string_view field = "{$List-Unsubscribe}";
  const TTrackingInfos &tracking = campaign.Tracking;
  const TTrackedLink *link = campaign.Links.IsLinkForUSB();
  if (!tracking.Active && campaign.Purpose == BuildPurpose::Send)
    return WithMailsToUnsubscribe(campaign.Text,
                                  [&](const std::string &link) { return MailOfReader(link, campaign.Language, "&"); });
  if (!tracking.Active || !link) return campaign.Text;
  const std::string own = tracking.Suspended ? "mailto:" + tracking.UsbAdmin : std::string(field);
  std::string text = campaign.Text;
  const auto leadsThere = [&](const TLinkPlace &place) { return IsSameLink(place.Address, link->Url); };
  // True when just one link of the HTML leads to that address. Then the same address in the text
  // can only mean that link.
  const bool isAlone =
      tracking.UsbKind != UnsubscribeKind::None && std::ranges::count_if(LinkPlaces(campaign.Html), leadsThere) == 1;
  for (const std::string_view address : {std::string_view(link->Url), UnsubscribePlaceholder}) {
    // An ordinary page is replaced only in its quoted forms, or as an address by ReplaceAddress,
    // and only when `isAlone` holds. The spellings below would also hit it where it is meant as a
    // plain link.
    if (!IsAddressToUnsubscribe(address) && address != UnsubscribePlaceholder) { // others may lead there, too
      const std::string quoted = "\"" + link->Url + "\"";
      if (isAlone) text = ReplaceAddress(Replace(Replace(text, "( " + quoted + " )", own), quoted, own), address, own);
      continue;
    }
    // From the longest spelling to the shortest, so that brackets, quotes and the final slash go
    // together with the address. With the bare "%s" first, the text would keep empty-looking
    // wrappers around the new link.
    for (const char *written : {"( \"%s/\" )", "( \"%s\" )", "\"%s/\"", "\"%s\"", "<%s/>", "<%s>", "%s/", "%s"})
      text = ReplaceNoCase(text, Replace(written, "%s", address), own);
  }
  // The person's own page is still in the text, so readers can find it there and no line is added
  // at the end.
  const bool isOwnPage = tracking.UsbKind == UnsubscribeKind::Own && text.find(link->Url) != std::string::npos;
  if (TrimView(text).empty() || isOwnPage || tracking.UsbKind == UnsubscribeKind::None || text.find(own) != text.npos)
    return text;
  return TrimRightChars(text, "\r\n") + "\r\n\r\n" + UnsubscribeWords(campaign.Language) + ": " + own + "\r\n";
}

} // namespace

// The exception's own text names the whole path, Brief the file's name alone.
EMessageFile::EMessageFile(const char *text, const std::string &path)
    : ETovarelle(LocFormat(text, path)), Path(path), Brief(LocFormat(text, FileNameOf(path))) {}

ELocalAddress::ELocalAddress(std::string_view address, std::string_view where)
    : ETovarelle(LocFormat("qsLocalAddressInMessage", address, where)) {}

// One piece of the layout, in one of four forms: fixed text, a header, a body or a file.
// WriteSegment tests `header` first, then `texts`, and takes anything else as fixed text; the file
// isn't its business but its callers'.
struct TMsgBuilder::TSegment {
  std::string fixed;            // the same in every message
  int header = -1;              // or a header that differs: `fixed` is its name
  std::vector<TTemplate> texts; // its value, or the texts of a body one after the other; `fixed` names their encoding
  TextForm form = TextForm::Plain;
  std::string file;        // or the file that follows
  std::string encodedFile; // once it was needed
  TShownBy shownBy;

  bool IsFixed() const { return header < 0 && texts.empty() && file.empty(); }
};

// The order of the steps counts. Both searches for pictures fill context_.Embedded and objects_,
// from which the page gets its content ids and RelatedMessage its parts. The check for local
// addresses reads the references noted in the context, so it comes last. A missing, foreign or
// local file ends the construction with an exception.
TMsgBuilder::TMsgBuilder(TMessageSnapshot campaign, TOptions options)
    : campaign_(WithKnownCharset(std::move(campaign))), options_(std::move(options)),
      context_(campaign_, options_.KeepHiddenReferences), headerCharset_(campaign_.Charset) {
  headerCharset_.MergeTags = TMergeTags::Of(campaign_, context_.CodePage);
  FindEmbeddedObjects();
  FindContentPictures();
  Header();
  const bool html = options_.Html && campaign_.HasHtml;
  MixedMessage([&] { html ? RelatedMessage() : TextBody(); });
  CheckLocalAddresses();
}

// Stands here because TSegment is complete only in this file, and the unique_ptrs to it need that
// to delete.
TMsgBuilder::~TMsgBuilder() = default;

// Gives the text to which fixed content is appended, so that neighbouring lines share one segment.
// A new one begins after a header, body or file that differs, and when `shownBy_` changes, since a
// segment is shown or left out as a whole.
std::string &TMsgBuilder::Fixed() {
  if (segments_.empty() || !segments_.back()->IsFixed() || segments_.back()->shownBy != shownBy_)
    segments_.emplace_back(std::make_unique<TSegment>())->shownBy = shownBy_;
  return segments_.back()->fixed;
}

/// Begins a new line. Only header lines end themselves, since any of them may be missing from a message.
void TMsgBuilder::Line(std::string_view text) {
  std::string &fixed = Fixed();
  // The break is written ahead of the next line, not behind this one. Thus a Line("") after a body
  // or a file ends whatever came last there.
  if (lineOpen_) fixed += "\r\n";
  fixed += text;
  lineOpen_ = true;
}

void TMsgBuilder::Header() {
  const auto &tracking = campaign_.Tracking;
  // Headers come in the order of HeaderKind, whatever the order in the campaign. Of several lines
  // of one kind the first is taken, and an empty one or "<>" is left out.
  for (int index = 0; index < static_cast<int>(HeaderKind::Count); ++index) {
    const auto kind = static_cast<HeaderKind>(index);
    // A message that isn't followed has no address at the service, so what the campaign holds for
    // this header is passed over in favour of one by mail.
    if (kind == HeaderKind::ListUnsubscribe && !tracking.Active && campaign_.Purpose == BuildPurpose::Send) {
      if (const std::string byMail = UnsubscribesByMail(campaign_); !byMail.empty()) HeaderLine(kind, byMail);
      continue;
    }
    const bool unsubscribable = tracking.Active && tracking.UsbKind != UnsubscribeKind::None;
    if (kind == HeaderKind::ListUnsubscribe && (!unsubscribable || campaign_.Purpose == BuildPurpose::RenderingPreview))
      continue;
    if (kind == HeaderKind::XMailer && campaign_.Mode == SendMode::Routing) continue;
    const auto line = std::find_if(campaign_.HeaderLines.begin(), campaign_.HeaderLines.end(),
                                   [&](const auto &candidate) { return HeaderIndex(candidate.first) == index; });
    const std::string_view value = line == campaign_.HeaderLines.end() ? std::string_view() : TrimView(line->second);
    if (value.empty() || value == "<>") continue;
    HeaderLine(kind, value);
    // The promise of one click only fits the service's own address; one that the campaign wrote
    // itself may not answer to it.
    if (kind == HeaderKind::ListUnsubscribe && value == "{$List-Unsubscribe}" && UnsubscribesByPost(campaign_))
      Fixed() += "List-Unsubscribe-Post: List-Unsubscribe=One-Click\r\n";
  }
  for (const auto &line : options_.ExtraHeaders)
    if (!line.empty()) Fixed() += line + "\r\n";
}

// Takes one of three ways. For a platform the fields become tags and the line is fixed; a value
// without changing fields is rendered and folded once; any other becomes a segment that
// WriteSegment renders and folds for each recipient.
void TMsgBuilder::HeaderLine(HeaderKind kind, std::string_view value) {
  const std::string name = std::string(HeaderNames[static_cast<size_t>(kind)]) + ": ";
  const auto addFixed = [&](const std::string &filled) {
    // Folding can leave nothing, and then the name must not stand alone.
    if (const std::string written = FoldEmailField(kind, filled, headerCharset_); !written.empty())
      Fixed() += name + written + "\r\n";
  };
  if (campaign_.Mode != SendMode::Direct) return addFixed(SubstituteForPlatform(value, context_, TextForm::Header));
  TTemplate text(value, context_, TextForm::Header);
  if (text.IsStatic()) return addFixed(text.Render(nullptr));
  auto &segment = *segments_.emplace_back(std::make_unique<TSegment>());
  segment.fixed = name;
  segment.header = static_cast<int>(kind);
  segment.texts.push_back(std::move(text));
}

// Wraps `content` in multipart/mixed only when files are attached; otherwise the content's own
// type becomes that of the message. The content writes its Content-Type itself, directly behind
// the boundary line.
void TMsgBuilder::MixedMessage(const std::function<void()> &content) {
  if (campaign_.Attachments.empty() && options_.RecipientsFile.empty()) return content();
  const std::string boundary = MakeBoundary();
  Line("Content-Type: multipart/mixed;\r\n\tboundary=\"" + boundary + "\"");
  Line("");
  Line("This is a multipart message in MIME format");
  Line("");
  Line("--" + boundary);
  content();
  Line("");
  for (const auto &path : campaign_.Attachments) {
    Line("--" + boundary);
    Attachment(path);
    Line("");
  }
  if (!options_.RecipientsFile.empty()) {
    Line("--" + boundary);
    AttachedFile(options_.RecipientsFile, AnyType, "Recipients.txt", "Recipients.txt");
    Line("");
  }
  Line("--" + boundary + "--");
  Line("");
}

void TMsgBuilder::RelatedMessage() {
  if (campaign_.EmbeddedObjects.empty() && objects_.empty() && !campaign_.Signature) return AlternativeMessage();
  const std::string boundary = MakeBoundary();
  Line("Content-Type: multipart/related;\r\n\tboundary=\"" + boundary + "\"");
  Line("");
  Line("--" + boundary);
  AlternativeMessage();
  Line("");
  for (const auto &object : objects_) {
    // Gives the boundary line and the part's headers the same condition as the file. Whoever isn't
    // shown the picture gets no trace of the part.
    shownBy_ = object.shownBy;
    Line("--" + boundary);
    EmbeddedObject(object);
    Line("");
  }
  // The closing boundary belongs to everybody. With the last picture's condition still set, some
  // messages would lack it.
  shownBy_.clear();
  Line("--" + boundary + "--");
  Line("");
}

void TMsgBuilder::AlternativeMessage() {
  const std::string boundary = MakeBoundary();
  Line("Content-Type: multipart/alternative;\r\n\tboundary=\"" + boundary + "\"");
  Line("");
  Line("--" + boundary);
  // The plain text goes first: mail programs show the last alternative that they can display,
  // which should be the HTML.
  TextBody();
  Line("");
  Line("--" + boundary);
  HtmlBody();
  Line("");
  Line("--" + boundary + "--");
  Line("");
}

void TMsgBuilder::TextBody() {
  std::vector<std::string> texts;
  if (campaign_.WebCopy) texts.push_back(campaign_.WebCopy->Text);
  texts.push_back(TextWithUnsubscribeLink(campaign_));
  if (campaign_.Signature) {
    const std::string &written = campaign_.Signature->Text;
    std::string signature = WithWayOut(written, campaign_);
    if (signature != written) signature = Replace(signature, "&amp;", "&"); // it has a link of the reader now
    // Keeps the signature from running on in the last line of the text.
    const bool isOnLine = campaign_.Text.empty() || campaign_.Text.ends_with('\n');
    texts.push_back((isOnLine ? "" : "\r\n") + signature + "\r\n");
  }
  for (std::string &text : texts) text = WithPlainLinks(WithDigitsOf(context_.CodePage, text), campaign_);
  Body(TextForm::Plain, std::move(texts));
}

void TMsgBuilder::HtmlBody() {
  std::string html = HtmlForSending(campaign_, context_.Embedded);
  // By now the pictures that travel along have "cid:" addresses, so a local one that is still here
  // would lead nowhere for the reader.
  Refuse(FindLocalAddress(html));
  Body(TextForm::Html, {std::move(html)});
}

void TMsgBuilder::Body(TextForm form, std::vector<std::string> texts) {
  const bool isHtml = form == TextForm::Html;
  for (std::string &text : texts) text = WithWholeAddresses(std::move(text), campaign_);
  Line((isHtml ? "Content-Type: text/html; charset=\"" : "Content-Type: text/plain; charset=\"") + campaign_.Charset +
       "\"");
  Line("");
  const std::string encoding =
      std::string("Content-Transfer-Encoding: ") + (isHtml ? "Quoted-Printable" : "quoted-printable") + "\r\n\r\n";
  if (campaign_.Mode != SendMode::Direct) return BodyForPlatform(form, encoding, texts);
  auto segment = std::make_unique<TSegment>();
  // Only the quoted-printable header is kept here. Whether a body goes out in 8 bits is decided in
  // WriteBody for each recipient, because values can make a line too long.
  segment->fixed = encoding;
  segment->form = form;
  // Compiles each text once; afterwards a recipient costs only the rendering.
  for (const auto &text : texts) segment->texts.emplace_back(text, context_, form);
  for (auto &text : segment->texts) text.PrepareForBody(campaign_.EightBitBodies);
  segments_.push_back(std::move(segment));
}

// The body is finished here and becomes fixed text. For routing it is always quoted-printable; for
// the relay it stays in 8 bits if that is wanted and no line exceeds 998 bytes. In both cases the
// positions of the tags are handed to the encoder, which must not cut them.
void TMsgBuilder::BodyForPlatform(TextForm form, std::string_view quotedPrintable,
                                  const std::vector<std::string> &texts) {
  if (campaign_.Mode == SendMode::Routing) {
    TTaggedText body;
    for (const auto &text : texts) AppendForRouting(body, SubstituteForPlatform(text, context_, form), context_, form);
    // The routing platform puts in values that are quoted-printable already.
    (Fixed() += quotedPrintable) += QuotedPrintable(body.Bytes, body.Tags);
    return;
  }
  std::string bytes;
  for (const auto &text : texts) bytes += EncodeForRelay(SubstituteForPlatform(text, context_, form), context_, form);
  const std::string lines = WithLineEnds(bytes);
  const bool eightBit = campaign_.EightBitBodies && !HasLineOver(LongestMailLine, lines);
  Fixed() += eightBit ? EightBitEncoding : quotedPrintable;
  Fixed() += eightBit ? lines : QuotedPrintable(bytes, headerCharset_.MergeTags.FindIn(bytes));
}

void TMsgBuilder::FindEmbeddedObjects() {
  TObjectCache copies(campaign_.CampaignFolder);
  copies.ReadNames();
  for (const auto &address : campaign_.EmbeddedObjects) {
    // An address with a field of the recipient has no single file that could be embedded for all.
    if (!MergeFieldsOf(address, campaign_).empty()) continue;
    const bool isFile = KindOfReference(address) == ReferenceKind::LocalFile;
    TPartFile object{.path = isFile ? CampaignFile(address, {Pictures, Copies}) : copies.FileOf(address),
                     .reference = address,
                     .contentId = {},
                     .location = {}};
    if (!FileExists(object.path)) continue; // an outside picture that was never fetched keeps its outside address
    // Called for its checks alone: a fetched copy must really lie in the cache folder, also after
    // links on the disk are followed.
    if (!isFile) CampaignFile(object.path, {Copies});
    object.contentId = projectUrl(address);
    // An old id is kept on request, but that of a file only when its characters can stand in a
    // header as they are.
    if (campaign_.NewContentIds || (isFile && !IsPlainName(object.contentId)))
      object.contentId = CalcEmbedFileID(address, context_.HostName);
    object.location = isFile ? object.contentId : address;
    // A web picture that keeps its old id also keeps its address in the HTML; its part names the
    // same address as its Content-Location. A file has no address that a reader could use and
    // always gets "cid:".
    if (campaign_.NewContentIds || isFile) context_.Embedded.emplace(address, "cid:" + object.contentId);
    objects_.push_back(std::move(object));
  }
}

/// One that isn't where such pictures belong keeps its address, which stops the message.
void TMsgBuilder::FindContentPictures() {
  for (const TContentPicture &picture : ContentPictures(campaign_)) {
    const std::string path = FindWhateverCase(PathOfReference(picture.Address).value_or(""));
    // Runs after FindEmbeddedObjects, so a picture that the page embeds already isn't added a
    // second time. What is missing on the disk is passed over without an exception.
    if (context_.Embedded.contains(picture.Address) || !FileExists(path)) continue;
    const bool isShared = std::ranges::any_of(
        campaign_.SharedFolders, [&](const std::string &folder) { return IsInOneOf(path, folder, {Pictures}); });
    // Shared folders lend only their pictures, while the campaign's own folder may also supply
    // cached copies.
    if (!isShared && !IsInOneOf(path, campaign_.CampaignFolder, {Pictures, Copies})) continue;
    const std::string id = CalcEmbedFileID(picture.Address, context_.HostName);
    context_.Embedded.emplace(picture.Address, "cid:" + id);
    // Only in Direct mode can a part be left out for one recipient. A platform gets one message
    // for all, so there the picture goes to everybody.
    objects_.push_back(
        {path, picture.Address, id, id, campaign_.Mode == SendMode::Direct ? picture.ShownBy : TShownBy()});
  }
}

/// The path of one of the campaign's own files. A campaign may come from a stranger: settings, lists and whatever a link
/// leads to must not travel.
std::string TMsgBuilder::CampaignFile(const std::string &reference,
                                      std::initializer_list<std::string_view> folders) const {
  // A reference that is no file address is taken as a path itself, as attachments are given. The
  // letter case of the name on the disk may differ.
  const std::string path = FindWhateverCase(PathOfReference(reference).value_or(reference));
  if (!FileExists(path)) throw EMissingFile(path);
  if (!campaign_.CampaignFolder.empty() && !IsInOneOf(path, campaign_.CampaignFolder, folders))
    throw EForeignFile(path);
  return path;
}

/// Files that travel inside the message have other names by now.
void TMsgBuilder::Refuse(const TLocalAddress &left) const {
  // The other purposes show the message on this computer, where local addresses still work.
  // Measure counts as leaving, so the problem appears before the sending.
  const bool leaves = campaign_.Purpose == BuildPurpose::Send || campaign_.Purpose == BuildPurpose::Measure ||
                      campaign_.Purpose == BuildPurpose::RenderingPreview;
  if (leaves && !left.Address.empty()) throw ELocalAddress(left.Address, left.Where);
}

void TMsgBuilder::CheckLocalAddresses() const {
  Refuse(FindLocalAddressInText(campaign_.Text));
  if (campaign_.Signature) Refuse(FindLocalAddressInText(campaign_.Signature->Text));
  // The texts of conditional contents aren't in the campaign's text itself, so each reference in
  // use is looked at by its contents, whoever would read them.
  for (const auto &id : context_.Usage.UsedRefs)
    for (const auto &content : context_.References.Reference(context_.References.IsRef(id)).Contents)
      Refuse(FindLocalAddressInText(context_.ContentText(content, TextForm::Plain)));
  // A text has no pictures: those of its contents stay here.
  if (!options_.Html || !campaign_.HasHtml || !campaign_.References) return;
  std::vector<std::string_view> pages{campaign_.Html};
  if (campaign_.Signature) pages.emplace_back(campaign_.Signature->Html);
  // Covers references that the page or the signature names, and those nested in their contents.
  // HtmlBody has checked the page itself.
  for (const TReference *reference : ReferencesIn(pages, *campaign_.References))
    for (const TContenu &content : reference->Contents)
      Refuse(FindLocalAddress(context_.ContentText(content, TextForm::Html)));
}

std::string TMsgBuilder::NameInHeader(std::string_view name) const {
  if (IsPlainName(name)) return std::string(name);
  bool lost = false;
  // Run only to learn whether the campaign's charset has every character of the name; the result
  // is dropped. If something would be lost, the name is written in UTF-8.
  EncodeText(name, context_.CodePage, &lost);
  return EncodeWords(name, THeaderCharset(lost ? "UTF-8" : campaign_.Charset),
                     std::string_view("\tfilename=\"").size());
}

void TMsgBuilder::EmbeddedObject(const TPartFile &object) {
  const auto path = PathOfReference(object.reference);
  // The first bytes of the file take part in choosing the name, and the type below follows from
  // that name's extension.
  const std::string name =
      NameOfPicture(path ? FileNameOf(*path) : UrlToFilename(object.reference), ReadBeginning(object.path));
  Line("Content-Type: " + NewExtToMimeType(ExtensionOf(name)) + ";\r\n\tname=\"" + NameInHeader(name) + "\"");
  Line("Content-Transfer-Encoding: Base64");
  Line("Content-ID: <" + FoldLink(object.contentId) + ">");
  Line("Content-Location: " + FoldLink(object.location));
  // Makes two breaks: Line ends the header before, and this text adds the blank line. A file
  // follows at once and not through Line, so Line("") would leave the headers unfinished.
  Line("\r\n");
  segments_.emplace_back(std::make_unique<TSegment>())->file = object.path;
  segments_.back()->shownBy = object.shownBy;
}

void TMsgBuilder::Attachment(const std::string &path) {
  const std::string found = CampaignFile(path, {Attachments}), name = FileNameOf(found);
  std::string type = NewExtToMimeType(ExtensionOf(found));
  // These must not be encoded, which the bytes of any file need.
  if (type.starts_with("message/") || type.starts_with("multipart/")) type = AnyType;
  // The relay gets the file name in the bytes of the charset, as long as nothing in it could end
  // the quotes or the line. All other names are written by NameInHeader.
  const bool plain = campaign_.Mode == SendMode::Relay && name.find_first_of("\"\\\r\n") == std::string::npos;
  AttachedFile(found, type, NameInHeader(name), plain ? EncodeText(name, context_.CodePage) : NameInHeader(name));
}

// `name` and `fileName` are put between quotes as they come, so callers must have encoded them
// already.
void TMsgBuilder::AttachedFile(const std::string &path, std::string_view type, std::string_view name,
                               std::string_view fileName) {
  Line("Content-Type: " + std::string(type) + ";\r\n\tname=\"" + std::string(name) + "\"");
  Line("Content-Transfer-Encoding: Base64");
  Line("Content-Disposition: attachment;\r\n\tfilename=\"" + std::string(fileName) + "\"");
  Line("\r\n");
  segments_.emplace_back(std::make_unique<TSegment>())->file = path;
}

std::string TMsgBuilder::MakeBoundary() {
  std::mt19937 random{std::random_device{}()};
  for (;;) {
    const std::string boundary = "----=_Part_" + Digits(random, campaign_.BoundaryFirstLength) + "_" +
                                 Digits(random, campaign_.BoundarySecondLength) + "." +
                                 std::to_string(std::time(nullptr)) + Digits(random, 3);
    // Nested parts need different boundaries, or the inner one would end the outer. Should chance
    // repeat one, another is drawn.
    if (boundaries_.insert(boundary).second) return boundary;
  }
}

// Values of a recipient are copied by Own, since they vanish on return; fixed text goes to Shared,
// which may keep a view of the segment. A header whose value comes out empty is left out with its
// name.
void TMsgBuilder::WriteSegment(const TSegment &segment, const TRecipient *recipient, TMessageWriter &writer) const {
  if (segment.header >= 0) {
    const std::string value =
        FoldEmailField(static_cast<HeaderKind>(segment.header), segment.texts[0].Render(recipient), headerCharset_);
    if (value.empty()) return;
    writer.Own(segment.fixed);
    writer.Own(value);
    writer.Own("\r\n");
  } else if (!segment.texts.empty()) {
    WriteBody(segment, recipient, writer);
  } else {
    writer.Shared(segment.fixed);
  }
}

/// In 8 bits if wanted, unless a line gets too long.
void TMsgBuilder::WriteBody(const TSegment &segment, const TRecipient *recipient, TMessageWriter &writer) const {
  const auto write = [&](bool eightBit) {
    writer.Own(eightBit ? EightBitEncoding : segment.fixed);
    writer.BeginBody(eightBit, segment.form);
    for (const auto &text : segment.texts) text.Render(recipient, writer);
    return writer.EndBody();
  };
  // The first attempt may be given up halfway. Mark flushes what came before, so Rewind removes
  // just this body and its encoding line, and the whole body is rendered again as
  // quoted-printable.
  const auto before = writer.Mark();
  if (campaign_.EightBitBodies && write(true)) return;
  writer.Rewind(before);
  write(false);
}

bool TMsgBuilder::IsFor(const TSegment &segment, const TRecipient *recipient) const {
  // Without a real recipient, as for a measure or a preview, no part is left out.
  if (segment.shownBy.empty() || !recipient || recipient->RowIndex < 0) return true;
  const auto field = [&](int column) { return recipient->Field(column); };
  return std::ranges::any_of(segment.shownBy, [&](const auto &place) {
    const auto &[reference, content] = place;
    // Compares addresses, not texts: the content that this recipient sees must be the very one
    // that holds the picture. One match is enough when several contents share it.
    return context_.References.IsRefVisible(reference, field) ==
           &context_.References.Reference(reference).Contents[size_t(content)];
  });
}

void TMsgBuilder::Substitute(const TRecipient *recipient, TBuiltMessage &message) {
  message.Clear();
  message.mayHoldDots_ = campaign_.EightBitBodies;
  TMessageWriter writer(message, context_.CodePage);
  for (const auto &segment : segments_) {
    if (!IsFor(*segment, recipient)) continue;
    WriteSegment(*segment, recipient, writer);
    if (segment->file.empty()) continue;
    std::string &encoded = segment->encodedFile;
    // The file is read and encoded for the first message that needs it. Later messages share the
    // text, whose bytes must stay where they are because pieces point to them.
    if (encoded.empty()) {
      encoded.reserve(static_cast<size_t>(Base64Size(FileSize(segment->file))));
      Base64OfFile(segment->file, [&](std::string_view lines) { encoded += lines; });
    }
    writer.Shared(encoded);
  }
}

std::string TMsgBuilder::Text(const TRecipient *recipient) {
  TBuiltMessage message;
  Substitute(recipient, message);
  return message.Text();
}

/// Told by what was made of the message, since fields come from everywhere: signatures, links, styles.
bool TMsgBuilder::IsPersonal() const {
  return std::ranges::any_of(segments_, [](const auto &segment) {
    return !segment->shownBy.empty() || std::ranges::any_of(segment->texts, &TTemplate::IsPersonal);
  });
}

void TMsgBuilder::ChangeMessageID(TBuiltMessage &message) {
  // Nothing is patched: the message is built anew without a recipient. A personal one stays as it
  // is, since it is built for each recipient anyway.
  if (!IsPersonal()) Substitute(nullptr, message);
}

// Goes through the layout without a recipient and without leaving out any conditional picture.
// Files are handed over by path, so nothing is encoded into memory here.
void TMsgBuilder::ForEachSegment(
    const std::function<void(const TBuiltMessage &, const std::string &file)> &handle) const {
  TBuiltMessage message;
  for (const auto &segment : segments_) {
    message.Clear();
    {
      // The inner block ends the writer before `handle` reads the message: its destructor hands
      // over the text still pending.
      TMessageWriter writer(message, context_.CodePage);
      WriteSegment(*segment, nullptr, writer);
    }
    handle(message, segment->file);
  }
}

void TMsgBuilder::SaveToFile(const std::string &path) {
  TSafeFile target(path);
  ForEachSegment([&](const TBuiltMessage &message, const std::string &file) {
    for (auto piece : message.Pieces()) target.Write(piece);
    if (!file.empty()) Base64OfFile(file, [&](std::string_view lines) { target.Write(lines); });
  });
  // Reached only when everything was written; an exception from a file on the way skips it.
  target.Commit();
}

int64_t TMsgBuilder::Size() {
  int64_t size = 0;
  ForEachSegment([&](const TBuiltMessage &message, const std::string &file) {
    // The encoded length follows from the file's size, so measuring doesn't read the files.
    size += static_cast<int64_t>(message.Size()) + (file.empty() ? 0 : Base64Size(FileSize(file)));
  });
  return size;
}

// Yields text only in Direct mode: for the platforms the bodies are fixed text without templates.
// Headers are left out, although they have templates of their own.
std::string TMsgBuilder::BodyText(TextForm form, const TRecipient *recipient) const {
  std::string body;
  for (const auto &segment : segments_)
    if (segment->header < 0 && segment->form == form)
      for (const auto &text : segment->texts) body += text.Render(recipient);
  return body;
}

std::vector<TMsgBuilder::TObject> TMsgBuilder::Objects() const {
  std::vector<TObject> objects;
  for (const TPartFile &object : objects_)
    objects.push_back({object.reference, "cid:" + object.contentId, object.path});
  return objects;
}
