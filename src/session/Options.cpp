#include "session/Options.h"
#include "base/Files.h"
#include "campaign/IniRecord.h"
#include "shared/Greetings.h"
#include "shared/OptionsFile.h"
#include "shared/OptionsIni.h"
#include "shared/StoredPaths.h"

namespace {

/// Older versions had one list of campaigns for both kinds of downloads at the start: it is taken for the second
/// kind once, which "OnLaunchOneList4All" tells.
void SeparateRoutingList(TIni &ini) {
  if (ini.Find("Options", "OnLaunchOneList4All")) return;
  ini.WriteString("Options", "UseAllCmpOnLaunchKDW", ini.ReadString("Options", "UseAllCmpOnLaunch", "1"));
  ini.EraseSection("AutoUpdCampaignKDW");
  int number = 0;
  for (const std::string &campaign : CleanIniSectionListIdx(ini.Lines("AutoUpdCampaign")))
    ini.WriteString("AutoUpdCampaignKDW", std::to_string(++number), campaign);
}

} // namespace

void TOptions::ReadOnlyFields(TIniRecord &ini) {
  ini.Field("Menu Options", "Hint Hide Pause", HintHidePause, 50);
  ini.Field("Options", "DestFirst", DestFirst, true);
  ini.Field("HOT", "ShowKeys", ShowKeys, false);
  ini.Field("HOT", "NetProgress", NetProgress, true);
}

void TOptions::Fields(TIniRecord &ini) {
  ini.Field("HOT", "EncMoreThan127", EncMoreThan127, false);
  ini.Field("HOT", "NotPersoDynMsgID", NotPersoDynMsgID, true);
  ini.Field("HOT", "TimeOut_Get", TimeOut_Get, 15000);
  ini.Field("HOT", "TimeOut_Check", TimeOut_Check, 5000);
  ini.Field("HOT", "TimeOut_Com", TimeOut_Com, 45000);
  ini.Field("HOT", "NewCidEmbeded", NewCidEmbeded, true);
  ini.Field("HOT", "DelFinalSlash", DelFinalSlash, false);
  ini.Field("HOT", "substlnkEncparams", substlnkEncparams, true);
  ini.Field("HOT", "checkHeaderEmailOnSend", checkHeaderEmailOnSend, true);
  int redirections = CheckTrkLnkRedirMax + 1;
  ini.Field("HOT", "CheckTrkLnkRedirMax", redirections, 5);
  CheckTrkLnkRedirMax = redirections - 1;
  ini.Field("Options", "AutoSaveNbCampaigns", AutoSaveNbCampaigns, -1);
  ini.Field("Options", "AutoSaveAction", AutoSaveAction, 2);
  ini.Field("Options", "AutoSavePeriodicity", AutoSavePeriodicity, 1);
  ini.Field("Options", "BlacklistArchive", BlacklistArchive, true);
  ini.Field("Options", "BlacklistsKeepDaysArchives", BlacklistsKeepDaysArchives, 7);
  ini.Field("CRM", "CRMShowAllCampaigns", CRMShowAllCampaigns, 1);
  ini.Field("Options", "LastTemplate", LastTemplate, "");

  struct TSwitch {
    const char *key;
    bool TOptions::*value;
    bool missing;
  };
  static constexpr TSwitch switches[] = {
      {"SendingPackets", &TOptions::SendingPackets, true},
      {"LogCmpSending", &TOptions::LogCmpSending, true},
      {"HtmlSourceWordWrap", &TOptions::HtmlSourceWordWrap, false},
      {"UseShortGreeting", &TOptions::UseShortGreeting, true},
      {"DelDupes", &TOptions::DelDupes, true},
      {"NoMoreTestText", &TOptions::NoMoreTestText, false},
      {"NoMoreCheckDNSChangeTab", &TOptions::NoMoreCheckDNSChangeTab, false},
      {"NoMoreSMTPPromoteKDWOnAction", &TOptions::NoMoreSMTPPromoteKDWOnAction, false},
      {"NoMorePreferUseRouting", &TOptions::NoMorePreferUseRouting, false},
      {"OnLaunchDnlPOPBounces", &TOptions::OnLaunchDnlPOPBounces, true},
      {"OnLaunchUPDSQLBlacklists", &TOptions::OnLaunchUPDSQLBlacklists, true},
      {"UseAllCmpOnLaunch", &TOptions::UseAllCmpOnLaunch, true},
      {"UseAllCmpOnLaunchKDW", &TOptions::UseAllCmpOnLaunchKDW, true},
      {"OnLaunchOneList4All", &TOptions::OnLaunchOneList4All, true},
      {"OnLaunchDnlKDWBounces", &TOptions::OnLaunchDnlKDWBounces, true},
      {"OnLaunchDNLTracking", &TOptions::OnLaunchDNLTracking, true},
      {"HtmlSourceOptions", &TOptions::HtmlSourceOptions, true},
      {"HtmlSourceOptions_LowNames", &TOptions::HtmlSourceOptions_LowNames, true},
      {"HtmlSourceOptions_LowAttribute", &TOptions::HtmlSourceOptions_LowAttribute, true},
      {"HtmlSourceOptions_QuoteAtributes", &TOptions::HtmlSourceOptions_QuoteAtributes, true},
      {"HtmlSourceOptions_LowStyle", &TOptions::HtmlSourceOptions_LowStyle, true},
      {"HtmlSourceOptions_Indent", &TOptions::HtmlSourceOptions_Indent, true},
      {"HtmlSourceOptions_AddNbsp", &TOptions::HtmlSourceOptions_AddNbsp, true}};
  for (const auto &[key, value, missing] : switches) ini.Field("Options", key, this->*value, missing);
}

void TOptions::ReadOptionsAffichage(const std::string &applicationData) {
  TOptionsFile(applicationData).Change([this](TIni &ini) {
    SeparateRoutingList(ini);
    TIniRecord reader = TIniRecord::Reader(ini);
    ReadOnlyFields(reader);
    Fields(reader);
    TIniRecord writer = TIniRecord::Writer(ini);
    Fields(writer);
    ini.WriteInteger("Options", "CompressType", 1);
  });
  SetUseShortGreeting(UseShortGreeting);
  ReadWorkOptions(applicationData);
}

void TOptions::ReadWorkOptions(const std::string &applicationData) {
  const std::string path = FindWhateverCase(applicationData + "WorkOptions.Ini");
  if (!FileExists(path)) return;
  const TIni ini = TIni::FromFile(path);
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

void TOptions::SetLastTemplate(const std::string &applicationData, const std::string &name) {
  LastTemplate = name;
  TOptionsFile(applicationData).Change([&](TIni &ini) { ini.WriteString("Options", "LastTemplate", name); });
}
