/*
 * Folds delivered hits into a campaign's stored results, or makes the results anew from the
 * archive of all deliveries. TryMerge loads the campaign, lets TResultsMerge go through its people
 * and write a new results file beside the old one, and collects all changed files in one TFileSet.
 * That set is committed under the folder's lock, and only if nobody has touched the folder since
 * the start; otherwise Merge begins again. People who unsubscribed are stored with the results in
 * a file of their own, from which BlacklistUnsubscribed carries them into the blacklists, so that
 * an interruption between the two loses nobody.
 */
#include "reports/ResultsMerge.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignFiles.h"
#include "campaign/FirstSending.h"
#include "campaign/ForeignFiles.h"
#include "campaign/LateFiles.h"
#include "campaign/Record.h"
#include "campaign/SeenFiles.h"
#include "campaign/StoredText.h"
#include "recipients/ColumnRules.h"
#include "reports/HitsOfPeople.h"
#include "reports/LinkCounters.h"
#include "reports/RecipientMarks.h"
#include "reports/ResultsOfTests.h"
#include "reports/StoredResults.h"
#include "reports/Unsubscribed.h"
#include "shared/Dates.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <fmt/format.h>
#include <map>
#include <span>
#include <unordered_set>

namespace {

// A click at minute 500 is explained by an opening from minute 380 to 510, both included. Without
// one, ConcludeOpenings makes an opening up.
constexpr int32_t OpeningCounts = 120, // minutes before a click
    PicturesComeLate = 10;             // minutes after the click of somebody who shows them afterwards

/// What the sweep over all people changes.
class TResultsMerge {
public:
  // The references are kept, so what they refer to must outlive the sweep.
  TResultsMerge(TDataList &recipients, TLinkCounters &links, const TUnsubscribeClicks &unsubscribing,
                const TFreedPeople &freed, std::string_view stored, const std::string &resultsPath,
                const std::set<TRecipientKey> &keptOut, const std::vector<TRecipientKey> &reached,
                const std::set<TRecipientKey> &testers, int32_t firstSending)
      : firstSending_(firstSending), testers_(testers), marks_(recipients, keptOut, reached), links_(links),
        unsubscribing_(unsubscribing), freed_(freed), stored_(stored), results_(resultsPath) {}

  // Goes through people and stored lines in step. Who has no new hits is passed over; his stored
  // lines are copied unchanged with those before the next person who has some, or by Rest at the
  // end.
  void Merge(std::string_view delivered, TProgress *progress) {
    const THitsOfPeople hits(delivered, marks_);
    results_.Write(std::string(StoredHitsHeader) + "\r\n");
    for (size_t person = 0; person < marks_.Count(); ++person) {
      if (progress && person % 1024 == 0 &&
          !progress->Step(static_cast<int64_t>(person), static_cast<int64_t>(marks_.Count())))
        throw EAbort(); // no file has changed yet
      FetchAhead(hits, person + PeopleAhead);
      if (const auto lines = hits.Of(person); !lines.empty()) TakePerson(person, lines);
    }
    results_.Write(stored_.Rest());
    results_.Commit();
    // Hits of people who aren't in the list change neither results nor counters nor marks; they
    // can only add to Said.
    TakeStrangers(hits.OfStrangers(), unsubscribing_, freed_, Said);
  }

  TMergeCounters Counters;
  TUnsubscribed Said;

private:
  struct TResult {
    THit Hit;
    std::string_view Stored; // its line when it isn't new
  };

  /// Hits and rows of one person stand anywhere in memory: they are on their way while others are worked on.
  static constexpr size_t PeopleAhead = 12;
  void FetchAhead(const THitsOfPeople &hits, size_t person) const {
    if (person >= marks_.Count() || hits.Of(person).empty()) return;
    for (const std::string_view line : hits.Of(person)) {
      // The first and the last byte, because a line may lie across two cache lines. This is only a
      // hint to the processor and changes no result.
      __builtin_prefetch(line.data());
      __builtin_prefetch(line.data() + line.size() - 1);
    }
    marks_.FetchAhead(person);
  }

