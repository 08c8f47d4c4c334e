/*
 * Measures the open campaign's message in the background and builds it on demand for previews.
 * Changes start a timer, its end calls Rebuild, and Rebuild starts a job on a snapshot whose
 * result EndRebuildJob stores and announces. CalcMsgSize takes the same last step but builds on
 * the calling thread and lets errors of the build through.
 */
#include "session/MessageBuilds.h"
#include "base/Files.h"
#include "message/MsgBuilder.h"
#include "session/Session.h"
#include "shared/Loc.h"

namespace {

constexpr int64_t HeavyMessage = 81'920, TooHeavyMessage = 307'200;
constexpr int RestAfterChange = 1000; // milliseconds

} // namespace

MessageWeight WeightOf(int64_t size) {
  // Each limit belongs to the heavier class: 81,919 is Light, 81,920 Heavy and 307,200 TooHeavy.
  return size < HeavyMessage      ? MessageWeight::Light
         : size < TooHeavyMessage ? MessageWeight::Heavy
                                  : MessageWeight::TooHeavy;
}

std::string MessageSizeText(int64_t size) {
  if (size < 1000) return LocFormat("qsMsgSize", size);
  // 12,800 bytes give 12.5 here.
  if (size < 1'000'000) return LocFormat("qsMsgSizeKo", static_cast<double>(size) / 1024);
  return LocFormat("qsMsgSizeMo", static_cast<double>(size) / 1048576);
}

TMessageBuilds::TMessageBuilds(TSession &session) : session_(session) {
  // Each start begins the wait anew, so a burst of keystrokes leads to one build, a second after
  // the last.
  timer_.setSingleShot(true);
  timer_.setInterval(RestAfterChange);
  connect(&timer_, &QTimer::timeout, this, [this] { Rebuild(false); });
  connect(&session.Campaign, &TCampaign::ContentChanged, this, [this] { BuildMessage(false); });
  connect(&session.Campaign, &TCampaign::PreferencesChanged, this, [this] { BuildMessage(false); });
  connect(&session.Campaign, &TCampaign::Opened, this, [this] { Rebuild(true); });
}

void TMessageBuilds::BuildMessage(bool now) {
  if (now) Rebuild(false);
  else timer_.start();
}

/// `isNew`: another campaign has just been put in place. What is still being built is the former one's.
void TMessageBuilds::Rebuild(bool isNew) {
  const auto &flags = session_.Flags;
  timer_.stop();
  if (flags.GetAppFlag(AppFlag::Sending)) return;
  if (!session_.Campaign.IsOpen()) return EndRebuildJob({});
  // While a job runs or a campaign loads, the request is put off by another second. A newly opened
  // campaign doesn't wait, since the running job measures the former one.
  if (!isNew && (job_.Running() || flags.GetAppFlag(AppFlag::Loading))) return timer_.start();
  // The snapshot is taken here, before the job begins, so the job doesn't read the campaign while
  // people edit it.
  job_ = session_.Jobs.Start<TMeasured>(
      [campaign = session_.Snapshot(BuildPurpose::Measure)](TJob &, TMeasured &measured) {
        // Errors end up as text in the result; the size then stays 0.
        try {
          measured.size = TMsgBuilder(campaign).Size();
        } catch (const EMessageFile &error) {
          measured.problem = error.Brief;
          measured.wholeProblem = error.what();
        } catch (const ETovarelle &error) {
          measured.problem = measured.wholeProblem =
              error.what(); // people mend it at their leisure; a box would come at each keystroke
        }
      },
      {.OnEnd = [this](TMeasured &measured) { EndRebuildJob(measured); }});
}

void TMessageBuilds::EndRebuildJob(const TMeasured &measured) {
  size_ = measured.size;
  problem_ = measured.problem;
  wholeProblem_ = measured.wholeProblem;
  emit SizeChanged();
}

int64_t TMessageBuilds::CalcMsgSize(KeptAs kept) {
  // Has editors hand over what they still hold, before the snapshot is taken.
  emit session_.Campaign.FlushEdits();
  TMsgBuilder builder(session_.Snapshot(BuildPurpose::Measure));
  // Also clears the problem of an earlier build. If Size throws, the former result stays.
  EndRebuildJob({.size = builder.Size()});
  if (kept == KeptAs::Nothing) return size_;
  try {
    builder.SaveToFile(session_.Folders.ApplicationData() + (kept == KeptAs::ForSending ? "MszSnd.eml" : "MszClc.eml"));
  } catch (const EFileError &) {
    // The size is known all the same.
  }
  return size_;
}

std::string TMessageBuilds::GetMessageStream(const TRow &row, bool html, BuildPurpose purpose) const {
  emit session_.Campaign.FlushEdits();
  TMsgBuilder::TOptions options;
  options.Html = html;
  TMsgBuilder builder(session_.Snapshot(purpose), options);
  std::vector<std::string_view> fields;
  if (row) row.GetFields(fields);
  // Recipients count from 1: the row at index 0 gets number 1. Without a row the number is -1 and
  // the fields are empty. The fields are only views, so the row's text must outlast the build.
  const TRecipient recipient{fields, row ? session_.Campaign.Recipients.IndexOf(row) + 1 : -1};
  return builder.Text(&recipient);
}
