// The settings of one campaign that are neither content nor recipients: who it is, how it is sent, followed and
// counted. File "Preferences.ini", in the campaign's charset. Keys that nobody here knows stay as they are.
//
// Three settings stand in the file and belong to the message: its source address and whether links and openings
// are followed (see MessageContent.h).
#pragma once
#include "data/AutoUpdateListInfos.h"
#include "message/LanguageRules.h"
#include "message/MessageSnapshot.h"
#include "message/SmtpSetup.h"
#include "shared/Ini.h"
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

class TMessageContent;

/// The bits of SetupFlags.
struct SetupFlag {
  enum : uint8_t { Signature = 2, EightBitBodies = 8 };
};

/// One of the tracking options: test addresses don't count in the results.
constexpr unsigned KeepTestsOutOfResults = 2;

struct TCampaignPreferences {
  static constexpr int CurrentVersion = 3;
  /// The example that is delivered with the program: its folder is never written to.
  static constexpr std::string_view SampleId = "07D8021D0B28";
  /// No signature, no web copy.
  static constexpr std::string_view NoId = "-2";

  int Version = CurrentVersion;
  std::string CampaignId; // see EncodeDateID
  std::string StatId;
  std::string StartSendCmp, StartSendZone; // see FirstSending.h
  std::string TestEmails;                  // addresses with ";"
  std::string SignatureId{NoId}, WebCopyId{NoId};
  std::vector<std::string> GlobalVars; // "name=value"
  uint8_t SetupFlags = SetupFlag::Signature;
  // Somebody else has entered all that goes with the sender, or written the message, and nothing was sent with it from here.
  bool IsSenderGiven = false, IsMessageGiven = false;
  bool IsSenderAgreed = false; // the same for good: the person has said yes to it in this campaign, and in no other
  std::string SentFor;   // companies, with blanks between them: an agency may use a campaign again for another customer
  std::string PeopleOf;  // the same of the list's people, also those of the campaign that this one was copied from
  std::string MessageOf; // the same of its message, which an agency may take over for another customer
  std::string SentWords; // what the latest send said (WordSketch.h)
  std::string CopiedMessage; // the same of the copied message, and what the originals had sent: see SentByOriginals
  std::string CopiedFrom;    // see PlacesOfOriginals
  int NoMoreGreeting = 0;    // the greeting column was offered
  std::string LastImportFile;
  std::string PeopleSince; // when the list took the place of another, in milliseconds of UTC
  bool DeleteFinalSlash = true;

  TSmtpSetup Smtp;
  // Pauses of a send: after how many messages it stops; after how many it waits, and how long (an index).
  int MaxCount = 0, PauseType = 0, PauseCount = 1;

  int DestCount = -1; // rows of the list when last written
  int SendCount = 0, SessionCount = 0, FilteredCount = 0;

  struct TTracking {
    uint8_t Options = 1; // bit 0 is the message's OpenTracking; see KeepTestsOutOfResults
    std::string Id, IdDate, LinksListMd5;
    std::string FormerIds; // see FormerMessages.h
    bool HelpAsked = false;
    int UnsubscribeKind = 0, UnsubscribeTheme = 0;
    std::string UnsubscribeAdmin;
    int ReachedBefore = 0;      // people who count as reached and got an earlier letter
    std::string CopiedIds = {}; // those of the campaign that this one is a copy of, with its results; with ";"
    int Letter = 0;             // its number: results in the folder are those of the letter that is saved there
    bool IsLinkGiven = false;   // somebody else has chosen by which link people unsubscribe
    bool AreLinksGiven = false; // somebody else may have written where links lead that people have in their mails
    bool IsOffForNow = false;   // this message had to leave without: the next one, and copies, are followed again
    bool operator==(const TTracking &) const = default;
  } Tracking;

  struct TRouting {
    bool Use = false;
    std::string Ids, LastIdDate; // sessions with ";", the latest last
    bool HelpAsked = false, Authenticated = true;
    std::string TestIds = {}; // those of them that were tests, or sent another letter
    bool operator==(const TRouting &) const = default;
  } Routing;

  /// The tables that the recipients come from.
  std::vector<TAutoUpdateListInfos> AutoUpdate;

  /// Files of the blacklists folder whose people this campaign doesn't write to.
  std::vector<std::string> Blacklists{"DefaultDomains.dbd", "DefaultEmails.dbe"};

  TAutoLanguage Language;

  struct TAnalytics {
    bool Use = false;
    std::string Source, Medium, Campaign;
    bool operator==(const TAnalytics &) const = default;
  } Analytics;

  // Lengths in the built message, drawn once for a campaign.
  int MessageIdLength = -1, BoundaryFirstLength = -1, BoundarySecondLength = -1;

  /// What the file doesn't say, and an older version never said, stays as it is. True when the file lacks something
  /// that the next save adds.
  bool LoadPreferencesIni(const TIni &ini, TMessageContent &content);
  void SavePreferencesIni(TIni &ini, const TMessageContent &content) const;

  /// The three parameters that links get for the analytics service.
  void DefaultAnalytics();
  void CaclLengthsForMessage();
  /// The ids by which the present letter is known to the record of the campaign and to returned mail; none before it is sent.
  std::vector<std::string> Letter() const;
  /// The folders of campaigns in which the original of this copy lies, and those before it.
  std::vector<std::string> PlacesOfOriginals() const;
  /// The copy, which has the original's settings, doesn't lie in that folder of campaigns.
  void NotePlaceOfOriginal(const std::string &campaignsFolder);
  /// The campaign as one that the service doesn't know yet.
  void ForgetTracking();
  /// The same, and never sent.
  void ForgetSending();
  /// Goes on as the campaign that was sent: with its ids, counts and sessions.
  void TakeSending(const TCampaignPreferences &sent);
  bool operator==(const TCampaignPreferences &) const = default;
};

/// Normalises routing ids: no blank ones, the latest ten.
std::string CleanUpRoutIDs(std::string_view ids);

/// A list on one line: items with a blank, a comma or a quote stand in double quotes.
std::string ToCommaText(const std::vector<std::string> &items);
std::vector<std::string> FromCommaText(std::string_view text);
