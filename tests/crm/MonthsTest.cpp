// The months of a small company, by chance: two people find contacts, write to them, correct, readdress, join, group and
// delete some, and take the campaigns in again. A model of its own tells after each month who is there, with which values,
// groups and history.
//
// MONTHS, PEOPLE and CHANCE_SEED in the environment make it longer: 24 months with 5000 people take a minute.
#include "crm/ContactExport.h"
#include "crm/ContactList.h"
#include "crm/CrmTexts.h"
#include "crm/Filters.h"
#include "crm/SentCampaign.h"
#include "recipients/ListImport.h"
#include "recipients/OpenCampaign.h"
#include "shared/Strings.h"
#include <cstdlib>
#include <map>
#include <random>
#include <set>

namespace {

using enum ContactField;
// The order of these fields is also that of the columns in ListOf's header (Nom, Ville, Téléphone)
// and of the SELECT in Check, so a change here needs the same change there.
constexpr std::array Fields = {LastName, City, Phone};
constexpr const char *Towns[] = {"Lyon", "Łódź", "Köln", "Évry", "Parma"};

// Text that isn't a number counts as 0, as atoi has it.
int FromEnvironment(const char *name, int otherwise) {
  const char *value = std::getenv(name);
  return value ? std::atoi(value) : otherwise;
}

/// Whom the model knows. Numbers of time count what happened, one after the other.
struct TModelPerson {
  std::string Email;
  std::map<ContactField, std::pair<std::string, int>> Values; // and since when they are known
  // NewPerson leaves somebody at Coming; Begin and Import make it There. Deleted and Joined are
  // final, as no step picks such a person again.
  enum { Coming, There, Deleted, Joined } State = Coming;     // into the store
  // An index into people, or -1 for who stands alone. WhoIs follows it.
  int Became = -1;                                            // who took this one in
  std::set<int64_t> Groups = {};
  // A campaign with an empty set was sent to this person but not opened, which differs from a
  // campaign that is missing. A multiset, since two openings in the same minute count as two.
  std::map<std::string, std::multiset<std::string>> History = {}; // openings by campaign
  // Grows with Readdress and Join, so that openings under a former address still find their
  // person. The initializer reads Email, which therefore has to be declared before it.
  std::set<std::string> AllEmails = {Email};
};

// A campaign as it was written, and what has been opened since.
struct TModelCampaign {
  TCampaignDocument Document;
  int Time = 0;                       // when it got its people
  // The index in people. The addresses stay those of the day of writing, even when somebody is
  // readdressed or joined later.
  std::map<std::string, int> Persons; // by the addresses in its list
  // Import adds to these at each call, so that a second import brings the former openings and some
  // new ones.
  std::map<std::string, std::multiset<std::string>> Openings = {};
};

// Each step does the same thing twice: to the store through the program's classes, and to people
// and campaigns by plain rules. Check then compares the two. Both must change together in a step,
// or each later comparison fails.
class Months : public OpenCampaign {
public:
  // From 0 to count - 1; count has to be at least 1.
  int Draw(int count) { return std::uniform_int_distribution(0, count - 1)(random); }
  // Follows the joins to the contact that remains: when 5 was joined into 3 and 3 later into 8,
  // WhoIs(5) is 8. It ends because Join takes two different people who are both There, and the one
  // taken in is not There again.
  int WhoIs(int person) const {
    while (people[static_cast<size_t>(person)].Became >= 0) person = people[static_cast<size_t>(person)].Became;
    return person;
  }
  // The reference points into the vector people, so it must not be held across NewPerson, which
  // may move the elements.
  TModelPerson &Person(int number) { return people[static_cast<size_t>(WhoIs(number))]; }
  static bool IsThere(const TModelPerson &person) { return person.State == TModelPerson::There; }
  /// Somebody who is in the store.
  int Anybody() {
    // Draws until it meets somebody who is There, so at least one such person has to be left.
    for (;;)
      if (const int person = Draw(static_cast<int>(people.size())); IsThere(people[static_cast<size_t>(person)]))
        return person;
  }
  // Adds somebody to the model alone; the store learns of them through an import. The values count
  // as known since the present time, so the caller advances the time first if they are to be newer
  // than what was before.
  int NewPerson(const std::string &email) {
    TModelPerson person{email};
    for (const ContactField field : Fields)
      person.Values[field] = {field == City ? Towns[Draw(std::size(Towns))] : "V" + std::to_string(Draw(1000)), time};
    people.push_back(person);
    return static_cast<int>(people.size()) - 1;
  }
  // The counter also numbers corrected names, phones and groups, so none of these texts comes
  // twice.
  std::string NewAddress() { return "p" + std::to_string(++addresses) + "@x.example"; }
  std::string Line(const TModelPerson &person) const {
    std::string line = person.Email;
    for (const ContactField field : Fields) line += "\t" + person.Values.at(field).first;
    return line + "\r\n";
  }
  static TDataList ListOf(const std::string &lines) {
    TDataList list;
    list.LoadFromText("Email\tNom\tVille\tTéléphone\r\n" + lines, {.Separator = '\t', .Header = HeaderLine::Present});
    return list;
  }
  // Propose has to run before the choice is used, since it assigns the list's columns to the
  // contact fields.
  static TImportChoice Choice(const TDataList &list, TMembership groups = {}) {
    TImportChoice choice{TFieldMapping::ForImport(list), std::move(groups), GroupMode::Add};
    choice.Mapping.Propose();
    return choice;
  }

