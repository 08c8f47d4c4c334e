// Who stands in the contact store at two addresses: a list names him at a new one, and leaves the former one out. Namesakes
// exist, so only a person can tell whether both are the same.
#pragma once
#include "data/DataList.h"
#include <array>
#include <cstdint>
#include <unordered_set>
#include <vector>

/// Whom a list names.
using TNamedContacts = std::unordered_set<int64_t>;

/// Contacts with the same name and the same birth date, phone or home, for each person whom one of the lists names. Who marries
/// may keep the first name only. Who stands in a list beside his namesake is somebody else. `contacts` has the columns of CONTACT.
std::vector<std::vector<TRow>> FindSamePeople(const TDataList &contacts, const std::vector<TNamedContacts> &lists);
/// Perhaps the same: nobody else has this name, they live in one town, and nothing else tells. The first is the one whom no list
/// names.
std::vector<std::array<TRow, 2>> FindPerhapsSame(const TDataList &contacts, const std::vector<TNamedContacts> &lists);
