/*
 * Takes hits from many callers, writes them to the database in batches and hands them out as
 * deliveries. AddHits puts hits into a shared batch that a writer thread commits. PrepareDelivery
 * fixes which hits belong to a delivery, ReadDelivery gives them page by page, and DeleteDelivery
 * drops them, keeping a copy for younger campaigns. Campaigns and links are also held in memory,
 * so that looking them up needs no database. One mutex each guards the batch, the connection and
 * these maps; where a method holds the last two together, it takes the database's first.
 */
#include "service/Store.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "service/Migrations.h"
#include "service/SaidNo.h"
#include "service/Scanners.h"
#include "shared/Ciphers.h"
#include "shared/ServiceSecret.h"
#include "shared/Strings.h"
#include "shared/TrackedAddress.h"
#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <fmt/format.h>
#include <unistd.h>

namespace {

// 62 days are 5,356,800 seconds. DeleteDelivery keeps fetched hits by this limit, and Open drops
// them by it.
constexpr int64_t deliveryPage = 5000, reportsCount = 62 * 86'400; // hits, and seconds since a campaign was made
constexpr std::string_view idBegin = "1-"; // of campaigns; the number names the account in messages to the support

// With WAL another connection can read while this one writes. FULL syncs the log at each commit,
// so hits reported as written outlast a power cut; the last line limits the log that stays on disk
// to 32 MiB.
constexpr const char *settings = R"(
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = FULL;
  PRAGMA journal_size_limit = 33554432;
)";

/// "202412311805" in UTC
std::string HitTime(int64_t seconds) {
  const std::time_t time = seconds;
  std::tm utc{};
  gmtime_r(&time, &utc);
  return fmt::format("{:04}{:02}{:02}{:02}{:02}", utc.tm_year + 1900, utc.tm_mon + 1, utc.tm_mday, utc.tm_hour,
                     utc.tm_min);
}

/// Of a row with hit, time, recipient, link and place. The hit's number comes last: after a restore the same hits are delivered
/// once more, and programs know them by it.
std::string LineOfHit(TStatement &hits) {
  const std::string_view place = hits.Text(4);
  // A hit of link 3 gives "202412311805", the recipient, "3" and "#17" between tabs; a place, if
  // there is one, stands before the number, so a line has four or five fields.
  return fmt::format("{}\t{}\t{}{}{}\t#{}\r\n", HitTime(hits.Number(1)), hits.Text(2), hits.Number(3),
                     place.empty() ? "" : "\t", place, hits.Number(0));
}

std::unique_ptr<TDatabase> Open(const std::string &folder) {
  auto database = std::make_unique<TDatabase>(folder + "Service.db");
  database->Execute(settings);
  // Comes before the statements that name tables, since a new database has none yet.
  Migrate(*database);
  database->Prepare("DELETE FROM fetchedHits WHERE campaign IN (SELECT number FROM campaigns WHERE created < ?)")
      .Run(std::time(nullptr) - reportsCount);
  SkipNumbers(*database, std::chrono::system_clock::now());
  return database;
}

} // namespace

bool TStore::IsIn(const std::string &folder) {
  const std::string path = folder + "Service.db";
  if (access(path.c_str(), F_OK) != 0 && errno == EACCES) throw EFileError(folder, EACCES); // they may be there
  return FileExists(path);
}

TStore::TStore(const std::string &folder) : folder_(folder) {
  ForcePath(folder);
  lock_ = std::make_unique<TDataFolderLock>(folder);
  // Each failure gives up a part of the reserved room and tries again; once nothing can be given
  // up, the error goes to the caller.
  while (!database_) try {
      database_ = Open(folder);
    } catch (const ETovarelle &error) {
      if (!GiveUpReserve(folder)) throw;
      fmt::print(stderr, "{}. Trying with the room that is kept for this\n", error.what());
    }
  KeepReserve(folder);
  TStatement key = database_->Prepare("SELECT key FROM ownKey");
  key.Run();
  ownKey_ = key.Text(0);
  key.Reset();
  LoadCampaigns();
  // Comes last, as the thread uses the open database. Until here there is no second thread at work
  // on the maps, which is why LoadCampaigns takes no locks.
  writer_ = std::jthread([this](const std::stop_token &stop) { WriteBatches(stop); });
}

