// Who may have another address in a new list that has no numbers of people: somebody has gone with the same name and all else
// that both lists say of him. Namesakes exist, so only a person can tell whether he is the same.
#pragma once
#include "data/ImportedList.h"
#include <functional>
#include <string>
#include <vector>

/// Both lists know their people by keys. One of them may be like several who have gone. `typed`: columns of the new list that are
/// empty for who has come. `stays`: whose former row stands beside the new one from now on; in a short list the name is enough
/// then. Two with different numbers are two people, unless a database gives its people others, or names the former one no more:
/// it may have entered him anew.
using TStays = std::function<bool(const TRow &former)>;
std::vector<TNamesake> NamesakesIn(const TDataList &before, const TDataList &now, const std::vector<int> &typed = {},
                                   const TStays &stays = {});
/// By their captions, else by what they hold: nobody can list what a column of names may be called.
std::vector<int> ColumnsOfNames(const TDataList &list);
/// Finds one for NamesOfRow where the captions tell none, "Contact" say: only where nearly all values look like names of people.
void NoteNames(TDataList &list);
/// One of them has a column for first names and one for last names, and the other one for both.
bool AreNamesInOtherForm(const TDataList &list, const TDataList &other);
/// Such a list gets new columns with the names in the form of the other, which are returned: the first one, then the last.
std::vector<int> AddNamesInOtherForm(TDataList &list);
/// His names in the columns that are known to have them, as NameWords gives them.
std::vector<std::string> NamesOfRow(const TRow &row);
/// The same as TellingNames gives them.
std::vector<std::string> TellingNamesOf(const TRow &row);
/// Two people: somebody has the former address of another one.
bool HaveOtherNames(const TRow &one, const TRow &other);
/// Of one family: "Antonio Vega" and "Carla Vega". Who marries keeps hers.
bool HaveOtherFirstNames(const TRow &one, const TRow &other);
/// Who marries keeps it: "Clara Conrad" and "Clara Winter" at one address.
bool ShareFirstName(const TRow &one, const TRow &other);
/// Or as two lists write it: "Jörg" is "J." and "Joerg".
bool MayShareFirstName(const TRow &one, const TRow &other);
/// Or perhaps: "Lopez, Tomas" and "Lopez, Zaida".
bool MayBeOthers(const TRow &one, const TRow &other);
/// Whatever they are called, few people share it: "Käthe" is "Katharina".
bool HaveSameBirthday(const TRow &one, const TRow &other);
/// Both have some, and nothing speaks for two people.
bool HaveSameNames(const TRow &one, const TRow &other);
/// Of two rows with one address: it has gone from the former person to somebody else.
bool IsSuccessorOf(const TRow &present, const TRow &former);
/// Whose former address was mistyped, and is corrected now: the message hardly arrived there. The others stay, and so does whose
/// former one somebody else has in this list.
std::vector<TNamesake> TakeMistyped(std::vector<TNamesake> &people, const TDataList &now);
