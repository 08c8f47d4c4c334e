/*
 * Finds the people who say no in a list's own columns, and carries such a no from a row that goes
 * to the one that stays. MeaningOf sorts a column by its caption, AnswerOf a cell by its words,
 * and Refuses puts the two together; free text goes through the caller's TNoInCells, in the way
 * that SaysNoIn picks for the column. FindRowRefusals and KeepRefusals share all of these, so a
 * word added to a table changes both. Columns and texts that the person has declared to mean
 * something else are kept in a file, and FindRowRefusals leaves them out.
 */
#include "deliverability/lists/RowRefusals.h"
#include "base/Files.h"
#include "data/RowsWhere.h"
#include "data/SentState.h"
#include "deliverability/lists/ListChange.h"
#include "shared/Charsets.h"
#include "shared/DateReader.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <optional>
#include <span>

namespace {

// Consent, Refusal and Status columns hold answers, which Refuses judges, each kind in its own
// way. Notes and Remarks hold free text: Remarks counts at once as notes about people, Notes has
// to show it by its contents in HasRemarks.
enum class Column { Other, Consent, Refusal, Status, Notes, Remarks };

struct TMeaning {
  Column Is = Column::Other;
  bool MustAnswer = false; // only when all that stands in it is a yes or a no
};

/// Captions lose their blanks in some programs and get "_" in others. A word with blanks around it has to stand alone.
TMeaning MeaningOf(const std::string &caption) {
  // Builds both spellings of the caption: "Opt-Out" becomes " opt out |optout". A part without
  // blanks such as "optout" is found in the joined half, one such as " baja " can match only in
  // the first, where each word has blanks around it.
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
  constexpr std::string_view elsewhere[] = {"sms", "whatsapp", "postal", "partner", "partenaire", "bewerb"},
                             byPhone[] = {"phone", "telefon"}, // or that is how he has answered
      ofMail[] = {"newsletter", "boletin", "infolettre", "rundbrief", "mailing"},
                             refusals[] = {"unsubscri",    "optout",       "optedout",      "abgemeldet",
                                           "abbestellt",   "desinscri",    "desabonn",      " baja ",
                                           "werbesperre",  "widerspr",     "keinewerbung",  "keinenewsl",
                                           "keinnewsl",    "nonewsletter", "nomarketing",   "nomailing",
                                           "donotmail",    "donotemail",   "donotcontact",  "nepascontacter",
                                           "nocontactar",  "noenviar",     "abmeld",        "nichtanschr",
                                           "nichtkontakt", "nichtanmail",  "nepluscontact", "robinson"},
                             consents[] = {"newsletter", "boletin",   "infolettre",  "rundbrief",   "mailinglist",
                                           "optin",      "optedin",   "subscribed",  "suscrit",     "abonniert",
                                           " abonne ",   " werbung ", " publicite ", " publicidad "},
                             // of anything: they count when all that stands there is a yes or a no
      agreements[] = {"consent", "einwillig",  "zustimm",    "dsgvo",     "gdpr",    "rgpd",
                      " nl ",    "permission", "kontakterl", "contactok", "mayconta"},
                             locks[] = {" sperre ", " gesperrt ", "sperrvermerk", " stop ", "blacklist"},
                             subjects[] = {"marketing", "mail",  "werb",     "publici",  "promo",    "courriel",
                                           "correo",    " pub ", " offres ", " offers ", "angebote", "ofertas"},
                             notes[] = {" note",   "remark",  "remarque", "comment", "bemerk", "anmerk",
                                        "komment", "hinweis", "observ",   "coment",  " nota",  " notiz"},
                             // when nothing else is meant
      anything[] = {" sonst", " divers", " misc", " varios ", " info ", " infos "},
                             states[] = {"status", "statut", "estado", "subscri", "suscri", "abonn", "abonnement"},
                             acts[] = {"accept", "acept",     "consent", "permi",   "allow",
                                       "agree",  "receive",   "recoit",  "recibe",  "erhalt",
                                       "erlaub", "einwillig", "zustimm", "autoris", "autoriz"},
                             past[] = {"received", "erhalten", " recu ", "recibido"}, // what he has got already
      done[] = {" sent",   "gesendet", "envoy", "enviad",  "valid",   "verif",  "gepruft", "open",   "offnet",
                "ouvert",  "abiert",   "click", "klick",   "clic",    "bounce", " used",   "utilis", "usad",
                "genutzt", "code",     "exist", "vorhand", "missing", "fehl",   "manqu",   "privat"};
  // These turn the question round: "Pas de newsletter" has "pasde" and is a Refusal, though
  // "newsletter" alone would be a Consent. "Newsletter (yes/no)" has " no " as well, but " yes "
  // beside it shows that it only lists the answers, and it stays a Consent.
  constexpr std::string_view turned[] = {" no ",  " not ",    " non ",      "pasde", "nepas",  "sans",  "refus", "stop",
                                         "kein",  "nicht",    "ohne",       "sperr", "block",  "exclu", "donot", "dont",
                                         "never", "noquiere", "opposition", "nunca", "contre", "gegen "},
                             bothAnswers[] = {" yes ", " oui ", " ja ", " si "}; // "Newsletter (oui/non)"
  // The first match wins from here on, so the order of the checks matters. Notes come first:
  // "Newsletter remarks" holds text about people and not their answers.
  if (hasOne(notes)) return {Column::Remarks};
  // Consent to something other than mail says nothing here. "Phone marketing" is dropped, but
  // "Newsletter by phone" goes on, because it names the mail.
  if (hasOne(elsewhere) || (hasOne(byPhone) && !hasOne(ofMail))) return {};
  // Has to precede the consents, since "unsubscribed" contains "subscribed" and would turn into
  // its opposite.
  if (hasOne(refusals)) return {Column::Refusal};
  const Column asked = hasOne(turned) && !hasOne(bothAnswers) ? Column::Refusal : Column::Consent;
  // A subject needs an act beside it: "Accepts Marketing" has both and is a Consent. "E-mail
  // received" has both too, but tells what has happened, and is left out by past.
  if (hasOne(consents) || (hasOne(subjects) && hasOne(acts) && !hasOne(past))) return {asked};
  // After the consents, so that "Subscribed" is a yes-or-no question, while "Subscription status"
  // comes here and refuses only where a cell says outright that somebody has unsubscribed.
  if (hasOne(states)) return {Column::Status};
  if (hasOne(locks)) return {Column::Refusal, true};
  if (hasOne(agreements)) return {asked, true};
  // The weakest hint, a subject alone: a column "Mail" may hold anything, and counts only if its
  // cells are answers. "Mail opened" is ruled out by done.
  if (hasOne(subjects) && !hasOne(past) && !hasOne(done)) return {asked, true};
  return {hasOne(anything) ? Column::Notes : Column::Other};
}

bool HasAnswers(Column meaning) {
  return meaning == Column::Consent || meaning == Column::Refusal || meaning == Column::Status;
}

// None says nothing about wanting mail: an empty cell, a link or "subscribed". Unsubscribed
// refuses in whatever column has answers, No only under Consent, Withdrawn under Consent and
// Refusal, Date and Other under Refusal.
enum class Answer { None, Yes, No, Unsubscribed, Withdrawn, Date, Other };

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
  constexpr size_t longest = 32;
  const std::string_view value = TrimView(field);
  if (value.empty() || value.find("://") != value.npos) return Answer::None; // "Unsubscribe link"
  // Counted in bytes. A longer text isn't searched for words and is Other, which still refuses
  // under a Refusal column.
  if (value.size() > longest) return Answer::Other;
  std::string folded = FoldText(value);
  // "No." becomes "no". Of a cell with nothing but such signs, find_last_not_of gives npos, which
  // plus 1 is 0, and the text is left as it is.
  if (const size_t end = folded.find_last_not_of(" !.,;") + 1; end > 0) folded.resize(end);
  const auto isOf = [&](const auto &words) { return std::ranges::find(words, folded) != std::end(words); };
  if (isOf(no)) return Answer::No;
  if (isOf(yes)) return Answer::Yes;
  if (isOf(out)) return Answer::Unsubscribed;
  // None and not Yes: in a column "Unsubscribed" a Yes would refuse, but whoever is "subscribed"
  // there has not.
  if (isOf(in)) return Answer::None;
  // Without blanks and hyphens "opt-out", "opt out" and "OptOut" are all "optout", so the parts
  // below need one spelling each.
  std::string letters;
  std::ranges::copy_if(folded, std::back_inserter(letters), [](char c) { return c >= 'a' && c <= 'z'; });
  const auto hasOne = [&](std::span<const std::string_view> parts) {
    return std::ranges::any_of(parts, [&](std::string_view part) { return letters.find(part) != letters.npos; });
  };
  constexpr std::string_view left[] = {"optout",    "optedout", "unsubscri",    "abgemeldet", "abbestellt",
                                       "desinscri", "desabonn", "donotcontact", "donotmail",  "donotemail"},
                             // of an order they mean something else
      withdrawn[] = {"withdr", "revo",   "denied", "declin", "refus", "reject",  "block",   "bloq",   "sperr", "widerr",
                     "widers", "ablehn", "abgele", "kundig", "retir", "resili",  "oppos",   "rechaz", "deneg", "cancel",
                     "donot",  "never",  "nicht",  "kein",   "pasde", "inactiv", "inaktiv", "jamais", "nunca", "stop"};
  // Has to come before withdrawn, whose "donot" would also catch "do not mail" and give the weaker
  // answer, which a Status column ignores.
  if (hasOne(left)) return Answer::Unsubscribed;
  const std::string first = folded.substr(0, folded.find_first_of(" ,;.!:(/")); // "nein (tel.)", "no, thanks"
  // One letter or digit isn't enough here: "0,5" starts with "0" and would otherwise be a no.
  if (first.size() > 1 && std::ranges::find(no, first) != std::end(no)) return Answer::Withdrawn;
  // Withdrawn rather than No, so that a cross refuses under Refusal as well, where a No wouldn't.
  if (value == "✗" || value == "✘" || value == "❌") return Answer::Withdrawn;
  if (hasOne(withdrawn)) return Answer::Withdrawn;
  // Four digits at least, before a date is tried at all. The time is cut off at the blank or the
  // "T": "2024-05-01T10:00" is read as "2024-05-01".
  const bool hasDate = std::ranges::count_if(value, [](char c) { return c >= '0' && c <= '9'; }) >= 4 &&
                       TDateReader().Read(value.substr(0, value.find_first_of(" T")));
  return hasDate ? Answer::Date : Answer::Other;
}

