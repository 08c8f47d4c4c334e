#include "crm/ContactImport.h"
#include "base/Errors.h"
#include "campaign/CampaignDocument.h"
#include "campaign/ReachedPeople.h"
#include "crm/CampaignHits.h"
#include "crm/CampaignRows.h"
#include "crm/ContactMemory.h"
#include "crm/Contacts.h"
#include "crm/CrmTexts.h"
#include "crm/GreetingCodes.h"
#include "crm/LaterHits.h"
#include "engine/hashing/HashTab.h"
#include "recipients/SameValues.h"
#include "shared/Ask.h"
#include "shared/Dates.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <functional>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace {

constexpr int mostNamed = 10'000;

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
  /// The list says what was true at `moment`.
  TContactRows(TCRM &crm, const TCustomDataList &list, const TImportChoice &choice, int64_t moment,
               TImportCounts &counts);
  enum class TResult { Skipped, Other, Deleted, Added, Updated, Failed };
  /// `id` is the contact that the row has become.
  TResult Import(const TRow &row, int64_t &id);
  /// The column of the addresses.
  int EmailColumn() const { return columns_[static_cast<size_t>(ContactField::Email)]; }
  const TFormerAddresses &Former() const { return former_; }

private:
  bool HasColumn(ContactField field) const { return columns_[static_cast<size_t>(field)] >= 0; }
  void LearnDates(const TCustomDataList &list);
  void FindShared(const TCustomDataList &list);
  void FindNames(const TCustomDataList &list);
  std::string_view NamePart(ContactField field, std::string_view text) const;
  std::string NameIn(const TRow &row) const;
  bool HasContactCalled(const std::string &name);
  bool IsListed(const std::string &name);
  bool IsOther(const TRow &row, std::string_view address, int64_t contact);
  void Read(ContactField field, std::string_view text);
  void Add(int64_t id);
  void Update(int64_t id, int64_t moment);
  bool UpdateValues(int64_t id, int64_t moment);
  std::string KnownLastName(bool isFirstNew) const;
  bool HaveNoWordInCommon() const;

  TDatabase &database_;
  const TImportChoice &choice_;
  TImportCounts &counts_;
  TDateReader dates_{TDateReader::Years::Past};
  std::array<int, ContactFieldCount> columns_{};
  bool areNamesTogether_ = false; // "Berg, Anna" in one column
  TGreetingSpellings greetings_;
  std::map<std::string, std::string, std::less<>> knownGreetings_; // lists hold the same few again and again
  const int64_t moment_;
  TKnownAddresses known_;
  const TFormerAddresses former_;
  TKnownSince since_;
  int64_t next_;
  TMemberships memberships_;
  std::unordered_map<std::string, std::vector<std::string>> shared_; // addresses of several people, and their names
  const TCustomDataList &list_;
  std::optional<std::unordered_set<std::string>> names_; // of contacts with a whole one, when they are needed
  std::optional<std::vector<size_t>> listed_;            // hashes of the names in the list, sorted
  TStatement add_, read_, update_;
  TCrmContact contact_; // of the row, as the store keeps it
  std::vector<std::string_view> fields_;
  bool hasLineBreaks_; // "|" in the column of the comments
};

/// "SELECT Nom, Prenom ... " or "UPDATE CONTACT SET Nom = ?2, Prenom = ?3 ...": the texts behind the address.
std::string StatementOnValues(bool writes) {
  std::string columns;
  for (size_t i = 2; i < ContactColumns.size(); ++i) {
    if (static_cast<ContactField>(i) == ContactField::Group) continue;
    columns.append(columns.empty() ? "" : ", ").append(ContactColumns[i]);
    if (writes) columns += " = ?" + std::to_string(i);
  }
  return (writes ? "UPDATE CONTACT SET " + columns : "SELECT " + columns + " FROM CONTACT") + " WHERE IDCo = ?1";
}

