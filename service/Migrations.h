// The tables of the service's database, as numbered steps: a file made by any former version gets the steps it lacks
// when the service starts. The file says in "PRAGMA user_version" how many it has.
//
// A new table or column is a new step at the end of the list in Migrations.cpp. Steps that were released never change.
#pragma once
#include "shared/Database.h"
#include <span>

/// The steps of this version, the first one has number 1.
std::span<const char *const> Migrations();
/// All missing steps or none. Throws ETovarelle, also when a newer version made the file.
void Migrate(TDatabase &database, std::span<const char *const> steps = Migrations());