  // Puts a person's stored and new hits together, concludes openings from all of them, and counts
  // only what is new. Begin and End enclose whatever asks marks_ about the present person.
  void TakePerson(size_t person, std::span<const std::string_view> lines) {
    marks_.Begin(person);
    isTester_ = testers_.contains(marks_.Key(person));
    results_.Write(stored_.Before(marks_.Key(person)));
    person_.clear();
    int concluded = 0; // openings so far
    // Concluded openings are dropped here and only counted, since ConcludeOpenings decides about
    // them anew with the new hits in view. Real hits keep their stored line, which also marks them
    // as already counted.
    for (std::string_view line; const auto hit = stored_.Next(marks_.Key(person), line);)
      if (hit->Virtual) ++concluded;
      else person_.push_back({*hit, line});
    for (const std::string_view line : lines) person_.push_back({*ReadDeliveredHit(line), {}});
    // An opening may come behind the click that it explains, also with a later delivery.
    std::ranges::stable_sort(person_, {},
                             [](const TResult &result) { return std::pair(result.Hit.IsClick(), result.Hit.Minute); });
    ConcludeOpenings();
    // An example: a click was stored with one concluded opening, and now the real one arrives. It
    // takes that place, concluded goes from 1 to 0, and neither the link's counter nor the number
    // of hits grows. A second new opening would be counted. A concluded opening that is merely
    // made again is balanced in the same way.
    int unsubscriptions = 0;
    for (const TResult &result : person_)
      if (!result.Stored.empty()) continue;
      else if (!result.Hit.IsClick() && concluded > 0) --concluded; // it takes the place of that one
      else unsubscriptions += Count(result.Hit);
    if (concluded > 0)
      links_.Add(TTrackedLinks::OpeningId, -concluded); // earlier versions kept them beside the real ones
    // The person is judged only when a new click unsubscribes; older ones were heard when they
    // came. Doubtful ones go into Said but not into the number.
    if (unsubscriptions > 0 && JudgePerson() != Unsubscription::Doubtful) Counters.Unsubscriptions += unsubscriptions;
    marks_.End();
    WritePerson();
  }

  // All clicks are judged together, the stored ones too, each with a flag whether it is new. Needs
  // at least one hit in person_.
  Unsubscription JudgePerson() {
    std::vector<TClick> clicks;
    for (const auto &[hit, stored] : person_)
      if (hit.IsClick()) clicks.push_back({hit.Minute, hit.Link, stored.empty()});
    const std::string address = marks_.Address();
    // Without an address in the list the key of the hit serves, with each space turned into a plus
    // sign: "a b" becomes "a+b".
    const std::string who = address.empty() ? Replace(person_.front().Hit.Key, " ", "+") : address;
    // Before Judge, so that clicks dropped for a freed person have no part in the judgement.
    freed_.DropEarlier(who, clicks);
    const Unsubscription said = unsubscribing_.Judge(clicks);
    Said.Add(who, said);
    return said;
  }

  /// For clicks without one near them. The hits stand in their order, openings first.
  void ConcludeOpenings() {
    const auto firstClick = std::ranges::find_if(person_, &THit::IsClick, &TResult::Hit);
    // The first click's position is also the number of openings. The size is fixed here because
    // the loop appends to person_: concluded openings must not be taken for clicks. Positions are
    // used instead of iterators since appending may move the vector.
    const size_t openings = static_cast<size_t>(firstClick - person_.begin()), seen = person_.size();
    std::optional<int32_t> opened;
    for (size_t click = openings, next = 0; click < seen; ++click) {
      THit hit = person_[click].Hit;
      // Clicks stand in the order of their minutes, so next never has to go back and each opening
      // is looked at once. An empty optional is less than any value, so max also takes the first
      // one.
      for (; next < openings && person_[next].Hit.Minute <= hit.Minute + PicturesComeLate; ++next)
        opened = std::max(opened, std::optional(person_[next].Hit.Minute));
      if (opened && *opened >= hit.Minute - OpeningCounts) continue;
      // A concluded opening explains later clicks as well: clicks at minutes 500, 600 and 640 give
      // openings at 500 and 640, because 600 is within 120 minutes of the first and 640 isn't.
      opened = hit.Minute;
      hit.Link = TTrackedLinks::OpeningId;
      hit.Virtual = true;
      person_.push_back({hit, {}});
    }
  }