/// "Unsubscribed at" tells when, and "by phone" how.
bool Refuses(Column meaning, Answer answer) {
  // Under Status nothing else refuses. Under Refusal a yes, a date or any other word does, so
  // "Unsubscribed at" with "2024-05-01" refuses, while an empty cell or "0" doesn't. The meaning
  // isn't checked here, so callers ask HasAnswers first.
  if (answer == Answer::Unsubscribed) return true;
  return (meaning == Column::Consent && (answer == Answer::No || answer == Answer::Withdrawn)) ||
         (meaning == Column::Refusal && answer != Answer::None && answer != Answer::No);
}

// One character once trimmed and folded, such as "0", "n" or "x"; "-1" and "no" are words.
bool IsSign(std::string_view field) { return FoldText(TrimView(field)).size() == 1; }

/// A word says no whatever stands in the other rows, but "0" may count the newsletters that somebody has read.
bool AreSignsAnswers(const TCustomDataList &list, int field, Column meaning) {
  const auto isOther = [&](const TRow &row) {
    const Answer answer = AnswerOf(row.GetField(field));
    return answer == Answer::Other || answer == Answer::Withdrawn;
  };
  // A column "Newsletter" with 0, 3 and 12 counts something: 3 is Other, so its zeros are no
  // answers. With 0 and 1 alone they are. Under Refusal signs count without a look at the list.
  return meaning == Column::Refusal || CountWhere(list.Rows(), isOther) == 0;
}

