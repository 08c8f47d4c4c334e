#include "message/Template.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "data/ContentKind.h"
#include "engine/blocks/CharTables.h"
#include "message/CampaignVariables.h"
#include "message/FieldWalk.h"
#include "message/HtmlCharacters.h"
#include "message/HtmlReferences.h"
#include "message/LinkPlaces.h"
#include "message/MailLines.h"
#include "message/PlacesOfTexts.h"
#include "message/TextOfHtml.h"
#include "message/TrackingUrls.h"
#include "message/WrittenAddresses.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/Emails.h"
#include "shared/Entities.h"
#include "shared/Loc.h"
#include "shared/Machine.h"
#include "shared/MessageProofs.h"
#include "shared/Strings.h"
#include "shared/TrackedAddress.h"
#include "shared/Urls.h"
#include <algorithm>
#include <ctime>
#include <map>
#include <optional>
#include <utility>

namespace {

// Fields that only the program itself writes, in the final form of a tracked link.
constexpr std::string_view LinkMd5 = "{\x02md5}",
                           LinkEmail = "{\x02"
                                       "email}",
                           LinkLanguage = "{\x02lng}";
// Before the name of a variable or a conditional content: its text is one value of the address.
constexpr char ValueMark = '\x02';
// Around the number of its place, before the name of a conditional content.
constexpr char PlaceMark = '\x06';

std::vector<std::string> CaptionsOf(const TMessageSnapshot &campaign) {
  std::vector<std::string> captions;
  for (const auto &column : campaign.Columns) captions.push_back(column.Caption);
  return captions;
}

std::unordered_map<std::string, std::string_view> VariablesOf(const TMessageSnapshot &campaign) {
  std::unordered_map<std::string, std::string_view> variables;
  for (const auto &[name, value] : campaign.GlobalVariables) variables.try_emplace(FoldText(name), value);
  return variables;
}

int CodePageOf(const TMessageSnapshot &campaign) {
  const int codePage = GetCodepageFromCharset(campaign.Charset);
  return codePage < 0 ? Utf8CodePage : codePage;
}

/// What would end the attribute that an address stands in, or the address itself; and what would change a link in which
/// another address stands as a value.
constexpr std::string_view EndsAttribute = "\"'<> \t\r\n", BeginsParameter = "\"'<> \t\r\n&#+",
                           ChangesLink = "\"'<> \t\r\n&#+%=?";

std::string Encoded(std::string_view value, std::string_view characters) {
  std::string out;
  for (char c : value) {
    if (characters.find(c) == std::string_view::npos) out += c;
    else (out += '%') += {HexDigits[static_cast<uint8_t>(c) >> 4], HexDigits[c & 15]};
  }
  return out;
}

bool IsAddress(std::string_view value) {
  for (std::string_view scheme : {"http://", "https://", "ftp://", "mailto:"})
    if (value.starts_with(scheme)) return true;
  return false;
}

/// A value behind a bare "&" must not be read as a character, which mail programs do without a ";": "&copy", "&lt%2F".
std::string BehindSeparator(std::string value, const TMessageSnapshot &campaign) {
  if (campaign.CorrectLinkSeparator) return value;
  const std::string start = LowerText(std::string_view(value).substr(0, std::string_view("&frac12").size() - 1));
  for (size_t size = 2; size <= start.size(); ++size) {
    char32_t character = 0;
    if (ReferenceSize("&" + start.substr(0, size) + ";", &character) == 0 || character > 0xFF) continue;
    const auto first = static_cast<uint8_t>(value[0]);
    return std::string{'%', HexDigits[first >> 4], HexDigits[first & 15]} + value.substr(1);
  }
  return value;
}

TReferences ReferencesOf(const TMessageSnapshot &campaign) {
  TReferences references = campaign.References ? *campaign.References : TReferences();
  for (TReference &reference : references.Items)
    for (TContenu &content : reference.Contents)
      content.Text = WithWholeAddresses(WithWayOut(std::move(content.Text), campaign), campaign);
  return references;
}

/// Answers quote it, and tell by it to which company of an agency they went. The machine's name says nothing of that.
std::string HostNameFor(const TMessageSnapshot &campaign) {
  for (const auto &[name, value] : campaign.HeaderLines) {
    const std::string address = ExtractEmailAddress(value);
    if (EqualNoCase(name, "From") && IsEmail(address)) return HostOfSender(address);
  }
  return GetHostName();
}

} // namespace

