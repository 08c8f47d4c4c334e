// What all pages share: the open campaign, what the program is doing, its options, folders and signatures, what the
// account service told last, and the message as it will leave. There is one for each run, made at the start and handed
// to every room's model; TWorkspace is that one, with the rooms themselves. A worker gets copies: a snapshot, options.
//
//   const TMessageSnapshot message = session.Snapshot(BuildPurpose::Send);
#pragma once
#include "base/Paths.h"
#include "campaign/Campaign.h"
#include "jobs/Jobs.h"
#include "session/AccountAnswer.h"
#include "session/AppFlags.h"
#include "session/CampaignIds.h"
#include "session/MessageBuilds.h"
#include "session/Options.h"
#include "session/ProgramSettings.h"
#include "session/Questions.h"
#include "session/Signatures.h"
#include "session/UploadSites.h"
#include "session/WebCopies.h"
#include "shared/Ask.h"
#include "shared/Folders.h"
#include "shared/Settings.h"
#include <map>
#include <string>
#include <vector>

/// Where the text on the clipboard was copied, with the rules of that campaign; empty when another program has put it
/// there.
struct TCopiedText {
  std::string CampaignFolder;
  TReferences References;
  std::string Owners; // for whom that campaign's message was written (session/Senders.h)
};

class TSession {
public:
  TSession(TSettings &settings, TAsk &ask);
  TSession(const TSession &) = delete;
  TSession &operator=(const TSession &) = delete;

  TSettings &Settings;
  TAsk &Ask;

  TAppFlags Flags;
  TFolders Folders;
  /// Where campaigns lie that may send the open one's message, too, with the records of all. The folder around the open one comes
  /// first: on a colleague's share that isn't this person's own. A copy knows those around its originals. Whoever isn't there just now
  /// is left out, and `isOneAway` then true.
  std::vector<std::string> CampaignPlaces(bool *isOneAway = nullptr) const;
  TProgramSettings Program;
  TOptions Options;
  TSignatures Signatures;
  TUploadSites UploadSites; // the FTP sites of the person
  TWebCopies WebCopies;
  TCampaignIds CampaignIds;
  TAccountAnswer Account; // the latest; TTrackingActions fills it by TakeAccount
  TCampaign Campaign;
  TCopiedText Copied;
  TJobs Jobs{Ask};
  TQuestions Questions{*this};         // those with a box "don't ask again"
  TMessageBuilds MessageBuilds{*this}; // the size of the message, and whole messages for previews

  /// After the options dialog, and once at the start.
  void ReadOptionsAffichage();
  /// Stores what the next run begins with.
  void WriteRegisters();

  /// Everything that building the open campaign's message needs.
  TMessageSnapshot Snapshot(BuildPurpose purpose, SendMode mode = SendMode::Direct) const {
    return Snapshot(Campaign, purpose, mode);
  }
  /// The same for a campaign that isn't the open one.
  TMessageSnapshot Snapshot(const TCampaignDocument &campaign, BuildPurpose purpose,
                            SendMode mode = SendMode::Direct) const;
  /// Empty but for Failure when the service gave no answer.
  void TakeAccount(const TAccountAnswer &answer);
  /// The latest that the service gave, also when it hasn't answered since.
  const TAccountAnswer &LastAccount() const { return accepted_; }
  /// How the campaign is followed. While its send is prepared, or waits, the service may be asked about others, or fail.
  TTrackingInfos TrackingInfos(const TCampaignDocument &campaign) const;

  /// What the open campaign has chosen; null when it has none, or its site is gone.
  const TWebCopyInfos *WebCopy() const { return WebCopies.GetItemByID(Campaign.Preferences.WebCopyId); }
  const TUploadFtpSite *WebCopySite() const { return WebCopy() ? UploadSites.Find(WebCopy()->FTPNickName) : nullptr; }

private:
  TAccountAnswer accepted_;
  struct TLinks {
    std::string Id, PersonKey;
  };
  std::map<std::string, TLinks> links_; // by the campaign's id there
};