template <class TIsOpen>
std::vector<TRow> RowsWithNo(const TDataList &list, int field, Column meaning, const TIsOpen &isOpen) {
  // The answer is checked first, since isOpen has to look the address up in the lists.
  std::vector<TRow> rows = RowsWhere(
      list.Rows(), [&](const TRow &row) { return Refuses(meaning, AnswerOf(row.GetField(field))) && isOpen(row); });
  const auto isSign = [&](const TRow &row) { return IsSign(row.GetField(field)); };
  // Goes through the whole column only if a sign has turned up, and then drops the signs alone:
  // rows with a word such as "no" stay.
  if (std::ranges::any_of(rows, isSign) && !AreSignsAnswers(list, field, meaning)) std::erase_if(rows, isSign);
  return rows;
}

/// Its words tell nothing of what people want, however freely they are written.
bool IsForThings(const TCustomDataList &list, int field) {
  constexpr std::string_view things[] = {"name",    "nom",    "apell",   "produ",  "artic",   "artik",   "adres",
                                         "address", "direcc", "strasse", "street", "calle",   "city",    "town",
                                         "ville",   "ciudad", "firma",   "compan", "societe", "empres",  "titel",
                                         "title",   "titre",  "titulo",  "beruf",  "profes",  "interes", "subject"};
  const std::string caption = FoldText(list.getFieldCaption(field));
  // A column whose content is already known is ruled out whatever its caption says.
  return list.GetFieldContent(field) != ContentKind::None ||
         std::ranges::any_of(things, [&](std::string_view part) { return caption.find(part) != caption.npos; });
}