std::string WithWayOut(std::string text, const TMessageSnapshot &campaign) {
  if (campaign.Purpose != BuildPurpose::Send) return text;
  const TTrackingInfos &tracking = campaign.Tracking;
  const auto ofReader = [&](const std::string &mail) {
    return MailOfReader(mail, campaign.Language, LinkSeparator(campaign));
  };
  if (!tracking.Active) text = WithMailsToUnsubscribe(std::move(text), ofReader);
  if (PosFromNoCase(UnsubscribePlaceholder, text) == text.npos) return text;
  std::string own;
  if (tracking.Active && !tracking.Suspended) own = ResolveMarkedLinks(GetBuildUSBLink(campaign), campaign);
  if (own.empty() && !tracking.UsbAdmin.empty()) own = ofReader(MailToUnsubscribe(tracking.UsbAdmin));
  if (own.empty()) return text;
  for (const std::string_view ending : {"/", ""})
    text = ReplaceNoCase(text, std::string(UnsubscribePlaceholder).append(ending), own);
  return text;
}

std::string WithWholeAddresses(std::string text, const TMessageSnapshot &campaign) {
  if (campaign.Mode == SendMode::Relay || campaign.Purpose == BuildPurpose::HeatPicture) return text;
  for (const auto &[scheme, mark] : {std::pair("http://{", HttpMark), {"https://{", HttpsMark}}) {
    const size_t length = std::string_view(scheme).size();
    for (size_t at = text.find(scheme); at != text.npos; at = text.find(scheme, at + 1)) {
      const size_t name = at + length, end = text.find('}', name);
      const bool isWhole =
          end != text.npos && (end + 1 == text.size() || EndsAttribute.find(text[end + 1]) != EndsAttribute.npos);
      if (isWhole && ColumnNamed(campaign, DecodeEntities(text.substr(name, end - name))) >= 0)
        text.replace(at, length, {'{', mark});
    }
  }
  return text;
}

/// Where the mail address ends that stands before this place and that the link repeats; none when it says more.
static std::optional<size_t> EndOfSameMail(std::string_view before, std::string_view link) {
  constexpr std::string_view mail = "mailto:", blanks = " \r\n", around = " \t\r\n(<:,;\"";
  const size_t end = before.find_last_not_of(blanks) + 1;
  before = before.substr(0, end);
  const std::string_view word = before.substr(before.find_last_of(around) + 1);
  return BeginsNoCase(link, mail) && EqualNoCase(word, link.substr(mail.size())) ? std::optional(end) : std::nullopt;
}

std::string WithPlainLinks(std::string text, const TMessageSnapshot &campaign) {
  constexpr std::string_view begin = "( \"", end = "\" )";
  for (size_t at = text.find(begin); at != text.npos; at = text.find(begin, at + 1)) {
    const size_t from = at + begin.size(), to = text.find('"', from);
    if (to == text.npos || text.compare(to, end.size(), end) != 0) continue;
    std::string address = text.substr(from, to - from);
    if (const auto same = EndOfSameMail(std::string_view(text).substr(0, at), address)) {
      text.erase(*same, to + end.size() - *same);
      at = *same - 1;
      continue;
    }
    const bool isWhole = address.size() > 1 && (address[1] == HttpMark || address[1] == HttpsMark);
    const bool isColumn = address.starts_with('{') && address.find('}') == address.size() - 1 &&
                          ColumnNamed(campaign, std::string_view(address).substr(1, address.size() - 2)) >= 0;
    if (isColumn && campaign.Mode != SendMode::Relay) address.insert(0, "https://"); // unless the value has another one
    const auto begins = [&](const char *scheme) { return BeginsNoCase(address, scheme); };
    const bool isNumber = begins("tel:") || begins("sms:") || begins("callto:");
    if (isNumber) address = "(" + HTTPDecode(address.substr(address.find(':') + 1), true) + ")";
    else if (begins("javascript:")) address.clear();
    else if (isWhole || address.find("://") != address.npos || begins("mailto:") || begins("www."))
      address = "<" + address + ">";
    else continue;
    text.replace(at, to + end.size() - at, address);
  }
  return text;
}