  /// True for a click that unsubscribes.
  bool Count(const THit &hit) {
    // The second argument is false for tests: a hit before the first sending, or of a tester, is
    // marked but doesn't show that the campaign has reached the person.
    marks_.Mark(hit.Link, hit.Minute >= firstSending_ && !isTester_);
    links_.Add(hit.Link, 1);
    ++Counters.Hits;
    // Openings end here with false. A click that unsubscribes counts among the hits and for its
    // link, but not among the clicks.
    if (!hit.IsClick()) return ++Counters.Opens, false;
    const bool unsubscribes = unsubscribing_.Unsubscribes(hit.Link);
    if (!unsubscribes) ++Counters.Clicks;
    return unsubscribes;
  }

  // The file is ordered by minute and link, other than the order with openings first that the
  // steps before need; so this comes last. Stored lines are copied as they were, and only new ones
  // are formatted.
  void WritePerson() {
    std::ranges::stable_sort(person_, {},
                             [](const TResult &result) { return std::pair(result.Hit.Minute, result.Hit.Link); });
    text_.clear();
    for (const TResult &result : person_)
      if (result.Stored.empty()) AppendStoredHit(text_, result.Hit);
      else text_ += result.Stored;
    results_.Write(text_);
  }

  const int32_t firstSending_; // minute of the hit; what came before were tests
  const std::set<TRecipientKey> &testers_;
  bool isTester_ = false; // he may have read a test: only the record says whether the campaign has reached him
  TRecipientMarks marks_;
  TLinkCounters &links_;
  const TUnsubscribeClicks &unsubscribing_;
  const TFreedPeople &freed_;
  TStoredResults stored_;
  TSafeFile results_;
  // This and text_ are members only so that their memory is used again from person to person.
  std::vector<TResult> person_;
  std::string text_;
};

/// Without the list all hits would be those of strangers, and be dropped.
void LoadRecipients(TCampaignDocument &campaign, const std::string &folder) {
  if (!FileExists(folder + CampaignFile::Recipients)) throw EFileError(folder + CampaignFile::Recipients, ENOENT);
  campaign.Folder = folder;
  campaign.Content.SetProjectCharset(
      TIni::FromFile(folder + CampaignFile::Header).ReadString("Others", "Charset", "UTF-8"));
  campaign.LoadRecipients();
  TFieldList &columns = campaign.Recipients.Fields();
  // Gives a column its meaning by its caption, but only if no column has that content yet, so
  // there are never two of them.
  const auto recognise = [&](std::string_view caption, ContentKind kind, FieldType type) {
    const int column = columns.FindByCaption(caption);
    if (column < 0 || columns.FindByContent(kind) >= 0) return;
    columns[column].Content = kind;
    columns[column].Type = type;
  };
  recognise(SentCaption, ContentKind::Sent, FieldType::Bool);
  recognise(Md5Caption, ContentKind::Md5, FieldType::Str);
}

/// When the first messages left; INT32_MAX while none has.
int32_t FirstMinute(const TIni &settings) {
  // With a first sending at 10:00 UTC hits count from 9:00 on. INT32_MAX as the answer makes every
  // earlier minute a test.
  constexpr int32_t Difference = 60; // between the clocks of sender and service, at most
  const TDateTime sent =
      FirstSending(settings.ReadString("Others", "StartSendCmp"), settings.ReadString("Others", "StartSendZone"));
  return sent ? static_cast<int32_t>(LocalToUTC(sent).Milliseconds() / 60'000) - Difference : INT32_MAX;
}

/// People who have received the message, whether or not they still stand in the list: the record knows them, and for archives
/// and older campaigns a file.
std::vector<TRecipientKey> PeopleOfLetter(const std::string &folder, const TIni &settings) {
  std::vector<TRecipientKey> people;
  TRecord record(RecordPlacesOf(folder, RecordIdOf(folder)));
  // Copies of the message count as the message itself.
  record.Follow(
      ParseTokens(settings.ReadString("Tracking", "IDCMP") + ";" + settings.ReadString("Tracking", "CopiedIDs"), ";"));
  record.Read(TRecord::Sender::This);
  record.EachOfLetter([&](std::string_view key) {
    if (const auto known = TRecipientKey::From(key)) people.push_back(*known);
  });
  // Each line is a key, perhaps with more behind a tab. Without a tab find gives npos, which min
  // turns into the whole line. Somebody whom both the record and this file know stands twice in
  // the answer.
  const std::string text = ReadFileIfExists(folder + CampaignFile::Reached).value_or("");
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view line = TakeLine(rest);
    const size_t end = std::min(line.find('\t'), line.size());
    if (line.substr(end) == "\t-") continue; // no message ever went there
    if (const auto key = TRecipientKey::From(line.substr(0, end))) people.push_back(*key);
  }
  return people;
}

/// Where the number of a delivered hit begins; npos without one.
size_t NumberIn(std::string_view line) {
  // The last mark counts, and 2 skips the tab and the "#": of "...\t#57" the 57 is left.
  const size_t mark = line.rfind("\t#");
  return mark == line.npos ? mark : mark + 2;
}

/// What is new in the delivery.
std::string TakeNewHits(std::string_view delivered, int64_t &last) {
  // Compared with the number from before the delivery, not with the growing one, because hits may
  // come out of order. With 100 known, the hits 102, 101 and 99 leave 102 and 101, and last
  // becomes 102; a comparison with last would lose 101. Lines without a number are kept.
  const int64_t before = last;
  std::string text;
  text.reserve(delivered.size());
  while (!delivered.empty()) {
    const std::string_view line = TakeLine(delivered);
    if (const size_t number = NumberIn(line); number != line.npos) {
      const int64_t hit = converttoint(line.substr(number));
      if (hit <= before) continue;
      last = std::max(last, hit);
    }
    text.append(line).append("\r\n");
  }
  return text;
}

/// Moves what was delivered into the archive, under the time and a free number.
void PutIntoArchive(TFileSet &files, const std::string &folder, const std::string &delivered) {
  // Names begin with the time, which lets ReadArchive sort them by arrival. The number grows from
  // 0000 until the name is free.
  const std::string start = ResultsFile::Archive + FormatDateTime("yyyymmddhhnn", TDateTime::Now());
  std::string name;
  for (int number = 0; name.empty() || FileExists(folder + name); ++number)
    name = fmt::format("{}-{:04}.txt", start, number);
  // If all hits were known, no file is made, but the delivered one goes all the same.
  if (!delivered.empty()) files.Put(name, delivered);
  files.Remove(ResultsFile::Delivered);
}

/// All files of the archive one after the other, in the order in which they came. Where a tool copies the folder from computer to
/// computer, two may have fetched the same hits: those have the same numbers.
std::string ReadArchive(const std::string &folder) {
  std::vector<std::string> paths = GetFiles(folder + ResultsFile::Archive, "*.txt");
  std::ranges::sort(paths);
  // All files are read before the first line is looked at: known holds views into these strings,
  // which would break if the vector still grew.
  std::vector<std::string> files;
  for (const std::string &path : paths) files.push_back(ReadFile(path));
  std::unordered_set<std::string_view> known;
  std::string text;
  // A line with a number is taken once. Equal lines without a number are all kept, as they can't
  // be told from two real hits in the same minute.
  for (const std::string &file : files)
    for (std::string_view rest = file; !rest.empty();)
      if (const std::string_view line = TakeLine(rest); NumberIn(line) == line.npos || known.insert(line).second)
        text.append(line).append("\r\n");
  return text;
}

/// Results that were given to the campaign, as the service would deliver them.
std::string AsDelivered(std::string_view stored) {
  // Concluded openings are left out, as the sweep concludes them again. Lines that aren't hits
  // fall away, too.
  std::string text;
  while (!stored.empty())
    if (const auto hit = ReadStoredHit(TakeLine(stored)); hit && !hit->Virtual)
      text += fmt::format("{}\t{}\t{}\t{}\r\n", StampOf(*hit), hit->Key, hit->Link, hit->Place);
  return text;
}

// Delivered adds to the present results; Archive starts from emptied columns and counters.
enum class TSource { Delivered, Archive };

/// In the campaign's own file until the blacklists have them.
std::string TextOf(const TUnsubscribed &people) {
  std::string text;
  for (const std::string &who : people.Certain) text += who + "\n";
  for (const std::string &who : people.Doubtful) text += who + "\t?\n";
  return text;
}

// The file is deleted only after the blacklists have its people, so an interruption repeats the
// step instead of losing somebody. A line with a tab is a doubtful one. The lock is held only for
// the comparison and the deletion.
int BlacklistUnsubscribed(const std::string &folder, const TMergePlaces &places) {
  const auto text = ReadFileIfExists(folder + ResultsFile::Unsubscribed);
  if (!text) return 0;
  TUnsubscribed people;
  for (const std::string &line : ParseTokens(*text, "\n")) {
    const size_t end = line.find('\t');
    (end == line.npos ? people.Certain : people.Doubtful).push_back(line.substr(0, end));
  }
  const int added = PutIntoBlacklists(folder, places, people);
  const TFolderLock lock(folder);
  if (ReadFileIfExists(folder + ResultsFile::Unsubscribed) == text) // else another computer has brought more meanwhile
    DeleteFile(folder + ResultsFile::Unsubscribed);
  return added;
}

/// None when somebody else has written there meanwhile, a save or the results that another computer fetched, too.
std::optional<TMergeCounters> TryMerge(const std::string &folder, const TMergePlaces &places, TSource source,
                                       TProgress *progress, const std::string &of) {
  const bool anew = source == TSource::Archive;
  // Before any file is read: the test before the commit can only notice changes made after this
  // moment.
  const TSeenFiles seen = TSeenFiles::In(folder);
  if (!anew && !FileExists(folder + ResultsFile::Delivered)) return TMergeCounters(); // the other one had the same
  const std::string message = TIni::FromFile(folder + CampaignFile::Preferences).ReadString("Tracking", "IDCMP");
  // Hits that were fetched for another message than the present one must not get into its results.
  // Without a given message this isn't asked.
  if (!of.empty() && of != message && FileExists(folder + CampaignFile::Preferences)) {
    DeleteFile(folder + ResultsFile::Delivered); // the service keeps them
    return TMergeCounters();
  }
  int64_t last = LastKnownHit(folder, message).value_or(0);
  const std::string delivered =
      anew ? ReadArchive(folder) : TakeNewHits(ReadFile(folder + ResultsFile::Delivered), last);
  if (anew && TrimView(delivered).empty()) return TMergeCounters();
  TCampaignDocument campaign;
  LoadRecipients(campaign, folder);
  TIni included = TIni::FromFile(folder + CampaignFile::Included);
  TLinkCounters links(included);
  // The archive holds the old hits, too: without emptying both, each would be counted on top of
  // itself.
  if (anew) {
    ClearColumns(campaign.Recipients, ResultKinds);
    links.Clear();
  }
  TFileSet files(folder);
  const std::string beside = files.NewFileBeside(CampaignFile::TrackingResults);
  const TUnsubscribeClicks unsubscribing = UnsubscribeClicksOf(folder, links.Items());
  const TIni settings = TIni::FromFile(folder + CampaignFile::Preferences);
  const TFreedPeople freed(places.Blacklists, UnsubscribeRulesOf(folder));
  const std::set<TRecipientKey> keptOut = KeptOutOfResults(settings, campaign.Recipients);
  const std::vector<TRecipientKey> reached = PeopleOfLetter(folder, settings);
  const std::set<TRecipientKey> testers = TestersOf(settings, campaign.Recipients);
  std::string old;
  TMergeCounters before; // whoever unsubscribed there didn't say it to this sender
  if (!anew) {
    old = ReadFileIfExists(folder + CampaignFile::TrackingResults).value_or("");
  } else if (const auto given = ReadFileIfExists(folder + GivenResults)) {
    constexpr int32_t never = INT32_MAX; // they don't say who has a message from here
    // Given results get a sweep of their own, since their hits show nobody as reached from here.
    // Its output is then the stored text for the second sweep, which overwrites the same file;
    // list and counters carry over from one to the other.
    TResultsMerge first(campaign.Recipients, links, unsubscribing, freed, "", beside, keptOut, reached, testers, never);
    first.Merge(AsDelivered(*given), progress);
    before = first.Counters;
    old = ReadFile(beside);
  }
  std::string ordered;
  // The view points into old or into ordered, so both must outlive the second sweep. Which one it
  // is tells whether the lines had to be put in order; if so, the text as it was is kept in a file
  // of its own.
  const std::string_view stored = OrderedResults(old, ordered);
  if (!anew && !old.empty() && stored.data() == ordered.data()) files.Put(ResultsFile::Disordered, old);
  TResultsMerge merge(campaign.Recipients, links, unsubscribing, freed, stored, beside, keptOut, reached, testers,
                      FirstMinute(settings));
  merge.Merge(delivered, progress);
  // The unsubscriptions of the given results are left out on purpose, see above.
  merge.Counters.Hits += before.Hits;
  merge.Counters.Opens += before.Opens;
  merge.Counters.Clicks += before.Clicks;
  files.PutFile(CampaignFile::TrackingResults, beside);
  // Returning without a commit leaves all files of the campaign as they are.
  if (anew && merge.Counters.Hits == 0) return TMergeCounters(); // the old ones stay
  if (anew) merge.Said.Doubtful.clear();                         // all of it was heard before
  const bool wasSentFromHere = !message.empty() || !settings.ReadString("Tracking", "FormerIDs").empty();
  // A campaign that was never sent from here, or whose results are simulated, may be rebuilt but
  // puts nobody on the blacklists.
  if (anew && (!wasSentFromHere || FileExists(folder + ResultsFile::Simulated))) {
    merge.Said = {};
    merge.Counters.Unsubscriptions = 0;
  }
  links.Save(included);
  files.Put(CampaignFile::Included, included.Text());
  // Without new hits no mark has changed, and the list isn't written. A rebuild has emptied the
  // columns, so it must write them.
  if (merge.Counters.Hits > 0 || anew) PutRecipientList(files, campaign.Recipients);
  NoteChangedFiles(files, folder);
  if (!anew) {
    PutIntoArchive(files, folder, delivered);
    // Message and number stand together, as LastKnownHit accepts the number only for the same
    // message.
    if (last > 0) files.Put(ResultsFile::LastHit, message + "\t" + std::to_string(last) + "\r\n");
    // In the same commit as the results: the service is told to forget hits only once they are
    // stored. It is also written when nothing was new, so that a repeated delivery is deleted as
    // well.
    files.Put(CampaignFile::OwedDeletion, message);
  }
  {
    // The lock covers only the test and the commit, while the long sweep ran without it. The file
    // of the unsubscribed is read again inside, because another computer may have added to it.
    const TFolderLock lock(folder);
    if (seen.AreTouched(folder)) return std::nullopt;
    if (!merge.Said.IsEmpty()) // the blacklists may not have those yet whom another computer has brought
      files.Put(ResultsFile::Unsubscribed,
                ReadFileIfExists(folder + ResultsFile::Unsubscribed).value_or("") + TextOf(merge.Said));
    files.Commit();
  }
  // After the commit and outside the block, because this function takes the lock itself. The
  // number covers everybody waiting in the file, not just the people of this merge.
  merge.Counters.Unsubscribed = BlacklistUnsubscribed(folder, places);
  return merge.Counters;
}

// Three tries go without holding the lock for long. The last one holds it from the beginning, so
// that others can't get in between; TryMerge takes the lock again inside, so it must be possible
// to nest it.
TMergeCounters Merge(const std::string &folder, const TMergePlaces &places, TSource source, TProgress *progress,
                     const std::string &of = "") {
  constexpr int tries = 3;
  for (int i = 0; i < tries; ++i)
    if (const auto counters = TryMerge(folder, places, source, progress, of)) return *counters;
  const TFolderLock lock(folder); // long for who saves there
  return TryMerge(folder, places, source, progress, of).value_or(TMergeCounters());
}

} // namespace

