#include "sending/PlannedSend.h"
#include "message/HeaderFolding.h"
#include "message/HeaderInfos.h"
#include "session/Session.h"
#include "shared/Settings.h"
#include "shared/Strings.h"
#include <cstdint>

namespace {
// In UTC: the next start may be in another time zone.
constexpr std::string_view Key = "\\PlannedSend", Campaign = "Campaign", Time = "Time", Id = "CampaignID",
                           Begun = "Begun";
} // namespace

void RememberPlannedSend(TSettings &settings, const TPlannedSend &planned) {
  settings.BeginUpdate();
  settings.Write(Key, Campaign, planned.CampaignFolder);
  settings.Write(Key, Time, EncodeDateISO8601(LocalToUTC(planned.Time), true));
  settings.Write(Key, Id, planned.CampaignId);
  settings.Write(Key, Begun, planned.HasBegun);
  settings.EndUpdate();
}

void ForgetPlannedSend(TSettings &settings) {
  if (settings.Has(Key, Campaign)) settings.EraseKey(Key);
}

std::optional<TPlannedSend> FindPlannedSend(const TSettings &settings) {
  const TPlannedSend planned{settings.ReadString(Key, Campaign),
                             UTCToLocal(DecodeDateISO8601(settings.ReadString(Key, Time), true)),
                             settings.ReadString(Key, Id), settings.ReadBool(Key, Begun, false)};
  return planned.CampaignFolder.empty() || !planned.Time ? std::nullopt : std::optional(planned);
}

std::string DigestOfMessage(const TSession &session) {
  const TMessageSnapshot message = session.Snapshot(BuildPurpose::Send);
  std::string text = message.Html + '\0' + message.Text;
  for (const auto &[name, value] : message.HeaderLines)
    if (HeaderIndex(name) != static_cast<int>(HeaderKind::XMailer)) text += '\0' + name + ":" + value; // the program's
  for (const std::string &attachment : message.Attachments) text += '\0' + attachment;
  for (const TReference &reference : session.Campaign.References.Items) {
    if (text.find("{" + reference.ID() + "}") == std::string::npos) continue;
    for (const TContenu &content : reference.Contents) {
      text += '\0' + content.Text + (content.Inverted ? "!" : "");
      for (const TRegle &rule : content.Rules)
        text +=
            '\0' + std::to_string(static_cast<int>(rule.Kind)) + (rule.And ? "&" : "|") + rule.Field + "=" + rule.Value;
    }
  }
  uint64_t digest = 14695981039346656037u;                        // FNV-1a
  for (const char c : Replace(text, session.Campaign.Folder, "")) // lies elsewhere on other computers
    digest = (digest ^ static_cast<unsigned char>(c)) * 1099511628211u;
  return std::to_string(digest);
}
