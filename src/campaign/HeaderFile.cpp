/*
 * Reads and writes the header fields of a message through one list of keys, HeaderFields, which
 * serves both directions: a reading record fills the variables, a writing one stores them. The
 * charset has to be known before the list is gone through, as it decides how the other texts are
 * decoded.
 */
#include "campaign/HeaderFile.h"
#include "campaign/CampaignFiles.h"
#include "campaign/IniRecord.h"
#include "shared/Strings.h"

namespace {

void HeaderFields(TIniRecord &ini, THeaderInfos &infos, THeaderUse &use, std::string &charset) {
  ini.RawField("From", "Name", infos.FromName);
  ini.Field("From", "Email", infos.FromMail, "");
  ini.RawField("ReplyTo", "Name", infos.ReplyToName);
  ini.Field("ReplyTo", "Email", infos.ReplyToMail, "");
  ini.RawField("Recipient", "Name", infos.ToName);
  ini.Field("Recipient", "Email", infos.ToMail, "");
  ini.RawField("CC", "Name", infos.CcName);
  ini.Field("CC", "Email", infos.CcMail, "");
  ini.RawField("Confirmation", "Name", infos.ConfirmName);
  ini.Field("Confirmation", "Email", infos.ConfirmMail, "");
  ini.RawField("Others", "Subject", infos.Subject);
  ini.RawField("Others", "Organization", infos.Organization);
  // Only a file without the UTF-8 key is asked for the older one, whose text is in the file's
  // charset. Writing always takes the UTF-8 key.
  const bool olderMailer = ini.Reads() && !ini.Has("Others", "XMailer_utf8");
  if (olderMailer) ini.Field("Others", "XMailer", infos.Mailer, "-2");
  else ini.Utf8Field("Others", "XMailer_utf8", infos.Mailer, "-2");
  ini.Field("Others", "XPriority", infos.Priority, "3");
  ini.Field("Others", "Charset", charset, "UTF-8");
  ini.Field("Use", "CC", use.Cc, false);
  ini.Field("Use", "Organization", use.Organization, false);
  ini.Field("Use", "Confirmation", use.Confirmation, false);
  ini.Field("Use", "XMailer", use.Mailer, false);
  ini.Field("Use", "XPriority", use.Priority, false);
  ini.Field("Use", "To", use.To, false);
}

} // namespace

THeaderFile THeaderFile::LoadHeaderIni(const TIni &ini, std::string_view emailField) {
  THeaderFile file;
  const int codePage = GetCodepageFromCharset(ini.ReadString("Others", "Charset", "UTF-8"));
  TIniRecord record = TIniRecord::Reader(ini, codePage);
  HeaderFields(record, file.Infos, file.Use, file.Charset);
  // A file without this switch has it derived: "{email}" as recipient equals the placeholder in
  // any case and gives false, another address gives true.
  if (!record.Has("Use", "To")) file.Use.To = !EqualNoCase(file.Infos.ToMail, emailField);
  return file;
}

void THeaderFile::SaveHeaderIni(TIni &ini) const {
  // HeaderFields wants variables that it may change, so a const object hands it a copy.
  THeaderFile written = *this;
  const int codePage = GetCodepageFromCharset(Charset);
  TIniRecord record = TIniRecord::Writer(ini, codePage);
  HeaderFields(record, written.Infos, written.Use, written.Charset);
  ini.EraseKey("Others", "XMailer");
}

std::string SenderOfCampaign(const std::string &folder) {
  // `folder` has to end with "/", as the file's name is put right behind it.
  return Trim(TIni::FromFile(folder + CampaignFile::Header).ReadString("From", "Email"));
}
