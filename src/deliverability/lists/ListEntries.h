// The addresses or domains that a text names, in the form in which lists keep them and sends look them up. People and
// other programs write them in many ways: "Jean <jean@x.example>", "mailto:jean@x.example", two in one field, a comma
// for a dot; "www.x.example" or "otto@x.example" for a domain. Imports and look-ups read them here, so that whoever
// stands in a list is blocked by it.
#pragma once
#include "deliverability/lists/ListFiles.h"
#include <string>
#include <string_view>
#include <vector>

/// None when there is none, or when it could be somebody else's.
std::vector<std::string> ReadEntries(std::string_view text, ListKind kind);
/// Domains that a text among addresses means as a whole: "*@x.example" or "@x.example".
std::vector<std::string> WholeDomainsIn(std::string_view text);
bool IsWholeDomain(std::string_view entry);
/// Somebody has typed nothing but "x.example" there: the same. Empty for anything else.
std::string TypedDomain(std::string_view text);

/// The column of a foreign list that has most of them in its first rows; -1 when none has any.
int ColumnWithEntries(const TCustomDataList &list, ListKind kind);
/// That one, and others that have them in nearly as many rows.
std::vector<int> ColumnsWithEntries(const TCustomDataList &list, ListKind kind);