std::string ResolveMarkedLinks(std::string_view text, const TMessageSnapshot &campaign) {
  std::string out;
  for (size_t start = text.find(MarkedLinkStart); start != std::string_view::npos; start = text.find(MarkedLinkStart)) {
    const size_t end = text.find(MarkedLinkEnd, start);
    if (end == std::string_view::npos) break;
    out += text.substr(0, start);
    const std::string_view marked = text.substr(start + MarkedLinkStart.size(), end - start - MarkedLinkStart.size());
    // The digest is a field here, which must not be percent-encoded: it stands in for a finished text.
    const std::string address =
        Replace(GetTRKURLFinal(campaign, marked, LinkEmail, "{md5}", LinkLanguage, AddressPart::Whole), "{$calclng}",
                LinkLanguage);
    const std::string withValues = ReplaceNoCase(Replace(address, "{*", std::string{'{', ValueMark, '*'}), "{ref_",
                                                 std::string{'{', ValueMark} + "ref_");
    out += Replace(withValues, "{md5}", LinkMd5);
    text.remove_prefix(end + MarkedLinkEnd.size());
  }
  return out += text;
}

TTemplateContext::TTemplateContext(const TMessageSnapshot &campaign, bool keepHiddenReferences)
    : Campaign(campaign), KeepHiddenReferences(keepHiddenReferences),
      References(ReferencesOf(campaign), CaptionsOf(campaign)), Variables(VariablesOf(campaign)),
      CodePage(CodePageOf(campaign)), EmailColumn(ColumnOfContent(campaign, ContentKind::Email)),
      Md5Column(ColumnOfContent(campaign, ContentKind::Md5)),
      LanguageColumn(ColumnNamed(campaign, campaign.Language.Column)), HostName(HostNameFor(campaign)) {}

void TTemplateContext::TakeIn(std::string_view text) {
  constexpr size_t MostBytes = 50'000'000; // no server takes half of it
  if ((bytesTakenIn_ += text.size()) > MostBytes) throw ETovarelle(Loc("qsTooManyContents"));
}

bool TTemplateContext::BeginReference(int reference) {
  if (std::find(openReferences_.begin(), openReferences_.end(), reference) != openReferences_.end()) return false;
  constexpr int MostReferences = 10'000;
  if (++references_ > MostReferences) throw ETovarelle(Loc("qsTooManyContents"));
  const std::optional<size_t> place = std::exchange(nextPlace_, std::nullopt);
  for (const TContenu &content : References.Reference(reference).Contents) {
    TakeIn(content.Text);
    if (place) TakeIn(places_[*place].Before), TakeIn(places_[*place].Behind);
  }
  openReferences_.push_back(reference);
  openPlaces_.push_back(place);
  return true;
}

std::string TTemplateContext::ContentText(const TContenu &content, TextForm form) const {
  std::string text;
  if (form == TextForm::Html) text = WithEmbedded(content.Text, Embedded);
  else text = WithDigitsOf(CodePage, TextOfContent(content.Text));
  if (form == TextForm::Plain) text = WithWholeAddresses(WithPlainLinks(std::move(text), Campaign), Campaign);
  if (openPlaces_.empty() || !openPlaces_.back() || TrimView(text).empty()) return text;
  const TPlace &place = places_[*openPlaces_.back()];
  if (form == TextForm::Plain) text = Indented(std::move(text), place.Before);
  else text = WithFrame(place.IsInLine ? AsLines(text) : std::move(text), place.Around);
  return place.Before + text + place.Behind;
}

