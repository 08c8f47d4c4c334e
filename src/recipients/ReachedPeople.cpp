#include "recipients/ReachedPeople.h"
#include "campaign/CampaignDocument.h"

namespace {

TBlock KeyBlock(std::string_view key) { return TBlock(key.data(), static_cast<int32_t>(key.size())); }

int SentField(const TRow &row) { return row.Table().GetFieldByContent(ContentKind::Sent); }
int KeyField(const TRow &row) { return row.Table().GetFieldByContent(ContentKind::Md5); }

} // namespace

void TReachedPeople::Clear() {
  reached_.Clear();
  isChanged_ = true;
}

void TReachedPeople::Remember(const TRow &row) {
  const int sent = SentField(row);
  if (!IsSent(row, sent)) return;
  const std::string_view value = row.GetField(sent), key = row.GetField(KeyField(row));
  isChanged_ |= reached_.Insert(KeyBlock(key), value == "2" ? 2 : value == "3" ? 3 : 1);
}

void TReachedPeople::Remember(const TDataList &list) {
  for (const TRow row : list.Rows()) Remember(row);
}

void TReachedPeople::RememberKey(const TDataList &list, std::string_view key) {
  const int md5 = list.GetFieldByContent(ContentKind::Md5);
  for (const TRow row : list.Rows())
    if (row.GetField(md5) == key) Remember(row);
}

/// What the row should say and doesn't; null when all is well.
const char *TReachedPeople::Flag(const TRow &row, int sent, int md5) const {
  uint32_t flag = 0;
  if (IsSent(row, sent) || reached_.Find(KeyBlock(row.GetField(md5)), flag) < 0) return nullptr;
  return flag == 2 ? "2" : flag == 3 ? "3" : "1";
}

int TReachedPeople::CountForgotten(const TDataList &list) const {
  if (!reached_.Count()) return 0;
  const int sent = list.GetFieldByContent(ContentKind::Sent), md5 = list.GetFieldByContent(ContentKind::Md5);
  int count = 0;
  for (const TRow row : list.Rows()) count += Flag(row, sent, md5) != nullptr;
  return count;
}

void TReachedPeople::Restore(TDataList &list) const {
  if (!reached_.Count()) return;
  list.BeginUpdate();
  for (const TRow row : list.Rows()) Restore(row);
  list.EndUpdate();
}

void TReachedPeople::Restore(const TRow &row) const {
  const int sent = SentField(row);
  if (const char *flag = Flag(row, sent, KeyField(row))) row.SetField(sent, flag);
}

std::string TReachedPeople::Text() {
  isChanged_ = false;
  std::string text, key;
  for (int32_t i = reached_.First(); i >= 0; reached_.Next(i)) {
    reached_.getStr(i, key);
    text += key + '\t' + std::to_string(reached_.GetData(i)) + "\r\n";
  }
  return text;
}

void TReachedPeople::ReadText(std::string_view text) {
  Clear();
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    const size_t end = std::min(line.find('\t'), line.size());
    const char flag = end + 1 < line.size() ? line[end + 1] : '1';
    reached_.Insert(KeyBlock(line.substr(0, end)), flag == '2' || flag == '3' ? static_cast<uint32_t>(flag - '0') : 1);
  }
  isChanged_ = false;
}

void ShareSentFlags(TDataList &list) {
  TReachedPeople reached;
  reached.Remember(list);
  reached.Restore(list);
}