// The order matters: the writer still tries to write the hits that wait, for which it needs the
// database, and the reserve is filled up after the database is closed.
TStore::~TStore() {
  writer_.request_stop();
  writer_.join();
  database_.reset();
  KeepReserve(folder_); // of the room that its files leave
}

// Ids with the same stem share the lowest of their numbers, as in AddCampaign: if 3 and 8 have one
// stem, both ids lead to 3. This needs the order by number, since try_emplace keeps what came
// first.
void TStore::LoadCampaigns() {
  std::unordered_map<std::string, int64_t> first; // by the stem of their ids
  TStatement campaigns = database_->Prepare("SELECT number, id FROM campaigns ORDER BY number");
  for (bool row = campaigns.Run(); row; row = campaigns.Next()) {
    const std::string id(campaigns.Text(1));
    campaigns_[id] = first.try_emplace(std::string(StemOfId(id)), campaigns.Number(0)).first->second;
  }
  TStatement links = database_->Prepare("SELECT campaign, link, address FROM links");
  for (bool row = links.Run(); row; row = links.Next())
    links_[links.Number(0)][static_cast<int32_t>(links.Number(1))] = links.Text(2);
}

std::string TStore::CreateCampaign(bool proves) {
  std::string id = std::string(idBegin) + NewSecretName();
  if (proves) id = ProvingIdOf(id);
  AddCampaign(id);
  return id;
}

/// The end that its beginning gets when links of the campaign carry proofs.
std::string TStore::EndOf(std::string_view id) const {
  // The end depends on the rest of the id and the service's key alone, so an id can be checked by
  // computing it again. The id must have at least EndOfId characters, or the subtraction would
  // wrap around; PersonKeyOf checks this first.
  std::string end = KeyedDigest(ownKey_, id.substr(0, id.size() - EndOfId)).substr(0, EndOfId);
  // Brings each character into a to z: code 48 gives 48 % 26 = 22, which is 'w'.
  for (char &c : end) c = static_cast<char>('a' + static_cast<unsigned char>(c) % 26);
  return end;
}

// Without the matching end the result is empty. The key is derived from the whole id, so each
// campaign has its own.
std::string TStore::PersonKeyOf(std::string_view campaign) const {
  return campaign.size() > EndOfId && campaign.ends_with(EndOf(campaign)) ? KeyedDigest(ownKey_, campaign) : "";
}

std::string TStore::ProvingIdOf(std::string_view campaign) const {
  const std::string_view stem = StemOfId(campaign);
  return std::string(stem) + (stem == campaign ? "" : EndOf(campaign));
}

// An id that is well formed but unknown is entered anew, so a service that has lost its data takes
// it up again. Anything else gives false and changes nothing.
bool TStore::TakeBackCampaign(const std::string &id) {
  if (HasCampaign(id)) return true;
  if (!id.starts_with(idBegin) || !IsServiceSecret(std::string_view(id).substr(idBegin.size()))) return false;
  AddCampaign(id);
  return true;
}

void TStore::AddCampaign(const std::string &id) {
  const std::lock_guard lock(databaseMutex_);
  TTransaction transaction(*database_);
  database_->Prepare("INSERT OR IGNORE INTO campaigns(id, created) VALUES(?, ?)").Run(id, std::time(nullptr));
  // '~' sorts after letters and digits in ASCII, so the range takes in the ids that begin with the
  // stem, and the lowest number is that of the first. The map follows after the commit, so it
  // doesn't lead to a campaign that was never stored.
  TStatement first = database_->Prepare("SELECT min(number) FROM campaigns WHERE id BETWEEN ?1 AND ?1 || '~'");
  first.Run(StemOfId(id));
  const int64_t number = first.Number(0);
  first.Reset();
  transaction.Commit();
  const std::unique_lock campaignsLock(campaignsMutex_);
  campaigns_[id] = number;
}

int64_t TStore::NumberOf(std::string_view campaign) const {
  const std::shared_lock lock(campaignsMutex_);
  const auto found = campaigns_.find(campaign);
  return found == campaigns_.end() ? 0 : found->second;
}

bool TStore::HasCampaign(std::string_view campaign) const { return NumberOf(campaign) != 0; }