std::string TTemplateContext::WithPlaces(std::string text, TextForm form) {
  if (KeepHiddenReferences || form == TextForm::Header) return text; // they are seen there
  const auto isText = [this](std::string_view field) { return References.IsRef(DecodeEntities(field)) >= 0; };
  std::map<std::pair<int, bool (*)(std::string_view)>, bool> known;
  const auto oneOf = [&](bool (*isSuch)(std::string_view)) {
    return [&, isSuch](std::string_view field) {
      const int reference = References.IsRef(DecodeEntities(field));
      const auto [is, isNew] = known.emplace(std::pair(reference, isSuch), false);
      if (isNew && reference >= 0)
        is->second = std::ranges::any_of(References.Reference(reference).Contents,
                                         [&](const TContenu &content) { return isSuch(content.Text); });
      return is->second;
    };
  };
  const auto needsRoom = oneOf(HasMoreThanLines);
  if (form == TextForm::Html) text = WithRoomForTexts(std::move(text), needsRoom);
  std::string page;
  size_t done = 0;
  const auto places =
      form == TextForm::Html ? PlacesOfTexts(text, isText) : LinesOfTexts(text, isText, needsRoom, oneOf(IsParagraph));
  for (const TPlaceOfText &place : places) {
    page.append(text, done, place.From - done);
    page += std::string{'{', PlaceMark} + std::to_string(places_.size()) + PlaceMark;
    page.append(text, place.FieldFrom + 1, place.FieldTo - place.FieldFrom - 1);
    places_.push_back({text.substr(place.From, place.FieldFrom - place.From) + place.LineBefore,
                       place.LineBehind + text.substr(place.FieldTo, place.To - place.FieldTo), place.IsInLine,
                       place.Around});
    done = place.To;
  }
  return page.append(text, done);
}

std::string TTemplateContext::NameInPlace(std::string name) {
  nextPlace_.reset();
  const size_t end = name.starts_with(PlaceMark) ? name.find(PlaceMark, 1) : name.npos;
  if (end == name.npos) return name;
  const auto place = static_cast<size_t>(converttoint(std::string_view(name).substr(1, end - 1), -1));
  if (place < places_.size()) nextPlace_ = place;
  return name.substr(end + 1);
}

std::string TTemplateContext::Md5Of(const TRecipient &recipient) const {
  const std::string_view stored = recipient.Field(Md5Column);
  return stored.empty() ? lowercaseStringToMd5(recipient.Field(EmailColumn)) : std::string(stored);
}

std::string TTemplateContext::KeyWithProof(const TRecipient &recipient) const {
  const std::string md5 = Md5Of(recipient);
  return md5 + ProofOfPerson(Campaign.Tracking.PersonKey, md5);
}

std::string TTemplateContext::WebCopyKeyOf(const TRecipient &recipient) const {
  return Campaign.WebCopyKey.empty() ? Md5Of(recipient) : KeyedDigest(Campaign.WebCopyKey, Md5Of(recipient));
}

std::string TTemplateContext::InLink(std::string_view value, FieldPlace place, TextForm form) const {
  const bool isAddress = IsAddress(value), isRaw = value.starts_with("%!"); // a person's sign to encode nothing
  if (place == FieldPlace::BehindHttp || place == FieldPlace::BehindHttps) {
    const std::string scheme = isAddress ? "" : place == FieldPlace::BehindHttp ? "http://" : "https://";
    return InLink(scheme + std::string(value.substr(isRaw ? 2 : 0)), FieldPlace::WholeAddress, form);
  }
  if (isRaw) value.remove_prefix(2);
  else if (place == FieldPlace::WholeAddress && LacksProtocol(value)) // mail programs would look for it on the disk
    return InLink("https://" + std::string(value), place, form);
  const bool isEnd = place == FieldPlace::InPath && !isAddress && !isRaw && IsEndOfAddress(value);
  if (isEnd || (place == FieldPlace::WholeAddress && (isAddress || isRaw)))
    return Encoded(form == TextForm::Html ? AddressInHtml(value, Campaign.CorrectLinkSeparator) : value, EndsAttribute);
  if (isRaw || !Campaign.EncodeLinkValues) return Encoded(value, EndsAttribute);
  if (isAddress && place == FieldPlace::CarriedToPath) return Encoded(value, ChangesLink);
  if (isAddress) return Encoded(value, BeginsParameter);
  const bool isUtf8 = CodePage == Utf8CodePage || place >= FieldPlace::InPath;
  const std::string bytes = isUtf8 ? std::string(value) : EncodeText(value, CodePage);
  return BehindSeparator(HTTPEncode(bytes, false, true, form != TextForm::Plain), Campaign);
}

