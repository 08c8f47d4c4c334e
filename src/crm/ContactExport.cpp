#include "crm/ContactExport.h"
#include "crm/GreetingCodes.h"
#include "data/DataContents.h"
#include "shared/DateReader.h"
#include "shared/Loc.h"
#include "shared/ValueForms.h"
#include <algorithm>
#include <functional>
#include <map>

namespace {

/// The group is the person's own column there, and a caption is a placeholder of the message.
void AddColumn(TDataList &list, ContactField field) {
  const ContentKind kind = ContactKinds[static_cast<size_t>(field)];
  std::string caption = field == ContactField::Email ? TDataContents::NameFromContent(kind) : CaptionOf(field);
  std::ranges::replace(caption, ' ', '_');
  AddContent(list, kind == ContentKind::CrmGroup ? ContentKind::None : kind, caption);
}

/// The word that most people have for each greeting, by its code.
std::map<std::string, std::string> GreetingsOf(const TDataList &list, int column, const TGreetingSpellings &spellings) {
  std::map<std::string, int, std::less<>> counts;
  for (const TRow row : list.Rows()) {
    const std::string_view word = row.GetField(column);
    const auto known = counts.find(word);
    known == counts.end() ? void(counts.emplace(word, 1)) : void(++known->second);
  }
  std::map<std::string, std::string> words;
  for (const auto &[word, count] : counts) {
    std::string &most = words[spellings.VerifyCivility(word)];
    if (most.empty() || counts[most] < count) most = word;
  }
  words.erase(""); // no greeting
  return words;
}

/// The language that writes them so; empty without any.
std::string_view LanguageOfDates(const TDataList &list, int column) {
  TDateReader reader(TDateReader::Years::Past);
  bool hasDates = false, hasPoints = false;
  for (const TRow row : list.Rows()) {
    const std::string_view text = row.GetField(column);
    if (text.empty() || !reader.Learn(text)) continue;
    hasDates = true;
    hasPoints = hasPoints || text.find('.') != text.npos;
  }
  if (!hasDates) return "";
  const TDateReader::Order order = reader.GetOrder();
  const bool isDayFirst =
      order == TDateReader::Order::Language ? IsDayFirstLanguage() : order == TDateReader::Order::DayFirst;
  return hasPoints ? "de" : isDayFirst ? "fr" : "us";
}

/// Few values are different.
void ChangeValues(TDataList &people, int column, const std::function<std::string(const std::string &)> &change) {
  std::map<std::string, std::string, std::less<>> changed;
  for (const TRow row : people.Rows()) {
    const std::string value(row.GetField(column));
    const auto [known, isNew] = changed.try_emplace(value);
    if (isNew) known->second = change(value);
    if (known->second != value) row.SetField(column, known->second);
  }
}

} // namespace

void WriteAs(const TDataList &list, TDataList &people) {
  const auto columns = [&](ContentKind kind) {
    return std::pair(list.GetFieldByContent(kind), people.GetFieldByContent(kind));
  };
  people.BeginUpdate();
  if (const auto [from, to] = columns(ContentKind::Greeting); from >= 0 && to >= 0) {
    const TGreetingSpellings spellings;
    const auto words = GreetingsOf(list, from, spellings);
    ChangeValues(people, to, [&](const std::string &value) {
      const auto found = words.find(spellings.VerifyCivility(value));
      return found == words.end() ? value : found->second;
    });
  }
  if (const auto [from, to] = columns(ContentKind::BirthDate); from >= 0 && to >= 0)
    if (const std::string_view language = LanguageOfDates(list, from); !language.empty())
      ChangeValues(people, to, [&, reader = TDateReader(TDateReader::Years::Past)](const std::string &value) {
        const TDateTime date = reader.Read(value);
        return date ? ShortDate(date, language) : value;
      });
  people.EndUpdate();
}

TDataList RecipientsFromContacts(std::span<const TRow> contacts, std::span<const ContactField> fields,
                                 TCrmGroups &groups) {
  std::vector<ContactField> columns{ContactField::Email};
  for (const ContactField field : fields)
    if (field != ContactField::Email && field != ContactField::Id) columns.push_back(field);
  TDataList list;
  for (const ContactField field : columns) AddColumn(list, field);
  const std::string several = TCrmGroups::GetTextMultiGroup(), none = TCrmGroups::GetTextNoGroup();
  std::string line;
  list.BeginUpdate();
  for (const TRow &contact : contacts) {
    if (contact.IsEmptyField(static_cast<int>(ContactField::Email))) continue;
    line.clear();
    for (const ContactField field : columns) {
      std::string value(contact.GetField(static_cast<int>(field)));
      if (field == ContactField::Group && value == several)
        value = groups.NamesOf(groups.MembershipOf(contact.GetInteger(0)), " | ");
      if (field != ContactField::Group || value != none) line += value;
      line += '\t';
    }
    line.pop_back();
    list.AddLine(line);
  }
  list.EndUpdate();
  return list;
}