// A number stored for another message isn't used. Without results the answer is 0. With results
// but no fitting number it is none, which TryMerge treats as 0 and PrepareHits as unknown.
std::optional<int64_t> LastKnownHit(const std::string &campaignFolder, const std::string &message) {
  const std::vector<std::string> known =
      StringToList(ReadFileIfExists(campaignFolder + ResultsFile::LastHit).value_or(""), '\t');
  if (known.size() == 2 && known[0] == message) return converttoint(Trim(known[1]));
  return FileExists(campaignFolder + CampaignFile::TrackingResults) ? std::nullopt : std::optional<int64_t>(0);
}

// Makes up a hit for each unsubscription that the service has heard but no known hit shows. True
// if lines were added, so that there is something to merge.
bool DeliverForgotten(const std::string &campaignFolder, std::string_view heard) {
  std::map<TRecipientKey, std::string> missing; // lines as the service delivers them
  const TLinkCounters links(TIni::FromFile(campaignFolder + CampaignFile::Included));
  // The made-up hits need a link to belong to: the first one marked as unsubscribing. Without it
  // nothing can be added.
  const auto link = std::ranges::find(links.Items(), true, &TTrackedLink::Unsubscribe);
  if (heard.empty() || link == links.Items().end()) return false;
  while (!heard.empty()) {
    const std::vector<std::string> fields = StringToList(std::string(TakeLine(heard)), '\t');
    // The first field is divided by 60 to get minutes, so 7200 becomes 120; the last one is the
    // key. A person gets one line, and a later one replaces an earlier one.
    if (const auto key = TRecipientKey::From(fields.back()))
      missing[*key] =
          fmt::format("{}\t{}\t{}\r\n", StampOf({.Minute = static_cast<int32_t>(converttoint(fields[0]) / 60)}),
                      fields.back(), link->LinkId);
  }
  const TUnsubscribeClicks unsubscribing = UnsubscribeClicksOf(campaignFolder, links.Items());
  // Strikes out everybody who already has an unsubscribing hit in the given text, and stops as
  // soon as nobody is left.
  const auto find = [&](const std::string &hits, auto read) {
    for (std::string_view rest = hits; !rest.empty() && !missing.empty();)
      if (const auto hit = read(TakeLine(rest)); hit && unsubscribing.Unsubscribes(hit->Link))
        missing.erase(hit->Recipient);
  };
  const std::string delivered = ReadFileIfExists(campaignFolder + ResultsFile::Delivered).value_or("");
  find(ReadFileIfExists(campaignFolder + CampaignFile::TrackingResults).value_or(""), ReadStoredHit);
  find(delivered, ReadDeliveredHit);
  // The whole archive is read only if results and delivery haven't explained everybody.
  if (!missing.empty()) find(ReadArchive(campaignFolder), ReadDeliveredHit); // they may count nowhere: see above
  std::string lines;
  for (const auto &[key, line] : missing) lines += line;
  // Appended behind what was downloaded. The lines carry no number, so TakeNewHits keeps them.
  if (!lines.empty()) WriteFile(campaignFolder + ResultsFile::Delivered, delivered + lines);
  return !lines.empty();
}

