// Weeks of a list that comes anew with each: people marry, move, get other addresses and numbers, leave and come back, and share
// or take over addresses. One text goes to whoever hasn't got it.
//
// More of them:  LISTS=2000 WEEKS=12 CHANGES=4 build/tests/recipients_test --gtest_filter='ListWeeks*'
#include "campaign/DeletedPeople.h"
#include "campaign/RowAddress.h"
#include "recipients/ListImport.h"
#include "recipients/ListRefresh.h"
#include "recipients/OpenCampaign.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cstdlib>
#include <random>
#include <set>

namespace {

struct TMember {
  std::string Number, Address, First, Last, Town, Born;
  bool IsListed = true, HasText = false;
  bool WasDeleted = false; // here
  bool WasListed = false;  // the last time
  bool WasNamed = false;   // he hasn't got it, and the person knows
};

class ListWeeks : public OpenCampaign {
protected:
  enum Source { Database, File, Either };

  void Begin(unsigned seed, Source source) {
    chance_.seed(seed);
    source_ = source;
    members_.clear();
    happened_.clear();
    for (next_ = 0; next_ < 20;) members_.push_back(Newcomer());
    SetPeopleLeftOut(folder, {});
    Open("Email\r\n");
    ask.Always = Modal::Yes;
  }
  int Of(int count) { return static_cast<int>(chance_() % static_cast<unsigned>(count)); }
  std::string One(std::initializer_list<const char *> values) {
    return values.begin()[Of(static_cast<int>(values.size()))];
  }
  TMember Newcomer() {
    const std::string i = std::to_string(++next_);
    TMember who{
        .Number = std::to_string(10'000 + next_ * 7),
        .First = One({"Anna", "Bob", "Marie", "Dan", "Eve", "Finn", "Gil", "Hans", "Ida", "Jan", "Karl", "Lea"}),
        .Last = One({"Stein", "Berg", "Kurz", "Blanc", "Vega", "Olmedo", "Roy", "Martin", "Baum", "Kern"}),
        .Town = One({"Kiel", "Ulm", "Jena", "Brest", "Lugo"}),
        .Born = std::to_string(1930 + next_) + "-0" + std::to_string(1 + Of(9)) + "-1" + std::to_string(Of(10))};
    who.Address = LowerText(who.First) + i + "@x.example";
    return who;
  }
  TMember *Somebody(bool isListed = true) {
    std::vector<TMember *> all;
    for (TMember &who : members_)
      if (who.IsListed == isListed) all.push_back(&who);
    return all.empty() ? nullptr : all[static_cast<size_t>(Of(static_cast<int>(all.size())))];
  }
  /// Nobody could tell these apart.
  bool HasNamesake(const TMember &who, const std::string &address) const {
    return std::ranges::any_of(members_, [&](const TMember &each) {
      return each.Address == address && each.First == who.First && (each.Last == who.Last || each.IsListed);
    });
  }
  void Happened(const char *what, const TMember &who) {
    happened_ +=
        std::string("  ") + what + ": " + who.Number + " " + who.First + " " + who.Last + " " + who.Address + "\n";
  }

  void Change() {
    TMember &who = *Somebody();
    switch (Of(11)) {
    case 0: who.Last = One({"Sommer", "Winter", "Herbst", "Lenz"}); return Happened("marries", who);
    case 1: who.Town = One({"Bonn", "Trier", "Metz", "Vigo"}); return Happened("moves home", who);
    case 2:
    case 3:
      who.Address = LowerText(who.First) + std::to_string(++next_) + "@new.example";
      return Happened("changes provider", who);
    case 4:
      if (!who.WasListed || who.WasDeleted) return; // nothing would be left of him
      who.Number = std::to_string(50'000 + ++next_);
      return Happened("gets another number", who);
    case 5: who.IsListed = false; return Happened("is missing", who);
    case 6:
      if (TMember *const back = Somebody(false)) {
        back->IsListed = true;
        if (Of(2)) back->Address = LowerText(back->First) + std::to_string(++next_) + "@back.example";
        Happened("comes back", *back);
      }
      return;
    case 7: {
      TMember other = Newcomer();
      if (HasNamesake(other, who.Address)) return;
      const std::string address = who.Address;
      if (Of(2)) who.IsListed = false, Happened("leaves his address to the next", who);
      else
        who.Address = LowerText(who.First) + std::to_string(++next_) + "@third.example",
        Happened("moves for the next", who);
      other.Address = address;
      members_.push_back(other);
      return Happened("takes over an address", other);
    }
    case 8: {
      TMember other = Newcomer();
      other.Address = who.Address;
      other.Last = who.Last;
      other.Town = who.Town;
      if (HasNamesake(other, who.Address)) return;
      members_.push_back(other);
      return Happened("shares an address", other);
    }
    case 9: {
      std::vector<TRow> rows, there;
      for (const TRow row : List().Rows())
        if (row.GetField(Field("Email")) == who.Address) {
          there.push_back(row);
          if (row.GetField(Field("id")) == who.Number) rows.push_back(row);
        }
      if (there.size() != 1 || !recipients.DeleteRows(rows)) return;
      who.WasDeleted = true;
      return Happened("is deleted here", who);
    }
    default: members_.push_back(Newcomer()); return Happened("is new", members_.back());
    }
  }

  /// What the source says now.
  std::string Text() const {
    std::string text = "id\tEmail\tfirst_name\tlast_name\ttown\tborn\n";
    for (const TMember &who : members_)
      if (who.IsListed)
        text += who.Number + "\t" + who.Address + "\t" + who.First + "\t" + who.Last + "\t" + who.Town + "\t" +
                who.Born + "\n";
    return text;
  }
  void Fetch(bool isFirst) {
    TFetchedTable table{.Infos = {.List = "Recipients.txt"}};
    table.People.LoadFromText(Text());
    for (int field = 0; field < table.People.GetfieldCount(); ++field) {
      const std::string caption(table.People.getFieldCaption(field));
      table.Infos.Mapping.push_back({caption, {caption}});
    }
    ask.Asked.clear();
    const bool isFile = source_ == File || (source_ == Either && Of(2));
    if (isFile) recipients.SrcSelectText(OpenCampaign::File("now.txt", Text()));
    else if (isFirst || source_ == Either) recipients.ReplaceWith({.List = table.People, .Refresh = table.Infos});
    else recipients.Refresh({table});
    named_.clear();
    const std::string all = Loc("qsImportSentRows"); // names everybody who has the text
    for (const std::string &text : ask.Asked)
      for (const std::string &part : SplitAt(text, "||"))
        if ((!isFile && source_ == Database) || !part.starts_with(all.substr(0, 20))) named_ += part + "\n";
  }
  static std::vector<std::string> SplitAt(std::string_view text, std::string_view mark) {
    std::vector<std::string> parts;
    for (size_t end; (end = text.find(mark)) != text.npos; text.remove_prefix(end + mark.size()))
      parts.emplace_back(text.substr(0, end));
    parts.emplace_back(text);
    return parts;
  }

  std::string Faults() {
    std::string faults;
    const auto fault = [&](const char *what, const TMember &who) {
      faults += std::string(what) + ": " + who.Number + " " + who.First + " " + who.Last + " " + who.Address + "\n";
    };
    for (TMember &who : members_) {
      if (!who.IsListed) continue;
      const bool isNamed = named_.find(who.Address) != named_.npos;
      TRow found;
      for (const TRow row : List().Rows())
        if (row.GetField(Field("Email")) == who.Address && row.GetField(Field("first_name")) == who.First)
          if (!found || row.GetField(Field("id")) == who.Number) found = row;
      if (who.WasDeleted) {
        if (found && !IsSent(found) && !isNamed) fault("comes back", who);
        continue;
      }
      if (!found) {
        who.WasNamed |= isNamed;
        if (!who.WasNamed) fault("isn't in the list", who);
        continue;
      }
      for (const auto &[caption, value] :
           {std::pair("id", &who.Number), {"last_name", &who.Last}, {"town", &who.Town}, {"born", &who.Born}})
        if (found.GetField(Field(caption)) != *value)
          fault((std::string("has another ") + caption + " \"" + std::string(found.GetField(Field(caption))) + "\"")
                    .c_str(),
                who);
      who.WasNamed = IsSent(found) && !who.HasText && (who.WasNamed || isNamed);
      if (IsSent(found) && !who.HasText && !who.WasNamed) fault("is left out", who);
      if (!IsSent(found) && who.HasText && !isNamed) fault("gets it twice", who);
    }
    return faults;
  }
  void Send() {
    std::set<std::string> addresses;
    for (const TRow row : List().Rows())
      if (!IsSent(row)) addresses.emplace(row.GetField(Field("Email")));
    for (TMember &who : members_) who.WasListed = who.IsListed;
    for (TMember &who : members_)
      if (who.IsListed && addresses.contains(who.Address)) who.HasText = true;
    campaign.Reached.Reach(List(), std::vector(addresses.begin(), addresses.end()));
  }

  std::mt19937 chance_;
  Source source_ = Database;
  std::vector<TMember> members_;
  int next_ = 0;
  std::string named_, happened_;
};

int Number(const char *variable, int otherwise) {
  const char *const value = std::getenv(variable);
  return value ? std::atoi(value) : otherwise;
}

TEST_F(ListWeeks, NobodyIsLeftOutOrWrittenToTwiceUnnamed) {
  const int first = Number("FIRST", 1), lists = Number("LISTS", 30);
  int faulty = 0;
  for (const Source source : {Database, File, Either})
    for (int seed = first; seed < first + lists; ++seed) {
      Begin(static_cast<unsigned>(seed), source);
      for (int week = 0; week < Number("WEEKS", 6); ++week) {
        for (int change = 0; week > 0 && change < Number("CHANGES", 2); ++change) Change();
        happened_ += "week " + std::to_string(week) + "\n";
        Fetch(week == 0);
        if (const std::string faults = Faults(); !faults.empty()) {
          ADD_FAILURE() << "source " << source << ", list " << seed << "\n"
                        << happened_ << faults << "asked: " << named_;
          ++faulty;
          break;
        }
        Send();
      }
    }
  EXPECT_EQ(faulty, 0);
}

} // namespace
