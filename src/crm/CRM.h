// The contact store of all campaigns, the SQLite file "CRM.db" of the folder TFolders::Crm. This class owns the
// connection and the tables; the classes beside it work on them: groups, contacts, filters, imports.
//
//   CONTACT      a person: id, address (the key), sixteen columns more; see Contact.h
//   GROUPE       groups within groups; ParentID -1 stands at the top
//   CONGROU      the groups of contacts that are in several; these have SeveralGroups in CONTACT.IDGr
//   CAMPAGNE     an imported campaign; one that was sent twice stands here twice
//   CAMPAGNEASS  who is in the list of which campaign, written to or not
//   LIEN         the followed links of a campaign; link -1 is the opening of the message
//   NUMERO       the highest number that a deleted contact, group or campaign had: whatever still names it means nobody else
//   SAVOIR       since when a value is known, and
//   ANCIENNE     who had which address before: see ContactMemory.h
//   RELEVE       how much of a campaign's results stands here: see LaterHits.h
//   ACTIVITE     a row for each opening or click, without an index: imports and deletions go through it once
//
// Texts are Windows-1252 bytes, in UTF-8 only what doesn't fit (CrmTexts.h). Dates are local, "yyyymmddhhnn".
//
// No operation of the store throws: false means that it failed, LastError tells why, and nothing has changed. One thread
// uses it at a time: long work runs behind a window that keeps people away from the rest (shared/Waiting.h).
#pragma once
#include "crm/ContactHistory.h"
#include <exception>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

class TAsk;

class TCRM {
public:
  static constexpr const char *FileName = "CRM.db";
  static constexpr int64_t NoGroup = 7777777, SeveralGroups = -777, ReservedGroup = 8888888;
  static constexpr int64_t Nobody = -1; // has the hits of people who aren't in the store
  static constexpr std::string_view NeverSent = "197707140000";
  /// An address that begins so stands for none: it is never shown, copied or exported.
  static constexpr std::string_view PlaceholderBegin = "¤@";

  explicit TCRM(TAsk &ask) : ask_(ask) {}

  /// Opens the file or makes it, with what an older one lacks.
  bool OpenDatabase(const std::string &path);
  void CloseDatabase() {
    history_ = nullptr;
    database_.reset();
  }
  bool DatabaseOpened() const { return database_ != nullptr; }
  const std::string &LastError() const { return lastError_; }
  /// Tells the person what has failed, and why.
  void TellError(const std::string &key) const;

  /// From now on people can take back what they do. The history may outlive the store.
  bool KeepHistory(TContactHistory &history);
  TContactHistory *History() const { return history_; }

  bool IndexPresentsOnACTIVITE();
  bool DeleteIndexOnACTIVITE();
  /// -1 on failure.
  int64_t GetContactCountInBase();

  // For the classes of this room. These throw ETovarelle.
  TDatabase &Database();
  /// Runs it as one transaction that is taken back when it throws. With more than a few contacts it ends the history,
  /// which would make it slow.
  template <class TWork> bool Change(const TWork &work, int64_t contacts = 1) {
    return Succeeds([&] {
      TTransaction transaction(Database());
      if (history_ && contacts > Few) history_->EndWith(Database());
      work();
      transaction.Commit();
      if (history_ && !Database().InTransaction()) history_->Keep(Database());
    });
  }
  template <class TWork> bool Succeeds(const TWork &work) {
    try {
      work();
      return true;
    } catch (const std::exception &error) {
      lastError_ = error.what();
      return false;
    }
  }
  /// The next number of a column of ids. None is given twice.
  int64_t GetNextIncrementalNumber(const std::string &table, const std::string &column);
  /// Puts ids into the temporary table Chosen(Id), for statements on many rows.
  void Choose(std::span<const int64_t> ids);
  /// The temporary copy of the hits that TCampaignViews makes. Who changes hits drops it.
  bool HasHitsByContact();
  void DropHitsByContact() { Database().Execute("DROP TABLE IF EXISTS temp.HitsByContact"); }
  TAsk &Ask() { return ask_; }
  /// With more contacts than that people wait for work on all of them.
  static constexpr int64_t Few = 20'000;
  /// Work on so many contacts: behind the wait window unless it is done in a moment.
  bool Work(int64_t contacts, const std::function<bool()> &work);

private:
  void CreateMissingTables();
  TAsk &ask_;
  std::unique_ptr<TDatabase> database_;
  TContactHistory *history_ = nullptr;
  std::string lastError_;
};

/// The dates of a campaign and its hits stand there by the clock of its sender, and in the table FUSEAU how far that was from
/// UTC: people in several countries share the store. Without a zone they are by the clock of whoever brought them.
std::string StampHere(std::string_view stamp, std::string_view zone);
/// A stamp as people read it, "14/10/2009 12:30"; empty for what is none.
std::string GetDateCRMFormated(std::string_view stamp, bool withTime);
/// "85" is the latest such year that has begun; any other text stays.
std::string FullYear(const std::string &year);
