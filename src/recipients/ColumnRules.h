// The columns of a campaign's recipient list. Beside the person's own ones it has those that sending and tracking
// need: the address ("Email"), the sent flag ("Envoyé"), the key of the address ("MD5"), and for each tracked link
// a hit column, whose caption is the link's id, with the dates of the first and the last hit.
//
// A caption is also a placeholder of the message, {caption}: so each one stands for one column and has no blanks.
// A file may come from anywhere, with any captions: NormaliseColumns makes such a list of it.
#pragma once
#include "data/DataList.h"
#include "message/TrackedLinks.h"
#include <functional>
#include <optional>
#include <string>
#include <vector>

constexpr std::string_view SentCaption = "Envoyé", Md5Caption = "MD5";

/// The caption of a column as the file had it and as it is now. A new column had none.
struct TEquivName {
  std::string Initial, Modified;
  bool operator==(const TEquivName &) const = default;
};
using TEquivNames = std::vector<TEquivName>;

/// Asks which column holds the addresses when none says so: its index, none for an empty new one.
using TChooseEmailColumn = std::function<std::optional<int>(const TDataList &list)>;

/// Whatever counted as sent before counts as sent afterwards.
TEquivNames NormaliseColumns(TDataList &list, const TTrackedLinks &links, const TChooseEmailColumn &choose = {});

// Its steps; the Add... tell whether the column is new.

/// Fields that rows have beyond the last column get columns: else they would count as values of the next one made.
void AddColsForSurplusFields(TDataList &list);
void OnlyOneEmailContent(TDataList &list);
/// Joins the flags of all columns that hold sent flags, whatever charset spoiled their captions.
void OnlyOneSentContent(TDataList &list);
void OnlyOneSameCaption(TDataList &list);
/// Captions are fields of the message: without blanks, which become "_", and without braces.
void NoSpaceInColumns(TDataList &list);
bool AddSentCol(TDataList &list);
bool AddMD5Col(TDataList &list);
bool AddEmailCol(TDataList &list, const TChooseEmailColumn &choose = {});
bool AddLinksCols(TDataList &list, const TTrackedLinks &links);

/// Columns of somebody else's list that only sound like the program's own get other names: "2024" is no tracked link,
/// "Envoyé" with dates or remarks holds no sent flags, "MD5" with other digests no keys.
void ReleaseForeignCaptions(TDataList &list, const TTrackedLinks &links);

/// A caption that can't be given to a column: with braces, that of a tracked link, of a conditional content, of a
/// column of the program.
bool IsReservedCaption(std::string_view caption);
/// The columns that are offered as fields of the message.
std::vector<int> PlaceholderColumns(const TCustomDataList &list);
