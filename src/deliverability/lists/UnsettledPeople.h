// People who have unsubscribed and can't simply be put into a blacklist: results name them by the key of an address that
// nobody knows here, or a program of their mail server may have clicked for them.
//
// "Unsubscribed.txt" of the blacklists folder, a line for each person and blacklist, with tabs between:
//   address or key, name of the blacklist, a TClaim other than Certain (with "," behind it for IsOrder), id of the message by
//   which it was said, his words, to whom the message went that they answer, an address of the company that they answer; behind
//   that, with " -" before each, its other senders for whom somebody has read them and seen no "no"
//
// Who is known by the key alone is blocked all the same, and gets into the blacklist when the address turns up.
#pragma once
#include "deliverability/lists/ListFiles.h"
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

/// That a person has unsubscribed is ...
enum class TClaim : char {
  Certain = 0,
  Doubtful = '?',  // the person at the screen must be asked before anybody is blocked
  Dismissed = '-', // wrong, as he has answered; the same clicks are heard of again with the campaign's results
  Early = '~',     // known in some minutes, when all clicks are there; he is blocked until then
  Perhaps = '!',   // a mail may say so, and anybody can have written it: as Doubtful, by IsByMail
  Answered = '+',  // his own answer to a message may say so: the same
  Told = '=',      // an archive says so of somebody who stood in no list here: as Doubtful, once he does
  Moved = '>'      // somebody has typed this address for one who is blocked: as Doubtful
};

struct TUnsettledPerson {
  std::string Who, List;
  TClaim Claim = TClaim::Certain;
  /// Of what isn't certain. Of a mail its writer, a blank, and when it was received; of words in a list a blank and its campaign; of
  /// Moved the former address; of Told whom he means.
  std::string Message = {};
  std::string Words = {};  // of a mail
  std::string Reader = {}; // of Perhaps: somebody else, to whom the answered message went
  std::string To = {};     // of a mail: an address of the company that it answers, see ToWhom
  bool IsOrder = false;    // of a mail: says something else, most likely, and no send waits until somebody has read it
  bool operator==(const TUnsettledPerson &) const = default;
};
using TUnsettledPeople = std::vector<TUnsettledPerson>;

/// These are asked about together, with what each has written.
inline bool IsByMail(TClaim claim) { return claim == TClaim::Perhaps || claim == TClaim::Answered; }

/// Somebody else has noted it beside his address: asked about as his mails are, once he is to be written to.
inline bool IsOfList(const TUnsettledPerson &person) { return person.Message.starts_with(' '); }
/// Who is asked about because of earlier words is so because of these.
void NoteWordsOfList(const std::string &blacklistsFolder, const TUnsettledPeople &people);

/// Without those for whom it was read. A company may send for several brands: what isn't said to one may be said to another.
std::string ToWhom(const TUnsettledPerson &mail);
void NoteReadFor(TUnsettledPerson &mail, std::string_view sender);
/// `to`: as it stands in a mail.
bool WasReadFor(std::string_view to, std::string_view sender);

/// Keys have 22 characters and no "@".
bool IsKeyOfPerson(std::string_view who);
/// Of an address; a key stays.
std::string KeyOfPerson(std::string_view who);

/// Throws EFileError.
TUnsettledPeople LoadUnsettled(const std::string &blacklistsFolder);
/// Reads them as they are now, and writes what `change` has made of them. Throws EFileError.
void ChangeUnsettled(const std::string &blacklistsFolder, const std::function<void(TUnsettledPeople &)> &change);
/// An archive names these keys: who made it may have invented them, so people are told which one it was.
void NoteTold(const std::string &blacklistsFolder, const std::set<std::string> &keys,
              const std::vector<std::string> &lists, const std::string &sender, const std::string &archive);
/// Goes through addresses until it has found those of all keys. Throws ETovarelle when a list can't be written.
using TEachAddress = std::function<void(const std::function<void(std::string_view address)> &take)>;
void NameUnsettled(const std::string &blacklistsFolder, const TEachAddress &eachAddress);
/// Of a list, which must live as long.
TEachAddress AddressesOf(const TDataList &list);
/// All addresses that this workstation has written to, from the file that the checks before a send keep.
TEachAddress AddressesOfWorkstation(const std::string &applicationData);
/// Each of whom the person at the screen has to be asked, once, for people: with his former address, if it is known.
std::vector<std::string> DoubtfulPeople(const TUnsettledPeople &unsettled, TClaim claim);
/// The answers: whether he is blocked, none for somebody who wasn't asked about.
using TAnswerAbout = std::function<std::optional<bool>(const TUnsettledPerson &)>;
void SettleDoubts(const std::string &blacklistsFolder, const TAnswerAbout &isBlocked);
