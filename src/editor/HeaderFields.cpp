/*
 * Joins the controls for a message's headers, known by their ids, to the records of the campaign.
 * Two tables map ids to members of HeaderInfos and HeaderUse, so that one method can read, enable
 * or change any field listed there. Changes to these records go through Content.Change, while the
 * lists of mailers and charsets that people extend are kept in session_.Program. A charset is
 * first set and then tested for loss, and SelectCharset may end with the earlier one or with UTF-8
 * instead.
 */
#include "editor/HeaderFields.h"
#include "session/Senders.h"
#include "session/Session.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

// A text control and the member it edits. Without a `use` no box governs it and it is always
// enabled.
struct TTextField {
  const char *id;
  std::string THeaderInfos::*value;
  bool THeaderUse::*use = nullptr; // the box that enables it
};

constexpr TTextField TextFields[] = {
    {"EditFromMail", &THeaderInfos::FromMail},
    {"EditFromName", &THeaderInfos::FromName},
    {"EditDestinataireMail", &THeaderInfos::ToMail, &THeaderUse::To},
    {"EditDestinataireName", &THeaderInfos::ToName},
    {"EditAnswerMail", &THeaderInfos::ReplyToMail},
    {"EditAnswerName", &THeaderInfos::ReplyToName},
    {"EditObject", &THeaderInfos::Subject},
    {"EditCCMail", &THeaderInfos::CcMail, &THeaderUse::Cc},
    {"EditCCName", &THeaderInfos::CcName, &THeaderUse::Cc},
    {"EditOrganization", &THeaderInfos::Organization, &THeaderUse::Organization},
    {"EditConfirmationMail", &THeaderInfos::ConfirmMail, &THeaderUse::Confirmation},
    {"EditConfirmationName", &THeaderInfos::ConfirmName, &THeaderUse::Confirmation},
};

// A box and the switch it sets. Text fields name their switch in TextFields; `list` is for a combo
// box, which has no entry there.
struct TBox {
  const char *id;
  bool THeaderUse::*use;
  const char *list = ""; // that it enables
};

constexpr TBox BoxFields[] = {
    {"CheckUseTo", &THeaderUse::To},
    {"CheckUseCC", &THeaderUse::Cc},
    {"CheckUseOrganization", &THeaderUse::Organization},
    {"CheckUseXmailer", &THeaderUse::Mailer, "ComboMailer"},
    {"CheckUsePriority", &THeaderUse::Priority, "ComboXPriority"},
    {"CheckReadConfirmation", &THeaderUse::Confirmation},
};

// Ids match in any case. The result points into the constant table, or is null for an id that
// isn't in it.
template <size_t N, class TField> const TField *Find(const TField (&fields)[N], const std::string &id) {
  const auto found = std::find_if(fields, fields + N, [&](const TField &field) { return EqualNoCase(field.id, id); });
  return found == fields + N ? nullptr : found;
}

template <size_t N, class TField> std::vector<std::string> Ids(const TField (&fields)[N]) {
  std::vector<std::string> ids;
  for (const TField &field : fields) ids.emplace_back(field.id);
  return ids;
}

auto FindNoCase(std::vector<std::string> &list, const std::string &value) {
  return std::find_if(list.begin(), list.end(), [&](const std::string &entry) { return EqualNoCase(entry, value); });
}

} // namespace

// Built from the table at the first call and in its order, so a new entry in TextFields shows up
// here by itself. The reference stays valid, as the list is static.
const std::vector<std::string> &THeaderFields::Texts() {
  static const std::vector<std::string> ids = Ids(TextFields);
  return ids;
}

const std::vector<std::string> &THeaderFields::Boxes() {
  static const std::vector<std::string> ids = Ids(BoxFields);
  return ids;
}

std::string THeaderFields::Text(const std::string &id) const {
  const TTextField *field = Find(TextFields, id);
  return field ? session_.Campaign.Content.HeaderInfos.*field->value : "";
}