// The second file alone is enough: the results are stored then, but the blacklists still lack the
// people.
bool IsMergeDue(const std::string &campaignFolder) {
  return FileExists(campaignFolder + ResultsFile::Delivered) || FileExists(campaignFolder + ResultsFile::Unsubscribed);
}

void ForgetPendingResults(const std::string &campaignFolder) {
  for (const char *pending : {ResultsFile::Delivered, ResultsFile::Unsubscribed})
    if (FileExists(campaignFolder + pending)) DeleteFile(campaignFolder + pending);
}

TMergeCounters MergeNewResults(const std::string &campaignFolder, const TMergePlaces &places, TProgress *progress,
                               const std::string &message) {
  // Before anything is read, so that a commit that was broken off is dealt with first.
  TFileSet::Recover(campaignFolder);
  // These people come from an earlier run; their number isn't part of the answer.
  BlacklistUnsubscribed(campaignFolder, places);
  if (!FileExists(campaignFolder + ResultsFile::Delivered)) return {};
  return Merge(campaignFolder, places, TSource::Delivered, progress, message);
}

// For when a merge isn't possible: all delivered hits are handled like those of strangers, which
// needs no recipient list. Results and marks don't change, and the delivered file stays for a
// later merge.
void HearUnsubscribed(const std::string &campaignFolder, const TMergePlaces &places) {
  BlacklistUnsubscribed(campaignFolder, places);
  const auto delivered = ReadFileIfExists(campaignFolder + ResultsFile::Delivered); // whose merge has failed
  if (!delivered) return;
  const TLinkCounters links(TIni::FromFile(campaignFolder + CampaignFile::Included));
  std::vector<std::string_view> lines;
  for (std::string_view rest = *delivered; !rest.empty();) lines.push_back(TakeLine(rest));
  TUnsubscribed people;
  TakeStrangers(lines, UnsubscribeClicksOf(campaignFolder, links.Items()),
                TFreedPeople(places.Blacklists, UnsubscribeRulesOf(campaignFolder)), people);
  PutIntoBlacklists(campaignFolder, places, people);
}

