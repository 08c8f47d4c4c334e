#include "sending/NoticeCopy.h"
#include "message/MsgBuilder.h"
#include <cstdio>

void SendNoticeCopy(TSPAM &client, const TNoticeCopy &notice, TMessageSnapshot message, int delivered) {
  if (!notice.IsWanted()) return;
  char header[40];
  std::snprintf(header, sizeof header, "Tovarelle-ID:%.6d", delivered);
  message.Mode = SendMode::Direct;
  std::vector<std::string_view> fields;
  for (const TMessageColumn &column : message.Columns)
    fields.push_back(column.Content == ContentKind::Email ? std::string_view(notice.Address) : std::string_view());
  try {
    TMsgBuilder builder(std::move(message), {.ExtraHeaders = {header}, .KeepHiddenReferences = true});
    const TRecipient nobody{fields, -1};
    TBuiltMessage built;
    builder.Substitute(&nobody, built);
    client.BeforeEnd = nullptr; // it is nobody of the campaign
    client.MaxTry = 1;
    std::vector<TDelivery> deliveries = {{notice.To}};
    client.send(deliveries, built);
  } catch (const std::exception &) {
  }
}
