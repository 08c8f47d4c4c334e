/*
 * Keeps one blacklist, the bounces and the abuses open for editing in step with their files, and
 * makes of them the look-ups that tell who may be written to. Load opens the lists of the pool's
 * folder, DirtyWork saves or abandons changes, and ReadChangedFiles takes in what others wrote.
 * CreateRowlists is the way to a send: it settles open questions, renews and rereads the lists,
 * drops expired bounces, builds the look-ups and asks about refusals in the recipients' own rows.
 * NoteLists watches by timer for entries that vanished from a file. ETovarelle is mostly told on
 * the spot, while EAbort, a question left open, travels up to whoever asked for the send.
 */
#include "deliverability/Blacklists.h"
#include "base/Disks.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/FirstSending.h"
#include "campaign/SaveIt.h"
#include "deliverability/OpenQuestions.h"
#include "deliverability/SeenPeople.h"
#include "deliverability/bounces/Wishes.h"
#include "deliverability/lists/AskedPeople.h"
#include "deliverability/lists/BlockedElsewhere.h"
#include "deliverability/lists/EarlierRows.h"
#include "deliverability/lists/EntrySet.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/ListEntries.h"
#include "deliverability/lists/ListsElsewhere.h"
#include "deliverability/lists/LostEntries.h"
#include "deliverability/lists/MovedPeople.h"
#include "deliverability/lists/RenewedEntries.h"
#include "recipients/SameValues.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/TrackedAddress.h"
#include <QScopedValueRollback>
#include <algorithm>
#include <map>
#include <set>

// Gives the index of the column with the entries, or nullopt when the person closes the question.
// A text in `why` forces the question even where the column would be clear.
std::optional<int> AskEntryColumn(const TDataList &list, ListKind kind, TAsk &ask, const std::string &why) {
  const ContentKind content = kind == ListKind::Domains ? ContentKind::Domain : ContentKind::Email;
  const int named = list.GetFieldByContent(content);
  // Sure only when exactly one field has this content: with two address columns the first one
  // found could be the wrong one.
  const bool isSure =
      named >= 0 && std::ranges::count(list.Fields().begin(), list.Fields().end(), content, &TFieldDef::Content) == 1;
  const std::vector<int> columns = ColumnsWithEntries(list, kind);
  // Lists of domains are taken without a question, and so are lists with fewer than two
  // candidates. When nothing is found, -1 becomes column 0, so callers get an index they can read;
  // a column without entries shows up later as an empty result.
  if (why.empty() && (isSure || kind == ListKind::Domains || columns.size() < 2))
    return named >= 0 ? named : std::max(ColumnWithEntries(list, kind), 0);
  // `why` asks for a choice, but there is nothing to choose from.
  if (columns.empty()) return 0;
  TChoiceQuestion question{.text = why + Loc(kind == ListKind::Domains ? "qsListChooseDomains" : "qsListChooseColumn"),
                           .caption = Loc("qsListImportCaption"),
                           .picture = Picture::Question};
  for (const int column : columns) {
    std::string example;
    for (int row = 0; example.empty() && row < list.GetCount(); ++row) example = list.Get(row).GetField(column);
    question.choices.push_back(list.getFieldCaption(column) + " (" + example + ")");
  }
  const std::optional<int> chosen = ask.AskChoice(question);
  // The answer is a place among the choices, not a column: with candidates 2 and 5, choice 1 means
  // column 5.
  return chosen ? std::optional(columns.at(static_cast<size_t>(*chosen))) : std::nullopt;
}

// Makes a later renewal read the same column as this import: all targets are cleared, and the
// chosen column alone is mapped, to its own source. A column beyond the mapping leaves nothing
// mapped.
void RenewByColumn(TAutoUpdateListInfos &infos, int column) {
  for (TAutoUpdateListMapEntry &entry : infos.Mapping) entry.Targets.clear();
  if (std::cmp_less(column, infos.Mapping.size())) {
    TAutoUpdateListMapEntry &entry = infos.Mapping[static_cast<size_t>(column)];
    entry.Targets = {entry.Source};
  }
}

// A cell may hold several entries, and all are taken, duplicates too. A cell with text that gives
// none goes to Unread, so that the person can be told; an empty cell counts as neither.
TReadEntries EntriesOf(const TDataList &list, int column, ListKind kind) {
  TReadEntries read;
  for (const TRow row : list.Rows()) {
    const std::string_view field = TrimView(row.GetField(column));
    std::vector<std::string> entries = ReadEntries(field, kind);
    if (entries.empty() && !field.empty()) read.Unread.emplace_back(field);
    std::ranges::move(entries, std::back_inserter(read.Entries));
  }
  return read;
}

namespace {

/// "*@x.example (recipients: 51)"
std::vector<std::string> WithRecipients(const std::vector<std::string> &domains, const TEachAddress &recipients) {
  // A set for each domain, since the same address may come from more than one source and has to
  // count once.
  std::map<std::string, TEntrySet> people;
  // Filled beforehand, so that the look-up below finds just the domains in question and nothing is
  // stored for others.
  for (const std::string &domain : domains) people[EmailDomain(domain)];
  recipients([&](std::string_view address) {
    const std::string domain = EmailDomain(address);
    for (const size_t from : {size_t{0}, domain.rfind('.')}) // ".ru" is an entry, too
      if (const auto found = from < domain.size() ? people.find(domain.substr(from)) : people.end();
          found != people.end())
        found->second.Add(address);
  });
  std::vector<std::string> names;
  for (const std::string &domain : domains)
    names.push_back(LocFormat("qsListDomainRecipients", domain, people[EmailDomain(domain)].Count()));
  return names;
}

} // namespace

// Asks before entries that block a whole domain get in with many others. An empty vector means
// that nothing was left out, because there was none, they were known already or the person wants
// them; otherwise it holds what was taken out of `entries`. On nullopt the caller has to stop.
std::optional<std::vector<std::string>> LeaveOutDomains(std::vector<std::string> &entries, const TDataList &list,
                                                        const TEachAddress &recipients, TAsk &ask) {
  std::vector<std::string> domains;
  if (std::ranges::none_of(entries, IsWholeDomain)) return domains;
  // Starts with what the list holds: a domain that is blocked already needs no question, and one
  // that stands twice in `entries` is asked about once.
  TEntrySet settled;
  const int column = LookUpColumn(list, ListKind::Emails);
  for (const TRow row : list.Rows()) settled.Add(row.GetField(column));
  for (const std::string &entry : entries)
    if (IsWholeDomain(entry) && settled.Add(entry)) domains.push_back(entry);
  if (domains.empty()) return domains;
  const std::vector<std::string> names = WithRecipients(domains, recipients);
  const TAct act = AskAct(ask, {.text = LocFormat("qsListWholeDomains", FirstOf(names)),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = {"qsListDomainsLeaveOut", "qsListDomainsBlock"}});
  // They stay in `entries`, so they must not be reported as left out.
  if (act == "qsListDomainsBlock") return std::vector<std::string>();
  // This happens also when the question was closed: after nullopt `entries` is already without the
  // domains and no longer what the caller passed.
  std::erase_if(entries, [&](const std::string &entry) { return std::ranges::find(domains, entry) != domains.end(); });
  return act ? std::optional(domains) : std::nullopt;
}