  /// One of both who use the store, with what is there now.
  struct TUser {
    explicit TUser(const std::string &file) : Store(file) { EXPECT_TRUE(Contacts.Load()); }
    // Goes through the table as last loaded, so a change by the other user is seen after the next
    // Load.
    TRow RowOf(const std::string &email) {
      for (const TRow row : Contacts.Table.Rows())
        if (row.GetField(static_cast<int>(Email)) == email) return row;
      ADD_FAILURE() << email << " isn't there";
      return {};
    }
    // Declared before Contacts, which is built from its members.
    TStore Store;
    TContactList Contacts{Store.Crm, Store.Groups};
  };

  // Fills the store with one import rather than contact by contact. As all addresses are new, each
  // line must count as added.
  void Begin(int count) {
    std::string lines;
    for (int i = 0; i < count; ++i) {
      NewPerson(NewAddress());
      people.back().State = TModelPerson::There;
      lines += Line(people.back());
    }
    TStore store(file);
    // Steps delete groups below these two but not the two themselves, so their numbers stay valid
    // for the whole test.
    for (const char *name : {"Customers", "Press"}) tops.push_back(store.Groups.AddNewGroup(-1, name));
    const TDataList list = ListOf(lines);
    TSteps steps;
    TImportCounts counts;
    ASSERT_TRUE(ImportList(store.Crm, list, Choice(list), steps, counts)) << store.Crm.LastError();
    EXPECT_EQ(counts.Added, count);
  }

