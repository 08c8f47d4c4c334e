// Small things that "Options.Ini" of the application-data folder remembers: jobs done lately, tags, choices.
// `applicationData` is that folder. The options that people set are read by whoever owns them.
#pragma once
#include "shared/Archive.h"
#include <string>
#include <string_view>
#include <vector>

/// Jobs that are due when seven days have passed.
enum class DatedJob { RoutingIds = 0 };
bool HaveToMakeJob(const std::string &applicationData, DatedJob job);
void MemJobMade(const std::string &applicationData, DatedJob job);

/// Up to where the abuse reports have been fetched; "0" at first.
std::string GetLatestAbusesTag(const std::string &applicationData);
void SetLatestAbusesTag(const std::string &applicationData, std::string_view tag);

CompressionMethod GetCompressionMethod(const std::string &applicationData);
/// True until the spelling checker has settings of its own.
bool FirstSpellLaunch(const std::string &applicationData);

/// The values of the lines "1=value", empty ones dropped.
std::vector<std::string> CleanIniSectionListIdx(const std::vector<std::string> &lines);
/// The lines between "[name]" and the next section of a text that is no INI file otherwise: its lines may hold
/// anything. Empty lines are skipped, and so is a last line without its end, which a broken transfer has cut.
std::vector<std::string> ReadSection(std::string_view name, std::string_view text);
