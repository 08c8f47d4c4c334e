#include "deliverability/lists/RowRefusals.h"
#include "base/Files.h"
#include "data/RowsWhere.h"
#include "data/SentState.h"
#include "deliverability/lists/ListChange.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <set>
#include <span>
#include <unordered_set>

namespace {

enum class Column { Other, Consent, Refusal };

/// Captions lose their blanks in some programs and get "_" in others. A word with blanks around it has to stand alone.
Column MeaningOf(const std::string &caption) {
  std::string words = " ", letters;
  for (const char c : FoldText(caption)) {
    const bool isLetter = (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9');
    words += isLetter ? c : ' ';
    if (isLetter) letters += c;
  }
  const std::string text = words + " |" + letters;
  const auto hasOne = [&](std::span<const std::string_view> parts) {
    return std::ranges::any_of(parts, [&](std::string_view part) { return text.find(part) != text.npos; });
  };
  constexpr std::string_view elsewhere[] = {"sms", "whatsapp", "phone", "telefon", "postal", "partner", "partenaire"},
                             refusals[] = {"unsubscri",    "optout",     "optedout",   "abgemeldet",   "abbestellt",
                                           "desinscri",    "desabonn",   " baja ",     "werbesperre",  "widerspr",
                                           "keinewerbung", "keinenewsl", "keinnewsl",  "nonewsletter", "nomarketing",
                                           "nomailing",    "donotmail",  "donotemail", "donotcontact", "nepascontacter",
                                           "nocontactar",  "noenviar"},
                             consents[] = {"newsletter", "boletin",   "infolettre",  "rundbrief",   "mailinglist",
                                           "optin",      "optedin",   "subscribed",  "suscrit",     "abonniert",
                                           " abonne ",   " werbung ", " publicite ", " publicidad "},
                             subjects[] = {"marketing", "mail", "werb", "publici", "promo", "courriel", "correo"},
                             acts[] = {"accept", "acept",     "consent", "permi",   "allow",
                                       "agree",  "receive",   "recoit",  "recibe",  "erhalt",
                                       "erlaub", "einwillig", "zustimm", "autoris", "autoriz"};
  if (hasOne(elsewhere)) return Column::Other;
  if (hasOne(refusals)) return Column::Refusal;
  return hasOne(consents) || (hasOne(subjects) && hasOne(acts)) ? Column::Consent : Column::Other;
}

enum class Answer { None, Yes, No, Unsubscribed, Other };

Answer AnswerOf(std::string_view field) {
  constexpr std::string_view yes[] = {"yes", "ja", "oui", "si", "true", "vrai", "wahr", "verdadero", "on",
                                      "1",   "-1", "y",   "j",  "o",    "s",    "t",    "x"},
                             no[] = {"no", "nein", "non", "false", "faux", "falsch", "falso", "off", "0", "n", "f"},
                             in[] = {"subscribed", "abonniert", "angemeldet", "abonne",  "abonnee",
                                     "inscrit",    "inscrite",  "suscrito",   "suscrita"},
                             out[] = {
                                 "unsubscribed",    "not subscribed", "not_subscribed", "abgemeldet",  "abbestellt",
                                 "nicht abonniert", "desabonne",      "desabonnee",     "desinscrit",  "desinscrite",
                                 "non abonne",      "non inscrit",    "no suscrito",    "no suscrita", "baja"};
  constexpr size_t longest = 20;
  const std::string_view value = TrimView(field);
  if (value.empty()) return Answer::None;
  if (value.size() > longest) return Answer::Other;
  const std::string folded = FoldText(value);
  const auto isOf = [&](const auto &words) { return std::ranges::find(words, folded) != std::end(words); };
  if (isOf(no)) return Answer::No;
  if (isOf(yes)) return Answer::Yes;
  if (isOf(out)) return Answer::Unsubscribed;
  return isOf(in) ? Answer::None : Answer::Other;
}

/// A word says no whatever stands in the other rows, but "0" may count the newsletters that somebody has read.
template <class TIsOpen>
std::vector<TRow> RowsWithNo(const TDataList &list, int field, Column meaning, const TIsOpen &isOpen) {
  const Answer refusal = meaning == Column::Consent ? Answer::No : Answer::Yes;
  std::vector<TRow> rows = RowsWhere(list.Rows(), [&](const TRow &row) {
    const Answer answer = AnswerOf(row.GetField(field));
    return (answer == refusal || answer == Answer::Unsubscribed) && isOpen(row);
  });
  const auto isSign = [&](const TRow &row) { return FoldText(TrimView(row.GetField(field))).size() == 1; };
  const auto isOther = [&](const TRow &row) { return AnswerOf(row.GetField(field)) == Answer::Other; };
  if (std::ranges::any_of(rows, isSign) && CountWhere(list.Rows(), isOther) > 0) std::erase_if(rows, isSign);
  return rows;
}

std::vector<std::string> AllTheSame(const std::string &folder) {
  return ParseTokens(ReadFileIfExists(folder + BesideLists::AllTheSame).value_or(""), "\r\n");
}

void AddAllTheSame(const std::string &folder, const std::vector<std::string> &lines) {
  if (lines.empty()) return;
  WhileNoListChanges(folder, [&] {
    std::set<std::string> known(lines.begin(), lines.end());
    for (std::string &line : AllTheSame(folder)) known.insert(std::move(line));
    std::string text;
    for (const std::string &line : known) text += line + "\r\n";
    WriteFile(folder + BesideLists::AllTheSame, text);
  });
}

std::string LineOf(std::string_view address, const std::string &column) {
  return lowercaseStringToMd5(address) + "\t" + column;
}

} // namespace

TRowRefusals FindRowRefusals(const TDataList &recipients, const TRowlists &lists, const std::string &blacklistsFolder) {
  TRowRefusals refusals;
  std::unordered_set<std::string> settled;
  const int email = recipients.GetFieldByContent(ContentKind::Email),
            sent = recipients.GetFieldByContent(ContentKind::Sent);
  for (int field = 0; field < recipients.Fields().GetCount(); ++field) {
    const std::string column = recipients.getFieldCaption(field);
    const Column meaning = field == email ? Column::Other : MeaningOf(column);
    if (meaning == Column::Other) continue;
    if (settled.empty())
      for (std::string &line : AllTheSame(blacklistsFolder)) settled.insert(std::move(line));
    const auto isOpen = [&](const TRow &row) {
      const std::string_view address = TrimView(row.GetField(email));
      return !IsSent(row, sent) && IsEmail(address) && !lists.IsInBlackList(address) &&
             !lists.IsInBounceList(address) && !lists.IsInAbusesList(address) &&
             !settled.contains(LineOf(address, column));
    };
    for (const TRow &row : RowsWithNo(recipients, field, meaning, isOpen))
      refusals.push_back({std::string(TrimView(row.GetField(email))), column});
  }
  return refusals;
}

void KeepAllTheSame(const std::string &blacklistsFolder, const TRowRefusals &refusals) {
  std::vector<std::string> lines;
  for (const auto &[address, column] : refusals) lines.push_back(LineOf(address, column));
  AddAllTheSame(blacklistsFolder, lines);
}

void TakeAllTheSame(const std::string &from, const std::string &to) { AddAllTheSame(to, AllTheSame(from)); }
