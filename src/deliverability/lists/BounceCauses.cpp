/*
 * Turns the causes file into a list and back, and finds the cause that a bounce's code belongs to.
 * LoadBouncesDef comes first: without a file it leaves the list empty, and then saving and
 * SetPresentCodes do nothing. Otherwise it puts OtherCause at the end, where SetPresentCodes
 * expects it; that method looks each code up by GetCauseText and files it under the cause found.
 */
#include "deliverability/lists/BounceCauses.h"
#include "base/Files.h"
#include "shared/Charsets.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

constexpr const char *fileName = "BouncesDef.dat", *causesSection = "Causes";
constexpr std::string_view fieldEnd = "\xA4"; // "¤" as the file has it

// Escapes after the text has become single bytes, so "¤" inside a name is the one byte A4 and
// can't pass for a field's end: "a¤b" gives "a%A4b", from 0xA4 >> 4 = 10 and 0xA4 & 15 = 4.
std::string EscapeField(std::string_view text) {
  std::string escaped;
  for (const char c : EncodeText(text, WindowsCodePage)) {
    constexpr std::string_view special = "%+\"\xA4", digits = "0123456789ABCDEF";
    const auto byte = static_cast<unsigned char>(c);
    if (special.find(c) == special.npos) escaped += c;
    else (((escaped += '%') += digits[byte >> 4]) += digits[byte & 15]);
  }
  return escaped;
}

std::string JoinCodes(const std::vector<std::string> &codes) {
  std::string joined;
  for (const std::string &code : codes) joined += (joined.empty() ? "" : ",") + code;
  return joined;
}

} // namespace

std::vector<TBounceCause> TBounceCauses::ReadCauses(std::string_view text) {
  std::vector<TBounceCause> causes;
  for (const auto &[key, value] : TIni(text).Values(causesSection)) {
    // The field end is one byte here but two in UTF-8, so the value has to become code-page bytes
    // before it is split; each field is decoded again afterwards.
    const std::string bytes = EncodeText(DecodeMixed(value), WindowsCodePage); // some copies are UTF-8
    std::vector<std::string> fields = ExtractHTTPFields(fieldEnd, bytes, true);
    if (fields.size() < 4) continue;
    for (std::string &field : fields) field = DecodeMixed(field);
    causes.push_back({.Name = fields[0],
                      .Codes = ExtractHTTPFields(",", fields[2], false),
                      .Hard = EqualNoCase(fields[1], "hard"),
                      .Configurable = EqualNoCase(fields[3], "cfg")});
  }
  return causes;
}

void TBounceCauses::LoadBouncesDef(const std::string &applicationData) {
  causes_.clear();
  const std::optional<std::string> text = ReadFileIfExists(applicationData + fileName);
  if (!text) return;
  causes_ = ReadCauses(*text);
  causes_.push_back({.Name = std::string(OtherCause)});
}

void TBounceCauses::SaveBouncesDef(const std::string &applicationData) const {
  if (causes_.empty()) return;
  TIni ini;
  for (size_t i = 0; i < causes_.size(); ++i) {
    const TBounceCause &cause = causes_[i];
    // Loading adds this cause anew, so from the file it would come twice.
    if (EqualNoCase(cause.Name, OtherCause)) continue;
    std::string value = EscapeField(cause.Name);
    for (const std::string &field : {std::string(cause.Hard ? "hard" : "soft"), EscapeField(JoinCodes(cause.Codes)),
                                     std::string(cause.Configurable ? "cfg" : "ncfg")})
      (value += fieldEnd) += field;
    ini.WriteString(causesSection, std::to_string(i), value);
  }
  ini.SaveTo(applicationData + fileName);
}

bool TBounceCauses::Remove(std::string_view name) {
  return std::erase_if(causes_, [&](const TBounceCause &cause) { return EqualNoCase(cause.Name, name); }) > 0;
}

std::string TBounceCauses::GetCauseText(std::string_view code) const {
  // The whole code is looked for in all causes before it is shortened, so a cause with "5.7.606"
  // wins over one with "5.7". Without such a cause the search goes on with "5.7", then "5", then
  // gives up.
  for (auto cause = causes_.rbegin(); cause != causes_.rend(); ++cause)
    for (const std::string &known : cause->Codes)
      if (EqualNoCase(known, code)) return cause->Name;
  const size_t dot = code.rfind('.');
  return dot == code.npos ? "" : GetCauseText(code.substr(0, dot));
}

void TBounceCauses::SetPresentCodes(const std::vector<std::string> &codes) {
  if (causes_.empty()) return;
  // Codes of an earlier call would otherwise stay among the others though no present bounce has
  // them.
  causes_.back().Codes.clear();
  for (const std::string &code : codes) {
    const std::string name = GetCauseText(code);
    const auto cause = std::ranges::find(causes_, name.empty() ? OtherCause : name, &TBounceCause::Name);
    if (std::ranges::find(cause->Codes, code) == cause->Codes.end()) cause->Codes.push_back(code);
  }
}