/// "prefers tea": several words, and not only names.
bool IsRemark(std::string_view value) {
  constexpr size_t longWord = 4;
  size_t words = 0;
  bool hasSmall = false;
  for (size_t at = 0, end = 0; at < value.size(); at = end + 1) {
    end = std::min(value.find(' ', at), value.size());
    words += end > at;
    // A word of four letters or more that starts small tells a sentence from a name: "prefers tea"
    // passes, "Anna Maria Berg" and "de la Cruz" don't.
    hasSmall = hasSmall || (end >= at + longWord && value[at] >= 'a' && value[at] <= 'z');
  }
  // A text that starts with a digit, as "12 main street" does, isn't a remark; one without digits
  // gives npos and passes.
  return words > 1 && hasSmall && value.find_first_of("0123456789") != 0 && value.find("://") == value.npos;
}

/// Somebody has noted something about people, whatever he calls the column: few have it, or each has words of his own.
bool HasRemarks(const TCustomDataList &list, int field, Column meaning) {
  if (meaning == Column::Remarks) return true;
  if ((meaning != Column::Other && meaning != Column::Notes) || IsForThings(list, field)) return false;
  // A sample is enough for a full column: reading stops at 1000 filled cells or after 10000 rows.
  constexpr size_t enough = 1000, mostRows = 10 * enough;
  const auto isFilled = [field](const TRow &row) { return !TrimView(row.GetField(field)).empty(); };
  size_t rows = 0;
  std::vector<TRow> filled;
  for (const TRow row : list.Rows()) {
    if (rows == mostRows || filled.size() == enough) break;
    ++rows;
    if (isFilled(row)) filled.push_back(row);
  }
  // Too few were filled at the top, so the whole list is searched. The count of rows has to
  // follow, because the share of filled cells is taken from it below.
  if (rows == mostRows && filled.size() < enough) {
    filled = RowsWhere(list.Rows(), isFilled);
    rows = static_cast<size_t>(list.GetCount());
  }
  std::set<std::string> different;
  for (const TRow &row : filled) different.emplace(TrimView(row.GetField(field)));
  const auto remarks = static_cast<size_t>(
      std::ranges::count_if(filled, [field](const TRow &row) { return IsRemark(TrimView(row.GetField(field))); }));
  // More than half of the filled cells must be remarks. Then, of 100 rows, 40 filled ones are few
  // enough, since 80 < 100; with 60 filled, at least 54 must differ. An empty column fails at
  // once, as 0 > 0 is false.
  return remarks * 2 > filled.size() && (filled.size() * 2 < rows || different.size() * 10 >= filled.size() * 9);
}

