#include "crm/ContactImport.h"
#include "base/Errors.h"
#include "campaign/CampaignDocument.h"
#include "campaign/ReachedPeople.h"
#include "crm/CampaignHits.h"
#include "crm/CampaignRows.h"
#include "crm/Contacts.h"
#include "crm/CrmTexts.h"
#include "crm/GreetingCodes.h"
#include "engine/hashing/HashTab.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <unordered_set>

namespace {

/// Addresses of the store with the ids of their contacts, without regard to letter case.
class TKnownAddresses {
public:
  explicit TKnownAddresses(TDatabase &database) {
    TStatement all = database.Prepare("SELECT IDCo, Email FROM CONTACT");
    for (bool more = all.Run(); more; more = all.Next()) Add(all.Text(1), all.Number(0));
  }
  void Add(std::string_view stored, int64_t id) { ids_.Insert(Block(stored), static_cast<uint32_t>(id)); }
  int64_t Find(std::string_view stored) const { // -1 for none
    uint32_t id = 0;
    return ids_.Find(Block(stored), id) < 0 ? -1 : int64_t{id};
  }

private:
  static TBlock Block(std::string_view text) { return TBlock(text.data(), static_cast<int32_t>(text.size())); }
  THashTab ids_{THashTab::LowerKeys};
};

/// The contacts of a list, row by row.
class TContactRows {
public:
  TContactRows(TCRM &crm, const TCustomDataList &list, const TImportChoice &choice, TImportCounts &counts);
  enum class TResult { Skipped, Added, Updated, Failed };
  /// `id` is the contact that the row has become.
  TResult Import(const TRow &row, int64_t &id);
  /// The column of the addresses.
  int EmailColumn() const { return columns_[static_cast<size_t>(ContactField::Email)]; }

private:
  void LearnDates(const TCustomDataList &list);
  void Read(ContactField field, std::string_view text);
  std::string UpdateStatement() const;
  void Add(int64_t id);
  void Update(int64_t id);

