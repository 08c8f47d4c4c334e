// Sends that wait for their time on this computer, or have begun. The settings know each until it has come to its end, or a
// person has given it up or read why it failed: the next start of the program asks about the others.
#pragma once
#include "base/LockFile.h"
#include "shared/Dates.h"
#include <chrono>
#include <memory>
#include <string>
#include <vector>

class TCampaignDocument;
class TSession;
class TSettings;
struct TRecordPlaces;

struct TPlannedSend {
  std::string CampaignFolder;
  TDateTime Time;              // local
  std::string CampaignId = {}; // finds the campaign under another name
  bool HasBegun = false;       // some have the message already
};
/// In the place of earlier ones of the same campaign: these.
std::vector<TPlannedSend> RememberPlannedSend(TSettings &settings, const TPlannedSend &planned);
std::vector<TPlannedSend> ForgetPlannedSend(TSettings &settings, const TPlannedSend &ofCampaign);
/// The earliest first.
std::vector<TPlannedSend> PlannedSends(const TSettings &settings);

/// Colleagues who have the campaign see when it leaves, as long as the mark exists.
std::unique_ptr<TLockFile> MarkPlan(const TRecordPlaces &places, TDateTime time);
/// When a send that is planned here may begin, once its time has come. Where a tool copies the folder, two that leave at one
/// moment wouldn't see each other: whoever comes after the plan of another computer gives it `start` to be seen. So does a
/// machine that has slept, or had no internet: others may have sent meanwhile.
TDateTime MayBeginAt(const TRecordPlaces &places, TDateTime planned, std::chrono::seconds start);
/// What others do with the campaign while nothing is sent here: they send it now, or their send waits for its time. Else empty.
std::string TextOfOthersSend(const TRecordPlaces &places);
std::string TextOfOthersPlan(const TRecordPlaces &places);
/// What becomes of changes in the open campaign since `before` in what others do with it. Empty when there is neither.
std::string TextOfOutdatedSend(const TSession &session, const TCampaignDocument &before);

/// Of what people would read of the open campaign: the same on every computer that has it, and in a copy that another
/// colleague signs or answers.
std::string DigestOfMessage(const TSession &session);
/// The same message in the records, which also know what earlier versions have sent: they made others.
std::vector<std::string> DigestsOfMessage(const TSession &session);
/// Of all that is planned to leave: another one after any change, also of the sender or the address for answers.
std::string DigestOfPlan(const TSession &session);
/// By which the online service knows it again, and nothing else of it: only who shares the blocklists can ask for it.
/// Empty when they can't be read.
std::string ServiceNameOfMessage(const TSession &session);
/// Of the plan and the people of the list.
std::string DigestOfSend(const TSession &session);