/// How a cell of this column says no.
std::function<bool(std::string_view)> SaysNoIn(const TCustomDataList &list, int field, Column meaning,
                                               const TNoInCells &no) {
  // The functions returned here keep a reference to no, and must not outlive it. MayBe is asked
  // only in columns of remarks, Says in all others.
  if (HasRemarks(list, field, meaning))
    return [&no](std::string_view text) {
      const std::string_view value = TrimView(text);
      return !value.empty() && no.MayBe(std::string(value));
    };
  return [&no, isNote = meaning == Column::Notes](std::string_view text) { return no.Says(text, isNote); };
}

/// What stands there is neither a yes nor a no.
bool HasOtherValues(const TCustomDataList &list, int field) {
  // One date or one "unsubscribed" is enough. For a column that must answer, this drops all its
  // answers.
  return CountWhere(list.Rows(), [&](const TRow &row) {
           const Answer answer = AnswerOf(row.GetField(field));
           return answer != Answer::None && answer != Answer::Yes && answer != Answer::No;
         }) > 0;
}

std::string LineOfText(const TRowRefusal &refusal) {
  std::string line = refusal.Column + "\t" + refusal.Value;
  // The file has one entry a line, so a break within a cell would split it. Saving and looking up
  // both go through here and have to give the same text.
  std::ranges::replace_if(
      line, [](char c) { return c == '\r' || c == '\n'; }, ' ');
  return line;
}

std::set<std::string> OtherColumns(const std::string &folder) {
  const std::vector<std::string> columns =
      ParseTokens(ReadFileIfExists(folder + BesideLists::OtherColumns).value_or(""), "\r\n");
  return {columns.begin(), columns.end()};
}

void AddOtherColumns(const std::string &folder, std::set<std::string> columns) {
  if (columns.empty()) return;
  // The file is read again within the lock, so that lines added by somebody else in the meantime
  // are merged and not overwritten.
  WhileNoListChanges(folder, [&] {
    columns.merge(OtherColumns(folder));
    std::string text;
    for (const std::string &column : columns) text += column + "\r\n";
    WriteFile(folder + BesideLists::OtherColumns, text);
  });
}

} // namespace

TRowRefusals FindRowRefusals(const TDataList &recipients, const TRowlists &lists, const std::string &blacklistsFolder,
                             const TNoInCells &no) {
  TRowRefusals refusals;
  const std::set<std::string> others = OtherColumns(blacklistsFolder);
  const int email = recipients.GetFieldByContent(ContentKind::Email),
            sent = recipients.GetFieldByContent(ContentKind::Sent);
  // Nobody needs to be asked about a person who has been written to, has no valid address or is in
  // one of the lists already.
  const auto isOpen = [&](const TRow &row) {
    const std::string_view address = TrimView(row.GetField(email));
    return !IsSent(row, sent) && IsEmail(address) && !lists.IsInBlackList(address) && !lists.IsInBounceList(address) &&
           !lists.IsInAbusesList(address);
  };
  for (int field = 0; field < recipients.Fields().GetCount(); ++field) {
    if (field == email || recipients.Fields()[field].IsOwn()) continue;
    const std::string column = recipients.getFieldCaption(field);
    const auto [meaning, mustAnswer] = MeaningOf(column);
    const auto add = [&](const std::vector<TRow> &rows, bool isText) {
      for (const TRow &row : rows) {
        // IsText is true for the lookup, because the set compares that field, too. When the second
        // pass, for answers, meets a cell that the first has added as text, contains finds it and
        // the person isn't listed twice. A text declared to mean something else is skipped in both
        // passes.
        TRowRefusal refusal{std::string(TrimView(row.GetField(email))), column,
                            std::string(TrimView(row.GetField(field))), true};
        if (refusals.contains(refusal) || others.contains(LineOfText(refusal))) continue;
        refusal.IsText = isText;
        refusals.insert(std::move(refusal));
      }
    };
    const auto saysNo = SaysNoIn(recipients, field, meaning, no);
    // Free text is searched in every column that gets this far, whatever its caption, and has to
    // come before the answers for the lookup in add to work.
    add(RowsWhere(recipients.Rows(), [&](const TRow &row) { return saysNo(row.GetField(field)) && isOpen(row); }),
        true);
    // A column declared to mean something else loses its answers only; its texts were declared one
    // by one.
    if (!HasAnswers(meaning) || others.contains(column)) continue;
    if (!mustAnswer || !HasOtherValues(recipients, field)) add(RowsWithNo(recipients, field, meaning, isOpen), false);
  }
  return refusals;
}

