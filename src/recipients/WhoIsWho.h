// Who is who when the tables of a list are asked again: each row of an answer finds the row of the list that it filled the last
// time, and so its person, also when he has another address now.
#pragma once
#include "data/DataList.h"
#include "recipients/FilledColumns.h"
#include "recipients/PersonNumbers.h"
#include "recipients/RenewedPeople.h"
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

class TWhoIsWho {
public:
  static constexpr int None = TFilledColumns::None; // no row, either
  /// `renewed` is the text of TRenewedPeople. Throws ETovarelle for a table that is empty now, or that fills no addresses.
  TWhoIsWho(const TDataList &old, std::span<const TFetchedTable> tables, std::string_view renewed);

  struct TNamed {
    size_t Table;
    int Row, Old = None; // in its table, and in the list as it was
    std::string Address = {}, Key = {};
    std::string Before = {}; // the key by which he was known: another one when he has moved
    std::string Number = {}; // by which his table knows him
    TNumbers Numbers = {};   // by which it may know him the next time
    std::vector<const TRenewedPeople::TKnown *> Perhaps = {}; // he is one of these, and nobody can tell which
    bool IsNew = true;                                        // or none of them
    bool IsNumbered = false;                                  // his number tells who he is
  };
  /// In the order of the answers.
  const std::vector<TNamed> &Named() const { return named_; }
  /// Its columns with names are known, whichever of them the list takes.
  TRow AnswerOf(const TNamed &person) const { return people_[person.Table].Get(person.Row); }
  const TDataList &People(size_t table) const { return people_[table]; }
  TTraits TraitsOf(const TNamed &person) const { return fillings_[person.Table].TraitsOfAnswer(AnswerOf(person)); }
  TTraits KnownOf(const TNamed &person) const { return fillings_[person.Table].KnownOfAnswer(AnswerOf(person)); }

  const TRenewedPeople &Before() const { return before_; }
  const std::vector<TFilledColumns> &Fillings() const { return fillings_; }
  /// Of a row of the list as it was.
  std::string KeyOf(int row) const;
  /// The first with this key.
  int RowOf(const std::string &key) const;
  /// A table names this address now.
  bool IsNamed(const std::string &key) const { return byKey_.contains(key); }
  /// Somebody else stood in his row until now. Who marries keeps a name, and his number.
  bool IsSuccessor(const TNamed &person) const;
  /// Neither a number nor a name tells who he is.
  bool IsNameless(const TNamed &person) const {
    return !person.IsNumbered && fillings_[person.Table].NamesOfAnswer(AnswerOf(person)).empty();
  }
  /// The table has his names in other columns than the list, which keeps them as it has them.
  bool KeepsNames(const TNamed &person) const {
    return areDivided_[person.Table] && person.Old != None && HasNamesOf(person, person.Old);
  }
  /// Rows of others with this key, when his own was deleted as a copy of theirs. None when he may be one of them, or when they
  /// have moved together.
  std::vector<int> WhoseCopyWas(const TNamed &person, const std::string &key) const;
  /// Somebody who is named now has filled this row before.
  bool IsMet(int row) const { return isMet_[static_cast<size_t>(row)]; }

private:
  using TKeys = std::unordered_set<std::string_view>;
  struct TFound {
    int Row = None, Equal = None; // so many of its values are as the answer has them
  };

  void Take(size_t table, int row);
  int FindRow(const TNamed &person, bool isUnchanged);
  /// Of the rows with this key that nobody has taken yet the one that is most like the answer.
  TFound MostLike(const TNamed &person, const std::string &key, int least = 0) const;

  /// Older programs knew none: those in the list say whom the tables have named.
  void LearnNumbers();
  void NumberThem();
  /// Rows were put into another database, say, and the numbers of the last answer tell nothing of this one.
  bool HaveOtherNumbers(size_t table);
  bool IsKnownByValues(std::string_view number, size_t table) const {
    return TRenewedPeople::IsOfValues(number) || areOthers_[table];
  }
  void TakeNames(const TDataList &people);
  /// The list has a column for first names and one for last names, and the last table one for both, or the other way round:
  /// since the shop has another program, say. From now on it has them as the list does.
  void DivideNames();
  /// A person has emptied the address here, or typed what is none over it: no table fills it again.
  bool WasSilenced(int row) const;
  /// Where no numbers tell. Who comes with names that nobody had at his address is the one who has gone with them, when there
  /// are no others.
  void TakeRowsByName();
  bool HasNamesOf(const TNamed &person, int row) const;
  /// Another town, say.
  bool HaveOtherValues(const TNamed &person, int row) const;

  /// By their numbers. A table that is made anew each night may give them to others, and addresses go from one to another: so
  /// each row goes to whom it is most like, and the address counts as much as the number.
  void FindMoved();
  static void IsAtBoth(TNamed &person, const TRenewedPeople::TKnown &known);
  bool IsStillNamed(const TNamed &person, const TRenewedPeople::TKnown &known);
  /// The one who had his number.
  TTellingValues::Answer AreSame(const TNamed &person, const TRenewedPeople::TKnown &known);
  /// By his number, when he had another address before.
  const TRenewedPeople::TKnown *KnownAs(TNamed &person);
  /// Who had the campaign before he moved stands at his address under his former key: by the keys of their addresses.
  std::unordered_map<std::string, std::string> KeptKeys() const;

  /// Who has come with an address that nobody knows, or in the place of somebody else, and who isn't named any more, where no
  /// numbers tell.
  void FindNamesakes();
  /// Where the values of each column stand in what was kept, as those tell who are still named.
  void FindColumns();
  std::string LastingOf(const TNamed &person) const;
  /// The traits of its words; empty for half a name.
  std::string NameOf(const TNamed &person) const;
  /// The one who has gone with the same values, when nobody else has come who has them.
  const TRenewedPeople::TKnown *OnlyNamesake(TNamed &person);

  const TDataList &old_;
  const std::span<const TFetchedTable> tables_;
  TRenewedPeople before_;
  const int email_, md5_;
  const std::vector<int> names_;         // columns of the list
  std::vector<TFilledColumns> fillings_; // of each table
  std::vector<TDataList> people_;        // the same
  std::vector<bool> areDivided_;         // the same: see DivideNames
  std::vector<TTellingValues> telling_;  // the same, once somebody asks
  std::vector<bool> areOthers_;          // of each table: see HaveOtherNumbers
  // Of people whom no number tells, by the values that last: see FindNamesakes.
  std::vector<TLastingColumns> lasting_;
  std::unordered_map<std::string, TKeys> newcomers_;
  std::unordered_map<std::string, std::vector<const TRenewedPeople::TKnown *>> gone_;
  std::unordered_map<std::string, int> rows_; // the first with this key
  std::vector<int> next_;                     // the next row with the same key
  std::vector<bool> isMet_;
  std::vector<TNamed> named_;
  std::unordered_multimap<std::string_view, const TNamed *> byKey_; // of these, once all are there
};
