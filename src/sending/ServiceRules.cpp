/*
 * Tells whether the stored rules were fetched today, and stores a good download together with its
 * day.
 */
#include "sending/ServiceRules.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "sending/QualificationRules.h"
#include "shared/Dates.h"
#include "shared/Logs.h"
#include "shared/OptionsFile.h"

namespace {

constexpr const char *section = "DNL";

std::string Today(const char *mask) { return FormatDateTime(mask, TDateTime::Now()); }

} // namespace

bool RulesAreOfToday(const std::string &applicationData) {
  const TIni options = TOptionsFile(applicationData).Read();
  // The length shows which form was read: "yyyymmdd" has 8 characters, "dd/MM/yyyy" has 10. An
  // empty day equals no date, so the rules count as old.
  const std::string day = options.ReadString(section, "QRRules2", options.ReadString(section, "QRRules"));
  return day == Today(day.size() == 8 ? "yyyymmdd" : "dd/MM/yyyy");
}

void KeepRules(const std::string &applicationData, const TTrackingAnswer &answer) {
  if (answer.LastStatus != 200 || !TQualificationRules::IsDownloadlooksCorrect(answer.AnswerText)) return;
  try {
    // Rules first, then their day: when the file can't be written, the old day stays and doesn't
    // claim that they are new.
    WriteFile(applicationData + "qrrules.dat", answer.AnswerText);
    TOptionsFile(applicationData).Change([](TIni &options) {
      options.WriteString(section, "QRRules2", Today("yyyymmdd"));
    });
  } catch (const ETovarelle &error) { // nobody asked for it, so nobody is told
    DebugHandleException(error, applicationData);
  }
}