void KeepRefusals(const std::vector<std::pair<TRow, TRow>> &copies, const TNoInCells &no) {
  if (copies.empty()) return;
  // All pairs have to be rows of one table: columns and captions are taken from the first.
  const TCustomDataList &list = copies[0].first.Table();
  for (int field = 0; field < list.GetfieldCount(); ++field) {
    if (list.GetFieldContent(field) == ContentKind::Email || list.Fields()[field].IsOwn()) continue;
    const auto [meaning, mustAnswer] = MeaningOf(list.getFieldCaption(field));
    const bool hasAnswers = HasAnswers(meaning), isNote = meaning == Column::Notes || meaning == Column::Remarks;
    const auto saysNo = SaysNoIn(list, field, meaning, no);
    const auto answersNo = [&, is = meaning](std::string_view value) {
      return hasAnswers && Refuses(is, AnswerOf(value));
    };
    // Found out at most once for each column, and not at all while nobody gives an answer that
    // refuses.
    std::optional<bool> areAnswers, areSignsAnswers; // a look at the whole list, when somebody says no
    for (const auto &[going, staying] : copies) {
      const std::string value(going.GetField(field)), known(staying.GetField(field));
      const bool isText = saysNo(value), isKnown = isText && known.find(value) != known.npos;
      // Nothing to do when the row that goes says no neither way, or when the one that stays has
      // the same text or a no of its own.
      if ((!isText && !answersNo(value)) || isKnown || no.Says(known, isNote) || answersNo(known)) continue;
      if (!isText) {
        if (!areAnswers) areAnswers = !mustAnswer || !HasOtherValues(list, field);
        if (!areSignsAnswers && IsSign(value)) areSignsAnswers = AreSignsAnswers(list, field, meaning);
        if (!*areAnswers || (IsSign(value) && !*areSignsAnswers)) continue;
      }
      // An answer replaces the other, as two in one cell couldn't be read. Text is added: "prefers
      // tea" becomes "prefers tea; no more mails". If the new text contains the old, which is also
      // so for an empty cell, it stands alone.
      staying.SetField(field, hasAnswers || value.find(known) != value.npos ? value : known + "; " + value);
    }
  }
}

void KeepOtherColumns(const std::string &blacklistsFolder, const TRowRefusals &refusals) {
  std::set<std::string> lines;
  // A text silences just those words in that column, an answer the answers of the whole column.
  for (const TRowRefusal &refusal : refusals) lines.insert(refusal.IsText ? LineOfText(refusal) : refusal.Column);
  AddOtherColumns(blacklistsFolder, std::move(lines));
}

// Adds to what the other folder has; the source is only read.
void TakeOtherColumns(const std::string &from, const std::string &to) { AddOtherColumns(to, OtherColumns(from)); }
