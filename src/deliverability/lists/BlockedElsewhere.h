// Whoever has said no to a company gets nothing either when its agency sends: an archive takes along who of its own recipients
// is in the blacklists there. They stand in it as keys, which tell nothing to who hasn't their addresses:
//
//   "Recipients/Blocked.txt" of a campaign that came out of an archive
//     for news@beta.example     to whom they have said no: this address and all of its company
//     not hello@gamma.example   another company, in whose name a person has decided to write to them all the same
//     <key>                     a line for each of them
//     not hello@gamma.example <key>   the same decision for one person, where others have said no to that company
//
// Whom it counts for: the company to which it was said, in this campaign and all that are copied from it or take its people,
// beside the blacklists that they mind. When another company becomes the sender, nobody knows whether it is the same one under a
// new name. So it goes on counting, and a person is asked once before it leaves anybody out.
//
// What of it leaves: an archive tells who of its own recipients has said no to its sender. Whom it had from elsewhere stand in it
// behind a line "+", unless they don't count for its sender: they may have left its list, and are known again when it comes back.
//
// Whoever sends a list here only to get it back would learn who of it has to do with this company. So nothing is told of a list
// that came from somebody else while nobody was added to it here and nothing was sent to it. "Recipients/Given.txt" has the keys of
// its people, also in copies. From then on it is this company's, as is the list of a campaign that was here before and comes back:
// a "no" matters more than who learns of it.
#pragma once
#include "deliverability/lists/Rowlists.h"
#include <functional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

inline constexpr std::string_view BlockedElsewhereFile = "Recipients/Blocked.txt";
inline constexpr std::string_view GivenPeopleFile = "Recipients/Given.txt";

/// The file's text for these people; nothing for nobody.
std::string BlockedElsewhereText(std::span<const std::string> addresses);
/// Of `addresses` those whom the text names.
std::vector<std::string> BlockedElsewhere(std::span<const std::string> addresses, std::string_view text);

std::set<std::string> KeysOfBlocked(std::string_view text);

enum class BlockedFor { Sender, Others, Perhaps };
BlockedFor WhomTheyBlock(std::string_view text, std::string_view sender);
/// To whom they said it first; empty in an older file.
std::string WhoWasToldNo(std::string_view text);
/// A person has said so, or the sender's own archive.
std::string WithSender(std::string_view text, std::string_view sender, bool isBlocked = true);

/// Both texts in one. Whoever has said no to this sender isn't among those of a former one, to whom it writes all the same.
std::string JoinBlocked(const std::string &text, const std::string &added);
/// Keys of those to whom a person has decided to write in the name of this sender.
std::set<std::string> AgreedPeople(std::string_view text, std::string_view sender);

/// `text` is what the next archive tells, `own` what the campaign had from elsewhere.
std::string WithOwnBlockedElsewhere(const std::string &text, std::string_view own);
std::string OwnBlockedElsewhere(std::string_view text);
/// An agency's copy for another customer names the former one, and his people: of them stay those who are this campaign's, too.
std::string WithoutFormerSenders(const std::string &text, std::string_view sender,
                                 const std::function<bool(const std::string &key)> &isOfCampaign);

/// What ReadRowlists takes for a send of this campaign: `blacklists`, and its own file when it counts for the sender.
std::vector<std::string> WithBlockedElsewhere(std::vector<std::string> blacklists, const std::string &campaignFolder,
                                              std::string_view sender);
bool IsBlockedElsewhereFile(std::string_view path);
/// Throws EFileError.
void AddBlockedElsewhere(TRowlists &lists, const std::string &path);
