// Each criterion, and joined ones, find the same people as a simple program that goes through 10,000 random contacts.
#include "crm/Filters.h"
#include "crm/CrmTexts.h"
#include "crm/SentCampaign.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <climits>
#include <gmock/gmock.h>
#include <map>
#include <random>
#include <set>

using testing::ElementsAre;

namespace {

constexpr int People = 10000, Campaigns = 5, Groups = 6;
constexpr const char *TextColumns[] = {"Societe", "Nom",       "Prenom", "Adresse", "CP",    "Ville",
                                       "Pays",    "Telephone", "Fax",    "Mobile",  "Email", "Adresse2"};
constexpr FilterKind TextKinds[] = {FilterKind::Company, FilterKind::LastName, FilterKind::FirstName,
                                    FilterKind::Address, FilterKind::Zip,      FilterKind::City,
                                    FilterKind::Country, FilterKind::Phone,    FilterKind::Fax,
                                    FilterKind::Mobile,  FilterKind::Email};

struct TPerson {
  std::map<std::string, std::string> Texts;
  std::string Greeting, Birth;
  std::set<int64_t> Groups, Campaigns;
  std::map<std::pair<int64_t, int64_t>, int> Hits; // campaign and link
};

/// Groups 1 to 6: 2 and 3 are below 1, 4 is below 3.
const std::map<int64_t, std::set<int64_t>> Below = {{1, {1, 2, 3, 4}}, {2, {2}}, {3, {3, 4}},
                                                    {4, {4}},          {5, {5}}, {6, {6}}};

class FiltersTest : public testing::Test {
protected:
  static void SetUpTestSuite() { data = new TData; }
  static void TearDownTestSuite() { delete std::exchange(data, nullptr); }

  struct TData {
    TData() {
      TTransaction transaction(store.Crm.Database());
      TDatabase &database = store.Crm.Database();
      database.Execute(
          "INSERT INTO GROUPE VALUES(1,-1,'A'),(2,1,'B'),(3,1,'C'),(4,3,'D'),(5,-1,'E'),(6,-1,'F');"
          "INSERT INTO CAMPAGNE VALUES(0,'a','a','',-2,'202601011200',0),(1,'b','b','',-2,'202602011200',0),"
          "(2,'c','c','',-2,'197707140000',0),(3,'d','d','',-2,'202604012359',0),(4,'e','e','',-2,"
          "'202605010000',0)");
      for (int id = 0; id < People; ++id) Add(database, id);
      transaction.Commit();
    }
    int Draw(int count) { return std::uniform_int_distribution(0, count - 1)(random); }
    void Add(TDatabase &database, int id) {
      constexpr const char *syllables[] = {"Mü", "Mö", "MU", "ller", "é", "É", "%",
                                           "_",  " ",  "Łó", "son",  "o", "'", "ç"};
      TPerson person;
      for (const char *column : TextColumns) {
        std::string &text = person.Texts[column];
        for (int i = Draw(5); i > 0; --i) text += syllables[Draw(std::size(syllables))];
      }
      person.Texts["Email"] = (Draw(10) ? person.Texts["Email"] : "¤@") + "x" + std::to_string(id) +
                              (Draw(2) ? "@x.example" : "@Y.example");
      person.Greeting = std::array{"", "M", "Mme", "Mle"}[Draw(4)];
      if (Draw(4)) person.Birth = std::to_string(1925 + Draw(101)) + (Draw(2) ? "03" : "12") + "150000";
      for (int i = Draw(4); i > 0; --i) person.Groups.insert(1 + Draw(Groups));
      for (int i = Draw(4); i > 0; --i) {
        const int64_t campaign = Draw(Campaigns);
        person.Campaigns.insert(campaign);
        for (int hit = Draw(5); hit > 0; --hit) ++person.Hits[{campaign, Draw(2) ? -1 : 7}];
      }
      Store(database, id, person);
      people.push_back(std::move(person));
    }
    void Store(TDatabase &database, int64_t id, const TPerson &person) {
      std::string columns = "IDCo, Civilite, DateNaissance, IDGr", places = "?1, ?2, ?3, ?4";
      for (const auto &[column, text] : person.Texts) {
        columns += ", " + column;
        places += ", ?";
      }
      TStatement add = database.Prepare("INSERT INTO CONTACT(" + columns + ") VALUES(" + places + ")");
      add.Bind(1, id);
      add.Bind(2, person.Greeting);
      add.Bind(3, person.Birth);
      add.Bind(4, person.Groups.empty()       ? TCRM::NoGroup
                  : person.Groups.size() == 1 ? *person.Groups.begin()
                                              : TCRM::SeveralGroups);
      int place = 4;
      for (const auto &[column, text] : person.Texts) add.Bind(++place, ToCrm(text));
      add.Next();
      if (person.Groups.size() > 1)
        for (const int64_t group : person.Groups) database.Prepare("INSERT INTO CONGROU VALUES(?,?)").Run(id, group);
      for (const int64_t campaign : person.Campaigns)
        database.Prepare("INSERT INTO CAMPAGNEASS VALUES(?,?)").Run(id, campaign);
      for (const auto &[hit, count] : person.Hits)
        for (int i = 0; i < count; ++i)
          database.Prepare("INSERT INTO ACTIVITE VALUES(?,?,'202601021200',?)").Run(id, hit.first, hit.second);
    }
    const TTemporaryFolder folder{MemoryDisk()};
    TStore store{folder / "CRM.db"};
    std::mt19937 random{1};
    std::vector<TPerson> people;
  };