  TDatabase &database_;
  const TImportChoice &choice_;
  TImportCounts &counts_;
  TDateReader dates_{TDateReader::Years::Past};
  std::array<int, ContactFieldCount> columns_{};
  TGreetingSpellings greetings_;
  std::map<std::string, std::string, std::less<>> knownGreetings_; // lists hold the same few again and again
  TKnownAddresses known_;
  int64_t next_;
  TMemberships memberships_;
  TStatement add_, update_;
  TCrmContact contact_; // of the row, as the store keeps it
  std::vector<std::string_view> fields_;
  bool hasLineBreaks_; // "|" in the column of the comments
};

TContactRows::TContactRows(TCRM &crm, const TCustomDataList &list, const TImportChoice &choice, TImportCounts &counts)
    : database_(crm.Database()), choice_(choice), counts_(counts), columns_([&] {
        std::array<int, ContactFieldCount> columns{};
        for (size_t i = 0; i < columns.size(); ++i) columns[i] = choice.Mapping.ColumnFor(i);
        return columns;
      }()),
      known_(crm.Database()), next_(crm.GetNextIncrementalNumber("CONTACT", "IDCo")), memberships_(crm.Database()),
      add_(PrepareAddContact(crm.Database())), update_(crm.Database().Prepare(UpdateStatement())),
      hasLineBreaks_(columns_.back() >= 0 && list.GetFieldContent(columns_.back()) == ContentKind::Comments) {
  if (EmailColumn() < 0 || EmailColumn() >= list.GetfieldCount()) throw ETovarelle(Loc("qsCRMImportContactError"));
  LearnDates(list);
}

void TContactRows::LearnDates(const TCustomDataList &list) {
  const int column = columns_[static_cast<size_t>(ContactField::BirthDate)];
  if (column < 0) return;
  for (const TRow row : list.Rows()) {
    const std::string_view text = row.GetField(column);
    dates_.Learn(text);
    if (dates_.NeedsOrder() && counts_.OpenDate.empty()) counts_.OpenDate = TrimView(text);
  }
  counts_.DateOrder = dates_.GetOrder();
}

/// Sets the columns that the list has. An empty value leaves the known one, as does one that can't be read, which is empty
/// here; an address keeps its letter case when another contact is written like the new one.
std::string TContactRows::UpdateStatement() const {
  std::string sql =
      "UPDATE CONTACT SET Email = CASE WHEN EXISTS(SELECT 1 FROM CONTACT WHERE Email = ?2) THEN Email ELSE "
      "?2 END";
  for (size_t i = 2; i < columns_.size(); ++i) {
    const auto field = static_cast<ContactField>(i);
    if (columns_[i] < 0 || field == ContactField::Group) continue;
    const std::string name = ContactColumns[i];
    sql += ", " + name + " = COALESCE(NULLIF(?" + std::to_string(i + 1) + ", ''), " + name + ")";
  }
  return sql + " WHERE IDCo = ?1";
}

void TContactRows::Read(ContactField field, std::string_view text) {
  std::string &value = contact_[field];
  switch (field) {
  case ContactField::Greeting: {
    auto found = knownGreetings_.find(text);
    if (found == knownGreetings_.end())
      found = knownGreetings_.emplace(std::string(text), greetings_.VerifyCivility(text)).first;
    value = found->second;
    break;
  }
  case ContactField::BirthDate:
    value = VerifyBirthDate(text, dates_);
    if (!value.empty() || TrimView(text).empty()) break;
    if (!counts_.DatesNotRead++) counts_.FirstDateNotRead = TrimView(text);
    break;
  case ContactField::Comment: value = ToCrm(hasLineBreaks_ ? Replace(text, "|", "\r\n") : std::string(text)); break;
  default: value = ToCrm(text);
  }
}

TContactRows::TResult TContactRows::Import(const TRow &row, int64_t &id) {
  row.GetFields(fields_);
  const std::string_view address = TrimView(fields_[static_cast<size_t>(EmailColumn())]);
  if (!EmailValide(address)) return TResult::Skipped;
  for (size_t i = 1; i < columns_.size(); ++i)
    if (columns_[i] >= 0) Read(static_cast<ContactField>(i), fields_[static_cast<size_t>(columns_[i])]);
  contact_[ContactField::Email] = ToCrm(address);

  const int64_t known = known_.Find(contact_[ContactField::Email]);
  id = known >= 0 ? known : next_;
  try {
    known >= 0 ? Update(id) : Add(id);
  } catch (const ETovarelle &) {
    if (!database_.InTransaction()) throw; // the disk is full, say: all was taken back
    return TResult::Failed;
  }
  return known >= 0 ? TResult::Updated : TResult::Added;
}

void TContactRows::Add(int64_t id) {
  BindContact(add_, id, contact_, GroupCode(choice_.Groups));
  add_.Next();
  if (choice_.Groups.size() > 1) memberships_.WriteSeveral(id, choice_.Groups);
  known_.Add(contact_[ContactField::Email], id);
  ++next_;
}

void TContactRows::Update(int64_t id) {
  update_.Reset();
  update_.Bind(1, id);
  for (size_t i = 1; i < columns_.size(); ++i)
    if (columns_[i] >= 0 && i != static_cast<size_t>(ContactField::Group))
      update_.Bind(static_cast<int>(i) + 1, contact_[i]);
  update_.Next();
  if (choice_.Mode == GroupMode::Keep) return;
  const TMembership old = memberships_.Read(id), groups = TMemberships::Combine(old, choice_.Groups, choice_.Mode);
  if (groups != old) memberships_.Write(id, groups);
}

/// Who was in the campaign and what they did. Rows of an earlier import go when the new ones have come.
class TActivityRows {
public:
  TActivityRows(TDatabase &database, int64_t campaign, TCampaignHits hits)
      : database_(database), campaign_(campaign), hits_(std::move(hits)), lastHit_(Last("ACTIVITE")),
        lastPerson_(Last("CAMPAGNEASS")),
        addPerson_(database.Prepare("INSERT OR REPLACE INTO CAMPAGNEASS(IDCo, IDCa) VALUES(?, ?)")),
        addHit_(database.Prepare("INSERT INTO ACTIVITE(IDCo, IDCa, Date, IDLi) VALUES(?, ?, ?, ?)")) {}