std::string TTemplateContext::Md5InLink(std::string_view md5) const {
  return BehindSeparator(HTTPEncode(md5, true, false, false), Campaign);
}

std::string TTemplateContext::GetSystemVar(SystemVariable variable, const TRecipient *recipient) const {
  switch (variable) {
  case SystemVariable::MessageId:
    return WithProof(GetFullMessageID(HostName, static_cast<uint16_t>(Campaign.MessageIdLength)), Campaign.CompanyKey,
                     recipient ? Md5Of(*recipient) : "");
  case SystemVariable::MessageProof: {
    const std::string id = GetSystemVar(SystemVariable::MessageId, recipient);
    return id.substr(1, id.size() - 2);
  }
  case SystemVariable::WebCopyDataNum: return std::to_string(((recipient ? recipient->RowIndex : 0) - 1) / 250);
  case SystemVariable::WebCopyKey: return recipient ? Md5InLink(WebCopyKeyOf(*recipient)) : "";
  case SystemVariable::CalcLng:
    return std::string(CalcAutoLng(Campaign.Language, Campaign.LanguageRules.get(),
                                   recipient ? recipient->Field(LanguageColumn) : std::string_view(),
                                   InterfaceLanguage()));
  default: {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    localtime_r(&now, &local);
    return CampaignVariable(variable, Campaign, local);
  }
  }
}

struct TTemplate::TPart {
  enum TKind { Literal, Column, Variable, Reference, LinkMd5, LinkEmail, LinkLanguage } Kind = Literal;
  TLiteral Run;  // also a field as it is written, for a message without a recipient
  int Index = 0; // column, variable or reference
  FieldPlace Place = FieldPlace::Text;
  bool IsMd5 = false;
  std::vector<TTemplate> Contents; // of a reference, in its order
};

struct TTemplate::TCompiler {
  TTemplate &target;
  TTemplateContext &context;
  TextForm form;

  void Literal(std::string_view text) {
    if (text.empty()) return;
    auto &parts = target.parts_;
    if (parts.empty() || parts.back()->Kind != TPart::Literal) Add(TPart::Literal);
    parts.back()->Run.Text += text;
  }

  TPart &Add(TPart::TKind kind, std::string_view written = {}, int index = 0, FieldPlace place = FieldPlace::Text) {
    auto part = std::make_shared<TPart>();
    part->Kind = kind;
    part->Run.Text = written;
    part->Index = index;
    part->Place = place;
    target.parts_.push_back(part);
    return *part;
  }

  void Variable(std::string_view name, std::string_view written, FieldPlace place) {
    const SystemVariable variable = SystemVariableNamed(name);
    auto &usage = context.Usage;
    switch (variable) {
    case SystemVariable::None: return;
    case SystemVariable::CampaignName:
    case SystemVariable::RecipientCount:
    case SystemVariable::RoutingId: return Literal(context.GetSystemVar(variable, nullptr));
    case SystemVariable::ListUnsubscribe: {
      if (context.Campaign.Tracking.Active) usage.LinkFields.insert({"md5", "$calclng"});
      const std::string link = ResolveMarkedLinks(GetBuildUSBLink(context.Campaign), context.Campaign);
      if (!link.empty()) Text("<" + Replace(link, "&amp;", "&") + ">", FieldPlace::InAddress);
      return;
    }
    case SystemVariable::CalcLng: (IsInAddress(place) ? usage.LinkFields : usage.UsedFields).insert("$calclng"); break;
    default: break;
    }
    Add(TPart::Variable, written, static_cast<int>(variable));
  }

  void Reference(int reference, std::string_view name, std::string_view written, FieldPlace valuePlace,
                 FieldPlace place) {
    if (!context.BeginReference(reference)) return;
    context.Usage.UsedRefs.emplace(name);
    context.Usage.UsedFields.emplace(name);
    auto &part = Add(TPart::Reference, written, reference, valuePlace);
    for (const auto &content : context.References.Reference(reference).Contents) {
      TTemplate text;
      text.context_ = &context;
      text.form_ = form;
      // One value is encoded as a whole, after its fields were filled in.
      const FieldPlace textPlace = valuePlace != FieldPlace::Text                       ? FieldPlace::Text
                                   : !IsInAddress(place) || place == FieldPlace::InPath ? place
                                                                                        : FieldPlace::InAddress;
      const std::string written =
          !IsInAddress(place) || form != TextForm::Html ? context.ContentText(content, form) : content.Text;
      TCompiler{text, context, form}.Text(written, textPlace);
      part.Contents.push_back(std::move(text));
    }
    context.EndReference();
  }