// Routing comes first and disables both the mailer's box and its list, whatever the box says. Then
// a list follows the box that names it, and a text follows its own `use`: "EditCCName" is enabled
// while HeaderUse.Cc is set. Ids without any switch count as enabled.
bool THeaderFields::IsEnabled(const std::string &id) const {
  const THeaderUse &use = session_.Campaign.Content.HeaderUse;
  // The routing platform names itself.
  const bool isMailer = EqualNoCase(id, "ComboMailer") || EqualNoCase(id, "CheckUseXmailer");
  if (isMailer && session_.Campaign.Preferences.Routing.Use) return false;
  for (const TBox &box : BoxFields)
    if (EqualNoCase(box.list, id)) return use.*box.use;
  const TTextField *field = Find(TextFields, id);
  return !field || !field->use || use.*field->use;
}

void THeaderFields::EditChanged(const std::string &id, const std::string &value) {
  const TTextField *field = Find(TextFields, id);
  if (!field) return;
  // A copy, because the change below may overwrite the address. FollowSender needs the old one,
  // and is called only if the cleaned value really differs.
  const std::string sender = session_.Campaign.Content.HeaderInfos.FromMail;
  // A line end would begin another header. Cells of a spreadsheet have tabs between them.
  session_.Campaign.Content.Change(
      [&](TMessageRecords &message) { message.HeaderInfos.*field->value = TrimCtrlChars(Replace(value, "\t", " ")); });
  if (session_.Campaign.Content.HeaderInfos.FromMail != sender) FollowSender(session_, sender);
}

bool THeaderFields::IsChecked(const std::string &id) const {
  const TBox *box = Find(BoxFields, id);
  return box && session_.Campaign.Content.HeaderUse.*box->use;
}

// An id that is no box changes nothing.
void THeaderFields::Check(const std::string &id, bool checked) {
  if (const TBox *box = Find(BoxFields, id))
    session_.Campaign.Content.Change([&](TMessageRecords &message) { message.HeaderUse.*box->use = checked; });
}

// Mailers and priorities

THeaderFields::TEntries THeaderFields::Mailers() const {
  TEntries entries;
  for (const std::string &line : session_.Program.XMailers) entries.emplace_back(line, line);
  return entries;
}

// Gives the entry in the spelling of the list, so that it equals one of Mailers(). "-2" stands for
// a mailer that isn't in the list.
std::string THeaderFields::Mailer() const {
  const std::string &mailer = session_.Campaign.Content.HeaderInfos.Mailer;
  const auto found = FindNoCase(session_.Program.XMailers, mailer);
  return found == session_.Program.XMailers.end() ? "-2" : *found;
}

// Whatever else is stored, even nothing, is reported as "3"; the record itself isn't altered.
std::string THeaderFields::Priority() const {
  const std::string &priority = session_.Campaign.Content.HeaderInfos.Priority;
  return priority == "1" || priority == "5" ? priority : "3";
}

void THeaderFields::SelectMailer(const std::string &line) {
  session_.Campaign.Content.Change([&](TMessageRecords &message) { message.HeaderInfos.Mailer = line; });
}

void THeaderFields::SelectPriority(const std::string &value) {
  session_.Campaign.Content.Change([&](TMessageRecords &message) { message.HeaderInfos.Priority = value; });
}

// A line already known in another case isn't added twice: with "My Mailer" in the list, "my
// mailer" selects the existing entry. Blank lines are ignored.
void THeaderFields::AddMailer(const std::string &line) {
  const std::string added = TrimCtrlChars(line);
  if (TrimView(added).empty()) return;
  auto &mailers = session_.Program.XMailers;
  const auto known = FindNoCase(mailers, added);
  // Copied before the insertion, which makes the iterator `known` invalid.
  const std::string chosen = known == mailers.end() ? added : *known;
  if (known == mailers.end()) mailers.insert(mailers.begin(), added);
  SelectMailer(chosen);
}

