// What the program remembers for a person on this machine from one run to the next: the last campaign, the window's
// place, and the settings that a new campaign starts with (see ChosenSettings.h).
#pragma once
#include "campaign/CampaignDocument.h"
#include "message/SmtpSetup.h"
#include "shared/Settings.h"
#include <array>
#include <optional>
#include <string>
#include <vector>

class TSettingsRecord;

/// Folders that file dialogs begin with, by what is looked for.
enum class DefaultFolder {
  Campaigns = 0,
  Images = 1,
  Sounds = 2,
  Html = 3,
  Text = 4,
  Dest = 5,
  Log = 6,
  Files = 7,
  BlackList = 8,
  Database = 9,
  Batch = 10,
  ExportMap = 11,
  Emls = 12
};

/// State 0 is normal, 1 minimised, 2 maximised. Only the normal state has a place: where the frame begins, and how
/// large the window is inside it.
struct TWindowPlace {
  static constexpr int TitleBar = 40; // room for the desktop's, which is known only once the window is there
  int State = 0, Left = 0, Top = 0, Width = 0, Height = 0;
  bool operator==(const TWindowPlace &) const = default;
};

struct TProgramSettings {
  std::string LastCampaign, TextImport, Text2Html;
  std::string TestRepository; // all test addresses ever used, with ";"

  // A new campaign's
  int PauseCount = 1000, PauseType = 5;
  TAutoLanguage Language;
  int UnsubscribeKind = 1, UnsubscribeTheme = 0; // on a page of the service
  std::string UnsubscribeAdmin;
  bool NoMoreTrackingAsk = false; // new campaigns aren't followed
  TSmtpSetup Smtp;
  bool UseRouting = false, Authenticated = true, UseAnalytics = false;
  uint8_t SetupFlags = SetupFlag::Signature;

  int CheckList = 31;                 // bits of the checks before a send
  int SentCount = 0;                  // the highest number of messages that any campaign sent
  std::string HistoryKey = "History"; // of old single-file campaigns
  int NoMore = 0;                     // bits of questions that people asked not to see again
  bool ShowHintZones = true;

  // The header page
  std::string Sender, ReplyTo, Charset = "UTF-8";
  std::vector<std::string> XMailers, Charsets;

  std::array<std::string, 13> Folders; // by DefaultFolder; the work folders are in TFolders
  std::string &Folder(DefaultFolder kind) { return Folders[static_cast<size_t>(kind)]; }
  std::optional<TWindowPlace> Window;

  /// Marks the installation, at every start.
  static void WriteDefaultRegistry(TSettings &settings);
  void ReadRegisters(const TSettings &settings);
  void WriteRegisters(TSettings &settings) const;

  /// Where the main window opens on a screen with this free area.
  TWindowPlace SetFormSize(int freeWidth, int freeHeight) const;

  void GiveTo(TCampaignPreferences &campaign) const;
  void GiveTo(THeaderInfos &header) const;
  /// Nothing of the sample campaign.
  void TakeFrom(const TCampaignDocument &document);

private:
  void Fields(TSettingsRecord &record);
};

std::string GetDefaultFolder(DefaultFolder kind);
