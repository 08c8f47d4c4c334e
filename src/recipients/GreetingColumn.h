// The column of greetings, which the program can fill from the first names: a dictionary tells whether a name is
// that of men, of women or of both.
#pragma once
#include "data/DataList.h"

/// The column offers the greetings to choose from.
void InitEnumsGreetingColumn(TDataList &list);

/// "Title" may stand for "Mrs." or for "Head of sales": the values tell.
bool IsColumnOfJobTitles(const TDataList &list, int field);

/// The greeting that belongs to a first name, as lists hold it; empty for an unknown name.
std::string GreetingOfFirstName(std::string_view firstName);

/// Writes the greetings of the rows' first names; what no name tells stays as it is.
void UpdateGreetingColumnWithFirstName(TDataList &list, const TRowList &rows);