void TStore::SaveLinks(std::string_view campaign, const TLinks &links, std::span<const int32_t> unsubscribing) {
  const int64_t number = NumberOf(campaign);
  if (number == 0) throw ETovarelle("unknown campaign");
  const std::lock_guard lock(databaseMutex_);
  TTransaction transaction(*database_);
  // The last column is set to 0 here and to 1 by the second statement, so the marks come after the
  // inserts. Saving a link again takes its mark away unless unsubscribing names it.
  TStatement insert = database_->Prepare("INSERT OR REPLACE INTO links VALUES(?, ?, ?, 0)");
  for (const auto &[link, address] : links) insert.Run(number, static_cast<int64_t>(link), address);
  TStatement mark = database_->Prepare("UPDATE links SET unsubscribes = 1 WHERE campaign = ? AND link = ?");
  for (const int32_t link : unsubscribing) mark.Run(number, static_cast<int64_t>(link));
  transaction.Commit();
  const std::unique_lock campaignsLock(campaignsMutex_);
  auto &kept = links_[number];
  for (const auto &[link, address] : links) kept[link] = address;
}

std::optional<TRegisteredLink> TStore::FindLink(std::string_view campaign, int32_t link) const {
  const std::shared_lock lock(campaignsMutex_);
  const auto found = campaigns_.find(campaign);
  if (found == campaigns_.end()) return std::nullopt;
  // -1 is answered with the campaign's number and no address, without a look at the links.
  if (link == -1) return TRegisteredLink{found->second, ""};
  const auto links = links_.find(found->second);
  if (links == links_.end()) return std::nullopt;
  const auto address = links->second.find(link);
  return address == links->second.end() ? std::nullopt : std::optional(TRegisteredLink{found->second, address->second});
}

// Hits are queued before failing_ is looked at: false then means not written yet, while they wait
// for the next try. Otherwise the future is copied under the lock that queued the hits, so it
// belongs to their batch, and the caller waits for the result without holding the lock.
bool TStore::AddHits(std::span<const THit> hits) {
  const int64_t now = std::time(nullptr);
  std::shared_future<bool> written;
  {
    const std::lock_guard lock(batchMutex_);
    for (const THit &hit : hits) batch_.hits.push_back({hit, now});
    if (failing_) return false;
    written = batch_.written;
    hitsWait_.notify_one();
  }
  return written.get();
}

void TStore::WriteBatches(const std::stop_token &stop) {
  for (;;) {
    TBatch batch;
    {
      std::unique_lock lock(batchMutex_);
      // A stop ends the waiting too, but the thread goes on to write what is queued and returns
      // here only when the batch is empty.
      hitsWait_.wait(lock, stop, [&] { return !batch_.hits.empty(); });
      if (batch_.hits.empty()) return;
      // Callers that come during the write fill a new batch with a promise of its own, so one
      // transaction serves many of them.
      std::swap(batch, batch_);
    }
    bool written = WriteHits(batch.hits);
    // While the service stops there is no later try, so up to two parts of the reserve are given
    // up for this batch.
    for (int part = 0; part < 2 && !written && stop.stop_requested() && GiveUpReserve(folder_); ++part)
      written = WriteHits(batch.hits); // the next start needs some of it, too
    {
      const std::lock_guard lock(batchMutex_);
      failing_ = !written;
    }
    batch.promise.set_value(written);
    if (!written && stop.stop_requested()) {
      fmt::print(stderr, "{} hits are lost\n", batch.hits.size());
      return;
    }
    if (!written) TryAgainLater(batch.hits, stop);
  }
}

void TStore::TryAgainLater(const std::vector<TTimedHit> &hits, const std::stop_token &stop) {
  constexpr size_t mostInMemory = 1'000'000;
  std::unique_lock lock(batchMutex_);
  // The predicate is never true, so new hits don't cut the second short; a stop does. Meanwhile
  // the lock is free for AddHits.
  hitsWait_.wait_for(lock, stop, std::chrono::seconds(1), [] { return false; });
  std::vector<TTimedHit> &next = batch_.hits;
  // With 999,990 newer hits waiting and 50 to try again there is room for 10: the first 10 are put
  // behind the newer ones, and 40 are dropped.
  const size_t room = mostInMemory - std::min(next.size(), mostInMemory), kept = std::min(hits.size(), room);
  next.insert(next.end(), hits.begin(), hits.begin() + static_cast<std::ptrdiff_t>(kept));
}

