/*
 * Loads, checks and stores the options by one table that ties each key to a member, its default
 * and its range. ReadOptionsAffichage converts the old campaign list, reads every line of the
 * table, writes most of them back and then reads the work options. Change writes only the lines
 * whose value differs after the edit. Both go through TOptionsFile for "Options.Ini", while
 * "WorkOptions.Ini" is only read. The three members from that file have no line in the table, so
 * Change doesn't store them.
 */
#include "session/Options.h"
#include "base/Files.h"
#include "campaign/IniRecord.h"
#include "shared/Greetings.h"
#include "shared/OptionsFile.h"
#include "shared/OptionsIni.h"
#include "shared/StoredPaths.h"
#include <concepts>
#include <limits>
#include <variant>

namespace {

/// Older versions had one list of campaigns for both kinds of downloads at the start: it is taken for the second
/// kind once, which "OnLaunchOneList4All" tells.
void SeparateRoutingList(TIni &ini) {
  // The mere presence of the key counts, not its value. The table always writes it, so this runs
  // before the options are written back, and from the next start on it returns here.
  if (ini.Find("Options", "OnLaunchOneList4All")) return;
  ini.WriteString("Options", "UseAllCmpOnLaunchKDW", ini.ReadString("Options", "UseAllCmpOnLaunch", "1"));
  // Removes old entries first, or a longer former list would leave its last numbers behind.
  ini.EraseSection("AutoUpdCampaignKDW");
  int number = 0;
  // Numbered afresh from 1: two campaigns get the keys "1" and "2", whatever their keys were in
  // the old list.
  for (const std::string &campaign : CleanIniSectionListIdx(ini.Lines("AutoUpdCampaign")))
    ini.WriteString("AutoUpdCampaignKDW", std::to_string(++number), campaign);
}

struct TOption {
  const char *section, *key;
  std::variant<bool TOptions::*, int TOptions::*, std::string TOptions::*> value;
  // Must hold the same kind as the member, with const char * for a string: std::get in SetDefault
  // throws on another one, and every TOptions sets its defaults in the constructor.
  std::variant<bool, int, const char *> initially;
  bool isAlwaysWritten = true; // else only when people change it
  int moreInFile = 0;          // the file counts so many more
  int lowest = std::numeric_limits<int>::min(), highest = std::numeric_limits<int>::max(); // else it is damaged
};

// After the default come isAlwaysWritten, moreInFile, lowest and highest. "1, true, 0, 0, 3"
// means: 1 by default, always written, nothing added in the file, and 0 to 3 allowed.
constexpr TOption table[] = {
    {"Menu Options", "Hint Hide Pause", &TOptions::HintHidePause, 50, false},
    {"Options", "DestFirst", &TOptions::DestFirst, true, false},
    {"HOT", "ShowKeys", &TOptions::ShowKeys, false, false},
    {"HOT", "NetProgress", &TOptions::NetProgress, true, false},

    {"HOT", "EncMoreThan127", &TOptions::EncMoreThan127, false},
    {"HOT", "NotPersoDynMsgID", &TOptions::NotPersoDynMsgID, true},
    {"HOT", "TimeOut_Get", &TOptions::TimeOut_Get, 15000},
    {"HOT", "TimeOut_Check", &TOptions::TimeOut_Check, 5000},
    {"HOT", "TimeOut_Com", &TOptions::TimeOut_Com, 45000},
    {"HOT", "NewCidEmbeded", &TOptions::NewCidEmbeded, true},
    {"HOT", "DelFinalSlash", &TOptions::DelFinalSlash, false},
    {"HOT", "substlnkEncparams", &TOptions::substlnkEncparams, true},
    {"HOT", "checkHeaderEmailOnSend", &TOptions::checkHeaderEmailOnSend, true},
    {"HOT", "CheckTrkLnkRedirMax", &TOptions::CheckTrkLnkRedirMax, 4, true, 1},
    {"CRM", "CRMShowAllCampaigns", &TOptions::CRMShowAllCampaigns, 1},
    {"Options", "AutoSaveNbCampaigns", &TOptions::AutoSaveNbCampaigns, -1, true, 0, -1},
    {"Options", "AutoSaveAction", &TOptions::AutoSaveAction, 2, true, 0, 0, 2},
    {"Options", "AutoSavePeriodicity", &TOptions::AutoSavePeriodicity, 1, true, 0, 0, 3},
    {"Options", "BlacklistArchive", &TOptions::BlacklistArchive, true},
    {"Options", "BlacklistsKeepDaysArchives", &TOptions::BlacklistsKeepDaysArchives, 7, true, 0, 1},
    {"Options", "LastTemplate", &TOptions::LastTemplate, ""},
    {"Options", "SendingPackets", &TOptions::SendingPackets, true},
    {"Options", "LogCmpSending", &TOptions::LogCmpSending, true},
    {"Options", "HtmlSourceWordWrap", &TOptions::HtmlSourceWordWrap, false},
    {"Options", "UseShortGreeting", &TOptions::UseShortGreeting, true},
    {"Options", "DelDupes", &TOptions::DelDupes, true},
    {"Options", "NoMoreTestText", &TOptions::NoMoreTestText, false},
    {"Options", "NoMoreCheckDNSChangeTab", &TOptions::NoMoreCheckDNSChangeTab, false},
    {"Options", "NoMoreSMTPPromoteKDWOnAction", &TOptions::NoMoreSMTPPromoteKDWOnAction, false},
    {"Options", "NoMorePreferUseRouting", &TOptions::NoMorePreferUseRouting, false},
    {"Options", "OnLaunchDnlPOPBounces", &TOptions::OnLaunchDnlPOPBounces, true},
    {"Options", "OnLaunchUPDSQLBlacklists", &TOptions::OnLaunchUPDSQLBlacklists, true},
    {"Options", "UseAllCmpOnLaunch", &TOptions::UseAllCmpOnLaunch, true},
    {"Options", "UseAllCmpOnLaunchKDW", &TOptions::UseAllCmpOnLaunchKDW, true},
    {"Options", "OnLaunchOneList4All", &TOptions::OnLaunchOneList4All, true},
    {"Options", "OnLaunchDnlKDWBounces", &TOptions::OnLaunchDnlKDWBounces, true},
    {"Options", "OnLaunchDNLTracking", &TOptions::OnLaunchDNLTracking, true},
    {"Options", "CanUserCancel", &TOptions::CanUserCancel, false, false},
    {"Options", "HtmlSourceOptions", &TOptions::HtmlSourceOptions, true},
    {"Options", "HtmlSourceOptions_LowNames", &TOptions::HtmlSourceOptions_LowNames, true},
    {"Options", "HtmlSourceOptions_LowAttribute", &TOptions::HtmlSourceOptions_LowAttribute, true},
    {"Options", "HtmlSourceOptions_QuoteAtributes", &TOptions::HtmlSourceOptions_QuoteAtributes, true},
    {"Options", "HtmlSourceOptions_LowStyle", &TOptions::HtmlSourceOptions_LowStyle, true},
    {"Options", "HtmlSourceOptions_Indent", &TOptions::HtmlSourceOptions_Indent, true},
    // "HtmlSourceOptions_AddNbsp" was on for all who never chose it.
    {"Options", "HtmlSourceOptions_FillEmpty", &TOptions::HtmlSourceOptions_AddNbsp, false},
};

void SetDefault(const TOption &option, TOptions &options) {
  std::visit(
      [&](auto member) {
        using T = std::remove_reference_t<decltype(options.*member)>;
        // Decided at compile time for each kind of member, since the default of a string is stored
        // as another type than the member.
        if constexpr (std::same_as<T, std::string>) options.*member = std::get<const char *>(option.initially);
        else options.*member = std::get<T>(option.initially);
      },
      option.value);
}

/// Reads or writes one option.
void Field(const TOption &option, TIniRecord &ini, TOptions &options) {
  std::visit(
      [&](auto member) {
        if constexpr (std::same_as<decltype(member), int TOptions::*>) {
          // With moreInFile 1, a value of 4 stands in the file as 5, and 5 is read as 4. The sum
          // is made in 64 bits, as the highest int plus 1 wouldn't fit an int.
          int64_t inFile = int64_t{options.*member} + option.moreInFile;
          ini.Field(option.section, option.key, inFile);
          const int64_t value = inFile - option.moreInFile;
          // A number out of range leaves the member as it was. For AutoSaveAction, which allows 0
          // to 2, a 7 in the file is ignored and the default 2 holds.
          if (value >= option.lowest && value <= option.highest) options.*member = static_cast<int>(value);
        } else {
          ini.Field(option.section, option.key, options.*member);
        }
      },
      option.value);
}

bool IsSame(const TOption &option, const TOptions &one, const TOptions &other) {
  return std::visit([&](auto member) { return one.*member == other.*member; }, option.value);
}

} // namespace