  void Field(std::string_view source, FieldPlace place) {
    const bool isInPath = source.starts_with(PathMark);
    if (isInPath) {
      source.remove_prefix(1);
      place = FieldPlace::CarriedToPath;
    }
    const std::string scheme = source.starts_with(HttpMark)    ? "http://"
                               : source.starts_with(HttpsMark) ? "https://"
                                                               : "";
    if (!scheme.empty()) source.remove_prefix(1);
    const bool inLink = IsInAddress(place);
    const std::string written = scheme + "{" + std::string(source) + "}";
    if (written == LinkMd5) return void(Add(TPart::LinkMd5));
    if (written == LinkEmail) return void(Add(TPart::LinkEmail));
    if (written == LinkLanguage) return void(Add(TPart::LinkLanguage));
    const bool isValue = source.starts_with(ValueMark);
    const std::string name = context.NameInPlace(DecodeEntities(source.substr(isValue ? 1 : 0)));
    const FieldPlace valuePlace = isInPath  ? FieldPlace::CarriedToPath
                                  : isValue ? FieldPlace::InAddress
                                            : FieldPlace::Text; // of what travels as one value
    if (name.size() >= 2 && name[0] == '$') return Variable(TrimView(std::string_view(name).substr(1)), written, place);
    if (name.size() >= 2 && name[0] == '*')
      return GlobalVariable(TrimView(std::string_view(name).substr(1)), valuePlace);
    if (const int reference = context.References.IsRef(name); reference >= 0)
      return Reference(reference, name, "{" + name + "}", valuePlace, place);
    const int column = ColumnNamed(context.Campaign, name);
    if (column < 0) return Literal(written);
    const std::string lower = LowerText(name);
    auto &usage = context.Usage;
    if (inLink && lower != "email") usage.LinkFields.insert(name);
    if (!inLink) usage.UsedFields.insert(name);
    if (!inLink && form == TextForm::Header) usage.HeaderFields.insert(name);
    Add(TPart::Column, written, column, place).IsMd5 = lower == "md5";
  }

  void GlobalVariable(std::string_view name, FieldPlace place) {
    context.Usage.GlobalVariables.emplace(name);
    const auto known = context.Variables.find(FoldText(name));
    if (known == context.Variables.end()) return;
    context.TakeIn(known->second);
    Literal(place == FieldPlace::Text ? known->second : context.InLink(known->second, place, form));
  }

  /// `place`: where the text itself stands.
  void Text(std::string_view text, FieldPlace place) {
    WalkFields(
        text, form, [&](std::string_view literal) { Literal(literal); },
        [&](std::string_view field, FieldPlace fieldPlace) {
          Field(field, fieldPlace == FieldPlace::Text ? place : fieldPlace);
        });
  }
};

TTemplate::TTemplate(std::string_view text, TTemplateContext &context, TextForm form)
    : context_(&context), form_(form) {
  TCompiler compiler{*this, context, form};
  if (context.Campaign.Purpose == BuildPurpose::HeatPicture) compiler.Literal(text);
  else compiler.Text(context.WithPlaces(ResolveMarkedLinks(text, context.Campaign), form), FieldPlace::Text);
}

TTemplate TTemplate::OfField(const TMadeValue &value, TTemplateContext &context) {
  TTemplate result;
  result.context_ = &context;
  result.form_ = value.Form;
  TCompiler{result, context, value.Form}.Field(value.Field, value.Place);
  return result;
}

bool TTemplate::IsStatic() const {
  return std::all_of(parts_.begin(), parts_.end(), [](const auto &part) { return part->Kind == TPart::Literal; });
}