// Writes all or nothing. Numbers go on from lastHit, which is updated in the same transaction, so
// a failed batch uses up none: after 500, three hits get 501 to 503. Questions get no number.
bool TStore::WriteHits(const std::vector<TTimedHit> &hits) {
  try {
    const std::lock_guard lock(databaseMutex_);
    TTransaction transaction(*database_);
    TStatement insert = database_->Prepare("INSERT INTO hits VALUES(?, ?, ?, ?, ?, ?)");
    TStatement idOf = database_->Prepare("SELECT id FROM campaigns WHERE number = ?");
    TStatement clicked = database_->Prepare(
        "INSERT OR IGNORE INTO ownUnsubscriptions SELECT campaign, ?3 FROM links WHERE campaign = ?1 AND link = ?2 AND "
        "unsubscribes = 1");
    TStatement last = database_->Prepare("SELECT lastHit FROM life");
    last.Run();
    int64_t number = last.Number(0);
    last.Reset();
    for (const auto &[hit, time] : hits) {
      const std::string_view recipient(hit.Recipient.data(), hit.Recipient.size());
      if (hit.IsQuestion) {
        NoteQuestion(*database_, hit.Campaign, recipient, hit.Link, time);
        continue;
      }
      insert.Run(hit.Campaign, ++number, time, static_cast<int64_t>(hit.Link), recipient, hit.Place);
      if (hit.Unsubscribes && idOf.Run(hit.Campaign))
        NoteSaidNo(*database_, idOf.Text(0), recipient, NotBeforeOpenSessions(*database_, time));
      if (hit.Unsubscribes) NoteAnswer(*database_, hit.Campaign, recipient, hit.Link, time);
      idOf.Reset(); // while it reads, the log of the database only grows
      if (!hit.Unsubscribes) clicked.Run(hit.Campaign, static_cast<int64_t>(hit.Link), recipient);
    }
    database_->Prepare("UPDATE life SET lastHit = ?").Run(number);
    transaction.Commit();
    if (std::exchange(toldWaiting_, 0) > 0) fmt::print(stderr, "All hits are written again\n");
    return true;
  } catch (const ETovarelle &error) {
    // After a message about 100 hits the next comes at 200. toldWaiting_ is 0 while writing
    // succeeds, so a first failure is told at once.
    if (hits.size() < 2 * toldWaiting_) return false; // a line for each try would fill the disk of the journal
    toldWaiting_ = hits.size();
    fmt::print(stderr,
               "{} hits can't be written: {}. They wait in memory: put that right before the service is restarted\n",
               hits.size(), TrimRightChars(error.what(), "."));
    return false;
  }
}

TPreparedResults TStore::PrepareDelivery(std::string_view campaign, std::optional<int64_t> known) {
  const int64_t number = NumberOf(campaign);
  {
    const std::lock_guard lock(batchMutex_);
    if (failing_) throw ETovarelle("the latest hits can't be delivered before they can be written");
  }
  const std::lock_guard lock(databaseMutex_);
  // Hits above known were fetched before and are wanted again: with 120, those from 121 on go back
  // from fetchedHits. OR IGNORE passes over hits that are there already.
  if (known) {
    constexpr const char *from = "FROM fetchedHits WHERE campaign = ? AND hit > ?";
    TTransaction transaction(*database_);
    database_->Prepare((std::string("INSERT OR IGNORE INTO hits SELECT * ") + from)).Run(number, *known);
    database_->Prepare((std::string("DELETE ") + from)).Run(number, *known);
    transaction.Commit();
  }
  TStatement existing = database_->Prepare("SELECT name, count FROM deliveries WHERE campaign = ?");
  // A delivery that was prepared but not deleted is given again with the same name and count.
  if (existing.Run(number)) return {std::string(existing.Text(0)), existing.Number(1), true};
  DropClicksOfScanners(*database_, number, std::time(nullptr));
  TStatement hits = database_->Prepare("SELECT count(*), max(hit) FROM hits WHERE campaign = ?");
  hits.Run(number);
  const TPreparedResults delivery{NewSecretName(), hits.Number(0), false};
  const int64_t last = hits.Number(1);
  hits.Reset();
  // Later hits lie above last and wait for the next delivery. Without hits no row is made, and
  // ReadDelivery won't know the name.
  if (delivery.Count > 0)
    database_->Prepare("INSERT INTO deliveries VALUES(?, ?, ?, ?)").Run(number, delivery.Name, last, delivery.Count);
  return delivery;
}