  using TTest = std::function<bool(const TPerson &)>;
  static std::vector<int64_t> Expected(const TTest &test) {
    std::vector<int64_t> ids;
    for (int id = 0; id < People; ++id)
      if (test(data->people[static_cast<size_t>(id)])) ids.push_back(id);
    return ids;
  }
  static std::vector<int64_t> Found(std::vector<TFilterOption> filters) {
    TCrmFilters list(data->store.Crm);
    list.Items = std::move(filters);
    std::vector<int64_t> ids;
    EXPECT_TRUE(list.Find(ids)) << data->store.Crm.LastError();
    return ids;
  }
  static void Check(const TFilterOption &filter, const TTest &test) {
    EXPECT_TRUE(Found({filter}) == Expected(test)) << filter.ToLine();
  }
  static TData *data;
};
FiltersTest::TData *FiltersTest::data = nullptr;

/// Without accents.
std::string Lower(std::string text) {
  for (char &c : text)
    if (c >= 'A' && c <= 'Z') c += 32;
  for (const auto &[letter, plain] :
       {std::pair("É", "e"), {"é", "e"}, {"Ł", "ł"}, {"ó", "o"}, {"ü", "u"}, {"ö", "o"}, {"ç", "c"}})
    text = Replace(text, letter, plain);
  return text;
}

/// By characters: "%" any, "_" one.
bool IsLike(const std::string &text, const std::string &mask, size_t t = 0, size_t m = 0) {
  const auto next = [](const std::string &s, size_t at) {
    do ++at;
    while (at < s.size() && (s[at] & 0xC0) == 0x80);
    return at;
  };
  if (m == mask.size()) return t == text.size();
  if (mask[m] == '%') return IsLike(text, mask, t, m + 1) || (t < text.size() && IsLike(text, mask, next(text, t), m));
  if (t == text.size()) return false;
  const size_t t1 = next(text, t), m1 = next(mask, m);
  return (mask[m] == '_' || text.substr(t, t1 - t) == mask.substr(m, m1 - m)) && IsLike(text, mask, t1, m1);
}

TEST_F(FiltersTest, Texts) {
  constexpr const char *texts[] = {"mü", "É", "_", "mü%l", "łó", "SON"};
  size_t next = 0;
  for (size_t kind = 0; kind < std::size(TextKinds); ++kind)
    for (const FilterOperator compare : {FilterOperator::Contains, FilterOperator::Exact, FilterOperator::Begins,
                                         FilterOperator::Ends, FilterOperator::Mask}) {
      const std::string text = texts[next++ % std::size(texts)], mask = Lower(text);
      const auto test = [&](const std::string &value) {
        switch (compare) {
        case FilterOperator::Exact: return value == text;
        case FilterOperator::Begins: return IsLike(Lower(value), mask + "%");
        case FilterOperator::Ends: return IsLike(Lower(value), "%" + mask);
        case FilterOperator::Mask: return IsLike(Lower(value), mask);
        default: return IsLike(Lower(value), "%" + mask + "%");
        }
      };
      Check({.Kind = TextKinds[kind], .Operator = compare, .Text = text}, [&](const TPerson &person) {
        return test(person.Texts.at(TextColumns[kind])) ||
               (TextKinds[kind] == FilterKind::Address && test(person.Texts.at("Adresse2")));
      });
    }
  Check({.Kind = FilterKind::Email, .Operator = FilterOperator::Exact},
        [](const TPerson &person) { return person.Texts.at("Email").starts_with("¤@"); });
}

TEST_F(FiltersTest, AnApostropheIsFoundHoweverItIsWritten) {
  for (const char *name : {"O'Neil", "O’Neil", "O‘Neil", "O´Neil"})
    for (const char *typed : {"%o'neil%", "%o’neil%"}) EXPECT_TRUE(TCrmLike()(ToCrm(typed), ToCrm(name))) << name;
}

TEST_F(FiltersTest, ATownIsFoundWithAndWithoutItsAccents) {
  for (const char *name : {"Saint-Étienne", "SAINT-ETIENNE", "Saint-E\u0301tienne"})
    for (const char *typed : {"saint-etienne", "Saint-Étienne", "%étienne"})
      EXPECT_TRUE(TCrmLike()(ToCrm(typed), ToCrm(name))) << typed << " in " << name;
  EXPECT_FALSE(TCrmLike()(ToCrm("Müller"), ToCrm("Møller")));
}

TEST_F(FiltersTest, ValuesOfAContact) {
  for (const char *code : {"Mme", ""})
    Check({.Kind = FilterKind::Greeting, .Values = {code}},
          [&](const TPerson &person) { return person.Greeting == code; });
  Check({.Kind = FilterKind::BirthMonth, .Values = {"3"}},
        [](const TPerson &person) { return !person.Birth.empty() && person.Birth.substr(4, 2) == "03"; });
  Check({.Kind = FilterKind::BirthYear, .Values = {"1985"}},
        [](const TPerson &person) { return person.Birth.starts_with("1985"); });
  Check({.Kind = FilterKind::BirthYear, .Values = {"85"}},
        [](const TPerson &person) { return person.Birth.starts_with("1985"); });
  Check({.Kind = FilterKind::Group, .Values = {"7777777"}},
        [](const TPerson &person) { return person.Groups.empty(); });
  for (const auto &[group, below] : Below)
    Check({.Kind = FilterKind::Group, .Values = {std::to_string(group)}}, [&](const TPerson &person) {
      return std::ranges::any_of(person.Groups, [&](int64_t id) { return below.contains(id); });
    });
}

TEST_F(FiltersTest, CampaignsAndHits) {
  Check({.Kind = FilterKind::Campaign, .Values = {"7777"}},
        [](const TPerson &person) { return person.Campaigns.empty(); });
  Check({.Kind = FilterKind::Campaign, .Values = {"3"}},
        [](const TPerson &person) { return person.Campaigns.contains(3); });
  Check({.Kind = FilterKind::CampaignDate, .Values = {"1", "", ""}},
        [](const TPerson &person) { return person.Campaigns.contains(2); });
  Check({.Kind = FilterKind::CampaignDate, .Values = {"0", "202602010000", "202604012359"}},
        [](const TPerson &person) { return person.Campaigns.contains(1) || person.Campaigns.contains(3); });
  Check({.Kind = FilterKind::Click, .Values = {"7777", "1", "0", "0"}}, [](const TPerson &person) {
    return !person.Hits.contains({1, -1}) && !person.Hits.contains({1, 7});
  });
  for (const auto &[kind, number, link] : {std::tuple(FilterKind::Opening, "777777", -1), {FilterKind::Click, "7", 7}})
    for (const auto &[least, most] : {std::pair(0, 0), {0, 2}, {1, 3}, {2, 2}, {1, 0}, {0, INT_MAX}, {2, INT_MAX}})
      Check({.Kind = kind, .Values = {number, "1", std::to_string(least), most == INT_MAX ? "" : std::to_string(most)}},
            [&](const TPerson &person) {
              const auto hits = person.Hits.find({1, link});
              const int count = hits == person.Hits.end() ? 0 : hits->second;
              return person.Campaigns.contains(1) && count >= least && count <= most;
            });
  for (const auto &[least, most] : {std::pair(0, 0), {2, 3}})
    Check({.Kind = FilterKind::Opening, .Values = {"777777", "-1", std::to_string(least), std::to_string(most)}},
          [&](const TPerson &person) {
            int count = 0; // in whatever campaign
            for (const auto &[hit, times] : person.Hits) count += hit.second == -1 ? times : 0;
            return !person.Campaigns.empty() && count >= least && count <= most;
          });
}

TEST_F(FiltersTest, ADeletedGroupHasNobody) {
  const TFilterOption deleted{.Kind = FilterKind::Group, .Values = {"99"}};
  EXPECT_THAT(Found({deleted}), testing::IsEmpty());
  TFilterOption men{.Kind = FilterKind::Greeting, .Values = {"M"}, .Join = FilterJoin::And};
  EXPECT_THAT(Found({deleted, men}), testing::IsEmpty()) << "the filter would have grown";
}

TEST_F(FiltersTest, JoinsGoFromLeftToRight) {
  const TFilterOption inE{.Kind = FilterKind::Group, .Values = {"5"}},
      men{.Kind = FilterKind::Greeting, .Values = {"M"}},
      clicked{.Kind = FilterKind::Click, .Values = {"7", "1", "0", "3"}};
  const auto joined = [](TFilterOption filter, FilterJoin join) {
    filter.Join = join;
    return filter;
  };
  const auto clickedBelow4 = [](const TPerson &person) {
    const auto hits = person.Hits.find({1, 7});
    return person.Campaigns.contains(1) && (hits == person.Hits.end() || hits->second <= 3);
  };
  EXPECT_EQ(Found({inE, joined(clicked, FilterJoin::And)}),
            Expected([&](const TPerson &person) { return person.Groups.contains(5) && clickedBelow4(person); }));
  TFilterOption idle = joined({.Kind = FilterKind::Campaign, .Values = {"0"}}, FilterJoin::And);
  idle.Active = false;
  EXPECT_EQ(Found({inE, joined(men, FilterJoin::Or), idle, joined(clicked, FilterJoin::And)}),
            Expected([&](const TPerson &person) {
              return (person.Groups.contains(5) || person.Greeting == "M") && clickedBelow4(person);
            }));
}

TEST_F(FiltersTest, MarksTheRowsFoundAlone) {
  TDataList rows;
  for (int i = 0; i < 20; ++i) rows.AddLine(std::to_string(i)).SetFlag(RowFlag::Marked, true);
  TCrmFilters filters(data->store.Crm);
  filters.Items = {{.Kind = FilterKind::Greeting, .Values = {"Mme"}, .Active = false}};
  EXPECT_TRUE(filters.MarkFilteredContactIntoDataView(rows));
  EXPECT_EQ(rows.GetFlagCount(RowFlag::Marked), 20) << "no active criterion";
  filters.Items[0].Active = true;
  EXPECT_TRUE(filters.MarkFilteredContactIntoDataView(rows));
  for (const TRow row : rows.Rows())
    EXPECT_EQ(row.GetFlag(RowFlag::Marked), data->people[static_cast<size_t>(row.GetInteger(0))].Greeting == "Mme");
  filters.Items[0] = {.Kind = FilterKind::Group, .Values = {"-777"}};
  EXPECT_FALSE(filters.MarkFilteredContactIntoDataView(rows));
  EXPECT_EQ(rows.GetFlagCount(RowFlag::Marked), 0);
}

TEST(FilterLines, AreKeptWithOneByteSeparators) {
  TIni options("[CRM]\r\nOptionFilterCount=4\r\nOptionFilter0=5\xA4\xA4"
               "0\xA4"
               "0\xA4"
               "Dupont\xA4"
               "1\r\nOptionFilter1=damaged\r\nOptionFilter2=4\t7\v1\v0\v0\t2\t-1\t\t0\r\nOptionFilter3=19\xA4\xA4"
               "0\xA4"
               "0\xA4\xA4"
               "1\r\n");
  std::vector<TFilterOption> filters = ReadFilters(options);
  ASSERT_EQ(filters.size(), 2u);
  EXPECT_EQ(filters[0].Text, "Dupont");
  EXPECT_THAT(filters[1].Values, ElementsAre("7", "1", "0", "0"));
  EXPECT_FALSE(filters[1].Active);
  filters.push_back(
      {.Kind = FilterKind::City, .Join = FilterJoin::Or, .Operator = FilterOperator::Mask, .Text = "Évry%"});
  filters.push_back(
      {.Kind = FilterKind::City, .Join = FilterJoin::Or, .Operator = FilterOperator::Mask, .Text = "Łódź"});
  for (TFilterOption &filter : filters)
    if (filter.Values.empty()) filter.Values = {""};
  WriteFilters(options, filters);
  EXPECT_EQ(ReadFilters(options), filters);
  EXPECT_EQ(options.ReadString("CRM", "OptionFilter2"), "11\xA4\xA4"
                                                        "1\xA4"
                                                        "4\xA4\xC9vry%\xA4"
                                                        "1");
}

} // namespace