bool TTemplate::IsPersonal() const {
  return std::any_of(parts_.begin(), parts_.end(), [this](const auto &part) {
    const auto variable = static_cast<SystemVariable>(part->Index);
    switch (part->Kind) {
    case TPart::Literal: return false;
    case TPart::Variable:
      return variable == SystemVariable::WebCopyDataNum || variable == SystemVariable::WebCopyKey ||
             (variable == SystemVariable::CalcLng && context_->Campaign.Language.Mode == DetectLanguage);
    default: return true;
    }
  });
}

namespace {

struct TTextSink : TTemplate::TSink {
  std::string text;
  void Literal(const TLiteral &literal) override { text += literal.Text; }
  void Value(std::string_view value) override { text += value; }
};

} // namespace

void TTemplate::RenderReference(const TPart &part, const TRecipient *recipient, TSink &sink) const {
  const bool hasRow = recipient && recipient->RowIndex >= 0;
  const TContenu *chosen =
      hasRow ? context_->References.IsRefVisible(part.Index, [&](int column) { return recipient->Field(column); })
             : nullptr;
  if (!chosen && context_->KeepHiddenReferences) return sink.Value(part.Run.Text);
  const auto &contents = context_->References.Reference(part.Index).Contents;
  for (size_t i = 0; i < contents.size(); ++i)
    if (!hasRow || chosen == &contents[i]) part.Contents[i].Render(recipient, sink);
}

void TTemplate::Render(const TRecipient *recipient, TSink &sink) const {
  for (const auto &pointer : parts_) {
    const TPart &part = *pointer;
    if (part.Kind == TPart::Literal) {
      sink.Literal(part.Run);
    } else if (part.Kind == TPart::Variable) {
      sink.Value(context_->GetSystemVar(static_cast<SystemVariable>(part.Index), recipient));
    } else if (part.Kind == TPart::Reference && part.Place != FieldPlace::Text) {
      TTextSink value;
      RenderReference(part, recipient, value);
      sink.Value(context_->InLink(value.text, part.Place, form_));
    } else if (part.Kind == TPart::Reference) {
      RenderReference(part, recipient, sink);
    } else if (!recipient) {
      sink.Value(part.Run.Text);
    } else if (part.Kind == TPart::Column) {
      const std::string_view value = recipient->Field(part.Index);
      const bool isInPage = part.Place == FieldPlace::Text && form_ == TextForm::Html;
      const bool mayHaveMarkup = IsFreeText(context_->Campaign.Columns[static_cast<size_t>(part.Index)].Content);
      if (isInPage && value.find_first_of("<&") != value.npos)
        sink.Value(mayHaveMarkup ? ValueInHtml(value) : WordsInHtml(value));
      else if (part.Place == FieldPlace::Text) sink.Value(value);
      else if (part.Place == FieldPlace::InAttribute) sink.Value(ValueInAttribute(value));
      else
        sink.Value(part.IsMd5 ? context_->Md5InLink(context_->Md5Of(*recipient))
                              : context_->InLink(value, part.Place, form_));
    } else if (part.Kind == TPart::LinkMd5) {
      sink.Value(context_->Md5InLink(context_->KeyWithProof(*recipient)));
    } else if (part.Kind == TPart::LinkEmail) {
      sink.Value(BehindSeparator(Encoded(recipient->Field(context_->EmailColumn), ChangesLink), context_->Campaign));
    } else {
      sink.Value(BehindSeparator(context_->GetSystemVar(SystemVariable::CalcLng, recipient), context_->Campaign));
    }
  }
}

std::string TTemplate::Render(const TRecipient *recipient) const {
  TTextSink sink;
  Render(recipient, sink);
  return std::move(sink.text);
}

void TTemplate::PrepareForBody(bool eightBit) {
  for (const auto &part : parts_) {
    if (part->Kind == TPart::Literal) {
      std::string bytes = form_ == TextForm::Html ? EncodeHtml(part->Run.Text, context_->CodePage)
                                                  : EncodeText(part->Run.Text, context_->CodePage);
      if (eightBit) part->Run.EightBit = WithLineEnds(bytes);
      part->Run.Quoted = std::make_unique<TQpRun>(std::move(bytes));
    }
    for (auto &content : part->Contents) content.PrepareForBody(eightBit);
  }
}
