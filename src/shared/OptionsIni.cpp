/*
 * Keeps small values in the options file, each under a fixed section and key, and takes apart
 * lists of lines. Each getter reads the file anew and each setter goes through WriteOption, so
 * nothing is held in memory between calls. The two functions at the end work on texts that the
 * caller hands over and touch no file.
 */
#include "shared/OptionsIni.h"
#include "shared/Dates.h"
#include "shared/OptionsFile.h"
#include "shared/Strings.h"

namespace {

void WriteOption(const std::string &applicationData, std::string_view section, std::string_view key,
                 std::string_view value) {
  TOptionsFile(applicationData).Change([&](TIni &options) { options.WriteString(section, key, value); });
}

const char *KeyOf(DatedJob job) {
  switch (job) {
  case DatedJob::RoutingIds: return "AbusesID";
  }
  return "";
}

} // namespace

bool HaveToMakeJob(const std::string &applicationData, DatedJob job) {
  const std::string day = TOptionsFile(applicationData).Read().ReadString("JobsMade", KeyOf(job));
  // MemJobMade stores eight digits, the day alone; "0000" adds midnight. A job made on the 1st at
  // noon is therefore due from the start of the 8th. A value of any other length counts as never
  // made.
  const TDateTime made = day.size() == 8 ? ReadStamp(day + "0000") : TDateTime();
  return !made || TDateTime::Now() >= IncDay(made, 7);
}

void MemJobMade(const std::string &applicationData, DatedJob job) {
  WriteOption(applicationData, "JobsMade", KeyOf(job), FormatDateTime("yyyymmdd", TDateTime::Now()));
}

std::string GetLatestAbusesTag(const std::string &applicationData) {
  return TOptionsFile(applicationData).Read().ReadString("DNL", "AbusesTag", "0");
}

void SetLatestAbusesTag(const std::string &applicationData, std::string_view tag) {
  WriteOption(applicationData, "DNL", "AbusesTag", tag);
}

CompressionMethod GetCompressionMethod(const std::string &applicationData) {
  const auto type = TOptionsFile(applicationData).Read().ReadInteger("Options", "CompressType", 1);
  // A missing entry reads as 1; numbers other than 1 and 2 give Stored.
  return type == 1 ? CompressionMethod::Deflate : type == 2 ? CompressionMethod::Best : CompressionMethod::Stored;
}

bool FirstSpellLaunch(const std::string &applicationData) {
  return !TOptionsFile(applicationData).Read().HasSection("LiveSpell");
}

std::vector<std::string> CleanIniSectionListIdx(const std::vector<std::string> &lines) {
  std::vector<std::string> values;
  // Only the first "=" divides, so "1=a=b" gives "a=b".
  for (const std::string &line : lines)
    if (const size_t equals = line.find('='); equals != std::string::npos && equals + 1 < line.size())
      values.push_back(line.substr(equals + 1));
  return values;
}

std::vector<std::string> ReadSection(std::string_view name, std::string_view text) {
  std::vector<std::string> lines;
  bool isInside = false;
  for (size_t end; (end = text.find('\n')) != std::string_view::npos; text.remove_prefix(end + 1)) {
    std::string_view line = text.substr(0, end);
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (isInside && line.starts_with('[')) break;
    if (isInside && !line.empty()) lines.emplace_back(line);
    // Tested last, so that the heading itself isn't collected. Once inside, any line that begins
    // with "[" ends the section, even the same heading again.
    if (EqualNoCase(line, "[" + std::string(name) + "]")) isInside = true;
  }
  return lines;
}
