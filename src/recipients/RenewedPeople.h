// Whom the databases named when they renewed the list last. It tells things apart that look alike in the next answer: who is
// new there, and whom a person has deleted here; who has left the database, and who never came from it.
//
// "Recipients/Renewed.txt", a line for each: the key of the address, and behind a tab "+" for who stood in the list before,
// "-" for who was taken out by the checks before a send, and "b" for the second of the tables that named him, "c" for the
// third; "a" is left out when it was the first alone. A number tells how many rows had the address. Who has no address is known
// by all that his table said. Behind them, for each of whom the table has a number, "=" with the digest of the number, a tab
// and his key: so he is found again when his address changes there.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

class TRenewedPeople {
public:
  TRenewedPeople() = default;
  explicit TRenewedPeople(std::string_view text);
  std::string Text() const;
  /// False for a list that was renewed last by an older program, or never.
  bool IsKnown() const { return !people_.empty(); }

  bool Has(const std::string &key) const { return people_.contains(key); }
  /// A database named him, and he isn't in the list any more: a person has deleted him there.
  bool WasDeleted(const std::string &key, bool isInList) const;
  /// So many rows with his address were named.
  int RowsOf(const std::string &key) const;
  /// He is in the list because a database named him, and for no other reason.
  bool CameAlone(const std::string &key) const;
  /// Whether he would be there without it, for one who is named again or for the first time.
  bool WasInList(const std::string &key, bool isInList) const;
  /// Another table than this one has named him.
  bool CameFromOther(const std::string &key, size_t table) const;
  /// This table names him now.
  void Add(const std::string &key, bool wasInList, size_t table = 0);
  /// The key of whoever had this number in the table; empty when nobody did.
  const std::string &KeyOfNumber(const std::string &number) const;
  void SetNumber(const std::string &number, const std::string &key) { numbers_.insert_or_assign(number, key); }
  /// He is on a blocklist, say, and comes back when he isn't any more.
  void TakeOut(const std::string &key);
  /// Who came from this table is the person's own from now on; those behind it move up.
  void Forget(size_t table);

private:
  struct TPerson {
    bool WasInList = false, IsTakenOut = false;
    uint32_t Tables = 0; // a bit for each
    int Rows = 0;
  };
  std::unordered_map<std::string, TPerson> people_;      // by key
  std::unordered_map<std::string, std::string> numbers_; // keys by digest
};
