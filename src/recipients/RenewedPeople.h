// Whom a database named when it renewed the list last. It tells things apart that look alike in the next answer: who is new
// there, and whom a person has deleted here; who has left the database, and who never came from it.
//
// "Recipients/Renewed.txt", a line for each: the key of the address, and behind a tab "+" for who stood in the list before,
// "-" for who was taken out by the checks before a send.
#pragma once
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

  /// The database named him, and he isn't in the list any more: a person has deleted him there.
  bool WasDeleted(const std::string &key, bool isInList) const;
  /// He is in the list because the database named him, and for no other reason.
  bool CameAlone(const std::string &key) const;
  /// Whether he would be there without it, for one who is named again or for the first time.
  bool WasInList(const std::string &key, bool isInList) const;
  /// The database names him now.
  void Add(const std::string &key, bool wasInList) { people_.emplace(key, TPerson{wasInList}); }
  /// He is on a blocklist, say, and comes back when he isn't any more.
  void TakeOut(const std::string &key);

private:
  struct TPerson {
    bool WasInList = false, IsTakenOut = false;
  };
  std::unordered_map<std::string, TPerson> people_; // by key
};
