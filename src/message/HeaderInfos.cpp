#include "message/HeaderInfos.h"
#include "message/HeaderFolding.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cstdio>

namespace {

class THeaderLines {
public:
  /// An existing line takes the value, an empty value removes it.
  void Set(HeaderKind kind, std::string value) {
    const std::string name(HeaderNames[static_cast<size_t>(kind)]);
    const auto line = std::find_if(lines.begin(), lines.end(), [&](const auto &other) { return other.first == name; });
    if (value.empty()) {
      if (line != lines.end()) lines.erase(line);
    } else if (line != lines.end()) {
      line->second = std::move(value);
    } else {
      lines.emplace_back(name, std::move(value));
    }
  }
  std::vector<std::pair<std::string, std::string>> lines;
};

std::string AddressOf(std::string_view name, std::string_view mail) {
  return std::string(TrimView(name)) + " <" + std::string(TrimView(mail)) + ">";
}

std::string_view ImportanceOf(std::string_view priority) {
  return priority == "1" ? "high" : priority == "3" ? "normal" : priority == "5" ? "low" : "";
}

} // namespace

std::vector<std::pair<std::string, std::string>> HeadersToList(const THeaderInfos &infos, const THeaderUse &use,
                                                               SendMode mode, bool useRouting, bool checkTo) {
  THeaderLines headers;
  if (use.Mailer && !useRouting)
    headers.Set(HeaderKind::XMailer, infos.Mailer == "-2" ? MailerName(ProgramVersion) : infos.Mailer);
  if (use.Priority && !infos.Priority.empty()) {
    headers.Set(HeaderKind::XPriority, infos.Priority);
    headers.Set(HeaderKind::Importance, std::string(ImportanceOf(infos.Priority)));
  }
  headers.Set(HeaderKind::MessageId, "{$MESSAGE-ID}");
  headers.Set(HeaderKind::MimeVersion, "1.0");
  headers.Set(HeaderKind::Date, "{$DATE}");
  headers.Set(HeaderKind::From, AddressOf(infos.FromName, infos.FromMail));
  headers.Set(HeaderKind::ReplyTo, AddressOf(infos.ReplyToName, infos.ReplyToMail));
  headers.Set(HeaderKind::ListUnsubscribe, "{$List-Unsubscribe}");
  const bool everybodyHimself = (checkTo && !use.To) || TrimView(infos.ToMail).empty();
  headers.Set(HeaderKind::To, AddressOf(infos.ToName, everybodyHimself ? "{Email}" : infos.ToMail));
  if (use.Cc) headers.Set(HeaderKind::Cc, AddressOf(infos.CcName, infos.CcMail));
  headers.Set(HeaderKind::Subject, std::string(TrimView(infos.Subject)));
  if (use.Organization) headers.Set(HeaderKind::Organization, std::string(TrimView(infos.Organization)));
  if (use.Confirmation) headers.Set(HeaderKind::Confirmation, AddressOf(infos.ConfirmName, infos.ConfirmMail));
  DropHeadersOf(mode, headers.lines);
  return std::move(headers.lines);
}

void DropHeadersOf(SendMode mode, std::vector<std::pair<std::string, std::string>> &lines) {
  std::erase_if(lines, [&](const auto &line) {
    return (mode != SendMode::Direct && line.first == HeaderNames[static_cast<size_t>(HeaderKind::MessageId)]) ||
           (mode == SendMode::Relay && line.first == HeaderNames[static_cast<size_t>(HeaderKind::ListUnsubscribe)]);
  });
}

std::string MailerName(const TVersion &version) {
  char text[64];
  std::snprintf(text, sizeof text, "Tovarelle %x.%x.%x.%x", static_cast<unsigned>(version.Major),
                static_cast<unsigned>(version.Minor), static_cast<unsigned>(version.Release),
                static_cast<unsigned>(version.Build));
  return text;
}