  /// Those whom a criterion finds, and whom the model knows to meet it.
  std::vector<int> Find(TUser &user) {
    // The criterion is a town unless the draw says otherwise; it also stays a town when kind is 2
    // and no campaign has been imported yet.
    const std::string town = Towns[Draw(std::size(Towns))];
    TFilterOption filter{.Kind = FilterKind::City, .Operator = FilterOperator::Exact, .Text = town};
    std::function<bool(const TModelPerson &)> meets = [&](const TModelPerson &p) {
      return p.Values.at(City).first == town;
    };
    const int64_t group = tops[static_cast<size_t>(Draw(static_cast<int>(tops.size())))];
    const int kind = Draw(3);
    if (kind == 1) {
      filter = {.Kind = FilterKind::Group, .Values = {std::to_string(group)}};
      // Members of a group below count as members of this one too, so the model looks for any of
      // these numbers.
      const TMembership below = user.Store.Groups.WithAllBelow(group);
      // Captured by copy, because below ends with this block while meets is called after it. The
      // first lambda may refer to town, which lives as long as the function.
      meets = [below](const TModelPerson &p) {
        return std::ranges::any_of(below, [&](int64_t id) { return p.Groups.contains(id); });
      };
    } else if (kind == 2 && !imported.empty()) {
      const std::string name = *std::next(imported.begin(), Draw(static_cast<int>(imported.size())));
      const std::string id = user.Store.Value("SELECT IDCa FROM CAMPAGNE WHERE Nom = '" + name + "'");
      filter = {.Kind = FilterKind::Opening, .Values = {std::to_string(TFilterOption::OpeningLink), id, "1", ""}};
      // To have been written to isn't enough: the set of openings must hold something.
      meets = [name](const TModelPerson &p) { return p.History.contains(name) && !p.History.at(name).empty(); };
    }
    std::set<std::string> expected, found;
    std::vector<int> persons;
    for (size_t i = 0; i < people.size(); ++i)
      if (IsThere(people[i]) && meets(people[i])) {
        expected.insert(people[i].Email);
        persons.push_back(static_cast<int>(i));
      }
    TCrmFilters filters(user.Store.Crm);
    filters.Items = {filter};
    // The marks stay in the user's table, where Write picks its recipients from them.
    EXPECT_TRUE(filters.MarkFilteredContactIntoDataView(user.Contacts.Table));
    for (const TRow row : user.Contacts.View.MarkedRows()) found.emplace(row.GetField(static_cast<int>(Email)));
    EXPECT_EQ(found, expected) << filter.ToLine();
    // These come from the model and not from the table; the comparison above tells that both are
    // the same people.
    return persons;
  }

