#include "message/PlatformText.h"
#include "message/FieldWalk.h"
#include "message/HtmlCharacters.h"
#include "message/MergeTags.h"
#include "message/TrackingUrls.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"

namespace {

struct TPlatformWriter {
  TTemplateContext &context;
  TextForm form;
  const bool routing = context.Campaign.Mode == SendMode::Routing;

  std::string Text(std::string_view text) {
    std::string out;
    WalkFields(
        text, form, [&](std::string_view literal) { out += Literal(literal); },
        [&](std::string_view field, FieldPlace place) { out += Field(field, place != FieldPlace::Text); });
    return out;
  }

  /// For the routing platform "[" begins a merge tag, "[[" is the character.
  std::string Literal(std::string_view text) const { return routing ? Replace(text, "[", "[[") : std::string(text); }

  std::string Tag(std::string_view name, bool inLink) const {
    if (!routing) return "{" + std::string(inLink ? "lnk_" : "") + std::string(name) + "}";
    return "[" + std::string(inLink ? "lnk_" : "") + EncodeToken(name, context.CodePage) + "]";
  }

  std::string Variable(std::string_view name, bool inLink) {
    const SystemVariable variable = SystemVariableNamed(name);
    if (variable == SystemVariable::WebCopyDataNum) return Tag("webcopydatanum", false);
    if (variable == SystemVariable::CalcLng) {
      (inLink ? context.Usage.LinkFields : context.Usage.UsedFields).insert("$calclng");
      return routing ? "[Lnk_calclng]" : "{Lnk_calclng}";
    }
    if (variable != SystemVariable::ListUnsubscribe) return Literal(context.GetSystemVar(variable, nullptr));
    const std::string link = GetBuildUSBLink(context.Campaign);
    if (context.Campaign.Tracking.Active) context.Usage.LinkFields.insert({"md5", "$calclng"});
    return link.empty() ? link : "<" + Replace(link, "&amp;", "&") + ">";
  }

  /// The routing platform gets every content, between tags that it shows or drops; the relay knows none.
  std::string Reference(int reference, std::string_view name) {
    if (!context.BeginReference(reference)) return {};
    context.Usage.UsedRefs.emplace(name);
    context.Usage.UsedFields.emplace(name);
    std::string out;
    const auto &contents = context.References.Reference(reference).Contents;
    for (size_t i = 0; routing && i < contents.size(); ++i) {
      const TContenu &content = contents[i];
      const std::string token = EncodeToken(std::string(name) + "_" + content.Name, context.CodePage);
      out += "[" + token + "]" + Text(context.ContentText(content, form)) + "[/" + token + "]";
    }
    context.EndReference();
    return out;
  }

  std::string Field(std::string_view source, bool inLink) {
    const std::string name = DecodeEntities(source);
    if (name.size() >= 2 && name[0] == '$') return Variable(TrimView(std::string_view(name).substr(1)), inLink);
    if (name.size() >= 2 && name[0] == '*') {
      const std::string_view variable = TrimView(std::string_view(name).substr(1));
      context.Usage.GlobalVariables.emplace(variable);
      for (const auto &[known, value] : context.Campaign.GlobalVariables)
        if (SameText(known, variable)) return Literal(value);
      return {};
    }
    if (const int reference = context.References.IsRef(name); reference >= 0) return Reference(reference, name);
    const int column = ColumnNamed(context.Campaign, name);
    const bool namedEmail = EqualNoCase(name, "email"),
               isEmail = namedEmail || (column >= 0 && column == context.EmailColumn);
    if (column < 0 && !isEmail && !EqualNoCase(name, "md5")) return "{" + Literal(source) + "}";
    // Whatever its caption, the addresses travel as "Email".
    const std::string written = isEmail && !namedEmail ? "Email" : name;
    if (inLink && !isEmail) context.Usage.LinkFields.insert(written);
    if (!inLink) context.Usage.UsedFields.insert(written);
    if (!inLink && form == TextForm::Header) context.Usage.HeaderFields.insert(written);
    return Tag(written, inLink && !isEmail);
  }
};

} // namespace

std::string SubstituteForPlatform(std::string_view text, TTemplateContext &context, TextForm form) {
  if (context.Campaign.Purpose == BuildPurpose::HeatPicture) return std::string(text);
  std::string out = TPlatformWriter{context, form}.Text(text);
  if (context.Campaign.Mode == SendMode::Routing) out = Replace(Replace(out, MarkedLinkStart, "["), MarkedLinkEnd, "]");
  return out;
}

std::string EncodeForPlatform(std::string_view text, const TTemplateContext &context, TextForm form) {
  const auto encoded = [&](std::string_view part) {
    return form == TextForm::Html ? EncodeHtml(part, context.CodePage) : EncodeText(part, context.CodePage);
  };
  constexpr std::string_view Mark = "¤", MarkByte = "\xA4";
  std::string out;
  for (size_t start = text.find(MarkedLinkStart); start != std::string_view::npos; start = text.find(MarkedLinkStart)) {
    const size_t end =
        std::min(text.find(MarkedLinkEnd, start), text.size() - MarkedLinkEnd.size()) + MarkedLinkEnd.size();
    out += encoded(text.substr(0, start));
    std::string_view link = text.substr(start, end - start);
    for (size_t mark = link.find(Mark); mark != std::string_view::npos; mark = link.find(Mark)) {
      (out += encoded(link.substr(0, mark))) += MarkByte;
      link.remove_prefix(mark + Mark.size());
    }
    out += encoded(link);
    text.remove_prefix(end);
  }
  return out += encoded(text);
}
