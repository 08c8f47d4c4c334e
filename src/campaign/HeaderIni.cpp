/*
 * Loads and saves the header fields of a message in two passes over the same settings. Addresses,
 * charset and switches go through a TIniRecord, while names, subject and organization go line by
 * line through the table rawFields, so that their quotes and leading blanks survive. Both passes
 * use the code page of the charset that the file names.
 */
#include "campaign/HeaderIni.h"
#include "campaign/IniRecord.h"
#include "shared/Strings.h"
#include <algorithm>
#include <optional>

namespace {

void HeaderFields(TIniRecord &ini, THeaderInfos &infos, THeaderUse &use, std::string &charset) {
  ini.Field("From", "Email", infos.FromMail, "");
  ini.Field("ReplyTo", "Email", infos.ReplyToMail, "");
  ini.Field("Recipient", "Email", infos.ToMail, "");
  ini.Field("CC", "Email", infos.CcMail, "");
  ini.Field("Confirmation", "Email", infos.ConfirmMail, "");
  const bool olderMailer = ini.Reads() && !ini.Has("Others", "XMailer_utf8");
  if (olderMailer) ini.Field("Others", "XMailer", infos.Mailer, "-2");
  else ini.Utf8Field("Others", "XMailer_utf8", infos.Mailer, "-2");
  ini.Field("Others", "Charset", charset, "UTF-8");
  ini.Field("Use", "CC", use.Cc, false);
  ini.Field("Use", "Organization", use.Organization, false);
  ini.Field("Use", "Confirmation", use.Confirmation, false);
  ini.Field("Use", "XMailer", use.Mailer, false);
  ini.Field("Use", "XPriority", use.Priority, false);
  ini.Field("Use", "To", use.To, false);
}

/// These are taken as they stand behind "=", with quotes and the blanks they begin with.
struct TRawField {
  const char *section, *key;
  std::string THeaderInfos::*value;
};
// Loading and saving both walk this table, so a field added here is read and written alike. It
// must not stand in HeaderFields as well, or the later pass would overwrite what the earlier one
// did.
constexpr TRawField rawFields[] = {
    {"From", "Name", &THeaderInfos::FromName},       {"ReplyTo", "Name", &THeaderInfos::ReplyToName},
    {"Recipient", "Name", &THeaderInfos::ToName},    {"CC", "Name", &THeaderInfos::CcName},
    {"Confirmation", "Name", &THeaderInfos::ConfirmName}, {"Others", "Subject", &THeaderInfos::Subject},
    {"Others", "Organization", &THeaderInfos::Organization}};

/// What follows "=" when the line is that of the key.
std::optional<std::string_view> RawValue(std::string_view line, std::string_view key) {
  // Only the ends of the whole line and the key are trimmed: "Subject = Hi" gives " Hi" with its
  // blank. The first "=" divides, so "Name=a=b" gives "a=b".
  line = TrimView(line);
  const size_t equals = line.find('=');
  if (equals == line.npos || !EqualNoCase(TrimView(line.substr(0, equals)), key)) return std::nullopt;
  return line.substr(equals + 1);
}

std::string ReadRaw(const TIni &ini, const TRawField &field) {
  for (const std::string &line : ini.Lines(field.section))
    if (const auto value = RawValue(line, field.key)) return std::string(*value);
  return "";
}

void WriteRaw(TIni &ini, const TRawField &field, const std::string &value) {
  std::vector<std::string> lines = ini.Lines(field.section);
  // Replaces the same line that ReadRaw would find, the first one, and leaves the others of the
  // section in their order. A new key goes to the section's end.
  const auto line = std::find_if(lines.begin(), lines.end(), [&](const auto &other) { return RawValue(other, field.key); });
  const std::string written = std::string(field.key) + "=" + value;
  if (line == lines.end()) lines.push_back(written);
  else *line = written;
  ini.SetLines(field.section, lines);
}

} // namespace

THeaderFile THeaderFile::LoadHeaderIni(const TIni &ini, std::string_view emailField) {
  THeaderFile file;
  const int codePage = GetCodepageFromCharset(ini.ReadString("Others", "Charset", "UTF-8"));
  TIniRecord record = TIniRecord::Reader(ini, codePage);
  HeaderFields(record, file.Infos, file.Use, file.Charset);
  // Decoding comes after the line is taken apart. A missing key gives an empty text.
  for (const TRawField &field : rawFields) file.Infos.*field.value = DecodeStored(ReadRaw(ini, field), codePage);
  if (!record.Has("Use", "To")) file.Use.To = !EqualNoCase(file.Infos.ToMail, emailField);
  return file;
}

void THeaderFile::SaveHeaderIni(TIni &ini) const {
  THeaderFile written = *this;
  const int codePage = GetCodepageFromCharset(Charset);
  for (const TRawField &field : rawFields) WriteRaw(ini, field, EncodeStored(Infos.*field.value, codePage));
  TIniRecord record = TIniRecord::Writer(ini, codePage);
  HeaderFields(record, written.Infos, written.Use, written.Charset);
  // The mailer now stands under the UTF-8 key, and loading looks at this one only when that is
  // missing.
  ini.EraseKey("Others", "XMailer");
}
