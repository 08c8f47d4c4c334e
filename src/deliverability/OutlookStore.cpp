#include "deliverability/OutlookStore.h"
#include "base/Errors.h"
#include "deliverability/bounces/MailAddresses.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"

int TOutlookStore::Open(TProgress &progress) {
  progress.Say(Loc("qsBounceOTLKInitArbo"));
  outlook_.InitArbo();
  progress.Say(Loc("qsBounceOTLKEnumMessages"));
  int count = 0;
  for (const std::string &id : chosen_) {
    const TMAPI_FolderInfo *folder = outlook_.GetFolderByID(id);
    if (!folder) throw ETovarelle(Loc("qsOutlookError")); // else old bounces might be replaced by nothing
    count += folder->ItemCount;
  }
  return count;
}

std::string TOutlookStore::Read(int number) {
  for (const std::string &id : chosen_) {
    const int items = outlook_.GetFolderByID(id)->ItemCount;
    if (number <= items) return outlook_.GetMessageInFolderID(id, number);
    number -= items;
  }
  return {};
}

TReturnedMailResult TOutlookStore::Judge(std::string_view mail) const {
  if (!mail.starts_with(TMicrosoftOutlook::ReportMark)) return TMailStore::Judge(mail);
  mail.remove_prefix(TMicrosoftOutlook::ReportMark.size());
  const size_t end = mail.find("\r\n");
  TReturnedMailResult result;
  result.Bounce = result.IsMadeHere = true; // Outlook makes these reports on what was sent with it
  result.Subject = EncodeText(mail.substr(0, end), WindowsCodePage);
  if (end != mail.npos) result.Address = FirstEmail(mail.substr(end));
  return result;
}
