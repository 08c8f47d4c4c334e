// What the program writes down for later: logs of one line an entry, exception reports, the history of
// versions. A log that can't be written never stops the work that it tells of.
#pragma once
#include <exception>
#include <string>
#include <string_view>

/// Appends: "date and time",text. Nobody makes the folder of a log: a campaign may have been moved meanwhile.
void WriteLog(const std::string &file, std::string_view text);

/// As a text it deletes the log.
constexpr std::string_view ClearLog = "¤CLEAR¤";
/// Appends the text; with the date: date and time, TAB, text.
void AddEntryToLog(const std::string &file, std::string_view text, bool withDate);

/// Writes a report into "DBG/" of the application-data folder: time, message and the calls that led to where
/// the exception was thrown. EAbort is never reported.
void DebugHandleException(const std::exception &error, const std::string &applicationData);

/// Appends name, date, size and CRC-32 of a file, the program's own without one, to "HistoQV.txt" of the
/// application-data folder: which versions ran here, and which were downloaded.
void MemMajHisto(const std::string &applicationData, const std::string &file = "");