TContactRows::TContactRows(TCRM &crm, const TCustomDataList &list, const TImportChoice &choice, int64_t moment,
                           TImportCounts &counts)
    : database_(crm.Database()), choice_(choice), counts_(counts), columns_([&] {
        std::array<int, ContactFieldCount> columns{};
        for (size_t i = 0; i < columns.size(); ++i) columns[i] = choice.Mapping.ColumnFor(i);
        return columns;
      }()),
      moment_(moment), known_(database_), former_(database_), since_(database_),
      next_(crm.GetNextIncrementalNumber("CONTACT", "IDCo")), memberships_(database_), list_(list),
      add_(PrepareAddContact(database_)), read_(database_.Prepare(StatementOnValues(false))),
      update_(database_.Prepare(StatementOnValues(true))),
      hasLineBreaks_(columns_.back() >= 0 && list.GetFieldContent(columns_.back()) == ContentKind::Comments) {
  if (EmailColumn() < 0 || EmailColumn() >= list.GetfieldCount()) throw ETovarelle(Loc("qsNoEmailField"));
  memberships_.Require(choice.Groups);
  LearnDates(list);
  FindNames(list);
  FindShared(list);
}

void TContactRows::FindNames(const TCustomDataList &list) {
  const int column = columns_[static_cast<size_t>(ContactField::LastName)];
  if (column < 0 || HasColumn(ContactField::FirstName)) return;
  int filled = 0, together = 0;
  for (const TRow row : list.Rows()) {
    const std::string_view name = TrimView(row.GetField(column));
    filled += !name.empty();
    together += name.find(',') != name.npos;
  }
  areNamesTogether_ = together > 0 && together * 10 >= filled * 9; // a company may be "Berg, Lang & Co."
  if (areNamesTogether_) columns_[static_cast<size_t>(ContactField::FirstName)] = column;
}

std::string_view TContactRows::NamePart(ContactField field, std::string_view text) const {
  if (!areNamesTogether_ || (field != ContactField::FirstName && field != ContactField::LastName)) return text;
  const size_t comma = std::min(text.find(','), text.size());
  return TrimView(field == ContactField::LastName ? text.substr(0, comma)
                                                  : text.substr(std::min(comma + 1, text.size())));
}

std::string TContactRows::NameIn(const TRow &row) const {
  std::string name;
  for (const ContactField field : {ContactField::FirstName, ContactField::LastName})
    if (HasColumn(field)) name.append(" ").append(NamePart(field, row.GetField(columns_[static_cast<size_t>(field)])));
  return FoldText(Trim(name));
}

/// A couple, or a colleague who uses the other's mailbox now.
void TContactRows::FindShared(const TCustomDataList &list) {
  const auto addressOf = [&](const TRow &row) { return LowerText(TrimView(row.GetField(EmailColumn()))); };
  std::vector<size_t> all, several;
  for (const TRow row : list.Rows()) all.push_back(std::hash<std::string>()(addressOf(row)));
  std::ranges::sort(all);
  for (size_t i = 1; i < all.size(); ++i)
    if (all[i] == all[i - 1]) several.push_back(all[i]);
  if (several.empty()) return;
  for (const TRow row : list.Rows()) {
    const std::string address = addressOf(row), name = NameIn(row);
    if (name.empty() || !std::ranges::binary_search(several, std::hash<std::string>()(address))) continue;
    std::vector<std::string> &names = shared_[address];
    if (std::ranges::find(names, name) == names.end()) names.push_back(name);
  }
  std::erase_if(shared_, [](const auto &each) { return each.second.size() < 2; });
}

bool TContactRows::HasContactCalled(const std::string &name) {
  if (!names_) {
    names_.emplace();
    TStatement all = database_.Prepare("SELECT Prenom, Nom FROM CONTACT");
    for (bool more = all.Run(); more; more = all.Next())
      if (!all.Text(0).empty() && !all.Text(1).empty())
        names_->insert(FoldText(Trim(FromCrm(all.Text(0)) + " " + FromCrm(all.Text(1)))));
  }
  return names_->contains(name);
}

bool TContactRows::IsListed(const std::string &name) {
  if (!listed_) {
    listed_.emplace();
    for (const TRow row : list_.Rows()) listed_->push_back(std::hash<std::string>()(NameIn(row)));
    std::ranges::sort(*listed_);
  }
  return std::ranges::binary_search(*listed_, std::hash<std::string>()(name));
}

