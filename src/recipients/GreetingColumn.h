// The column of greetings, which the program can fill from the first names: a dictionary tells whether a name is
// that of men, of women or of both.
#pragma once
#include "data/DataList.h"

/// The column offers the greetings to choose from.
void InitEnumsGreetingColumn(TDataList &list);

/// The greeting that belongs to a first name, as lists hold it; empty for an unknown name.
std::string GreetingOfFirstName(std::string_view firstName);

/// Writes the greetings of the rows' first names.
void UpdateGreetingColumnWithFirstName(TDataList &list, const TRowList &rows);
