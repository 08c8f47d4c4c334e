/*
 * Fills the grid's table from CONTACT and turns stored values into what people read. Loading
 * builds one tab-separated line per contact, with the columns in the order of ContactField, and
 * converts texts from the store's charset on the way. Single rows are shown through ShowContact,
 * which expects texts that are converted already. Both use ShownValue for fields that need more
 * than the charset, so a new rule for such a field belongs there.
 */
#include "crm/ContactTable.h"
#include "base/Errors.h"
#include "crm/Contacts.h"
#include "crm/CrmTexts.h"
#include "crm/FieldMapping.h"
#include "crm/GreetingCodes.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

// In the order of ContactField. A field added without a width here would get 0, without an error.
constexpr std::array<int, ContactFieldCount> Widths = {50,  200, 150, 150, 100, 125, 200, 200, 70,
                                                       200, 150, 100, 100, 100, 150, 150, 200};

/// Turns stored values into lines of the table. Contacts have few different groups and greetings.
class TContactLines {
public:
  explicit TContactLines(const TCrmGroups &groups) : groups_(groups) {}
  // Only fields that ShownValue changes take the way through Known; the others are just converted,
  // straight into the line. A field that gets a case of its own in ShownValue has to be named here
  // too.
  void Append(std::string &line, ContactField field, std::string_view stored) {
    const size_t start = line.size();
    if (field == ContactField::Group || field == ContactField::Greeting || field == ContactField::Comment ||
        field == ContactField::BirthDate || (field == ContactField::Email && stored.starts_with(placeholder_)))
      line += Known(field, stored);
    else AppendFromCrm(line, stored);
    // A tab or line break inside a value would shift the columns or split the row. Starting at
    // `start` leaves the tabs between the earlier columns alone.
    std::replace_if(
        line.begin() + static_cast<ptrdiff_t>(start), line.end(),
        [](char c) { return c == '\t' || c == '\r' || c == '\n'; }, ' ');
  }

private:
  // The result may refer to once_, which the next call overwrites, so it has to be used at once.
  // Only groups and greetings are kept by their stored text; birth dates and comments differ too
  // much to be worth it.
  const std::string &Known(ContactField field, std::string_view stored) {
    if (field != ContactField::Group && field != ContactField::Greeting)
      return once_ = ShownValue(field, FromCrm(stored), groups_);
    // Index 1 is for groups, 0 for greetings: the same stored text can mean something else in
    // either.
    auto &known = known_[field == ContactField::Group];
    auto found = known.find(stored);
    if (found == known.end())
      found = known.emplace(std::string(stored), ShownValue(field, FromCrm(stored), groups_)).first;
    return found->second;
  }
  const TCrmGroups &groups_;
  std::map<std::string, std::string, std::less<>> known_[2];
  // In the store's charset, so that addresses can be compared before they are converted.
  const std::string placeholder_ = ToCrm(TCRM::PlaceholderBegin);
  std::string once_;
};

} // namespace

int WidthOfColumn(ContactField field) { return Widths[static_cast<size_t>(field)]; }

void CreateContactColumns(TDataList &table) {
  table.Clear(true);
  for (int i = 0; i < ContactFieldCount; ++i) {
    const auto field = static_cast<ContactField>(i);
    table.InsertColumn(-1, field == ContactField::BirthDate ? FieldType::Date : FieldType::Str,
                       ContactKinds[static_cast<size_t>(i)], CaptionOf(field));
    table.Fields()[i].Width = WidthOfColumn(field);
  }
  // The language decides whether the birth date column reads the day or the month first.
  const auto order = IsDayFirstLanguage() ? TDateReader::Order::DayFirst : TDateReader::Order::MonthFirst;
  table.Fields()[static_cast<int>(ContactField::BirthDate)].Dates = TDateReader(TDateReader::Years::Near, order);
  const auto choices = GreetingChoices();
  table.Fields()[static_cast<int>(ContactField::Greeting)].ValueList.assign(choices.begin(), choices.end());
}

// Expects the text after FromCrm. In comments "\r\n" is replaced first: "a\r\nb\nc" becomes
// "a|b|c", while the other order would leave a "\r" before the first bar.
std::string ShownValue(ContactField field, std::string_view stored, const TCrmGroups &groups) {
  switch (field) {
  case ContactField::Email: return IsPlaceholderEmail(stored) ? "" : std::string(stored);
  case ContactField::Greeting: return GetGreetingToWriteInQV(GetTCiviliteWithCodeGreeting(stored));
  case ContactField::BirthDate: return GetDateCRMFormated(stored, false);
  case ContactField::Group: return groups.GetGroupNameByIDGrInTree(converttoint(stored, TCRM::NoGroup));
  case ContactField::Comment: return Replace(Replace(stored, "\r\n", "|"), "\n", "|");
  default: return std::string(stored);
  }
}

void ShowContact(const TRow &row, const TCrmContact &contact, const TCrmGroups &groups) {
  for (int i = 0; i < ContactFieldCount; ++i)
    row.SetField(i, ShownValue(static_cast<ContactField>(i), contact[static_cast<size_t>(i)], groups));
}

/// The columns stay, as the person has arranged them.
bool LoadContactIntoDataView(TCRM &crm, const TCrmGroups &groups, TDataList &table, TProgress *progress) {
  if (!table.GetfieldCount()) CreateContactColumns(table);
  const TDataList before = table;
  // The count serves only the progress, so without one it is spared.
  const int64_t total = progress ? crm.GetContactCountInBase() : 0;
  constexpr int stepRows = 1 << 12;
  bool isStopped = false;
  table.BeginUpdate();
  const bool succeeded = crm.Succeeds([&] {
    std::string sql;
    for (const char *column : ContactColumns) sql.append(sql.empty() ? "SELECT " : ", ").append(column);
    TStatement all = crm.Database().Prepare(sql + " FROM CONTACT");
    TContactLines lines(groups);
    std::string line;
    table.Clear();
    for (bool more = all.Run(); more && !isStopped; more = all.Next()) {
      const int done = table.GetCount();
      // Asks at rows 0, 4096, 8192 and so on, as a step for each row would slow the loading down.
      isStopped = progress && done % stepRows == 0 && !progress->Step(done, total);
      line.clear();
      for (int i = 0; i < ContactFieldCount; ++i) {
        if (i) line += '\t';
        lines.Append(line, static_cast<ContactField>(i), all.Text(i));
      }
      table.AddLine(line);
    }
  });
  if ((isStopped || !succeeded) && table.GetCount() != before.GetCount()) table = before;
  table.SetDirty(false);
  table.EndUpdate();
  // Thrown only here, behind EndUpdate, so that BeginUpdate has its counterpart when the person
  // stops.
  if (isStopped) throw EAbort();
  return succeeded;
}