  /// Writes to those found and to some whom the store doesn't know, with a new campaign or with one that exists.
  void Write(TUser &user, const std::string &name) {
    std::vector<int> persons = Find(user);
    TDataList list = RecipientsFromContacts(user.Contacts.View.MarkedRows(), Fields, user.Store.Groups);
    // Newcomers and the campaign get the same time, later than any change so far. What the list
    // says is thus at least as new as what the model knows.
    ++time;
    // One to four newcomers, so the list isn't empty even when the criterion found nobody.
    for (int i = Draw(4); i >= 0; --i) {
      persons.push_back(NewPerson(NewAddress()));
      list.AddLine(Trim(Line(people.back())));
    }
    // Creates the entry for a new name, so it is already counted in the size below: the first
    // campaign's number ends in 1001.
    TModelCampaign &written = campaigns[name];
    // A campaign that is used once more keeps its folder, number and openings and gets a new list.
    if (written.Document.Folder.empty()) {
      written.Document.Folder = disk / (name + "/");
      written.Document.Preferences.CampaignId = "07D90A0E" + std::to_string(1000 + static_cast<int>(campaigns.size()));
      written.Document.Content.SetSource("<p>News</p>");
    }
    campaign.Open(written.Document, false);
    ASSERT_GT(recipients.ReplaceWith({.List = std::move(list), .Source = "Contacts", .NeedsAddress = true}), 0);
    // None to two corrections, made in the list and not in the store. The model doesn't note them
    // here; Import reads them from the list.
    for (int i = Draw(3); i > 0; --i) // somebody is corrected there, before the message leaves
      recipients.SetCell(List().Get(Draw(List().GetCount())), List().GetFieldByContent(ContentKind::LastName),
                         "L" + std::to_string(++addresses));
    campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.StartSendCmp = "202601011030"; });
    // Has to follow the corrections, as Import works with this copy.
    written.Document = campaign.Copy();
    written.Time = time;
    written.Persons.clear();
    for (const int person : persons) written.Persons[people[static_cast<size_t>(person)].Email] = person;
  }

  /// Last month's campaign with its people, under another name.
  void WriteAgain(const std::string &from, const std::string &name) {
    // Time and Persons are copied too: the list is as old as the first campaign, so whatever was
    // corrected in the store since then outweighs it.
    TModelCampaign copy = campaigns[from];
    copy.Document.Folder = disk / (name + "/");
    // The new entry isn't in the map yet, hence 1001 where Write has 1000. With three campaigns
    // both ways give 1004 to the fourth.
    copy.Document.Preferences.CampaignId = "07D90A0E" + std::to_string(1001 + static_cast<int>(campaigns.size()));
    copy.Openings.clear();
    campaigns[name] = copy;
  }

  // A town gets another town; the other fields are emptied in one case of four. An emptied field
  // has its time as well, so an older campaign must not fill it again.
  void Correct(TUser &user) {
    TModelPerson &person = Person(Anybody());
    const ContactField field = Fields[static_cast<size_t>(Draw(std::size(Fields)))];
    const std::string text = field == City ? Towns[Draw(std::size(Towns))]
                             : Draw(4)     ? "C" + std::to_string(++addresses)
                                           : "";
    EXPECT_EQ(user.Contacts.Set(user.RowOf(person.Email), field, text), "");
    person.Values[field] = {text, ++time};
  }
  void Readdress(TUser &user) {
    TModelPerson &person = Person(Anybody());
    const std::string email = NewAddress();
    // The address comes with a name around it. The store has to keep the bare address and leave
    // the contact's name as it is, since the model changes nothing else.
    EXPECT_EQ(user.Contacts.Set(user.RowOf(person.Email), Email, "Ann Berg <" + email + ">"), "");
    person.AllEmails.insert(person.Email = email);
  }
  // Gives one contact the address of another. Set refuses that, and the offer to join them is
  // accepted by the answer laid ready before the question.
  void Join(TUser &user) {
    const int kept = Anybody(), other = Anybody();
    if (kept == other) return;
    TModelPerson &one = Person(kept), &two = Person(other);
    const TRow row = user.RowOf(one.Email);
    EXPECT_EQ(user.Contacts.Set(row, Email, two.Email), TContactList::TakenAddress);
    user.Store.Ask.Answer(Modal::Yes);
    EXPECT_TRUE(user.Contacts.OfferToJoin(row, two.Email));
    ++time;
    // The kept contact's value wins and the other one fills its gaps. All fields count as known
    // from now on, so campaigns written before the join can't change them.
    for (const ContactField field : Fields)
      one.Values[field] = {one.Values[field].first.empty() ? two.Values[field].first : one.Values[field].first, time};
    one.Groups.merge(two.Groups);
    one.AllEmails.merge(two.AllEmails);
    // A campaign that both had received becomes one entry with the openings of both.
    for (auto &[name, openings] : two.History) one.History[name].merge(openings);
    one.Email = two.Email;
    two.State = TModelPerson::Joined;
    two.Became = kept;
  }
  void Delete(TUser &user) {
    TModelPerson &person = Person(Anybody());
    EXPECT_TRUE(user.Contacts.Delete({user.RowOf(person.Email)}));
    person.State = TModelPerson::Deleted;
  }
  void Group(TUser &user) {
    TCrmGroups &groups = user.Store.Groups;
    const int64_t top = tops[static_cast<size_t>(Draw(static_cast<int>(tops.size())))],
                  below = groups.AddNewGroup(top, "G" + std::to_string(++addresses));
    std::vector<TRow> rows;
    for (int i = 0; i < 5; ++i) {
      TModelPerson &person = Person(Anybody());
      // The same person may be drawn twice among the five; the set then holds the group once, and
      // the store must cope with the repeated row.
      person.Groups.insert(below);
      rows.push_back(user.RowOf(person.Email));
    }
    EXPECT_TRUE(user.Contacts.SetGroups(rows, {below}, GroupMode::Add));
    if (Draw(2)) return;
    // Deletes the new group but not its members, who move up to the group above it, as the loop
    // below does in the model.
    EXPECT_TRUE(groups.DeleteAllGroupChildFromIDGr(below, false));
    for (TModelPerson &person : people)
      if (person.Groups.erase(below)) person.Groups.insert(top);
  }

  // Invents more openings, writes them to the campaign's folder, takes the campaign in and applies
  // to the model what the import should have done.
  void Import(TStore &store, const std::string &name) {
    TModelCampaign &sent = campaigns[name];
    std::vector<std::string> addressesOfList;
    for (const auto &[email, person] : sent.Persons) addressesOfList.push_back(email);
    std::vector<TSentCampaign::THitOf> hits;
    // One to twenty openings with stamps from 202603011000 to 202603011049; so few minutes make
    // equal stamps at one address possible.
    for (int i = Draw(20); i >= 0; --i) {
      const std::string &email = addressesOfList[static_cast<size_t>(Draw(static_cast<int>(addressesOfList.size())))];
      sent.Openings[email].insert("20260301" + std::to_string(1000 + Draw(50)));
    }
    TSentCampaign files(sent.Document.Folder, "");
    // The constructor has written an empty list of hits. SetHits makes its keys from this
    // document's recipients, so the document must be in place first.
    files.Document = sent.Document;
    for (const auto &[email, openings] : sent.Openings)
      for (const std::string &stamp : openings) hits.push_back({email, stamp, -1});
    files.SetHits(hits);
    const int64_t group = tops[static_cast<size_t>(Draw(static_cast<int>(tops.size())))];
    TSteps steps;
    TImportCounts counts;
    ASSERT_TRUE(
        ImportFullCampaignIntoBase(store.Crm, sent.Document, Choice(sent.Document.Recipients, {group}), steps, counts))
        << store.Crm.LastError();
    EXPECT_EQ(counts.Errors, 0);
    for (const TRow row : sent.Document.Recipients.Rows()) {
      const std::string email(row.GetField(sent.Document.Recipients.GetFieldByContent(ContentKind::Email)));
      // The list has the address of the day of writing. Persons gives the number that belonged to
      // it, and Person leads on to whoever has taken that contact in.
      TModelPerson &person = Person(sent.Persons.at(email));
      // Who was deleted stays away, though the list still names them.
      if (person.State == TModelPerson::Deleted) continue;
      for (const ContactField field : Fields) {
        const ContentKind kind = ContactKinds[static_cast<size_t>(field)];
        const std::string text(row.GetField(sent.Document.Recipients.GetFieldByContent(kind)));
        auto &[value, since] = person.Values[field];
        // The newer knowledge wins. With a campaign of time 9, a value known since 5 is replaced
        // and then counts as known since 9, while one corrected at 12 stays. An empty cell changes
        // nothing.
        if (!text.empty() && text != value && since <= sent.Time) std::tie(value, since) = std::pair(text, sent.Time);
      }
      person.State = TModelPerson::There;
      person.Groups.insert(group);
      // Built anew from all openings rather than added to, since the campaign may come in again,
      // or have two rows that now belong to one person.
      std::multiset<std::string> &openings = person.History[name] = {};
      for (const std::string &address : person.AllEmails)
        if (const auto found = sent.Openings.find(address); found != sent.Openings.end())
          openings.insert(found->second.begin(), found->second.end());
    }
    imported.insert(name);
  }

  // Writes each contact as one text, from the store and from the model, and compares by address.
  // Such a text is "V12|Lyon|V7|3 |M100|202603011005;": fields, group numbers, then campaigns with
  // their openings.
  void Check() {
    TStore store(file);
    std::map<std::string, std::string> found, expected;
    std::map<std::string, std::string> ids;
    TStatement all = store.Crm.Database().Prepare("SELECT IDCo, Email, Nom, Ville, Telephone FROM CONTACT");
    for (bool more = all.Run(); more; more = all.Next()) {
      std::string &text = found[std::string(all.Text(1))];
      for (int i = 2; i < 5; ++i) text += FromCrm(all.Text(i)) + "|";
      for (const int64_t group : store.Groups.MembershipOf(all.Number(0))) text += std::to_string(group) + " ";
      ids[std::string(all.Text(0))] = all.Text(1);
    }
    // The LEFT JOIN keeps campaigns without an opening, which appear as "|M100|;". The sorting by
    // name and date matches the order of the model's map and multiset.
    const auto history =
        store.Rows("SELECT IDCo, CAMPAGNE.Nom, ACTIVITE.Date FROM CAMPAGNEASS JOIN CAMPAGNE "
                   "USING(IDCa) LEFT JOIN ACTIVITE USING(IDCo, IDCa) ORDER BY CAMPAGNE.Nom, ACTIVITE.Date",
                   3);
    for (const std::string &row : history) {
      const size_t end = row.find('|');
      // Cuts off the number: "17|M100|202603011005" adds "|M100|202603011005;" to the text of
      // contact 17.
      found[ids[row.substr(0, end)]] += row.substr(end) + ";";
    }
    std::set<std::string> neverWrittenTo;
    for (const TModelPerson &person : people) {
      if (!IsThere(person)) continue;
      std::string &text = expected[person.Email];
      for (const ContactField field : Fields) text += person.Values.at(field).first + "|";
      for (const int64_t group : person.Groups) text += std::to_string(group) + " ";
      for (const auto &[name, openings] : person.History) {
        if (openings.empty()) text += "|" + name + "|;";
        for (const std::string &stamp : openings) text += "|" + name + "|" + stamp + ";";
      }
      if (person.History.empty()) neverWrittenTo.insert(person.Email);
    }
    // The loop below walks through the expected ones, so a contact too many in the store shows up
    // here.
    ASSERT_EQ(found.size(), expected.size());
    for (const auto &[email, text] : expected) ASSERT_EQ(found[email], text) << email;

    // Here AnyCampaign has to find the contacts that no campaign was sent to.
    TCrmFilters filters(store.Crm);
    filters.Items = {{.Kind = FilterKind::Campaign, .Values = {std::to_string(TFilterOption::AnyCampaign)}}};
    std::vector<int64_t> nobody;
    EXPECT_TRUE(filters.Find(nobody));
    std::set<std::string> ofNoCampaign;
    for (const int64_t id : nobody) ofNoCampaign.insert(ids[std::to_string(id)]);
    EXPECT_EQ(ofNoCampaign, neverWrittenTo);
  }

  // A fixed seed by default, so a failure can be repeated.
  std::mt19937 random{static_cast<unsigned>(FromEnvironment("CHANCE_SEED", 82))};
  const std::string file = disk / "CRM.db";
  std::vector<TModelPerson> people;
  std::map<std::string, TModelCampaign> campaigns;
  std::set<std::string> imported;
  std::vector<int64_t> tops;
  int time = 0, addresses = 0;
};

