/*
 * Builds the address from the session's preview snapshot: web root, theme number, then language,
 * page kind and the escaped sample address as parameters.
 */
#include "sending/UnsubscribePreview.h"
#include "message/MergeFields.h"
#include "session/Session.h"
#include "shared/Loc.h"
#include "shared/Urls.h"

std::string UnsubscribePreviewUrl(const TSession &session, const TRow &row) {
  const TMessageSnapshot message = session.Snapshot(BuildPurpose::Preview);
  if (message.Tracking.wwwRoot.empty()) return "";
  // Without a language column or a row the value stays empty, and only the message's language
  // settings, its rules and the interface language decide.
  const int column = message.Language.Column.empty() ? -1 : ColumnNamed(message, message.Language.Column);
  const std::string_view value = row && column >= 0 ? row.GetField(column) : std::string_view();
  const std::string language(CalcAutoLng(message.Language, message.LanguageRules.get(), value, InterfaceLanguage()));
  const auto page = [&](std::string_view kind) {
    return message.Tracking.wwwRoot + std::to_string(message.Tracking.UsbTheme) + "/usb.htm?l=" + language +
           "&p=" + std::string(kind) + "&mel=" + UrlStr(SampleAddress);
  };
  const std::string admin = "&adm=" + UrlStr(message.Tracking.UsbAdmin);
  // Any other kind gets the "vl" page, which carries the "vcf" page within its last parameter.
  if (message.Tracking.UsbKind == UnsubscribeKind::Service) return page("cf") + admin;
  // The page takes all that follows for the address of the next one.
  return page("vl") + admin + "&lnk=" + page("vcf");
}