// Gives at most 5000 hits above position and moves position to the last of them. 12,000 hits take
// three calls, and a fourth gives an empty string; no value means that the name is unknown.
std::optional<std::string> TStore::ReadDelivery(std::string_view name, int64_t &position) {
  const std::lock_guard lock(databaseMutex_);
  TStatement delivery = database_->Prepare("SELECT campaign, lastHit FROM deliveries WHERE name = ?");
  if (!delivery.Run(name)) return std::nullopt;
  TStatement hits = database_->Prepare(
      "SELECT hit, time, recipient, link, place FROM hits WHERE campaign = ? AND hit > ? AND hit <= ? "
      "ORDER BY hit LIMIT ?");
  std::string lines;
  for (bool row = hits.Run(delivery.Number(0), position, delivery.Number(1), deliveryPage); row; row = hits.Next()) {
    position = hits.Number(0);
    lines += LineOfHit(hits);
  }
  return lines;
}

// Someone with hits 40, 90 and 105, of which 105 is on one of the links, appears with all three
// lines when last is 100. If nobody has clicked since, last stays as it is. The links are
// integers, so they can be put into the statement as text.
std::string TStore::ReadWhoClicked(std::string_view campaign, std::span<const int32_t> links, int64_t &last) {
  const int64_t number = NumberOf(campaign), before = last;
  const std::string clicked = fmt::format("campaign = ?1 AND hit > ?2 AND link IN ({})", fmt::join(links, ","));
  const std::lock_guard lock(databaseMutex_);
  // With all that they have clicked before: it tells people from programs.
  TStatement hits = database_->Prepare(("SELECT hit, time, recipient, link, place FROM hits WHERE campaign = ?1 AND "
                                        "recipient IN (SELECT recipient FROM hits WHERE " +
                                        clicked + ") ORDER BY hit"));
  std::string lines;
  for (bool row = hits.Run(number, before); row; row = hits.Next()) {
    last = hits.Number(0);
    lines += LineOfHit(hits);
  }
  return lines;
}

std::string TStore::ReadWhoSaidNo(int64_t &last) {
  const std::lock_guard lock(databaseMutex_);
  JudgeOwnUnsubscriptions(*database_, Judgement::Waits);
  return ReadSaidNo(*database_, last);
}

void TStore::TakeWhoSaidNo(std::span<const TSaidNo> people) {
  const std::lock_guard lock(databaseMutex_);
  TTransaction transaction(*database_);
  for (const auto &[recipient, campaign, time] : people) NoteSaidNo(*database_, campaign, recipient, time);
  transaction.Commit();
}

std::string TStore::Identity() const { return KeyedDigest(ownKey_, "service"); }

TLife TStore::Life() {
  const std::lock_guard lock(databaseMutex_);
  return LifeOf(*database_);
}

void TStore::RiseAbove(const std::string &other) {
  const std::lock_guard lock(databaseMutex_);
  ::RiseAbove(*database_, other);
}

bool TStore::BeginsAnewAfter(int64_t number) {
  const std::lock_guard lock(databaseMutex_);
  const bool isKnown = HasGiven(*database_, number);
  if (!isKnown) BeginNewLife(*database_, std::time(nullptr));
  return !isKnown;
}

void TStore::NoteListener(const TListener &listener) {
  const std::lock_guard lock(databaseMutex_);
  ::NoteListener(*database_, listener, std::time(nullptr));
}

void TStore::EndHold(const std::string &mark, const std::vector<std::string> &sessions, const TListener &listener) {
  const std::lock_guard lock(databaseMutex_);
  ::EndHold(*database_, mark, sessions, listener);
}

bool TStore::DeleteDelivery(std::string_view campaign) {
  const std::lock_guard lock(databaseMutex_);
  TTransaction transaction(*database_);
  TStatement delivery = database_->Prepare("SELECT campaign, lastHit FROM deliveries WHERE campaign = ?");
  if (!delivery.Run(NumberOf(campaign))) return false;
  const int64_t number = delivery.Number(0), last = delivery.Number(1);
  delivery.Reset();
  JudgeOwnUnsubscriptions(*database_, Judgement::Final);
  // Hits that came after the delivery was prepared lie above last and stay. Copy and deletion
  // share a transaction, so a crash between them loses nothing.
  database_
      ->Prepare("INSERT OR IGNORE INTO fetchedHits SELECT * FROM hits WHERE campaign = ?1 AND hit <= ?2 AND "
                "(SELECT created FROM campaigns WHERE number = ?1) > ?3")
      .Run(number, last, std::time(nullptr) - reportsCount);
  database_->Prepare("DELETE FROM hits WHERE campaign = ? AND hit <= ?").Run(number, last);
  database_->Prepare("DELETE FROM deliveries WHERE campaign = ?").Run(number);
  transaction.Commit();
  return true;
}