  void Import(int64_t contact, std::string_view key) {
    if (!done_.insert(contact).second) return; // in two rows of the list
    addPerson_.Run(contact, campaign_);
    for (const auto &hit : hits_.Of(key)) addHit_.Run(contact, campaign_, hits_.LocalStamp(hit), int64_t{hit.Link});
  }

  /// After a stop, people who weren't reached keep what they have.
  void DropOld() {
    database_
        .Prepare("DELETE FROM ACTIVITE WHERE IDCa = ?1 AND rowid <= ?2 AND IDCo IN (SELECT IDCo FROM CAMPAGNEASS WHERE "
                 "IDCa = ?1 AND rowid > ?3)")
        .Run(campaign_, lastHit_, lastPerson_);
  }

private:
  int64_t Last(const std::string &table) {
    TStatement last = database_.Prepare("SELECT COALESCE(MAX(rowid), 0) FROM " + table);
    last.Run();
    return last.Number(0);
  }
  TDatabase &database_;
  int64_t campaign_;
  TCampaignHits hits_;
  int64_t lastHit_, lastPerson_;
  TStatement addPerson_, addHit_;
  std::unordered_set<int64_t> done_;
};

/// The key by which the results name the row's person.
std::string KeyOfRow(const TRow &row, std::string_view address, const TDataList &list, int keyColumn) {
  const std::string_view key = keyColumn < 0 ? std::string_view() : row.GetField(keyColumn);
  return IsKeyOfAddress(key) ? std::string(key) : KeyOfAddress(address, list);
}

void ImportRows(TCRM &crm, const TDataList &list, const TImportChoice &choice, TActivityRows *activity,
                TProgress &progress, TImportCounts &counts) {
  TContactRows contacts(crm, list, choice, counts);
  const int keyColumn = list.GetFieldByContent(ContentKind::Md5);
  int done = 0;
  for (const TRow row : list.Rows()) {
    if (!progress.Step(done++, list.GetCount())) {
      counts.Stopped = true;
      break;
    }
    int64_t id = -1;
    switch (contacts.Import(row, id)) {
    case TContactRows::TResult::Skipped: counts.Skipped += !row.IsEmpty(); continue;
    case TContactRows::TResult::Failed: ++counts.Errors; continue;
    case TContactRows::TResult::Added: ++counts.Added; break;
    case TContactRows::TResult::Updated: ++counts.Updated; break;
    }
    if (activity) activity->Import(id, KeyOfRow(row, TrimView(row.GetField(contacts.EmailColumn())), list, keyColumn));
  }
}

} // namespace

bool ImportList(TCRM &crm, const TDataList &list, const TImportChoice &choice, TProgress &progress,
                TImportCounts &counts) {
  counts = {};
  return crm.Change([&] { ImportRows(crm, list, choice, nullptr, progress, counts); });
}

bool ImportFullCampaignIntoBase(TCRM &crm, const TCampaignDocument &campaign, const TImportChoice &choice,
                                TProgress &progress, TImportCounts &counts) {
  counts = {};
  return crm.Change([&] {
    TCampaignHits hits;
    hits.Load(campaign.Folder);
    crm.DropHitsByContact();
    const int64_t id = ImportCampaignIntoBase(crm, campaign);
    ImportLinkIntoBase(crm, campaign, id);
    TActivityRows activity(crm.Database(), id, std::move(hits));
    ImportRows(crm, campaign.Recipients, choice, &activity, progress, counts);
    activity.DropOld();
  });
}

bool EmailValide(std::string_view address) {
  const size_t at = address.find('@');
  return at != std::string_view::npos && at > 0 && at + 1 < address.size() && address.find('@', at + 1) == address.npos;
}

std::string VerifyBirthDate(std::string_view text, const TDateReader &dates) {
  return FormatDateTime("yyyymmdd'0000'", dates.Read(text));
}