// Ties the signals and look-ups together; the lists themselves are opened by Load, when they are
// first needed.
TBlacklists::TBlacklists(TSession &session, TRecipients &recipients)
    : Pool(session),
      Texts(Causes, [&session](std::string_view id) { return session.CampaignIds.GetCampaignNameFromCampaignID(id); }),
      session_(session), recipients_(recipients) {
  Bounces.Shown.SetPart(ListPart::Collected);
  connect(&session.Campaign, &TCampaign::Opened, this, [this] {
    for (TList *list : {&Bounces, &Abuses}) list->Shown.SetCampaign(session_.Campaign.Preferences.CampaignId);
    // The answers "write to them now" were given for the campaign that was open before.
    writtenToNow_.clear();
    emit Changed();
    QMetaObject::invokeMethod( // the campaign is still being opened
        this, [this] { ShareWithColleagues(); }, Qt::QueuedConnection);
  });
  connect(&session.Campaign, &TCampaign::DirtyChanged, this, [this](bool isDirty) {
    if (!isDirty) KeepMoved(recipients_.TakeMoved()); // the program may have ended before the next send
  });
  // Load found no blacklist in the folder and left the view empty; the first one that appears is
  // opened here.
  connect(&Pool, &TBlacklistPool::Changed, this, [this] {
    if (awaitsLists_ && !Pool.Items().empty()) OpenFirst();
  });
  connect(&recipients, &TRecipients::PeopleMoved, this, &TBlacklists::KeepMoved);
  connect(&recipients, &TRecipients::PeopleMayRefuse, this, &TBlacklists::KeepWordsBeside);
  connect(&recipients, &TRecipients::PeopleAlike, this, [this](const std::vector<TMovedPerson> &people) {
    TMovedPeople alike;
    for (const auto &[former, address] : people) alike.emplace(KeyOfPerson(former), address);
    try {
      // Noted first, then searched: the people of the new pairs may be blocked under the other
      // address.
      KeepAlike(Pool.Folder(), alike);
      FindBlockedBefore(Pool.Folder(), Pool.Selection());
    } catch (const ETovarelle &error) {
      Tell(error.what(), Picture::Error);
    }
  });
  connect(&recipients, &TRecipients::PeopleAtBoth, this, [this](const std::vector<TMovedPerson> &people) {
    TMovedPeople atBoth;
    for (const auto &[former, address] : people) atBoth.emplace(KeyOfPerson(former), address);
    try {
      KeepAtBoth(Pool.Folder(), atBoth);
    } catch (const EFileError &) { // they are asked about before the send
    }
  });
  connect(&recipients, &TRecipients::PeopleApart, this, [this](const std::vector<TMovedPerson> &people) {
    TMovedPeople apart;
    for (const auto &[former, address] : people) apart.emplace(KeyOfPerson(former), address);
    try {
      ForgetMoved(Pool.Folder(), apart);
    } catch (const ETovarelle &error) {
      Tell(error.what(), Picture::Error);
    }
  });
  // Runs before the rows are replaced, while the corrected addresses can still be matched with the
  // former ones and the fates with the rows.
  connect(&recipients, &TRecipients::BeforeRefresh, this, [this] {
    KeepMoved(recipients_.TakeMoved()); // an older list may have the former addresses
    ShowFates(Entries::Counted);
  });
  constexpr int WatchInterval = 1000; // milliseconds
  connect(&watch_, &QTimer::timeout, this, &TBlacklists::NoteLists);
  // NoteLists runs each second, so it has to return quickly when nothing has changed.
  watch_.start(WatchInterval);
  TAddressLists &marks = recipients.AddressLists;
  // Whoever marks rows holds the returned token. It points to this object but doesn't own it: its
  // deleter merely lets go of the look-ups, so they live exactly as long as the marking does.
  marks.Prepare = [this] {
    const TRowlistsAnswer answer = CreateRowlists(false);
    if (!answer.Error.empty()) Tell(answer.Error, Picture::Error);
    marking_ = answer.Lists;
    return std::shared_ptr<const void>(this, [this](const void *) { marking_.reset(); });
  };
  // The caller learns of a failure by false; the reason has been told by then.
  marks.Block = [this](const std::vector<std::string> &people) {
    try {
      Block(people);
      return true;
    } catch (const ETovarelle &error) {
      Tell(error.what(), Picture::Error);
      return false;
    }
  };
  // These three may be called only while the token from Prepare is held, as they use marking_
  // without a check.
  marks.IsInBlackList = [this](std::string_view address) { return marking_->IsInBlackList(address); };
  marks.IsInBounceList = [this](std::string_view address) { return marking_->IsInBounceList(address); };
  marks.IsInAbusesList = [this](std::string_view address) { return marking_->IsInAbusesList(address); };
}

void TBlacklists::Tell(const std::string &text, int picture) {
  session_.Ask.Ask({.text = text, .caption = Loc("qsDialogCaptionAttention"), .picture = picture});
}

// Opening

bool TBlacklists::OpenList(TList &list, const std::string &path) {
  // Has to come before Open, which replaces the rows that the groups were made of.
  list.Shown.KeepGroups();
  try {
    list.Edited.Open(path);
  } catch (const ETovarelle &error) {
    Tell(error.what(), Picture::Error);
  }
  list.Shown.SetOld();
  emit Changed();
  // An error was told above and isn't thrown on, so callers go by this answer.
  return list.Edited.IsOpen();
}

// May be called as often as one likes: it returns at once when the lists are loaded, the folder is
// the same and no lists have come back. Many methods here call it first for that reason.
void TBlacklists::Load() {
  // Asked before InitPool, which reads the folder again and thereby settles whether the lists were
  // gone.
  const bool areBack = Pool.AreListsBack();
  if (isLoaded_ && !areBack && Pool.Folder() == session_.Folders.Blacklists) return;
  // At the first call there is nothing to save, and the causes are loaded instead. Later, changes
  // are saved without a question while the lists still point to their former files; after InitPool
  // and OpenList they would be lost.
  if (std::exchange(isLoaded_, true)) DirtyWorkAll(Question::None); // the folder was changed in the options
  else ReloadBouncesDef();
  if (areBack || Pool.Folder() != session_.Folders.Blacklists) Pool.InitPool();
  OpenList(Bounces, Pool.Folder() + ListName::Bounces);
  OpenList(Abuses, Pool.Folder() + ListName::Abuses);
  OpenFirst();
}

/// An empty folder has none until the person agrees to begin anew; what was open belongs to the former one.
void TBlacklists::OpenFirst() {
  // The flag brings the pool's Changed signal back here once there is a list. The empty path
  // closes what was open.
  awaitsLists_ = Pool.Items().empty();
  OpenBlacklist(awaitsLists_ ? "" : Pool.Items().front().FileName);
}

void TBlacklists::ReloadBouncesDef() {
  try {
    Causes.LoadBouncesDef(session_.Folders.ApplicationData());
  } catch (const ETovarelle &error) {
    Tell(error.what(), Picture::Error);
  }
  // Also after a failure, so that the rows are shown with whatever causes there are now.
  Refresh(Bounces);
}

// Puts another blacklist in place of the open one, or none for an empty path. Unsaved changes are
// settled first; if they are kept or can't be saved, the old list stays open.
void TBlacklists::OpenBlacklist(const std::string &path) {
  if (path == Blacklist.Edited.Path()) return;
  if (DirtyWork(Blacklist, Question::SaveOrAbandon) >= Outcome::Kept) return;
  // Has to be read before OpenList, which changes the kind. Grouping by domain is given up just
  // when a list of domains follows another kind, since there the entries are domains themselves; a
  // grouping chosen within domain lists stays.
  const bool wasDomains = Blacklist.Edited.Kind() == ListKind::Domains;
  if (path.empty()) CloseBlacklist();
  else if (OpenList(Blacklist, path) && !wasDomains && Blacklist.Edited.Kind() == ListKind::Domains &&
           Blacklist.Shown.Grouped() == GroupedBy::Domain) {
    Blacklist.Shown.GroupBy(GroupedBy::Nothing);
    emit Changed();
  }
}

void TBlacklists::CloseBlacklist() {
  Blacklist.Edited.Close();
  emit Changed();
}

// Throws unsaved changes away. ForgetExpected comes second, because it compares what was typed
// with the rows that are there after reading.
void TBlacklists::Reload(TList &list) {
  // Open gets a copy of the path, since it works on the very object that holds it.
  OpenList(list, std::string(list.Edited.Path()));
  ForgetExpected(list);
}

