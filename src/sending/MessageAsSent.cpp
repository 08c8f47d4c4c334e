#include "sending/MessageAsSent.h"
#include "message/HtmlReferences.h"
#include "message/MsgBuilder.h"
#include "sending/SendOrder.h"
#include "sending/UnsubscribeLine.h"
#include "shared/Strings.h"

namespace {

/// "www.shop.example" or "https://shop.example/spring".
bool IsAddress(std::string_view text) {
  const std::string lower = LowerText(TrimView(text));
  return (lower.starts_with("http") || lower.starts_with("www.")) &&
         lower.find_first_of(" \t\r\n") == std::string::npos;
}

/// Whoever judges the message must see whether an address that is shown is the one that the link leads to.
void ShowWhereAddressesLead(TMessageSnapshot &message) {
  std::string address, shown;
  THTMLPARSER::Rewrite(message.Html, [&](THTMLITEM &item) {
    if (item.Kind == HtmlItemKind::Text) shown += item.Source;
    if (item.Opens(HtmlTag::A)) {
      shown.clear();
      ChangeAddresses(item, [&](std::string_view link, AddressPlace) -> std::optional<std::string> {
        address = link;
        return {};
      });
    }
    if (item.Kind == HtmlItemKind::ClosingTag && item.Tag == HtmlTag::A && IsAddress(shown))
      message.Links.RemoveTrackedLink(address);
  });
}

} // namespace

void RenewMessage(TSendOrder &order, const TSession &session, const TCampaignDocument &campaign) {
  TMessageSnapshot message = session.Snapshot(campaign, BuildPurpose::Send);
  message.RecipientCount = order.Message.RecipientCount;
  message.CompanyKey = std::move(order.Message.CompanyKey);
  message.WebCopy = std::move(order.Message.WebCopy); // it names the folder of this send
  message.WebCopyKey = std::move(order.Message.WebCopyKey);
  order.Message = std::move(message);
}

std::string MessageAsSent(TSession &session, const TRow &row) {
  emit session.Campaign.FlushEdits();
  TMessageSnapshot message = MessageToSend(session);
  ShowWhereAddressesLead(message);
  // The service tells its addresses when a campaign is registered, which is later.
  for (std::string *address : {&message.Tracking.HitUrl, &message.Tracking.UsbUrl})
    if (address->empty()) *address = "https://links.example/?";
  TMsgBuilder builder(std::move(message), {.ExtraHeaders = {"X-Links: direct"}}); // a rule of the keywords asks for it
  std::vector<std::string_view> fields;
  if (row) row.GetFields(fields);
  const TRecipient recipient{fields, row ? session.Campaign.Recipients.IndexOf(row) + 1 : -1};
  return builder.Text(&recipient);
}
