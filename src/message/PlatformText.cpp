#include "message/PlatformText.h"
#include "message/FieldWalk.h"
#include "message/HtmlCharacters.h"
#include "message/MergeTags.h"
#include "message/TrackingUrls.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

class TPlatformWriter {
public:
  TPlatformWriter(TTemplateContext &context, TextForm form) : context_(context), form_(form) {}

  std::string Text(std::string_view text) {
    std::string out;
    WalkFields(
        text, form_, [&](std::string_view literal) { out += Literal(literal); },
        [&](std::string_view field, FieldPlace place) {
          const bool isMade = routing_ && (IsInAddress(place) || IsValueInPage(field));
          out += isMade ? Made(field, place) : Field(field, IsInAddress(place));
        });
    return out;
  }

private:
  /// For the routing platform "[" begins a merge tag, "[[" is the character.
  std::string Literal(std::string_view text) const { return routing_ ? Replace(text, "[", "[[") : std::string(text); }

  std::string Tag(std::string_view name) const {
    return routing_ ? "[" + EncodeToken(name, context_.CodePage) + "]" : "{" + std::string(name) + "}";
  }

  /// The platform has one column for header, text version and page. In the page "<" may be a sign of the text.
  bool IsValueInPage(std::string_view field) const {
    const int column = form_ == TextForm::Html ? ColumnNamed(context_.Campaign, DecodeEntities(field)) : -1;
    return column >= 0 && column != context_.EmailColumn;
  }

  /// A tag for a value that this program makes. One field may have several, since places differ in what they need.
  std::string Made(std::string_view field, FieldPlace place) {
    const bool isVariable = field.starts_with('$'); // the same in all places
    const TMadeValue value = isVariable ? TMadeValue{std::string(field)} : TMadeValue{std::string(field), place, form_};
    const TTemplate made = TTemplate::OfField(value, context_);
    if (made.IsStatic()) return Literal(made.Render(nullptr));
    std::string name = DecodeEntities(field);
    std::erase_if(name, [](char c) { return c == '$' || static_cast<unsigned char>(c) < ' '; });
    const std::string first = "lnk_" + EncodeToken(name, context_.CodePage);
    std::string tag = first;
    auto &values = context_.Usage.MadeValues;
    for (int number = 2; values.contains(tag) && values[tag] != value; ++number)
      tag = first + "." + std::to_string(number);
    values[tag] = value;
    return "[" + tag + "]";
  }

  std::string Variable(std::string_view name, bool inLink) {
    const SystemVariable variable = SystemVariableNamed(name);
    if (variable == SystemVariable::WebCopyDataNum || variable == SystemVariable::WebCopyKey ||
        variable == SystemVariable::MessageProof) {
      const std::string tag = LowerText(name);
      context_.Usage.MadeValues[tag] = {"$" + tag};
      return Tag(tag);
    }
    if (variable == SystemVariable::CalcLng) {
      (inLink ? context_.Usage.LinkFields : context_.Usage.UsedFields).insert("$calclng");
      context_.Usage.MadeValues["Lnk_calclng"] = {"$calclng"};
      return routing_ ? "[Lnk_calclng]" : "{Lnk_calclng}";
    }
    if (variable != SystemVariable::ListUnsubscribe) return Literal(context_.GetSystemVar(variable, nullptr));
    if (context_.Campaign.Tracking.Active) context_.Usage.LinkFields.insert({"md5", "$calclng"});
    std::string link = GetBuildUSBLink(context_.Campaign);
    if (link.empty()) return link;
    if (routing_) link = ResolveMarkedLinks(link, context_.Campaign);
    link = Replace(link, "&amp;", "&");
    if (!routing_) return "<" + link + ">";
    std::string out;
    WalkFields(
        link, form_, [&](std::string_view literal) { out += Literal(literal); },
        [&](std::string_view field, FieldPlace) { out += Made(field, FieldPlace::InAddress); });
    return "<" + out + ">";
  }

  /// The routing platform gets every content, between tags that it shows or drops; the relay knows none.
  std::string Reference(int reference, std::string_view name) {
    if (!context_.BeginReference(reference)) return {};
    context_.Usage.UsedRefs.emplace(name);
    context_.Usage.UsedFields.emplace(name);
    std::string out;
    const auto &contents = context_.References.Reference(reference).Contents;
    for (size_t i = 0; routing_ && i < contents.size(); ++i) {
      const std::string token = ContentToken(name, contents[i].Name, context_.CodePage);
      out += "[" + token + "]" + Text(context_.ContentText(contents[i], form_)) + "[/" + token + "]";
    }
    context_.EndReference();
    return out;
  }

