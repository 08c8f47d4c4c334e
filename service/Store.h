// What the service keeps: campaigns with the links that are followed for them, and every hit until its campaign has
// fetched it. Any thread may call; campaigns are held in memory too, so that following a link asks no database.
//
// A hit is safe when AddHits returns: hits that arrive together are written together, by a thread of their own.
//
// Results are handed out as deliveries. A delivery is the hits up to one moment; it stays as it is until it is
// deleted, so that one whose answer got lost is fetched again without a loss or a double.
#pragma once
#include "service/DataFolder.h"
#include "service/Life.h"
#include "shared/Database.h"
#include <array>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <span>
#include <string>
#include <string_view>
#include <thread>
#include <unordered_map>
#include <utility>
#include <vector>

/// A click, an opening or an unsubscription.
struct THit {
  int64_t Campaign = 0; // its number in the store
  int32_t Link = 0;
  std::array<char, 22> Recipient = {};
  bool Unsubscribes = false;
  bool IsQuestion = false; // whether to unsubscribe: no program fetches it
  std::string Place = {};  // as TVisitorPlaces tells it
};

struct TRegisteredLink {
  int64_t Campaign = 0;
  std::string Address;
};

struct TPreparedResults {
  std::string Name; // can't be guessed
  int64_t Count = 0;
  bool Existed = false;
};

class TStore {
public:
  /// A service has its data there.
  static bool IsIn(const std::string &folder);
  /// Makes the folder. Throws ETovarelle when another service works in it.
  explicit TStore(const std::string &folder);
  ~TStore();

  /// The id of a new campaign. `proves`: its links name people with a proof (shared/TrackedAddress.h), which the id itself
  /// tells, also to this service after a restore.
  std::string CreateCampaign(bool proves = false);
  /// With which they are made; empty for an id without, and for those of other services.
  std::string PersonKeyOf(std::string_view campaign) const;
  /// The id that links with proofs have: another one for a campaign that began without. Both are one campaign with the same links and
  /// hits, and messages of before still lead there; nobody can tell the former id from the present one.
  std::string ProvingIdOf(std::string_view campaign) const;
  /// A program knows it from a former life of the service, whose messages are still read. False for what is no id.
  bool TakeBackCampaign(const std::string &id);
  bool HasCampaign(std::string_view campaign) const;
  using TLinks = std::vector<std::pair<int32_t, std::string>>;
  /// Links that the campaign had before stay: messages that were sent lead to them. `unsubscribing` are those among them
  /// whose page unsubscribes by a click, and isn't the service's.
  void SaveLinks(std::string_view campaign, const TLinks &links, std::span<const int32_t> unsubscribing = {});
  /// The registered address of a link; none when the campaign has no such link. The opening has an empty one.
  std::optional<TRegisteredLink> FindLink(std::string_view campaign, int32_t link) const;

  /// Returns when they are safe; false when they can't be written now, as the disk is full or broken. They are kept
  /// in memory then, until they can.
  bool AddHits(std::span<const THit> hits);

  /// Hits that were fetched and deleted come again for who has only those up to `known`: a colleague with campaigns of his own, or
  /// a folder from a backup. They are kept for as long as reports of a campaign count. Throws ETovarelle while hits can't be
  /// written: nobody is told that there are none.
  TPreparedResults PrepareDelivery(std::string_view campaign, std::optional<int64_t> known = {});
  /// Reads on in a delivery: lines of time, recipient and link between TABs, the place when one
  /// is known, and "#" with the hit's number. Empty at its end; `position` begins
  /// with 0. None when there is no such delivery.
  std::optional<std::string> ReadDelivery(std::string_view name, int64_t &position);
  /// What a delivery would say, of those alone who have clicked one of these links, behind hit number `last`, which
  /// becomes that of the latest. Nothing is deleted.
  std::string ReadWhoClicked(std::string_view campaign, std::span<const int32_t> links, int64_t &last);
  /// Who has unsubscribed by any campaign, behind entry number `last`, which becomes that of the latest; see SaidNo.h.
  std::string ReadWhoSaidNo(int64_t &last);
  /// What a program has heard of them before the service was restored.
  struct TSaidNo {
    std::string Recipient, Campaign;
    int64_t Time = 0;
  };
  void TakeWhoSaidNo(std::span<const TSaidNo> people);
  TLife Life();
  /// The same after each restore, and no other service has it.
  std::string Identity() const;
  void RiseAbove(const std::string &other);
  /// A program has heard of a "no" with this number, which the service hasn't given to any yet: its machine or its data were put
  /// back to an earlier day without a restore. It begins a new life. False when that isn't so.
  bool BeginsAnewAfter(int64_t number);
  void NoteListener(const TListener &listener);
  void EndHold(const std::string &mark, const std::vector<std::string> &sessions, const TListener &listener);
  /// With its hits. False when the campaign had none.
  bool DeleteDelivery(std::string_view campaign);

  // Of messages that the platform sent: lines with TABs between their fields
  /// Address and cause of those that weren't delivered, and with `times` when their session left, in seconds since 1970.
  std::string ReadBounces(std::string_view session, bool times = false);
  /// Address, session, day and type of the complaints behind number `last`, which becomes that of the last one given.
  std::string ReadComplaints(int64_t &last);

  void SaveStatistics(std::string_view campaign, std::string_view figures);
  /// What a program has written down of a campaign after a send. One whose record is shorter has lost some of it.
  struct TRecordSeen {
    int64_t Size = 0, People = 0, Time = 0; // seconds since 1970
  };
  /// `message`: what it was sent with, by the name that its program gives it; none from older programs.
  void SaveRecord(std::string_view id, const TRecordSeen &record, std::string_view message);
  /// Said again after a restore: others may have told of a longer one since.
  void TakeRecord(std::string_view id, const TRecordSeen &record, std::string_view message);
  TRecordSeen FindRecord(std::string_view id);
  /// Those of the campaigns that were sent with this message as they were then: first this one's, then the latest.
  std::vector<std::pair<std::string, TRecordSeen>> RecordsOfMessage(std::string_view message, std::string_view id);

private:
  void AddCampaign(const std::string &id);
  std::string EndOf(std::string_view id) const;
  struct TTimedHit {
    THit hit;
    int64_t time;
  };
  /// What is written together; who waits for one of its hits waits for all.
  struct TBatch {
    std::vector<TTimedHit> hits;
    std::promise<bool> promise;
    std::shared_future<bool> written = promise.get_future().share();
  };
  struct THash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
  };
  int64_t NumberOf(std::string_view campaign) const;
  void LoadCampaigns();
  void WriteBatches(const std::stop_token &stop);
  bool WriteHits(const std::vector<TTimedHit> &hits);
  void TryAgainLater(const std::vector<TTimedHit> &hits, const std::stop_token &stop);

  const std::string folder_;
  std::unique_ptr<TDataFolderLock> lock_; // goes last
  mutable std::shared_mutex campaignsMutex_;
  std::unordered_map<std::string, int64_t, THash, std::equal_to<>> campaigns_;  // numbers by ids
  std::unordered_map<int64_t, std::unordered_map<int32_t, std::string>> links_; // by the campaign's number

  std::mutex databaseMutex_;
  std::unique_ptr<TDatabase> database_;
  std::string ownKey_; // nobody else has it

  std::mutex batchMutex_;
  std::condition_variable_any hitsWait_;
  bool failing_ = false;   // nobody waits for a disk that refused the last hits
  TBatch batch_;           // what comes while the one before is written
  size_t toldWaiting_ = 0; // hits, by the latest line about such a disk
  std::jthread writer_;
};
