#include "sending/MessageAsSent.h"
#include "message/MsgBuilder.h"
#include "sending/UnsubscribeLine.h"

std::string MessageAsSent(const TSession &session, const TRow &row) {
  emit session.Campaign.FlushEdits();
  TMessageSnapshot message = session.Snapshot(BuildPurpose::Send);
  TTrackingInfos &tracking = message.Tracking;
  if (tracking.Active && message.HasHtml && tracking.UsbKind != UnsubscribeKind::None && !message.Links.IsLinkForUSB())
    AddUnsubscribeLine(message);
  // The service tells its addresses when a campaign is registered, which is later.
  for (std::string *address : {&tracking.HitUrl, &tracking.UsbUrl})
    if (address->empty()) *address = "https://links.example/?";
  TMsgBuilder builder(std::move(message));
  std::vector<std::string_view> fields;
  if (row) row.GetFields(fields);
  const TRecipient recipient{fields, row ? session.Campaign.Recipients.IndexOf(row) + 1 : -1};
  return builder.Text(&recipient);
}