TOptions::TOptions() {
  for (const TOption &option : table) SetDefault(option, *this);
}

void TOptions::ReadOptionsAffichage(const std::string &applicationData) {
  TOptionsFile(applicationData).Change([this](TIni &ini) {
    SeparateRoutingList(ini);
    TIniRecord reader = TIniRecord::Reader(ini);
    for (const TOption &option : table) {
      // Field keeps the present value when it rejects what it reads, so the default has to be in
      // place before; otherwise a second reading would keep the value of the first.
      SetDefault(option, *this);
      Field(option, reader, *this);
    }
    TIniRecord writer = TIniRecord::Writer(ini);
    // Writing comes after all reading, so a rejected number is replaced in the file by the
    // default. Options that aren't always written are left out, and a rejected number of theirs
    // stays in the file.
    for (const TOption &option : table)
      if (option.isAlwaysWritten) Field(option, writer, *this);
    // Has no member here: each reading sets it to 1, whatever it was.
    ini.WriteInteger("Options", "CompressType", 1);
  });
  SetUseShortGreeting(UseShortGreeting);
  ReadWorkOptions(applicationData);
}

void TOptions::Change(const std::string &applicationData, const std::function<void(TOptions &options)> &edit) {
  // The edit works on the live options, with a copy kept for the comparison. Setting DelDupes from
  // true to false writes that one key; setting it to the value it has writes none.
  const TOptions before = *this;
  edit(*this);
  // Passed on before the file is written, so the greeting follows the option even when storing
  // throws.
  SetUseShortGreeting(UseShortGreeting);
  TOptionsFile(applicationData).Change([&](TIni &ini) {
    TIniRecord writer = TIniRecord::Writer(ini);
    for (const TOption &option : table)
      if (!IsSame(option, before, *this)) Field(option, writer, *this);
  });
}

void TOptions::ReadWorkOptions(const std::string &applicationData) {
  const std::string path = FindWhateverCase(applicationData + "WorkOptions.Ini");
  // Without the file, the members keep the values they have.
  if (!FileExists(path)) return;
  const TIni ini = TIni::FromFile(path);
  // The file holds a step, not a length: 0 to 3 stand for 256, 512, 1024 and 2048. A missing entry
  // and -1 count as 0; other numbers, such as 4, give 1.
  switch (ini.ReadInteger("General", "MaxSubstField", 0)) {
  case -1:
  case 0: MaxSubstField = 256; break;
  case 1: MaxSubstField = 512; break;
  case 2: MaxSubstField = 1024; break;
  case 3: MaxSubstField = 2048; break;
  default: MaxSubstField = 1;
  }
  AllRejectCausesInDat = ini.ReadBool("General", "AllRejectCausesInDat", true);
  CorrectHTMLLinksSep = ini.ReadBool("General", "CorrectHTMLLinksSep", true);
}
