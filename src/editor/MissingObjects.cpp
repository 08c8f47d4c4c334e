/*
 * Keeps a queue of web addresses that the open campaign's message needs and shares it among a few
 * background fetchers. Opening a campaign starts afresh, and a change of the message's objects
 * adds what is missing. Next hands out addresses, and Keep stores each answer, has the message
 * built again and calls Next for more. The addresses asked for are remembered, so that a failed
 * one isn't tried at every change.
 */
#include "editor/MissingObjects.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ForeignFiles.h"
#include "message/MergeFields.h"
#include "message/PhysicalUrl.h"
#include "online/LocalServers.h"
#include "session/Session.h"
#include <algorithm>

namespace {
constexpr int AtOnce = 4;
constexpr int64_t MostOfACampaign = 256 << 20; // bytes: a message may name pictures without end
} // namespace

TMissingObjects::TMissingObjects(TSession &session, const TInternetContext &internet) : session_(session) {
  for (int i = 0; i < AtOnce; ++i) {
    fetchers_.push_back(std::make_unique<TPageObjects>(session, internet));
    fetchers_.back()->IsUnasked = true;
  }
  connect(&session.Campaign, &TCampaign::Opened, this, &TMissingObjects::Begin);
  connect(&session.Campaign, &TCampaign::ContentChanged, this, [this](unsigned changes) {
    if (changes & TMessageContent::ObjectsChanged) Look();
  });
  Begin();
}

TMissingObjects::~TMissingObjects() = default;

void TMissingObjects::Begin() {
  asked_.clear();
  room_ = MostOfACampaign;
  waiting_.clear();
  Look();
}

void TMissingObjects::Look() {
  if (!session_.Campaign.IsOpen()) return;
  // Saving deletes the copies of those that have left the message.
  std::erase_if(asked_, [&](const auto &address) { return !session_.Campaign.Content.ObjList().contains(address); });
  for (const std::string &address : session_.Campaign.Content.MissingObjects())
    if (IsExternal(address) && asked_.insert(address).second) waiting_.push_back(address);
  Next();
}

void TMissingObjects::FetchAnew() {
  room_ = MostOfACampaign;
  // The memory of what was asked doesn't count here, only the queue does. An address with a merge
  // field is skipped, as it stands for no single object.
  for (const std::string &address : session_.Campaign.Content.ObjList())
    if (IsExternal(address) && FieldsOf(address).empty() &&
        std::find(waiting_.begin(), waiting_.end(), address) == waiting_.end())
      waiting_.push_back(address);
  Next();
}

void TMissingObjects::Next() {
  // Each answer carries the folder it was asked for, so Keep can drop one that arrives after
  // another campaign was opened.
  const std::string folder = session_.Campaign.Folder;
  for (const auto &fetcher : fetchers_) {
    fetcher->Room = room_;
    const std::string &page = session_.Campaign.Content.SourceUrl();
    fetcher->Page = IsTakenPage(page) ? page : "";
    if (!waiting_.empty() &&
        fetcher->InitGet(waiting_.front(), [this, folder](const TGetUrl &object) { Keep(folder, object); }))
      waiting_.pop_front();
  }
}

void TMissingObjects::Keep(const std::string &folder, const TGetUrl &object) {
  // Stops at zero: with 10 bytes left, an answer of 25 leaves 0. Content that is then dropped
  // counts, too.
  room_ -= std::min(room_, static_cast<int64_t>(object.Content.size()));
  if (folder == session_.Campaign.Folder && IsShownContent(object.Content)) {
    try {
      const std::string file = session_.Campaign.Content.CacheFile(object.Url);
      // Has to be found out before the new content is stored.
      const bool isOther = FileExists(file) && ReadFile(file) != object.Content;
      CopyFile2Campaign(folder, object.Url, object.Content);
      session_.MessageBuilds.BuildMessage(false);
      emit Fetched();
      if (isOther) emit Renewed();
    } catch (const EFileError &) {
      // The message says what it lacks.
    }
  }
  Next();
}