TEST_F(Months, TheStoreKeepsWhatPeopleDid) {
  // Keeps the machine's time zone out of the test; tzset makes the C library read the new setting.
  setenv("TZ", "UTC", 1);
  tzset();
  Begin(FromEnvironment("PEOPLE", 300));
  constexpr std::pair<int, void (Months::*)(TUser &)> steps[] = {
      {10, &Months::Correct}, {6, &Months::Readdress}, {2, &Months::Join}, {4, &Months::Delete}, {2, &Months::Group}};
  std::string last;
  // Months 0 to 2 write new campaigns, 3 repeats the last one under a new name and 4 gives that
  // one a new list; then it starts over. The default of 4 months ends before the reuse.
  for (int month = 0; month < FromEnvironment("MONTHS", 4); ++month) {
    SCOPED_TRACE("month " + std::to_string(month));
    const std::string name = "M" + std::to_string(100 + month);
    {
      TUser ann(file);
      if (month % 5 == 4) Write(ann, last); // the campaign is used once more
      else if (month % 5 == 3) WriteAgain(last, name);
      else Write(ann, name);
    }
    ASSERT_FALSE(HasFailure());
    // In a month of reuse no campaign has the month's name, so the last one is the one to import.
    const std::string written = campaigns.contains(name) ? name : last;
    {
      TUser ann(file), ben(file);
      for (const auto &[times, step] : steps)
        for (int i = 0; i < times; ++i) {
          TUser &user = Draw(2) ? ann : ben;
          // The other user may have changed the store since, so contacts and groups are read again
          // before each step.
          EXPECT_TRUE(user.Contacts.Load() && user.Store.Groups.CreateGroupTree());
          (this->*step)(user);
          // Once model and store differ, later steps would report consequences instead of the
          // cause.
          ASSERT_FALSE(HasFailure());
        }
    }
    TStore store(file);
    Import(store, written);
    // The former campaign has gained openings, while people were corrected, joined or deleted in
    // between.
    if (!last.empty() && imported.contains(last)) Import(store, last); // who has opened since
    last = written;
    Check();
    ASSERT_FALSE(HasFailure());
  }
}

} // namespace
