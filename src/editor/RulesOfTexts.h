// Texts for some, "{ref_near}", are the same in all campaigns, but each campaign has its own rules for them. A message, or
// a piece of one, that comes from another campaign means the people who read it there: its rules come along. So do words that
// the other campaign alone has (campaign/KeptTexts.h).
//
// What the present message shows to some never changes by that, since an undo brings back the page alone: a text of the same
// name that says something else, or says it to others, gets a name of its own here, "{ref_near_2}".
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

class QMimeData;
class TReferences;
class TSession;

/// Fields that bear another name here: "ref_near", "ref_near_2".
using TNewFields = std::vector<std::pair<std::string, std::string>>;

/// Takes what the texts use into the open campaign. Where it has other rules the person chooses; none when they gave up,
/// and then nothing has changed. `campaign`: the name of the one that the texts come from.
std::optional<TNewFields> TakeTextsForSome(const std::vector<std::string_view> &texts, const TReferences &theirs,
                                           const std::string &campaign, TSession &session);
/// What a paste of these data inserts, perhaps copied in another campaign; null when the person gave up.
std::shared_ptr<const QMimeData> DataToPaste(const QMimeData &data, TSession &session);
/// What the piece passes on, or says to some, is asked about before a send when it was written for others. `isOwn`: this
/// program has copied it.
void NotePasted(const std::string &html, bool isOwn, TSession &session);
