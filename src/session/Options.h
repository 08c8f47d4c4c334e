// The options of the installation: what people choose in the options dialog ("Options.Ini") and what the service
// sends once a day ("WorkOptions.Ini"), both in the application-data folder. The work folders stand in the first
// file too (see TFolders), and other rooms keep sections of their own there.
#pragma once
#include <string>

class TIniRecord;

struct TOptions {
  int HintHidePause = 50; // tenths of a second
  bool DestFirst = true;  // the recipients page comes first
  int AutoSaveNbCampaigns = -1, AutoSaveAction = 2, AutoSavePeriodicity = 1;
  bool BlacklistArchive = true;
  int BlacklistsKeepDaysArchives = 7;
  int CRMShowAllCampaigns = 1;
  bool SendingPackets = true, LogCmpSending = true;
  bool UseShortGreeting = true;
  bool DelDupes = true;
  std::string LastTemplate;

  // Questions that people asked not to see again
  bool NoMoreTestText = false, NoMoreCheckDNSChangeTab = false, NoMoreSMTPPromoteKDWOnAction = false,
       NoMorePreferUseRouting = false;

  // Messages, links and pages
  bool EncMoreThan127 = false, NotPersoDynMsgID = true, NewCidEmbeded = true, DelFinalSlash = false;
  bool substlnkEncparams = true, checkHeaderEmailOnSend = true;
  bool ShowKeys = false, NetProgress = true;
  int TimeOut_Get = 15000, TimeOut_Check = 5000, TimeOut_Com = 45000; // milliseconds
  int CheckTrkLnkRedirMax = 4;                                        // redirections followed; the file counts one more

  // What is fetched when the program starts
  bool UseAllCmpOnLaunch = true, UseAllCmpOnLaunchKDW = true;
  bool OnLaunchDnlPOPBounces = true, OnLaunchUPDSQLBlacklists = true, OnLaunchOneList4All = true,
       OnLaunchDnlKDWBounces = true, OnLaunchDNLTracking = true;

  // The HTML source
  bool HtmlSourceWordWrap = false, HtmlSourceOptions = true;
  bool HtmlSourceOptions_LowNames = true, HtmlSourceOptions_LowAttribute = true,
       HtmlSourceOptions_QuoteAtributes = true, HtmlSourceOptions_LowStyle = true, HtmlSourceOptions_Indent = true,
       HtmlSourceOptions_AddNbsp = true;

  // Sent by the service
  int MaxSubstField = 256; // characters
  bool AllRejectCausesInDat = true, CorrectHTMLLinksSep = true;

  /// Reads the options, and writes them back in their present form. Throws EFileError.
  void ReadOptionsAffichage(const std::string &applicationData);
  void ReadWorkOptions(const std::string &applicationData);
  void SetLastTemplate(const std::string &applicationData, const std::string &name);

private:
  void Fields(TIniRecord &ini);
  void ReadOnlyFields(TIniRecord &ini);
};
