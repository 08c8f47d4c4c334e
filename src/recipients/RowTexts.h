// What people read of a row, in questions and histories.
#pragma once
#include "data/DataList.h"
#include "shared/Ask.h"
#include <string>

/// Nothing that a person has written there.
bool IsBlank(const TRow &row);
/// All that a person has written there, such as "ann@site.example, Ann, Lee".
std::string ValuesOf(const TRow &row);

/// "Ann Lee (ann@site.example)".
std::string NameOf(const TRow &row);
/// With this address instead of his own.
std::string NameOf(const TRow &row, const std::string &address);
/// Below the addresses of such a question, which tell little of who somebody is.
void TellNames(TTicksQuestion &question, const TDataList &list);