/// The contact stays who he is, or is the first of them.
bool TContactRows::IsOther(const TRow &row, std::string_view address, int64_t contact) {
  const auto shared = shared_.find(LowerText(address));
  const std::string name = NameIn(row);
  if (name.empty()) return false;
  std::string first, known;
  if (contact >= 0 && read_.Run(contact)) {
    first = FoldText(FromCrm(read_.Text(1)));
    known = Trim(first + " " + FoldText(FromCrm(read_.Text(0))));
    read_.Reset();
  }
  if (shared != shared_.end()) {
    const std::vector<std::string> &names = shared->second;
    return name != (std::ranges::find(names, known) != names.end() ? known : names.front());
  }
  // Somebody reads the mailbox of a contact who stands elsewhere now, or is one of his own.
  const bool isWhole = name.find(' ') != name.npos;
  return !first.empty() && name.find(first) == name.npos && (HasContactCalled(name) || (isWhole && IsListed(known)));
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

void TContactRows::Read(ContactField field, std::string_view text) {
  std::string &value = contact_[field];
  switch (field) {
  case ContactField::Greeting: {
    auto found = knownGreetings_.find(text);
    if (found == knownGreetings_.end())
      found = knownGreetings_.emplace(std::string(text), greetings_.VerifyCivility(text)).first;
    value = found->second;
    if (!value.empty() || TrimView(text).empty()) break;
    if (!counts_.GreetingsNotRead++) counts_.FirstGreetingNotRead = TrimView(text);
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
  const std::string address = CorrectEmail(fields_[static_cast<size_t>(EmailColumn())]);
  if (!EmailValide(address)) return TResult::Skipped;
  contact_[ContactField::Email] = ToCrm(address);
  const auto owner = former_.OwnerOf(address, moment_, known_.Find(contact_[ContactField::Email]));
  if (owner.WasDeleted) return TResult::Deleted;
  if (IsOther(row, address, owner.Contact)) return TResult::Other;
  for (size_t i = 2; i < columns_.size(); ++i)
    if (const auto field = static_cast<ContactField>(i); HasColumn(field))
      Read(field, NamePart(field, fields_[static_cast<size_t>(columns_[i])]));

  const bool isKnown = owner.Contact >= 0;
  id = isKnown ? owner.Contact : next_;
  try {
    isKnown ? Update(id, owner.IsOutdated ? 0 : moment_) : Add(id);
  } catch (const ETovarelle &) {
    if (!database_.InTransaction()) throw; // the disk is full, say: all was taken back
    return TResult::Failed;
  }
  return isKnown ? TResult::Updated : TResult::Added;
}

void TContactRows::Add(int64_t id) {
  BindContact(add_, id, contact_, GroupCode(choice_.Groups));
  add_.Next();
  since_.Set(id, ContactField::Id, moment_);
  if (choice_.Groups.size() > 1) memberships_.WriteSeveral(id, choice_.Groups);
  known_.Add(contact_[ContactField::Email], id);
  ++next_;
}

void TContactRows::Update(int64_t id, int64_t moment) {
  if (UpdateValues(id, moment)) update_.Next();
  if (choice_.Mode == GroupMode::Keep) return;
  const TMembership old = memberships_.Read(id), groups = TMemberships::Combine(old, choice_.Groups, choice_.Mode);
  if (groups != old) memberships_.Write(id, groups);
}

/// It may be a whole name from before a first one was known: "Jürgen Lang" is Lang beside Jürgen.
std::string TContactRows::KnownLastName(bool isFirstNew) const {
  const std::string known(read_.Text(0)), &last = contact_[ContactField::LastName], name = FromCrm(known);
  const std::string first = FromCrm(isFirstNew ? contact_[ContactField::FirstName] : read_.Text(1));
  if (known == last || LastNameIn(name, first, "").empty()) return known; // "Martin Martin"
  const std::string own = ToCrm(LastNameIn(name, first, FromCrm(last)));
  return isFirstNew || own == last ? own : known;
}

/// Of the row's names and those of the contact.
bool TContactRows::HaveNoWordInCommon() const {
  const std::string first = FromCrm(contact_[ContactField::FirstName]),
                    last = FromCrm(contact_[ContactField::LastName]), knownFirst = FromCrm(read_.Text(1)),
                    knownLast = FromCrm(read_.Text(0));
  const auto words = [](const std::string &one, const std::string &other) {
    std::vector<std::string> all;
    for (const std::string_view name : {std::string_view(one), std::string_view(other)})
      for (const std::string_view word : WordsWithoutTitles(name))
        all.push_back(TrimRightChars(LowerText(word), ".")); // "J."
    return all;
  };
  return !HaveWordInCommon(NameWords({first, last}), NameWords({knownFirst, knownLast})) &&
         !MayBeOneName(words(first, last), words(knownFirst, knownLast));
}

/// Binds what the contact has afterwards. An empty value leaves the known one, as does one that can't be read, which is
/// empty here, and one that is older. False when nothing changes.
bool TContactRows::UpdateValues(int64_t id, int64_t moment) {
  if (!read_.Run(id)) return false;
  if (!HasColumn(ContactField::FirstName) && HasColumn(ContactField::LastName)) {
    std::string &name = contact_[ContactField::LastName];
    name = ToCrm(LastNameIn(FromCrm(name), FromCrm(read_.Text(1)), FromCrm(read_.Text(0))));
  }
  const TKnownSince::TMoments since = since_.Read(id);
  const auto isTaken = [&](ContactField field, std::string_view present) {
    const std::string &text = contact_[field];
    const bool isKnown = !present.empty() || since.HasOwn(field), isOlder = isKnown && moment < since.Of(field);
    return HasColumn(field) && !text.empty() && text != present && !isOlder;
  };
  const std::string lastName = KnownLastName(isTaken(ContactField::FirstName, read_.Text(1)));
  // What was noted about whoever had the address until now isn't true of the next one.
  const bool isSuccessor = isTaken(ContactField::LastName, read_.Text(0)) &&
                           isTaken(ContactField::FirstName, read_.Text(1)) && !read_.Text(0).empty() &&
                           !read_.Text(1).empty() && HaveNoWordInCommon();
  update_.Reset();
  update_.Bind(1, id);
  bool hasChanged = lastName != read_.Text(0);
  bool hasLost = false;
  const std::string former = FromCrm(read_.Text(1)) + " " + FromCrm(read_.Text(0));
  int column = 0;
  for (size_t i = 2; i < columns_.size(); ++i) {
    const auto field = static_cast<ContactField>(i);
    if (field == ContactField::Group) continue;
    const std::string_view present = read_.Text(column++);
    const bool changes = isTaken(field, present);
    const std::string_view stays = field == ContactField::LastName ? std::string_view(lastName)
                                   : isSuccessor                   ? std::string_view()
                                                                   : present;
    update_.Bind(static_cast<int>(i), changes ? std::string_view(contact_[i]) : stays);
    const bool isEmptied = isSuccessor && !changes && !present.empty();
    if (changes || isEmptied) since_.Set(id, field, moment);
    hasChanged |= changes || isEmptied;
    hasLost |= isEmptied;
  }
  read_.Reset();
  if (hasLost && counts_.NewOwners++ < mostNamed)
    counts_.NewOwnersNames.push_back(FromCrm(contact_[ContactField::Email]) + " (" + former + ")");
  return hasChanged;
}

/// Who was in the campaign and what they did. What the store knows already stays as it is, so that earlier steps of the history can
/// still be taken back.
class TActivityRows {
public:
  TActivityRows(TDatabase &database, int64_t campaign, TCampaignHits hits)
      : campaign_(campaign), hits_(std::move(hits)), database_(database),
        addPerson_(database.Prepare("INSERT OR IGNORE INTO CAMPAGNEASS(IDCo, IDCa) VALUES(?, ?)")),
        addHit_(database.Prepare("INSERT INTO ACTIVITE(IDCo, IDCa, Date, IDLi) VALUES(?, ?, ?, ?)")) {
    TStatement known = database.Prepare("SELECT IDCo, Date, IDLi, rowid FROM ACTIVITE WHERE IDCa = ?");
    for (bool more = known.Run(campaign); more; more = known.Next())
      known_.push_back({{known.Number(0), converttoint(known.Text(1)), known.Number(2)}, known.Number(3)});
    std::ranges::sort(known_, {}, &TKnownHit::What);
  }

  void Import(int64_t contact, const std::string &key) {
    if (!done_.emplace(key, contact).second) return; // in two rows of the list
    addPerson_.Run(contact, campaign_);
    reached_.insert(contact);
    for (const auto &hit : hits_.Of(key)) Add(contact, hit);
  }

  /// What these people did when they had other addresses, in an earlier list of the campaign.
  void ImportFormer(const TFormerAddresses &former) {
    if (former.IsEmpty()) return;
    former.Each([&](const std::string &key, int64_t contact) {
      if (reached_.contains(contact)) Import(contact, key);
    });
  }

  /// Of people whom the list doesn't name so: they have left it since, or got the message at another address, as the store or
  /// the campaign (`moved`) knows. Where it is nobody's, what they did counts for the campaign all the same.
  void ImportRest(const TDataList &list, const TMovedPeople &moved) {
    std::set<TRecipientKey> done, rest;
    for (const auto &[key, contact] : done_)
      if (const auto person = TRecipientKey::From(key)) done.insert(*person);
    for (const auto &hit : hits_.All())
      if (!done.contains(hit.Recipient)) rest.insert(hit.Recipient);
    const auto take = [&](int64_t contact, const std::string &key) {
      if (const auto person = TRecipientKey::From(key); person && rest.erase(*person)) Import(contact, key);
    };
    if (!rest.empty()) {
      TStatement contacts = database_.Prepare("SELECT IDCo, Email FROM CONTACT");
      for (bool more = contacts.Run(); more; more = contacts.Next())
        take(contacts.Number(0), KeyOfAddress(contacts.Text(1), list));
      TFormerAddresses(database_).Each([&](const std::string &key, int64_t contact) { take(contact, key); });
      for (const auto &[former, address] : moved)
        if (const auto contact = done_.find(KeyOfAddress(address, list)); contact != done_.end())
          take(contact->second, former);
    }
    reached_.insert(TCRM::Nobody);
    for (const auto &hit : hits_.All())
      if (rest.contains(hit.Recipient)) Add(TCRM::Nobody, hit);
  }

  /// After a stop, people who weren't reached keep what they have.
  void DropOld() {
    TStatement drop = database_.Prepare("DELETE FROM ACTIVITE WHERE rowid = ?");
    for (const TKnownHit &hit : known_)
      if (!hit.Stays && reached_.contains(hit.What[0])) drop.Run(hit.Row);
  }

private:
  struct TKnownHit {
    std::array<int64_t, 3> What; // contact, stamp and link
    int64_t Row;
    bool Stays = false;
  };
  void Add(int64_t contact, const TCampaignHits::TPersonHit &hit) {
    const std::string &stamp = hits_.Stamp(hit);
    const std::array<int64_t, 3> what{contact, converttoint(stamp), hit.Link};
    for (TKnownHit &known : std::ranges::equal_range(known_, what, {}, &TKnownHit::What))
      if (!std::exchange(known.Stays, true)) return;
    addHit_.Run(contact, campaign_, stamp, int64_t{hit.Link});
  }
  int64_t campaign_;
  TCampaignHits hits_;
  TDatabase &database_;
  TStatement addPerson_, addHit_;
  std::vector<TKnownHit> known_;                  // in the order of what they are
  std::unordered_map<std::string, int64_t> done_; // contacts by their keys; one may have several
  std::unordered_set<int64_t> reached_;           // and all of them
};

/// The key by which the results name the row's person.
std::string KeyOfRow(const TRow &row, std::string_view address, const TDataList &list, int keyColumn) {
  const std::string_view key = keyColumn < 0 ? std::string_view() : row.GetField(keyColumn);
  return IsKeyOfAddress(key) ? std::string(key) : KeyOfAddress(address, list);
}

/// When the campaign got its people. Older ones don't say so: then they may have them since they were made.
int64_t MomentOf(const TCampaignPreferences &settings) {
  // Nobody knows more than what is true today, whatever the file of somebody else says, or a wrong clock.
  if (!settings.PeopleSince.empty()) return std::min<int64_t>(converttoint(settings.PeopleSince), MomentNow());
  std::array<int, 5> made{};
  std::ranges::transform(DecodeCampaignID(settings.CampaignId), made.begin(),
                         [](const std::string &part) { return static_cast<int>(converttoint(part)); });
  const TDateTime date(made[0], made[1], made[2], made[3], made[4]);
  return date ? std::min<int64_t>(LocalToUTC(date).Milliseconds(), MomentNow()) : 0;
}

std::string FirstValuesOf(const TRow &row) {
  std::string values;
  int count = 0;
  for (int field = 0; field < row.Table().GetfieldCount() && count < 4; ++field)
    if (const std::string_view value = TrimView(row.GetField(field));
        !value.empty() && !row.Table().Fields()[field].IsOwn())
      (values += count++ ? ", " : "").append(value);
  return values;
}

void ImportRows(TCRM &crm, const TDataList &list, const TImportChoice &choice, int64_t moment, TActivityRows *activity,
                TProgress &progress, TImportCounts &counts) {
  TContactRows contacts(crm, list, choice, moment, counts);
  const int keyColumn = list.GetFieldByContent(ContentKind::Md5);
  int done = 0;
  for (const TRow row : list.Rows()) {
    if (!progress.Step(done++, list.GetCount())) {
      counts.Stopped = true;
      break;
    }
    int64_t id = -1;
    switch (contacts.Import(row, id)) {
    case TContactRows::TResult::Skipped:
      if (!row.IsEmpty() && counts.Skipped++ < mostNamed) counts.SkippedNames.push_back(FirstValuesOf(row));
      continue;
    case TContactRows::TResult::Other:
      if (counts.Others++ < mostNamed) counts.OthersNames.push_back(FirstValuesOf(row));
      continue;
    case TContactRows::TResult::Deleted: ++counts.Deleted; continue;
    case TContactRows::TResult::Failed: ++counts.Errors; continue;
    case TContactRows::TResult::Added: ++counts.Added; break;
    case TContactRows::TResult::Updated: ++counts.Updated; break;
    }
    counts.People.insert(id);
    if (activity) activity->Import(id, KeyOfRow(row, TrimView(row.GetField(contacts.EmailColumn())), list, keyColumn));
  }
  if (activity) activity->ImportFormer(contacts.Former());
}

/// Those of the list who are contacts.
void FollowRows(TDatabase &database, const TDataList &list, int64_t moment, TActivityRows &activity) {
  const int email = list.GetFieldByContent(ContentKind::Email), keyColumn = list.GetFieldByContent(ContentKind::Md5);
  const TKnownAddresses known(database);
  const TFormerAddresses former(database);
  if (email < 0) return;
  for (const TRow row : list.Rows()) {
    const std::string address = CorrectEmail(row.GetField(email));
    const int64_t contact = former.OwnerOf(address, moment, known.Find(ToCrm(address))).Contact;
    if (contact >= 0) activity.Import(contact, KeyOfRow(row, TrimView(row.GetField(email)), list, keyColumn));
  }
  activity.ImportFormer(former);
}

/// `importPeople` is false when it was stopped.
bool ImportCampaign(TCRM &crm, const TCampaignDocument &campaign, const TUnsubscribeJudge &judge,
                    const TMovedPeople &moved, const std::function<bool(TActivityRows &activity)> &importPeople) {
  return crm.Change(
      [&] {
        const TResultsState state = TResultsState::Of(campaign.Folder, judge); // they may grow meanwhile
        TCampaignHits hits;
        hits.Load(campaign.Folder, judge, campaign.Preferences.StartSendZone);
        crm.DropHitsByContact();
        const int64_t id = ImportCampaignIntoBase(crm, campaign);
        ImportLinkIntoBase(crm, campaign, id);
        TActivityRows activity(crm.Database(), id, std::move(hits));
        if (importPeople(activity)) {
          activity.ImportRest(campaign.Recipients, moved);
          state.Keep(crm.Database(), id);
        }
        activity.DropOld();
      },
      campaign.Recipients.GetCount());
}

} // namespace

bool ImportList(TCRM &crm, const TDataList &list, const TImportChoice &choice, TProgress &progress,
                TImportCounts &counts) {
  counts = {};
  return crm.Change([&] { ImportRows(crm, list, choice, MomentNow(), nullptr, progress, counts); }, list.GetCount());
}

bool ImportFullCampaignIntoBase(TCRM &crm, const TCampaignDocument &campaign, const TImportChoice &choice,
                                TProgress &progress, TImportCounts &counts, const TUnsubscribeJudge &judge,
                                const TMovedPeople &moved) {
  counts = {};
  return ImportCampaign(crm, campaign, judge, moved, [&](TActivityRows &activity) {
    ImportRows(crm, campaign.Recipients, choice, MomentOf(campaign.Preferences), &activity, progress, counts);
    return !counts.Stopped;
  });
}

bool ImportHits(TCRM &crm, const TCampaignDocument &campaign, const TUnsubscribeJudge &judge,
                const TMovedPeople &moved) {
  return ImportCampaign(crm, campaign, judge, moved, [&](TActivityRows &activity) {
    FollowRows(crm.Database(), campaign.Recipients, MomentOf(campaign.Preferences), activity);
    return true;
  });
}

bool EmailValide(std::string_view address) { return IsEmail(address); }

std::string VerifyBirthDate(std::string_view text, const TDateReader &dates) {
  return FormatDateTime("yyyymmdd'0000'", dates.Read(text));
}