void HearOldResults(const std::string &campaignFolder, const TMergePlaces &places) {
  const std::string stored = ReadFileIfExists(campaignFolder + CampaignFile::TrackingResults).value_or(""),
                    given = ReadFileIfExists(campaignFolder + GivenResults).value_or("");
  if (stored.empty() || FileExists(campaignFolder + ResultsFile::Simulated)) return;
  // Whole lines are compared, so a given hit is recognised only where the results have it
  // unchanged. The views point into given.
  std::unordered_set<std::string_view> ofOthers; // who unsubscribed there didn't say it to this sender
  for (std::string_view rest = given; !rest.empty();) ofOthers.insert(TakeLine(rest));
  std::string own;
  for (std::string_view rest = stored; !rest.empty();)
    if (const std::string_view line = TakeLine(rest); !ofOthers.contains(line)) own.append(line).append("\r\n");
  const std::string delivered = AsDelivered(own);
  const TLinkCounters links(TIni::FromFile(campaignFolder + CampaignFile::Included));
  // These views point into delivered, which therefore has a name of its own instead of being
  // passed on directly.
  std::vector<std::string_view> lines;
  for (std::string_view rest = delivered; !rest.empty();) lines.push_back(TakeLine(rest));
  TUnsubscribed people;
  TakeStrangers(lines, UnsubscribeClicksOf(campaignFolder, links.Items()),
                TFreedPeople(places.Blacklists, UnsubscribeRulesOf(campaignFolder)), people);
  people.Doubtful.clear(); // a person was asked about them
  people.Early.clear();
  PutIntoBlacklists(campaignFolder, places, people);
}

// The pending merge must come first, since the second one reads only the archive: hits still
// waiting in the delivered file would be missing from it. The counters returned are those of the
// rebuild.
TMergeCounters RebuildResults(const std::string &campaignFolder, const TMergePlaces &places, TProgress *progress) {
  MergeNewResults(campaignFolder, places, progress); // what is pending goes into the archive
  return Merge(campaignFolder, places, TSource::Archive, progress);
}
