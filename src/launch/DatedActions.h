// When the jobs that run once a day, or seldom, were done last: "Options.Ini" [ACTIONS], a day as "yyyymmdd". Older
// versions wrote it as "dd/MM/yyyy" under the name without "2".
#pragma once
#include "shared/Dates.h"
#include <string>

enum class DatedAction { CampaignsArchived, ListsBackedUp };
/// As "AutoSavePeriodicity" counts them.
enum class ActionPeriod { EveryStart = 0, Day = 1, Week = 2, Month = 3 };

/// A stored day that is none, or lies ahead, counts as never.
bool IsActionDone(const std::string &applicationData, DatedAction action, ActionPeriod period,
                  TDateTime now = TDateTime::Now());
void SetActionDone(const std::string &applicationData, DatedAction action, TDateTime now = TDateTime::Now());