// Refused while routing is in use, and for values beginning with "-", such as the "-2" that
// Mailer() returns. Afterwards "-2" is the campaign's mailer.
bool THeaderFields::DeleteMailer(const std::string &line) {
  if (session_.Campaign.Preferences.Routing.Use || line.empty() || line.starts_with('-')) return false;
  std::erase_if(session_.Program.XMailers, [&](const std::string &entry) { return EqualNoCase(entry, line); });
  SelectMailer("-2");
  return true;
}

// Charsets

/// People's own come first; that of a campaign from elsewhere before them.
THeaderFields::TEntries THeaderFields::Charsets() const {
  std::vector<std::string> names = session_.Program.Charsets;
  for (const auto &[name, codePage] : UserCodePages()) names.push_back(name);
  names.insert(names.end(), DefaultCharsets().begin(), DefaultCharsets().end());
  // Looked for only after the other names are gathered, so a charset that is known already keeps
  // its usual place.
  const std::string &own = session_.Campaign.Content.GetProjectCharset();
  if (FindNoCase(names, own) == names.end()) names.insert(names.begin(), own);
  TEntries entries;
  // Of names that differ only in case the first stays, so a spelling from the person's own list
  // wins over that of the defaults.
  for (const std::string &name : names)
    if (std::none_of(entries.begin(), entries.end(), [&](const auto &e) { return EqualNoCase(e.first, name); }))
      entries.emplace_back(name, LocCharset(name));
  return entries;
}

// Tells whether the charset has changed in the end, not whether `name` was accepted. Going from
// ISO-8859-1 to a charset with loss gives true if the person switches to UTF-8, and false if they
// decline and the old one returns.
bool THeaderFields::SelectCharset(const std::string &name) {
  TCampaign &campaign = session_.Campaign;
  // A copy, since it has to outlast the next line and may be put back.
  const std::string before = campaign.Content.GetProjectCharset();
  // Set before the test, because FindLoss takes no charset and examines the campaign as it stands.
  campaign.Content.SetProjectCharset(name);
  const std::string loss = campaign.FindLoss();
  if (!loss.empty()) {
    const TActQuestion question{.text = LocFormat("qsSaveCharsetLoss", name, loss),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = {"qsSwitchToUtf8"},
                                .leave = "qsDontSwitch"};
    // Coming from UTF-8, both answers would lead back to it, so the person is only told; the "||"
    // below then skips the question.
    const bool wasUtf8 = EqualNoCase(before, "UTF-8");
    if (wasUtf8) session_.Ask.Tell(LocFormat("qsCharsetStaysUtf8", name, loss), Picture::Information);
    campaign.Content.SetProjectCharset(wasUtf8 || AskAct(session_.Ask, question) ? "UTF-8" : before);
  }
  return !EqualNoCase(before, campaign.Content.GetProjectCharset());
}

// False only for a name without a code page. A default charset or one already listed gives true,
// though nothing is added.
bool THeaderFields::AddCharset(const std::string &name) {
  const std::string added = Trim(name);
  if (GetCodepageFromCharset(added) < 0) return false;
  auto &charsets = session_.Program.Charsets;
  if (!isOneOfDefaultCharset(added) && FindNoCase(charsets, added) == charsets.end())
    charsets.insert(charsets.begin(), added);
  return true;
}

bool THeaderFields::DeleteCharset(const std::string &name) {
  if (name.empty() || name.starts_with('-') || isOneOfDefaultCharset(name)) return false;
  std::erase_if(session_.Program.Charsets, [&](const std::string &entry) { return EqualNoCase(entry, name); });
  // The campaign mustn't stay on a charset that was just deleted, so it moves to UTF-8.
  if (EqualNoCase(session_.Campaign.Content.GetProjectCharset(), name)) SelectCharset("UTF-8");
  return true;
}

// The header records are emptied first, so that the test for loss in SelectCharset no longer meets
// their old texts. That test still applies to the default charset, which may therefore not be the
// one that remains.
void THeaderFields::Clear() {
  session_.Campaign.Content.Change([](TMessageRecords &message) {
    message.HeaderInfos = {};
    message.HeaderUse = {};
  });
  SelectCharset(session_.Campaign.Content.DefaultCharset);
}