void TBlacklists::AskToReload(TList &list) {
  const TAct act = AskAct(session_.Ask, {.text = Loc("qsReloadConfirmation"),
                                         .caption = Loc("qsDialogCaptionAttention"),
                                         .acts = {"qsReadAgain"},
                                         .destroys = list.Edited.IsDirty()});
  if (act) Reload(list);
}

// Gives the last row pasted, or an empty row when the person closed a question or decided against
// blocking the domains.
TRow TBlacklists::Paste(TList &list, const TRow &before, const std::string &text) {
  std::vector<std::string> entries = list.Edited.EntriesToPaste(text);
  std::optional leftOut = std::vector<std::string>();
  // The list reads the text by itself, so what the person leaves out is handed to it separately.
  if (entries.size() > 1 && list.Edited.Kind() == ListKind::Emails) // a single one is as good as typed
    leftOut = LeaveOutDomains(entries, list.Edited.Rows, KnownPeople(), session_.Ask);
  if (!leftOut) return {};
  if (list.Edited.Kind() == ListKind::Domains && !MayBlockDomainsOf(ReadEntries(text, ListKind::Emails))) return {};
  const TRow last = list.Edited.Paste(before, text, *leftOut);
  Refresh(list);
  return last;
}

void TBlacklists::Refresh(TList &list) {
  list.Shown.Refresh();
  emit Changed();
}

TAct TBlacklists::AskWhichToDelete(int marked) {
  return AskAct(session_.Ask, {.text = LocFormat("qsDeleteWhichEntries", marked),
                               .caption = Loc("qsDialogCaptionAttention"),
                               .acts = {"qsDeleteMarked", "qsDeleteChosen"},
                               .enterLeaves = true});
}

bool TBlacklists::MayDelete(int entries) {
  // Up to 20 entries go without a question, the 21st brings it up.
  constexpr int few = 20;
  return entries <= few || ConfirmAct(session_.Ask, LocFormat("qsDeleteEntries", entries), "qsdestroy", true);
}

// Changes

TBlacklists::Outcome TBlacklists::DirtyWork(TList &list, Question question) {
  TEditedList &edited = list.Edited;
  if (!edited.IsDirty()) return Outcome::NothingToDo;
  // Asked only for a list with changes, since it may put questions to the person.
  const std::string away = Pool.WhyNoLists();
  // Only when the lists are within reach does a missing file mean that it was deleted; on a share
  // that is away all files are missing. Saving would bring a deleted blacklist back. Bounces and
  // abuses aren't excepted and are written anew.
  if (away.empty() && list.Name == "Blacklist" && !FileExists(edited.Path()))
    return Outcome::NothingToDo; // deleted by another program
  if (question != Question::None) {
    // The text goes by the list's name: "qsSaveBlacklistChangesOrRestore" for the blacklist.
    const TAct act = AskAct(session_.Ask, {.text = Loc("qsSave" + list.Name + "ChangesOrRestore"),
                                           .caption = Loc("qsDialogCaptionAttention"),
                                           .acts = {"qsSave", "qsAbandon"}});
    if (!act) return Outcome::Kept;
    if (act == "qsAbandon") return Reload(list), Outcome::Abandoned;
  }
  try {
    // Thrown so that lists out of reach take the same way as a failed save: the reason is told,
    // and the changes stay in the rows.
    if (!away.empty()) throw ETovarelle(away); // a file that is written there now would be gone when the share is back
    list.Shown.KeepGroups();
    edited.Save();
    // After the save, as only then is an entry that isn't in the rows surely one that the person
    // took back.
    ForgetExpected(list);
  } catch (const ETovarelle &error) {
    Tell(error.what(), Picture::Error);
    return Outcome::Failed;
  }
  Refresh(list);
  return Outcome::Saved;
}

bool TBlacklists::IsDirty() const {
  return Blacklist.Edited.IsDirty() || Bounces.Edited.IsDirty() || Abuses.Edited.IsDirty();
}

bool TBlacklists::DirtyWorkAll(Question question) {
  bool isDone = true;
  // `&=` doesn't stop at the first failure: each list gets its turn, and one that can't be saved
  // doesn't keep the others from it.
  for (TList *list : Lists()) isDone &= DirtyWork(*list, question) < Outcome::Kept;
  return isDone;
}

/// Nobody is asked: somebody who types an address would answer without reading, and lose it.
void TBlacklists::CheckFiles() {
  // A message shown from here lets events through, which may call this again; isAsking_ stops
  // that. A silent disk is left for a later call, as reading from it could hold up the window.
  if (isAsking_ || !isLoaded_ || StateOfDisk(Pool.Folder()) == DiskState::Silent) return;
  const QScopedValueRollback asking(isAsking_, true);
  Load();
  bool isNew = false;
  // `|=` asks each list, and one change is enough to go through them all.
  for (TList *list : Lists()) isNew |= list->Edited.HasChangedOnDisk();
  if (isNew) ReadChangedFiles();
}

// Text files

TBlacklists::ImportMode TBlacklists::AddOrReplaceBLOrNPAI(TList &list) {
  // Where nothing is shown in this part there is nothing to replace, so no question is needed.
  if (!list.Edited.IsOpen() || !list.Shown.HasRowsInPart()) return ImportMode::Complete;
  const bool areDomains = list.Edited.Kind() == ListKind::Domains;
  const TAct act = AskAct(session_.Ask, {.text = Loc("qsReplaceOrAdd" + (areDomains ? "Domain" : list.Name)),
                                         .caption = Loc("qsDialogCaptionAttention"),
                                         .acts = {"qsComplete", "qsReplace"},
                                         .destroys = true});
  if (!act) return ImportMode::Cancel;
  return act == "qsReplace" ? ImportMode::Replace : ImportMode::Complete;
}

/// Whoever has unsubscribed here, or complained, is in no file of a shop.
void TBlacklists::DeleteReplaced(TList &list) const {
  // Empties the shown part before a replacing import, but for people who said no themselves. In a
  // list of addresses these are the ones in TAskedPeople; among the abuses, rows whose source is
  // neither a file nor typing. Other kinds keep nothing.
  const TAskedPeople asked(Pool.Folder());
  const TEditedList::TPart isInPart = list.Shown.IsInPart();
  const int entry = list.Edited.EntryColumn(), source = list.Edited.Columns().Source;
  const auto saysNo = [&](const TRow &row) {
    switch (list.Edited.Kind()) {
    case ListKind::Emails: return asked.Has(row.GetField(entry));
    case ListKind::Abuses:
      return row.GetField(source) != ListSource::File && row.GetField(source) != ListSource::Manual;
    default: return false;
    }
  };
  list.Edited.DeleteAll([&](const TRow &row) { return isInPart(row) && !saysNo(row); });
}

/// Whom this company writes to, as far as it is known here.
TEachAddress TBlacklists::KnownPeople() const {
  // Gives a function, not a list: the addresses are read when it is called, and one may come
  // twice, from the workstation's record and from the open campaign. Whoever counts has to do so
  // by a set.
  return [this](const std::function<void(std::string_view)> &take) {
    AddressesOfWorkstation(session_.Folders.ApplicationData())(take);
    AddressesOf(session_.Campaign.Recipients)(take);
  };
}