  std::string Field(std::string_view source, bool inLink) {
    const std::string name = context_.NameInPlace(DecodeEntities(source));
    if (name.size() >= 2 && name[0] == '$') return Variable(TrimView(std::string_view(name).substr(1)), inLink);
    if (name.size() >= 2 && name[0] == '*') {
      const std::string_view variable = TrimView(std::string_view(name).substr(1));
      context_.Usage.GlobalVariables.emplace(variable);
      const auto known = context_.Variables.find(FoldText(variable));
      return known == context_.Variables.end() ? std::string() : Literal(known->second);
    }
    if (const int reference = context_.References.IsRef(name); reference >= 0) return Reference(reference, name);
    const int column = ColumnNamed(context_.Campaign, name);
    const bool namedEmail = EqualNoCase(name, "email"),
               isEmail = namedEmail || (column >= 0 && column == context_.EmailColumn);
    if (column < 0 && !isEmail && (routing_ || !EqualNoCase(name, "md5"))) return "{" + Literal(source) + "}";
    // Whatever its caption, the addresses travel as "Email".
    const std::string written = isEmail && !namedEmail ? "Email" : name;
    if (inLink && !isEmail) {
      context_.Usage.LinkFields.insert(written);
      context_.Usage.MadeValues["lnk_" + written] = {written, FieldPlace::InAddress, form_};
      return Tag("lnk_" + written);
    }
    context_.Usage.UsedFields.insert(written);
    if (form_ == TextForm::Header) context_.Usage.HeaderFields.insert(written);
    return Tag(written);
  }

  TTemplateContext &context_;
  const TextForm form_;
  const bool routing_ = context_.Campaign.Mode == SendMode::Routing;
};

std::string Encoded(std::string_view text, const TTemplateContext &context, TextForm form) {
  return form == TextForm::Html ? EncodeHtml(text, context.CodePage) : EncodeText(text, context.CodePage);
}

} // namespace

std::string SubstituteForPlatform(std::string_view text, TTemplateContext &context, TextForm form) {
  if (context.Campaign.Purpose == BuildPurpose::HeatPicture) return std::string(text);
  TPlatformWriter writer(context, form);
  std::string resolved =
      context.Campaign.Mode == SendMode::Routing ? ResolveMarkedLinks(text, context.Campaign) : std::string(text);
  return writer.Text(context.WithPlaces(std::move(resolved), form));
}

std::string EncodeForRelay(std::string_view text, const TTemplateContext &context, TextForm form) {
  constexpr std::string_view Mark = "¤", MarkByte = "\xA4";
  std::string out;
  for (size_t start = text.find(MarkedLinkStart); start != std::string_view::npos; start = text.find(MarkedLinkStart)) {
    const size_t end =
        std::min(text.find(MarkedLinkEnd, start), text.size() - MarkedLinkEnd.size()) + MarkedLinkEnd.size();
    out += Encoded(text.substr(0, start), context, form);
    std::string_view link = text.substr(start, end - start);
    for (size_t mark = link.find(Mark); mark != std::string_view::npos; mark = link.find(Mark)) {
      (out += Encoded(link.substr(0, mark), context, form)) += MarkByte;
      link.remove_prefix(mark + Mark.size());
    }
    out += Encoded(link, context, form);
    text.remove_prefix(end);
  }
  return out += Encoded(text, context, form);
}

void AppendForRouting(TTaggedText &out, std::string_view text, const TTemplateContext &context, TextForm form) {
  const auto keep = [&](std::string_view written) {
    out.Tags.push_back({out.Bytes.size(), written.size()});
    out.Bytes += written;
  };
  const auto literal = [&](std::string_view part) {
    for (const char c : Encoded(part, context, form)) {
      if (c == '[') keep("=5B");
      else out.Bytes += c;
    }
  };
  size_t at = 0;
  for (const TKeptSpan &tag : TMergeTags::Of(context.Campaign, context.CodePage).FindIn(text)) {
    literal(text.substr(at, tag.From - at));
    keep(text.substr(tag.From, tag.Length));
    at = tag.From + tag.Length;
  }
  literal(text.substr(at));
}
