// The options of the installation: what people choose in the options dialog ("Options.Ini") and what the service
// sends once a day ("WorkOptions.Ini"), both in the application-data folder. The work folders stand in the first
// file too (see TFolders), and other rooms keep sections of their own there.
//
// A new option is a member here and a line in the table of Options.cpp, which gives its key and its default:
//
//   session.Options.Change(folders.ApplicationData(), [](TOptions &options) { options.DelDupes = false; });
#pragma once
#include <functional>
#include <string>

struct TOptions {
  /// Each option as it is for somebody who chose nothing.
  TOptions();

  int HintHidePause; // tenths of a second
  bool DestFirst;    // the recipients page comes first
  int AutoSaveNbCampaigns, AutoSaveAction, AutoSavePeriodicity;
  bool BlacklistArchive;
  int BlacklistsKeepDaysArchives;
  int CRMShowAllCampaigns;
  bool SendingPackets, LogCmpSending;
  bool UseShortGreeting;
  bool DelDupes;
  std::string LastTemplate;

  // Questions that people asked not to see again
  bool NoMoreTestText, NoMoreCheckDNSChangeTab, NoMoreSMTPPromoteKDWOnAction, NoMorePreferUseRouting;

  // Messages, links and pages
  bool EncMoreThan127, NotPersoDynMsgID, NewCidEmbeded, DelFinalSlash;
  bool substlnkEncparams, checkHeaderEmailOnSend;
  bool ShowKeys, NetProgress;
  int TimeOut_Get, TimeOut_Check, TimeOut_Com; // milliseconds
  int CheckTrkLnkRedirMax;                     // redirections followed

  // What is fetched when the program starts
  bool UseAllCmpOnLaunch, UseAllCmpOnLaunchKDW;
  bool OnLaunchDnlPOPBounces, OnLaunchUPDSQLBlacklists, OnLaunchOneList4All, OnLaunchDnlKDWBounces, OnLaunchDNLTracking;
  bool CanUserCancel; // a countdown comes first

  // The HTML source
  bool HtmlSourceWordWrap, HtmlSourceOptions;
  bool HtmlSourceOptions_LowNames, HtmlSourceOptions_LowAttribute, HtmlSourceOptions_QuoteAtributes,
      HtmlSourceOptions_LowStyle, HtmlSourceOptions_Indent, HtmlSourceOptions_AddNbsp;

  // Sent by the service, which has a file of its own
  int MaxSubstField = 256; // characters
  bool AllRejectCausesInDat = true, CorrectHTMLLinksSep = true;

  /// Reads the options, and writes them back in their present form. Throws EFileError.
  void ReadOptionsAffichage(const std::string &applicationData);
  void ReadWorkOptions(const std::string &applicationData);
  /// Holds from now on, and is stored: only what the edit changed, since others may have written to the file. Throws
  /// EFileError when it can't be stored; then it holds for this run.
  void Change(const std::string &applicationData, const std::function<void(TOptions &options)> &edit);
};