std::string TStore::ReadBounces(std::string_view session, bool times) {
  const std::lock_guard lock(databaseMutex_);
  // Adds the later of creation and start as a third field, or 0 when there is no such session.
  const std::string time =
      times ? " || char(9) || ifnull((SELECT max(created, start) FROM sessions WHERE id = session), 0)" : "";
  TStatement rows = database_->Prepare("SELECT address || char(9) || cause" + time + " FROM bounces WHERE session = ?");
  std::string lines;
  for (bool more = rows.Run(session); more; more = rows.Next()) lines.append(rows.Text(0)).append("\r\n");
  return lines;
}

// last moves with each row, and the caller goes on from it: 250,000 complaints take three calls.
std::string TStore::ReadComplaints(int64_t &last) {
  const std::lock_guard lock(databaseMutex_);
  // The rest is for the next question.
  TStatement rows = database_->Prepare("SELECT number, address || char(9) || session || char(9) || day || char(9) || "
                                       "type FROM complaints WHERE number > ? ORDER BY number LIMIT 100000");
  std::string lines;
  for (bool more = rows.Run(last); more; more = rows.Next()) {
    last = rows.Number(0);
    lines.append(rows.Text(1)).append("\r\n");
  }
  return lines;
}

void TStore::SaveStatistics(std::string_view campaign, std::string_view figures) {
  const std::lock_guard lock(databaseMutex_);
  database_->Prepare("INSERT INTO statistics VALUES(?, ?, ?)").Run(NumberOf(campaign), std::time(nullptr), figures);
}

// Replaces what is stored even when that is larger, unlike TakeRecord. With a message the record
// is also entered in sentMessages, where RecordsOfMessage finds it.
void TStore::SaveRecord(std::string_view id, const TRecordSeen &record, std::string_view message) {
  const std::lock_guard lock(databaseMutex_);
  database_->Prepare("INSERT OR REPLACE INTO records VALUES(?, ?, ?, ?)")
      .Run(id, record.Size, record.People, record.Time);
  if (message.empty()) return;
  database_->Prepare("INSERT OR REPLACE INTO sentMessages VALUES(?, ?, ?, ?, ?)")
      .Run(message, id, record.Size, record.People, record.Time);
}

void TStore::TakeRecord(std::string_view id, const TRecordSeen &record, std::string_view message) {
  const std::lock_guard lock(databaseMutex_);
  // In an upsert, excluded is the new row and the plain name the stored one: with 500 stored, a
  // size of 400 changes nothing, while 700 replaces size, people and time together.
  const auto update = [](const char *insert) {
    return std::string(insert) + " ON CONFLICT DO UPDATE SET size = excluded.size, people = excluded.people, "
                                 "time = excluded.time WHERE excluded.size > size";
  };
  database_->Prepare(update("INSERT INTO records VALUES(?, ?, ?, ?)")).Run(id, record.Size, record.People, record.Time);
  if (message.empty()) return;
  database_->Prepare(update("INSERT INTO sentMessages VALUES(?, ?, ?, ?, ?)"))
      .Run(message, id, record.Size, record.People, record.Time);
}

TStore::TRecordSeen TStore::FindRecord(std::string_view id) {
  const std::lock_guard lock(databaseMutex_);
  TStatement found = database_->Prepare("SELECT size, people, time FROM records WHERE id = ?");
  if (!found.Run(id)) return {};
  return {found.Number(0), found.Number(1), found.Number(2)};
}

std::vector<std::pair<std::string, TStore::TRecordSeen>> TStore::RecordsOfMessage(std::string_view message,
                                                                                  std::string_view id) {
  std::vector<std::pair<std::string, TRecordSeen>> records;
  const std::lock_guard lock(databaseMutex_);
  // The comparison gives 1 for the record with this id, so it stands first and can't fall to the
  // limit of 50; the others follow from the newest.
  TStatement found = database_->Prepare("SELECT record, size, people, time FROM sentMessages WHERE message = ? "
                                        "ORDER BY record = ? DESC, time DESC LIMIT 50");
  for (bool more = found.Run(message, id); more; more = found.Next())
    records.emplace_back(found.Text(0), TRecordSeen{found.Number(1), found.Number(2), found.Number(3)});
  return records;
}
