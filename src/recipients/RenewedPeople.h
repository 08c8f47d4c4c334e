// Whom the databases have named when they renewed the list, the last time or before. It tells things apart that look alike in
// the next answer: who is new there, and whom a person has deleted here; who has left the database, and who never came from
// it. And it knows whoever comes back, also with another address.
//
// "Recipients/Renewed.txt", a line for each: the key of the address, and behind a tab "+" for who stood in the list before,
// "-" for who left it without a person's doing, "/" for whom the last answer didn't name, and "b" for the second of the
// tables that named him, "c" for the third; "a" is left out when it was the first alone. A number tells how many rows had the
// address. Who has no address is known by all that his table said. Behind them, with tabs between:
//   ">", the key, his traits, then captions and values: what people had typed for somebody who left the list
//   "!", the key: a person has typed or pasted him since, or added him with another list
//   "#", the letter of a table, the trait of a column's name and the digest of his number there, the key, his traits: a line for
//   each column that may number the people. Of lists that come as files there are only these lines (NumberedPeople.h)
// The traits are three letters for each value of the row (SameValues.h), "---" for none: enough to see that it is he, and
// nothing that tells of him.
#pragma once
#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

class TRenewedPeople {
public:
  TRenewedPeople() = default;
  explicit TRenewedPeople(std::string_view text);
  std::string Text() const;
  /// False for a list that was renewed last by an older program, or never.
  bool IsKnown() const { return !people_.empty(); }

  bool Has(const std::string &key) const { return people_.contains(key); }
  /// By the last answer.
  bool IsNamed(const std::string &key) const;
  template <class TIs> bool HasNamed(const TIs &is) const {
    return std::any_of(people_.begin(), people_.end(),
                       [&](const auto &each) { return each.second.Tables && is(each.first); });
  }
  /// A database named him, and he isn't in the list any more: a person has deleted him there.
  bool WasDeleted(const std::string &key, bool isInList) const;
  /// So many rows with his address were named.
  int RowsOf(const std::string &key) const;
  /// He is in the list because a database named him, and for no other reason.
  bool CameAlone(const std::string &key) const;
  /// Whether he would be there without it, for one who is named again or for the first time.
  bool WasInList(const std::string &key, bool isInList) const;
  bool CameFrom(const std::string &key, size_t table) const;
  /// Another table than this one has named him.
  bool CameFromOther(const std::string &key, size_t table) const;
  /// They are known by another key from now on: whoever shared the former one may keep it.
  void Rename(const std::string &former, const std::string &key, bool isKept);
  /// A person has added him, too: he stays when the databases name him no more. Or they know him at another address, whose key his
  /// row has: then `key` is that of his own.
  void Keep(const std::string &key);
  bool IsKeptBeside(const std::string &key) const { return beside_.contains(key); }
  /// Says the same at the end of a text, which may be long.
  static std::string KeptLine(const std::string &key);
  /// This table names him now.
  void Add(const std::string &key, bool wasInList, size_t table = 0);
  /// As SetNumber and Find take it. Where a table has no numbers, all values of a row but the address stand for one: "~", their
  /// digest, and a digit for each of several namesakes. Such people are known from one answer to the next, and no longer:
  /// others may be called so.
  static std::string NumberIn(size_t table, std::string_view number);
  static bool IsOfValues(std::string_view number) { return number.size() > 1 && number[1] == '~'; }
  /// Its column has a name that says so; others may as well hold points.
  static bool IsCalledNumber(std::string_view number) { return number.substr(1).starts_with("---"); }
  struct TKnown {
    std::string Key, Traits;
  };
  const std::unordered_map<std::string, TKnown> &Numbers() const { return numbers_; }
  const TKnown *Find(const std::string &number) const;
  /// And nothing else, nor who has none.
  void KeepNumbers();
  void SetNumber(const std::string &number, TKnown known) { numbers_.insert_or_assign(number, std::move(known)); }
  /// He is on a blocklist, say, and comes back when he isn't any more, with what was typed for him.
  void TakeOut(const std::string &key, const std::string &typed = "");
  /// Captions and values of whoever is most like this one of those who left with the key. They have at least so many traits
  /// in common.
  std::string_view TypedFor(const std::string &key, std::string_view traits, int least) const;
  /// The others who were known `before`: nobody names them now. Not those who are known by another key since.
  void AddFormer(const TRenewedPeople &before, const std::unordered_set<std::string_view> &others);
  /// Who came from this table is the person's own from now on; those behind it move up.
  void Forget(size_t table);

private:
  struct TPerson {
    bool WasInList = false, IsTakenOut = false;
    uint32_t Tables = 0; // a bit for each that names him
    int Rows = 0;
  };
  std::unordered_map<std::string, TPerson> people_; // by key
  std::unordered_set<std::string> beside_;          // keys of those that a person has added, and no table
  std::unordered_map<std::string, TKnown> numbers_;
  std::unordered_multimap<std::string, std::string> typed_; // by key: traits, captions and values
};

/// Of the values, which come one by one.
class TTraits {
public:
  static constexpr size_t Letters = 3; // of each
  static constexpr std::string_view None = "---";
  TTraits() = default;
  explicit TTraits(std::string_view value) { Add(value); }
  void Add(std::string_view value);
  const std::string &Text() const { return text_; }
  int Count() const;

private:
  std::string text_;
};
/// How many of them the other has too.
int CountCommonTraits(std::string_view traits, std::string_view others);
/// The first of fields with tabs between; `fields` are those behind it then.
std::string_view TakeField(std::string_view &fields);