/// The lists lie beside each other, and whoever brings addresses of people hardly means everybody at their providers. False when the
/// domains aren't to be blocked.
bool TBlacklists::MayBlockDomainsOf(std::vector<std::string> people) {
  // The list was passed by value, so it can be cut down here. Whole domains were meant as such;
  // when nothing else is left, there is nothing to ask.
  std::erase_if(people, IsWholeDomain);
  if (people.empty()) return true;
  std::vector<std::string> domains;
  TEntrySet known;
  for (const std::string &address : people)
    if (const std::string domain = EmailDomain(address); known.Add(domain)) domains.push_back("*@" + domain);
  const TActQuestion question{.text =
                                  LocFormat("qsListPeopleAsDomains", FirstOf(WithRecipients(domains, KnownPeople()))),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsListBlockPeople", "qsListDomainsBlock"}};
  const TAct act = AskAct(session_.Ask, question);
  // Blocking the domains gives true, closing the question false. Both end here; the rest is for
  // blocking the people alone.
  if (act != "qsListBlockPeople") return act.has_value();
  const std::string list = Pool.Folder() + ListName::DefaultEmails;
  try {
    // The people go to the list of addresses that everybody has. The answer is false all the same,
    // so that the caller doesn't put their domains into its own list as well.
    AddEntries(list, people);
    OpenBlacklist(list); // where they stand now
  } catch (const ETovarelle &error) {
    Tell(error.what(), Picture::Error);
  }
  return false;
}

// Gives the number of entries taken, or -1 when the import was given up. All questions and checks
// come before the first change of the rows, so giving up at any of them leaves the list's entries
// as they were.
int TBlacklists::ImportFrom(TList &list, RecipientSource source) {
  if (!Sources || !list.Edited.IsOpen() || DirtyWork(list, Question::SaveOrAbandon) >= Outcome::Kept) return -1;
  const ImportMode mode = AddOrReplaceBLOrNPAI(list);
  if (mode == ImportMode::Cancel) return -1;
  std::optional<TImportedList> imported = Sources->Read(source, {.Start = textFile_, .TakesHiddenRows = true});
  if (!imported) return -1;
  ReadChangedFiles(); // somebody may have unsubscribed while the person chose
  // Remembered as the place where the next file dialog starts, also for the export.
  if (source == RecipientSource::Text) textFile_ = imported->Source;

  const ListKind kind = list.Edited.Kind();
  const std::optional<int> column = AskEntryColumn(imported->List, kind, session_.Ask);
  if (!column) return -1;
  // Has to happen before SetAutoUpdate below: the stored renewal must follow the column that the
  // person chose.
  RenewByColumn(imported->Refresh, *column);
  TReadEntries read = EntriesOf(imported->List, *column, kind);
  // Only nullopt matters here, since domains that the person leaves out are already gone from
  // read.Entries.
  if (kind == ListKind::Emails && !LeaveOutDomains(read.Entries, list.Edited.Rows, KnownPeople(), session_.Ask))
    return -1;
  // The same column is read a second time as addresses, to find out whether it holds people rather
  // than domains.
  if (kind == ListKind::Domains && !MayBlockDomainsOf(EntriesOf(imported->List, *column, ListKind::Emails).Entries))
    return -1;
  if (read.Entries.empty()) { // a list is never replaced by nothing
    Tell(Loc(kind == ListKind::Domains ? "qsNoDomainsColumn" : "qsNoEmailColumn"), Picture::Error);
    return -1;
  }
  list.Shown.KeepGroups();
  list.Edited.Rows.BeginUpdate();
  // Before the import, or the new entries would be deleted with the old ones.
  if (mode == ImportMode::Replace) DeleteReplaced(list);
  std::vector<std::string> added;
  const int count = list.Edited.Import(read.Entries, &added);
  list.Edited.Rows.EndUpdate();
  if (SqlLists && source == RecipientSource::Sql) {
    // A renewal goes on as this import did: Complete adds to the list, Replace doesn't.
    imported->Refresh.Completion = mode == ImportMode::Complete;
    SqlLists->SetAutoUpdate(list.Edited.Path(), imported->Refresh);
    try {
      // Keeps what this import added, apart from entries that stood there before, under the lock
      // on list changes.
      if (imported->Refresh.IsPresent())
        WhileNoListChanges(Pool.Folder(), [&] { SetRenewedEntries(list.Edited.Path(), added); });
    } catch (const EFileError &) { // all entries stay then
    }
  }
  Refresh(list);
  if (!read.Unread.empty())
    Tell(LocFormat("qsListImportUnread", count, static_cast<int>(read.Unread.size()), FirstOf(read.Unread)),
         Picture::Information);
  return count;
}

void TBlacklists::SqlUpdateNow(TList &list) {
  // The renewal works on the file, so changes in the rows are settled first; the Reload below
  // would drop them.
  if (!IsRenewed(list) || DirtyWork(list, Question::SaveOrAbandon) >= Outcome::Kept) return;
  const int count = SqlLists->SqlImportUpdate(list.Edited.Path(), session_.Ask);
  if (count < 0) return; // it was told why
  Reload(list);
  Tell(LocFormat("qsSQLLaunchUpdateSuccess", NameOfList(list.Edited.Path()), count), Picture::Information);
}

void TBlacklists::SqlUpdateDelete(const TList &list) {
  if (!IsRenewed(list)) return;
  const std::string &path = list.Edited.Path();
  const TActQuestion question{
      .text = LocFormat("qsListStopRenewing", NameOfList(path), SqlLists->AutoUpdateOf(path)->Table),
      .caption = Loc("qsDialogCaptionAttention"),
      .acts = {"qsStopRefreshing"}};
  // Empty infos end the renewal; the entries stay in the list.
  if (AskAct(session_.Ask, question)) SqlLists->SetAutoUpdate(path, {});
}

// A list without sources gives its line as it stands. Otherwise it is the address and the date for
// abuses, or the address, the cause and the date for bounces, parted by tabs and with the texts
// that are shown, not the raw fields.
std::string TBlacklists::LineForExport(const TList &list, const TRow &row) const {
  if (!list.Edited.HasSources()) return row.Getline();
  const TBounceColumns columns = list.Edited.Columns();
  std::string line(row.GetField(columns.Email));
  if (list.Edited.Kind() == ListKind::Abuses)
    return line + '\t' + Texts.CalculateAbusesField(ContentKind::AbuseDate, row.GetField(columns.Date));
  return line + '\t' + Texts.CalculateBounceField(ContentKind::BounceCause, row.GetField(columns.Cause)) + '\t' +
         Texts.CalculateBounceField(ContentKind::BounceDate, row.GetField(columns.Date));
}

void TBlacklists::ExportFile(TList &list, bool markedOnly) {
  const TDataList &rows = list.Edited.Rows;
  if (markedOnly && !rows.GetFlagCount(RowFlag::Marked)) return;
  const std::optional<std::string> path =
      session_.Ask.AskFile({.kinds = "txt,csv,all", .start = textFile_, .save = true});
  if (!path) return;
  textFile_ = *path;
  std::string text;
  // Rows that a filter hides are left out in both cases, even when they are marked.
  for (const TRow row : rows.Rows())
    if (row.GetFlag(markedOnly ? RowFlag::ShownMarked : RowFlag::Shown)) text += LineForExport(list, row) + "\r\n";
  bool lost = false;
  const std::string bytes = EncodeText(text, WindowsCodePage, &lost);
  // When the Windows code page can't hold some character, the text is written unconverted, so that
  // nothing in it is lost.
  SaveIt(*path, lost ? text : bytes, session_.Ask);
}

// Who may be written to

std::vector<std::string> TBlacklists::RenewedInUse() const {
  // Bounces and abuses aren't blacklists that can be ticked, but they count for each send, so they
  // are added to the selection. Without SqlLists the result is empty, and UpdateSQLBlacklists
  // relies on that when it uses SqlLists unchecked.
  std::vector<std::string> renewed, inUse = Pool.Selection();
  inUse.insert(inUse.end(), {Pool.Folder() + ListName::Bounces, Pool.Folder() + ListName::Abuses});
  for (const auto &[name, connection] : SqlLists ? SqlLists->AutoUpdateLists() : std::vector<TSqlLists::TRenewed>())
    if (const std::string path = Pool.Folder() + name;
        std::ranges::any_of(inUse, [&](const std::string &used) { return EqualNoCase(used, path); }))
      renewed.push_back(path);
  return renewed;
}

/// What the person is told when one couldn't be renewed.
std::string TBlacklists::UpdateSQLBlacklists() {
  // First, so that the paths below belong to the folder that is set now.
  Load();
  std::string failed;
  for (const std::string &path : RenewedInUse())
    if (SqlLists->SqlImportUpdate(path, session_.Ask) < 0) failed += "\r\n" + NameOfList(path);
  return failed.empty() ? "" : LocFormat("qsListsNotRenewed", failed);
}

// Takes in what other programs or colleagues wrote. A list without changes is read anew as a
// whole; one with changes is merged, so that the person's unsaved work survives. An error with one
// list is told, and the others still get their turn.
void TBlacklists::ReadChangedFiles() {
  for (TList *list : Lists()) {
    if (!list->Edited.IsOpen() || !list->Edited.IsBehindDisk()) continue;
    if (!list->Edited.IsDirty()) {
      Reload(*list);
      continue;
    }
    try {
      list->Shown.KeepGroups();
      list->Edited.Merge();
    } catch (const ETovarelle &error) {
      Tell(error.what(), Picture::Error);
    }
    Refresh(*list);
  }
}

/// They are taken out of the file and out of the rows on the screen, whose other changes stay as they are.
void TBlacklists::RemoveExpired() {
  if (!Bounces.Edited.IsOpen()) return;
  const TRoutingCauseSettings settings =
      LoadRoutingBouncesConfig(TIni::FromFile(session_.Folders.ApplicationData() + "Options.Ini"), Causes);
  // The same deletion is applied to the rows here and to the file below, so both lose the same
  // kind of entries although either may hold others.
  const auto remove = [&](TDataList &bounces) { return DeleteRoutingBounceExpired(bounces, Causes, settings); };
  // Noted before the deletion, which marks the rows as changed.
  const bool wasDirty = Bounces.Edited.IsDirty();
  if (!remove(Bounces.Edited.Rows)) return;
  try {
    ChangeList(Bounces.Edited.Path(), remove);
    Bounces.Edited.KeepAgainstDisk();
  } catch (const ETovarelle &) { // the look-ups are right all the same; the file is tried again next time
  }
  // Otherwise the person would be asked to save changes that he never made.
  if (!wasDirty) Bounces.Edited.Rows.SetDirty(false);
  Refresh(Bounces);
}

// True when nothing stands in the way: the lists needn't be shared, or they have been. False when
// the person left it open, the lists are out of reach or sharing failed; SettleBeforeSend stops
// then.
bool TBlacklists::ShareWithColleagues() {
  const std::optional<bool> areToBeShared = Pool.AreToBeShared();
  // An empty answer gives false, a clear "no" gives true.
  if (!areToBeShared.value_or(false)) return areToBeShared.has_value();
  if (!Pool.WhyNoLists().empty()) return false;
  // Saved before the pool takes the files to the other folder, so that the changes go along. Load
  // then opens the lists at their new place.
  DirtyWorkAll(Question::None);
  const bool areShared = Pool.ShareWithColleagues();
  Load();
  return areShared;
}

/// The next list may have their addresses without these words.
void TBlacklists::KeepWordsBeside(const std::vector<TWordsBeside> &people) {
  std::map<std::string, std::string> words; // one may stand there twice
  for (const TWordsBeside &person : people) {
    // Several remarks on one person are joined: "no" and "stop" become "no; stop". The key is in
    // lower case, so that spelling doesn't make two people of one.
    std::string &said = words[LowerText(person.Address)];
    said += (said.empty() ? "" : "; ") + person.Words;
  }
  try {
    // Who is blocked already needs no note, as the send leaves him out anyway.
    for (const std::string &address : BlockedAddresses(Pool.Folder(), Pool.Selection()))
      words.erase(LowerText(TrimView(address)));
    TUnsettledPeople noted;
    // One note for each person and each list that a no is entered in.
    for (const std::string &path : ListsForNo(Pool.Folder(), Pool.Selection()))
      for (const auto &[address, said] : words)
        noted.push_back({.Who = address,
                         .List = FileNameOf(path),
                         .Message = session_.Campaign.Folder,
                         .Words = said,
                         .To = LowerText(TrimView(session_.Campaign.Content.HeaderInfos.FromMail))});
    NoteWordsOfList(Pool.Folder(), noted);
  } catch (const ETovarelle &error) {
    Tell(error.what(), Picture::Error);
  }
}

/// Whoever of them has said no didn't say it of one mailbox. But the row may be another person's now, or he wants the messages
/// there.
void TBlacklists::KeepMoved(const std::vector<TRecipients::TMoved> &people) {
  if (people.empty()) return;
  std::map<std::pair<std::string, std::string>, std::string>
      latest; // addresses by both keys: of two words the last holds
  TMovedPeople moved;
  for (const auto &[former, address] : people) {
    const std::string from = KeyOfPerson(former), to = KeyOfPerson(address);
    // A move back cancels the earlier one: after a to b and then b to a, only b to a is left.
    // Without this both would be kept, each contradicting the other.
    latest.erase({to, from});
    latest[{from, to}] = address;
  }
  for (const auto &[keys, address] : latest) moved.emplace(keys.first, address);
  try {
    ::KeepMoved(Pool.Folder(), moved);
    FindBlockedBefore(Pool.Folder(), Pool.Selection());
  } catch (const ETovarelle &error) {
    Tell(error.what(), Picture::Error);
  }
}

/// Who has said no at another address, or seems to, may be among the people of this campaign.
TMovedPeople TBlacklists::MeetPeople(std::vector<TAlikePerson> &alike) {
  // Compares the campaign's people with those who said no, and with those whose open claim is
  // certain, came by mail or was told. Gives who is met at another address; those who only look
  // alike come back through `alike`.
  const std::string path = Pool.Folder() + BesideLists::Seen;
  // A copy, so that the work doesn't depend on rows that are shown in the meantime.
  const TDataList list = session_.Campaign.Recipients;
  TMovedPeople moved;
  ReadLists(static_cast<int64_t>(list.TextBytes()), [&] {
    std::vector<std::string> others = BlockedAddresses(Pool.Folder(), Pool.Selection());
    for (const TUnsettledPerson &person : LoadUnsettled(Pool.Folder()))
      if (person.Claim == TClaim::Certain || IsByMail(person.Claim) || person.Claim == TClaim::Told)
        others.push_back(person.Who);
    // Reading and writing the record of seen addresses happen under one lock: what a colleague
    // adds in between would be overwritten otherwise.
    WhileNoListChanges(Pool.Folder(), [&] {
      TSeenAddresses seen(ReadFileIfExists(path).value_or(""));
      const TMetPeople met = ::MeetPeople(list, others, seen);
      for (const auto &[former, address] : met.Others) moved.emplace(KeyOfPerson(former), address);
      alike = met.Alike;
      // Written only when there is something new, so most other readers of the folder see no
      // needless change.
      if (met.AreNew) WriteFile(path, seen.Text());
    });
  });
  return moved;
}

std::vector<TAlikePerson> TBlacklists::MeetPlanned() {
  std::vector<TAlikePerson> alike;
  // The argument is worked out before the call, and it is MeetPeople that fills `alike` on the
  // way.
  FindBlockedBefore(Pool.Folder(), Pool.Selection(), MeetPeople(alike));
  return alike;
}

void TBlacklists::AskAboutMoved(const std::vector<TRecipients::TMoved> &people) {
  // Has to come first, since the open claims that are looked through below come from what it
  // stores.
  KeepMoved(people);
  std::set<std::string_view> addresses;
  for (const TRecipients::TMoved &person : people) addresses.insert(person.Address);
  const auto isAsked = [&](const TUnsettledPerson &person) {
    return person.Claim == TClaim::Moved && addresses.contains(person.Who);
  };
  // Asks at once only if one of these very people has an open claim about a move; other doubts
  // wait for the send.
  if (!people.empty() && std::ranges::any_of(LoadUnsettled(Pool.Folder()), isAsked)) SettleDoubts(people);
}

bool TBlacklists::AskOpenQuestions(const std::vector<TRecipients::TMoved> &moved, const TMovedPeople &met) {
  const bool isSettled = TOpenQuestions(session_, Pool, moved, met).Settle();
  // The answers are written to the files, so the open lists have to follow.
  ReadChangedFiles(); // also when only some were answered
  return isSettled;
}

/// A list that can't be read is told, and nobody's work stops: the next send asks again.
bool TBlacklists::SettleDoubts(const std::vector<TRecipients::TMoved> &moved) try {
  return AskOpenQuestions(moved, {});
} catch (const ETovarelle &error) {
  Tell(error.what(), Picture::Error);
  return false;
}

std::vector<std::string> TBlacklists::ListsWatchedForLosses() const {
  std::vector<std::string> paths{Pool.Folder() + ListName::Abuses, Pool.Folder() + ListName::Bounces};
  // All blacklists of the pool, ticked or not: an entry may vanish from a list that this campaign
  // doesn't mind.
  for (const TDataItem &item : Pool.Items()) paths.push_back(item.FileName);
  return paths;
}

/// Nobody would miss them after a power cut: the next send asks about whatever a list has lost.
void TBlacklists::NoteEntered(TList &list) {
  // Taking them empties the store, so an entry is noted once. A list without changes has nothing
  // that could be lost with the program.
  std::vector<std::string> entered = list.Edited.TakeEntered();
  if (entered.empty() || !list.Edited.IsDirty()) return;
  try {
    ExpectEntries(list.Edited.Path(), session_.Folders.ApplicationData(), entered);
    // Only after ExpectEntries has succeeded, so that Expected holds nothing that isn't on record.
    std::ranges::move(entered, std::back_inserter(list.Expected));
  } catch (const ETovarelle &) { // the next save tells it
  }
}

/// The list was saved or given up: what it doesn't hold now was taken back by the person.
void TBlacklists::ForgetExpected(TList &list) {
  if (list.Expected.empty()) return;
  noting_.Drop(); // it may have found them missing, and would bring them back
  // The stamps are forgotten too, so that the next turn of the timer looks at the files afresh.
  noted_.clear();
  TEntrySet present;
  for (const TRow row : list.Edited.Rows.Rows()) present.Add(row.GetField(list.Edited.EntryColumn()));
  // What remains isn't in the rows any more. Somebody typed a and b, deleted b and saved: a is
  // dropped here, and b goes to KeepRemoved, so that it doesn't count as lost later.
  std::erase_if(list.Expected, [&](const std::string &entry) { return present.Has(entry); });
  KeepRemoved(list.Edited.Path(), std::exchange(list.Expected, {}));
}

/// As soon as a list has changed: an older file may come back long before the next send.
void TBlacklists::NoteLists() {
  for (TList *list : Lists()) NoteEntered(*list);
  // One job at a time, and none while the folder can't be read: files out of reach would look like
  // lists that lost everything.
  if (noting_.Running() || Pool.Items().empty() || StateOfDisk(Pool.Folder()) != DiskState::There) return;
  std::vector<std::string> paths = ListsWatchedForLosses();
  std::vector<TFileStamp> stamps;
  for (const std::string &path : paths) stamps.push_back(TFileStamp::Of(path));
  // The usual end of a turn: no file has changed since the last look, so nothing is read.
  if (stamps == noted_) return;
  // Stored before the job starts, so that one change leads to one comparison, even if a list
  // couldn't be read.
  noted_ = std::move(stamps);
  using TLost = std::map<std::string, std::vector<std::string>>; // by list
  // The job gets copies of the paths and touches no member; what it finds is handed to OnEnd,
  // which changes the lists.
  noting_ = session_.Jobs.Start<TLost>(
      [paths = std::move(paths), ownData = session_.Folders.ApplicationData()](TJob &, TLost &lost) {
        for (const std::string &path : paths) {
          try {
            lost[path] = LostEntries(path, ownData);
          } catch (const ETovarelle &) { // a send tells it
          }
        }
      },
      {.OnEnd = [this](TLost &lost) {
        for (auto &[path, entries] : lost) BringBack(path, std::move(entries));
      }});
}

/// A person had put them there, maybe whole domains.
void TBlacklists::PutBack(const std::string &path, const std::vector<std::string> &lost) const {
  AddEntries(path, lost);
  // A returned letter is no wish of the person, so entries of the bounces aren't kept among those
  // who asked.
  if (KindOfList(path) != ListKind::Bounces) KeepAsked(Pool.Folder(), lost);
}

/// What is typed here and isn't saved yet wasn't lost.
void TBlacklists::LeaveOutUnsaved(const std::string &path, std::vector<std::string> &lost) const {
  // Entries typed here are on record before they are in the file, so the comparison reports them
  // as lost until the list is saved.
  TEntrySet unsaved;
  for (const TList *list : {&Blacklist, &Bounces, &Abuses})
    if (list->Edited.Path() == path)
      for (const std::string &entry : list->Expected) unsaved.Add(entry);
  std::erase_if(lost, [&](const std::string &entry) { return unsaved.Has(entry); });
}

/// A colleague may send just after the shared folder has come back from a backup. A whole list may have been replaced on purpose:
/// the next send asks about it.
void TBlacklists::BringBack(const std::string &path, std::vector<std::string> lost) {
  constexpr size_t few = 50;
  // Before the count, so that unsaved entries don't push it over the limit: up to 50 lost ones
  // come back silently, 51 wait for a question.
  LeaveOutUnsaved(path, lost);
  if (lost.empty() || lost.size() > few) return;
  try {
    PutBack(path, lost);
    ReadChangedFiles();
  } catch (const ETovarelle &) { // a send tells it
  }
}

/// Asks about people who have vanished from a list. False when the person doesn't say.
bool TBlacklists::SettleLosses() {
  // Unlike BringBack it asks about any number. Lists that were answered stay settled when a later
  // question is closed, as each answer is stored at once.
  const std::string &ownData = session_.Folders.ApplicationData();
  for (const std::string &path : ListsWatchedForLosses()) {
    std::vector<std::string> lost;
    try {
      ReadLists(BytesToCompare(path, ownData), [&] { lost = LostEntries(path, ownData); });
    } catch (const ETovarelle &) { // whoever reads the lists for the send tells it
    }
    LeaveOutUnsaved(path, lost);
    if (lost.empty()) continue;
    const TAct act =
        AskAct(session_.Ask,
               {.text = LocFormat("qsListEntriesLost", NameOfList(path), static_cast<int>(lost.size()), FirstOf(lost)),
                .caption = Loc("qsDialogCaptionAttention"),
                .acts = {"qsUnsubscribeDoubtsBlock", "qsUnsubscribeDoubtsFree"}});
    if (!act) return false;
    // Either way the answer is kept, as entries of the list or as removed on purpose, so the same
    // people aren't asked about at the next send.
    if (act == "qsUnsubscribeDoubtsBlock") PutBack(path, lost);
    else KeepRemoved(path, lost);
  }
  return true;
}

/// What has to be clear before anybody is written to; else why the send can't begin. Throws EAbort when the person leaves a
/// question open.
std::string TBlacklists::SettleBeforeSend(std::vector<TAlikePerson> &alike) {
  // The order counts: without lists nothing else can be judged, sharing may change the folder, and
  // the renewal has to be done in the folder that is used then. An empty result means that the
  // send may go on.
  if (const std::string why = Pool.WhyNoLists(); !why.empty()) return why;
  if (!ShareWithColleagues()) throw EAbort(); // some may have said no to them
  if (const std::string notRenewed = UpdateSQLBlacklists(); !notRenewed.empty()) return notRenewed;
  KeepMoved(recipients_.TakeMoved());
  try {
    // A test letter doesn't go to the campaign's people, so they aren't compared with those who
    // said no.
    const bool isTest = session_.Flags.GetAppFlag(AppFlag::TestSend);
    if (!SettleLosses() || !AskOpenQuestions({}, isTest ? TMovedPeople() : MeetPeople(alike))) throw EAbort();
  } catch (const EAbort &) {
    // An open question isn't a reason to show; it goes up as it is and ends the send.
    throw;
  } catch (const ETovarelle &error) {
    return error.what();
  }
  return "";
}

/// Of a letter in a cell, its sentence.
static std::string WhatSaysNo(const std::string &text) {
  constexpr size_t most = 150;
  if (text.size() <= most) return text;
  const std::vector<std::string> sentences = ParseTokens(text, ".!?\r\n");
  // A sentence that clearly says no is preferred to one that may mean it. If none is found, the
  // beginning of the text is shown.
  auto found = std::ranges::find_if(sentences, NotesNo);
  if (found == sentences.end()) found = std::ranges::find_if(sentences, MayBeNo);
  std::string shown = Trim(found == sentences.end() ? text : *found);
  // Cut at the last blank up to position 150, so that no word is torn. When there is none, rfind
  // gives npos, the size is smaller, and the text stays whole.
  if (shown.size() > most) shown.resize(std::min(shown.rfind(' ', most), shown.size()));
  return "... " + shown + " ...";
}

TRowRefusals TBlacklists::NewRowRefusals(const TDataList &list, const TRowlists &lists) {
  TRowRefusals refusals;
  ReadLists(static_cast<int64_t>(list.TextBytes()), [&] {
    refusals = FindRowRefusals(list, lists, Pool.Folder(), {CellSaysNo, MayBeNo});
  });
  std::erase_if(refusals, [this](const TRowRefusal &refusal) { // a column may have another name by now
    // The search starts at the first entry of this address and goes on to the same words, whatever
    // the column. Whoever was let through with "not on Mondays" isn't asked about again when the
    // column is renamed, but is when the words change.
    auto known = writtenToNow_.lower_bound({refusal.Address});
    while (known != writtenToNow_.end() && known->Address == refusal.Address && known->Value != refusal.Value) ++known;
    return known != writtenToNow_.end() && known->Address == refusal.Address;
  });
  return refusals;
}

/// One remark says no, and the next one that he comes no more on Mondays: each is read, and answered by itself. Gives who is blocked
/// now; throws EAbort when the person doesn't say.
std::vector<std::string> TBlacklists::BlockByRemarks(const TRowRefusals &remarks) {
  std::vector<TRowRefusal> rows(remarks.begin(), remarks.end());
  // Clear refusals come first, and the order within both groups stays. `plain` is the index at
  // which the doubtful ones begin.
  const auto others = std::ranges::stable_partition(rows, NotesNo, &TRowRefusal::Value);
  const size_t plain = rows.size() - others.size();
  TTicksQuestion question{.text = Loc("qsRowRemarks"),
                          .caption = Loc("qsDialogCaptionAttention"),
                          .names = Loc("qsWishesWho"),
                          .texts = Loc("qsWordsColumn"),
                          .act = "qsWishesBlock",
                          .none = "qsWishesBlockNobody",
                          .enterLeaves = true};
  for (const TRowRefusal &row : rows)
    question.rows.push_back({.name = row.Address,
                             .remark = row.Column,
                             .text = WhatSaysNo(row.Value),
                             .ticked = true}); // nobody knows all words for it: who says nothing writes to nobody
  const std::optional<std::vector<bool>> ticks = session_.Ask.AskTicks(question);
  if (!ticks) throw EAbort();
  std::vector<std::string> people;
  TRowRefusals harmless;
  for (size_t i = 0; i < rows.size(); ++i) {
    if (ticks->at(i)) people.push_back(rows[i].Address);
    else writtenToNow_.insert(rows[i]);
    // Only a doubtful remark is kept as harmless for later. With 2 clear ones among 5, an unticked
    // row 1 is let through for now, while an unticked row 3 is remembered in the folder as well.
    if (!ticks->at(i) && i >= plain) harmless.insert(rows[i]);
  }
  KeepOtherColumns(Pool.Folder(), harmless);
  if (!people.empty()) Block(people);
  return people;
}

/// Asks about people whose own row says that they want no newsletter: for all answers at once, and for each column with words, which
/// may be about anything. True when some are blocked now, as if they had unsubscribed; throws EAbort when the person doesn't say.
bool TBlacklists::BlockRowRefusals(const TRowlists &lists) {
  // By column; the key "" gathers the plain answers of all columns and sorts first, so that
  // question is asked before the others.
  std::map<std::string, TRowRefusals> questions;
  TRowRefusals remarks;
  for (const TRowRefusal &refusal : NewRowRefusals(session_.Campaign.Recipients, lists)) {
    questions[refusal.IsText ? refusal.Column : ""].insert(refusal);
    if (refusal.IsText) remarks.insert(refusal);
  }
  TEntrySet blocked, settled;
  // Several remarks of which at least one is doubtful are shown one by one with ticks. Their
  // column questions are dropped, or the same people would be asked about twice.
  if (remarks.size() > 1 && !std::ranges::all_of(remarks, NotesNo, &TRowRefusal::Value)) {
    std::erase_if(questions, [](const auto &question) { return !question.first.empty(); });
    for (const std::string &address : BlockByRemarks(remarks)) blocked.Add(address);
  }
  for (auto &[question, refusals] : questions) {
    std::vector<std::string> names, people;
    TEntrySet known;
    // Goes by the answers to earlier questions: who is to be written to is noted for this refusal
    // too, who is blocked is skipped, and who stands there twice is named once.
    for (const TRowRefusal &refusal : refusals) {
      if (settled.Has(refusal.Address)) writtenToNow_.insert(refusal);
      if (settled.Has(refusal.Address) || blocked.Has(refusal.Address) || !known.Add(refusal.Address)) continue;
      names.push_back(refusal.Address + " (" + refusal.Column + ": " + WhatSaysNo(refusal.Value) + ")");
      people.push_back(refusal.Address);
    }
    if (people.empty()) continue;
    const TAct act =
        AskAct(session_.Ask, {.text = LocFormat("qsRowRefusals", static_cast<int>(names.size()), FirstOf(names)),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsUnsubscribeDoubtsBlock", "qsRowRefusalsSend", "qsRowRefusalsOther"},
                              .enterLeaves = true});
    if (!act) throw EAbort();
    if (act == "qsRowRefusalsOther") {
      // The column is about something else, so this says nothing about its people: they are
      // neither blocked nor settled and may still come up with another column.
      KeepOtherColumns(Pool.Folder(), refusals);
      continue;
    }
    const bool isBlocked = act == "qsUnsubscribeDoubtsBlock";
    for (const std::string &address : people) (isBlocked ? blocked : settled).Add(address);
    if (isBlocked) Block(people);
    else writtenToNow_.insert(refusals.begin(), refusals.end());
  }
  // Tells the caller that its look-ups are outdated.
  return blocked.Count() > 0;
}

/// They have said no to whoever sends the open campaign. Throws ETovarelle.
void TBlacklists::Block(const std::vector<std::string> &people) {
  for (const std::string &path : ListsForNo(Pool.Folder(), Pool.Selection())) AddToBlacklist(path, people);
  // The no is also kept for the sender's company, which takes a valid sender address; without one
  // only the lists get it.
  if (const std::string &sender = session_.Campaign.Content.HeaderInfos.FromMail; IsEmail(Trim(sender)))
    KeepSaidNoTo(Pool.Folder(), PlaceOfCompany(sender), {people.begin(), people.end()});
  // After the writing, so that the open lists show the new entries and a later save doesn't start
  // from older rows.
  ReadChangedFiles();
}

// Callers use what `read` has filled in as soon as this returns, so it must have run to its end by
// then, with the progress window or without.
void TBlacklists::ReadLists(int64_t bytes, const std::function<void()> &read) {
  constexpr int64_t longBytes = 2'000'000; // below that it takes a moment only
  if (bytes < longBytes) read();
  else session_.Ask.RunWithProgress(Loc("qsListsReading"), false, [&](TProgress &) { read(); });
}

TRowlistsAnswer TBlacklists::ReadAllRowlists() {
  const std::vector<std::string> selection =
      WithBlockedElsewhere(Pool.Selection(), session_.Campaign.Folder, session_.Campaign.Content.HeaderInfos.FromMail);
  // The rows count as they are on the screen, unsaved changes included: whoever was just typed in
  // is minded at once.
  std::vector<std::pair<std::string, TDataList>> open; // copies: windows go on showing the lists
  int64_t bytes = 0;
  for (const TList *list : Lists()) {
    open.emplace_back(list->Edited.Path(), list->Edited.Rows);
    bytes += static_cast<int64_t>(list->Edited.Rows.TextBytes());
  }
  for (const std::string &path : selection) bytes += FileSize(path);
  TRowlistsAnswer answer;
  ReadLists(bytes, [&] {
    // Open lists are handed over from the copies, and nullptr leaves the path to be read from its
    // file. The pointers lead into `open`, which must not change until ReadRowlists is done.
    answer = ReadRowlists(Pool.Folder(), selection, [&](const std::string &path) -> const TDataList * {
      const auto found = std::ranges::find_if(open, [&](const auto &list) { return EqualNoCase(list.first, path); });
      return found == open.end() ? nullptr : &found->second;
    });
  });
  return answer;
}

// Builds the look-ups for showing or for a send. Throws EAbort when the person leaves a question
// open before a send; other hindrances come back in Error.
TRowlistsAnswer TBlacklists::CreateRowlists(bool forSend) {
  // Held weakly: as long as somebody still uses the last look-ups they are shared, with their
  // error. A send always reads anew.
  const std::shared_ptr<const TRowlists> lists = rowlists_.Lists.lock();
  if (lists && !forSend) return {lists, rowlists_.Error, rowlists_.Missing};
  std::vector<TAlikePerson> alike;
  std::string failure = forSend ? SettleBeforeSend(alike) : UpdateSQLBlacklists();
  // SettleBeforeSend may have returned before it came to load the lists, so this makes sure of it.
  Load();
  if (HasCopies(Pool.Folder())) Pool.InitPool(); // takes them, and tells
  ReadChangedFiles();
  // Before the look-ups are built, so that an expired bounce no longer keeps anybody from being
  // written to.
  RemoveExpired();
  TRowlistsAnswer answer = ReadAllRowlists();
  const bool isSend = forSend && !session_.Flags.GetAppFlag(AppFlag::TestSend);
  try {
    // Asked last, and only when nothing else hinders the send, since the person's answers would be
    // in vain otherwise. If somebody was blocked, the first look-ups don't know it and are built
    // again.
    if (isSend && failure.empty() && answer.Error.empty() && BlockRowRefusals(*answer.Lists))
      answer = ReadAllRowlists();
  } catch (const EAbort &) {
    throw;
  } catch (const ETovarelle &error) {
    failure = error.what();
  }
  // Both reasons are told, the one from before the reading first.
  if (!failure.empty()) answer.Error = answer.Error.empty() ? failure : failure + "\r\n\r\n" + answer.Error;
  rowlists_ = {answer.Lists, answer.Error, answer.Missing};
  answer.Alike = std::move(alike);
  return answer;
}

// True as soon as one complaint came in by itself, neither typed nor taken from a file.
bool TBlacklists::HearsOfComplaints() const {
  const int column = Abuses.Edited.Columns().Source;
  for (const TRow row : Abuses.Edited.Rows.Rows())
    if (const std::string_view source = row.GetField(column);
        source != ListSource::Manual && source != ListSource::File)
      return true;
  return false;
}

void TBlacklists::ShowFates(Entries entered) {
  const TCampaign &campaign = session_.Campaign;
  if (!campaign.SentCount()) return;
  Load();
  ReadChangedFiles();
  const TFound returned = FindOfCampaign(Bounces, true, entered), complained = FindOfCampaign(Abuses, false);
  // The order decides: a complaint outweighs a bounce, and Former is tested before All because its
  // keys are in All too. Whoever is in neither list but got the letter becomes Sent again, even if
  // he was shown as bounced before.
  recipients_.ShowFates([&](std::string_view key, SentState known) {
    if (complained.All.contains(key)) return SentState::Abuse;
    if (returned.Former.contains(key)) // off the list since; he may have got the next one
      return known == SentState::Bounced || campaign.HasOneLetter(key) ? SentState::NotSent : known;
    if (returned.All.contains(key)) return SentState::Bounced;
    return known != SentState::Sent && campaign.GotLetter(key) ? SentState::Sent : known;
  });
}

// Finds the addresses of a list that belong to the open campaign: by the campaign or letter that
// the source names, by the letter that a returned message quotes, or, with `byDate`, by the date
// alone.
TBlacklists::TFound TBlacklists::FindOfCampaign(const TList &list, bool byDate, Entries entered) const {
  constexpr int Soon = 14; // days: people don't look into the mailbox each day
  const TCampaign &campaign = session_.Campaign;
  const std::vector<std::string> letter = campaign.Preferences.Letter();
  const auto isLetter = [&](std::string_view id) {
    return std::ranges::any_of(letter,
                               [&](const std::string &known) { return EqualNoCase(StemOfId(known), StemOfId(id)); });
  };
  // A day of leeway, as the clocks and time zones of others may put a date before the sending.
  const TDateTime earliest = IncDay(FirstSending(campaign.Preferences), -1);
  TFound found;
  // Rows of the list come first, then those that were in it earlier. Former depends on this order:
  // it takes only keys that the first pass didn't find.
  bool isListed = true;
  const auto take = [&](std::string_view address, std::string_view from, std::string_view listDate) {
    const TSourceOfRow source(from);
    const bool isPlatform = !source.Name.empty() &&
                            (EqualNoCase(source.Name, campaign.Preferences.CampaignId) || isLetter(source.Name)),
               isQuoted = !source.Message.empty() && isLetter(source.Message);
    // What was typed or imported tells nothing of a letter by itself; it counts only when the
    // caller asks for it.
    const bool isEntry = from == ListSource::Manual || from == ListSource::File,
               isTold = source.IsMail() || (isEntry && entered == Entries::Counted);
    if (!isPlatform && !isQuoted && !(byDate && isTold && source.Message.empty())) return;
    const TDateTime date = ReadListDate(listDate);
    if (!isPlatform && !isQuoted && date < earliest) return; // most of a long list, and a look at the record costs more
    std::string key = KeyOfAddress(address, campaign.Recipients);
    const TDateTime sent = campaign.GotLetter(key);
    // Whoever got no letter of this campaign can't have bounced or complained because of it.
    if (!sent) return;
    // The platform names the campaign, which may have sent other letters before.
    const bool isAfter = date && date >= IncDay(sent, -1);
    // A quoted letter is proof enough. A platform's row needs a date from a day before the letter
    // on, or none at all. By date alone it must also be soon: for a letter of the 10th, the 9th to
    // the 24th count.
    if (!isQuoted && !(isPlatform ? isAfter || !date : isAfter && date <= IncDay(sent, Soon))) return;
    if (isPlatform) found.ByPlatform.insert(key);
    if (!isListed && (isPlatform || isQuoted) && !found.All.contains(key)) found.Former.insert(key);
    found.All.insert(std::move(key));
  };
  const TBounceColumns columns = list.Edited.Columns();
  for (const TRow row : list.Edited.Rows.Rows())
    take(row.GetField(columns.Email), row.GetField(columns.Source), row.GetField(columns.Date));
  isListed = false;
  ForEachEarlierRow(list.Edited.Path(), [&](const TEarlierRow &row) { take(row.Address, row.Source, row.Date); });
  return found;
}
