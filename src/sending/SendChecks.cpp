/*
 * Takes a send from the wish to a finished order, or to nothing when a person gives up or
 * something is wrong. Start asks what may change the campaign, then waits for the platform, the
 * tracking service and the rules; CheckAll runs Check, and End hands the result over through
 * onEnd_. The steps share order_, which they fill one after the other: lists before rows, rows
 * before counts, and saving at the end. A step that returns false has told the person why, or was
 * left by him. TakePeople repeats the part about recipients without questions, for an order whose
 * time has come.
 */
#include "sending/SendChecks.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "campaign/CampaignDocument.h"
#include "campaign/DeletedPeople.h"
#include "campaign/ElsewherePeople.h"
#include "campaign/FolderState.h"
#include "campaign/Record.h"
#include "data/RowsWhere.h"
#include "deliverability/lists/EntrySet.h"
#include "deliverability/lists/MovedPeople.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "message/HtmlCharacters.h"
#include "message/MergeFields.h"
#include "message/MsgBuilder.h"
#include "recipients/NotedAddresses.h"
#include "recipients/PastedRows.h"
#include "recipients/RowTexts.h"
#include "routing/SessionPeople.h"
#include "sending/AlikePeople.h"
#include "sending/BothAddresses.h"
#include "sending/Checklist.h"
#include "sending/DeadLinks.h"
#include "sending/DoubtfulPeople.h"
#include "sending/PlannedSend.h"
#include "sending/SendSettings.h"
#include "sending/SentFlags.h"
#include "sending/ServiceRules.h"
#include "sending/SessionHistory.h"
#include "sending/Unaddressed.h"
#include "sending/UnheardPeople.h"
#include "sending/UnsubscribeLine.h"
#include "session/AskUnlessNoMore.h"
#include "session/Senders.h"
#include "session/SharedFiles.h"
#include "session/WebCopyLink.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/OwnNetwork.h"
#include "shared/ServiceSecret.h"
#include "shared/Strings.h"
#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace {

// Up to this number the person may insist: 20 people lead to a question, 21 to a refusal.
// TextVersionQuestion applies it to an estimate, CountPeople to the exact number.
constexpr int MostWithoutTextVersion = 20; // recipients
constexpr size_t MostNames = 200;          // that a question tells: a stranger's page may have any number

/// Where a person finds "{Town}".
SendPlace PlaceOfField(const TMessageSnapshot &message, const std::string &field) {
  const auto isIn = [&field](const std::string &written) {
    // A page may hold the field with entities for its accents, so the decoded text is searched.
    const std::string text = DecodeEntities(written);
    // In "{Name} Name}" the field "Name}" is met at 1, behind a brace, and passed over; the search
    // goes on from 2 and stops at 7. A hit at 0 has no character before it and counts at once.
    size_t at = text.find(field);
    while (at != text.npos && at && text[at - 1] == '{') at = text.find(field, at + 1); // "Name}" of a whole "{Name}"
    return at != text.npos;
  };
  // The places are tried in the order in which a person would see them, and the first hit wins.
  // Texts for some people are what remains when the field is in none of the others.
  for (const auto &line : message.HeaderLines)
    if (isIn(line.second)) return SendPlace::Header;
  if (message.HasHtml && isIn(message.Html)) return SendPlace::Html;
  return isIn(message.Text) ? SendPlace::Text : SendPlace::TextsForSome;
}

std::unordered_set<std::string> AddressesIn(const TDataList &list) {
  const int email = list.GetFieldByContent(ContentKind::Email);
  std::unordered_set<std::string> addresses;
  // Trimmed and in lower case: whoever looks an address up in the set has to bring it into the
  // same form.
  for (const TRow row : list.Rows()) addresses.insert(LowerText(TrimView(row.GetField(email))));
  return addresses;
}

/// Whom the first order would write to; the second has the people of now.
std::vector<std::string> GoneSince(const TSendOrder &planned, const TSendOrder &order, const TReachedPeople &reached) {
  // Both orders are walked by the same rules, so that somebody whom the lists block by now is
  // missing from the second walk and counts as gone. Whoever was reached meanwhile isn't gone, he
  // has the message. With a, b and c planned, b present and c reached, the answer is a.
  std::unordered_set<std::string> present;
  std::vector<std::string> gone;
  TNextDest next;
  for (TRecipientWalk walk(order.People, order.Tests, false, order.Lists); walk.GetNextDest(next);)
    present.insert(LowerText(next.Address));
  for (TRecipientWalk walk(planned.People, planned.Tests, false, planned.Lists); walk.GetNextDest(next);)
    if (!present.contains(LowerText(next.Address)) && !reached.Has(KeyOfAddress(next.Address, order.People)))
      gone.push_back(next.Address);
  return gone;
}

/// Who counted as reached before, and waits now: a colleague has called off another send, say, or answered for them. Nobody has
/// agreed to write to them with this one.
std::vector<std::string> LeaveOutFreed(const TDataList &before, TDataList &people) {
  std::vector<std::string> freed;
  // An address with one reached and one waiting row goes into both sets. It isn't freed then: it
  // was waiting already when the person agreed to the send.
  TEntrySet reached, waiting; // several may share an address
  const int email = people.GetFieldByContent(ContentKind::Email), sent = people.GetFieldByContent(ContentKind::Sent),
            emailBefore = before.GetFieldByContent(ContentKind::Email),
            sentBefore = before.GetFieldByContent(ContentKind::Sent);
  for (const TRow row : before.Rows())
    (IsSent(row, sentBefore) ? reached : waiting).Add(TrimView(row.GetField(emailBefore)));
  // When nobody counted as reached, nobody can have been freed, and the list stays untouched, its
  // flags included.
  if (reached.Count() == 0) return freed;
  // PackToDelete takes out whatever bears the flag, so flags of earlier work must go first.
  people.SetFlagOfAll(RowFlag::ToDelete, false);
  for (const TRow row : people.Rows())
    if (const std::string_view address = TrimView(row.GetField(email));
        !IsSent(row, sent) && reached.Has(address) && !waiting.Has(address)) {
      row.SetFlag(RowFlag::ToDelete, true);
      freed.emplace_back(address);
    }
  if (!freed.empty()) people.Rows().PackToDelete();
  return freed;
}

} // namespace

void TSendChecks::Start(bool isTest, TDateTime scheduled, TSendDialogs &dialogs, TOnEnd onEnd) {
  dialogs_ = &dialogs;
  onEnd_ = std::move(onEnd);
  // The object serves one send after the other, and what the last one has found must not leak into
  // this one. The answers in agreed_ aren't reset: a doubt that the person has agreed to isn't
  // asked about again at the next start.
  order_ = {};
  order_.Numbers.IsTest = isTest;
  order_.Numbers.ScheduledSendDate = scheduled;
  faults_ = {};
  rules_.reset();
  former_.clear();
  beforeCleaning_.reset();
  toMend_.clear();
  showsToMend_ = false;
  deletedNode_ = {};
  if (!TextVersionQuestion() || !WebCopyQuestion() || !ScheduledQuestion()) return End(false);
  if (!RoutingAdvice()) return End(false);
  // Nobody is written to before it is known whom the platform has reached.
  waiting_ = routing_.UploadsInDoubt().empty() ? std::make_shared<int>() : tracking_.Wait();
  // The callback holds the token weakly. Once Cancel has let go of it and it has expired, a late
  // answer of the platform starts no check.
  routing_.ResolveUploads([this, waiting = std::weak_ptr(waiting_)] {
    if (!waiting.expired()) AskService();
  });
}

// Works while something is waited for. Before that, and as soon as CheckAll has begun, waiting_ is
// empty and the call does nothing, so that onEnd_ isn't called a second time.
void TSendChecks::Cancel() {
  if (!waiting_) return;
  waiting_.reset();
  request_.Drop();
  End(false);
}

void TSendChecks::End(bool isReady) {
  // Both members are emptied before the call: the receiver may start the next send from within it,
  // and nothing here overwrites that one's state afterwards.
  const TOnEnd onEnd = std::exchange(onEnd_, nullptr);
  TSendOrder order = std::exchange(order_, {}); // also without a send: it may hold long lists
  onEnd(isReady ? std::optional(std::move(order)) : std::nullopt);
}

/// Without the campaign's disk or share everything is missing, and whatever was found first isn't what people can mend.
bool TSendChecks::Refuse(const TSendRefusal &refusal) {
  // The answer is false in each case, which lets a step end with "return Refuse(...)".
  const TCampaign &campaign = session_.Campaign;
  const bool isAway = StateOfFolder(campaign) == FolderState::Away;
  TellRefusal(session_.Ask, *dialogs_, isAway ? TSendRefusal{LocFormat("qsFolderAwayWait", campaign.Name())} : refusal);
  return false;
}

// Questions that may change the campaign, and so come before anything is looked at

/// The text version may still be the one of the example.
bool TSendChecks::TextVersionQuestion() {
  // Kept for CountPeople, which looks at it again when the number of recipients is known and no
  // longer estimated.
  isTextVersionCorrect_ = TextVersionIsCorrect(session_.Campaign.Content.GetText());
  if (isTextVersionCorrect_) return true;
  const TCampaign &campaign = session_.Campaign;
  // An estimate from the counters, before lists and rows are checked. 500 rows with 100 sent and
  // 50 barred leave 350; a limit of 30 makes it 30, which is refused, and a limit of 10 makes it
  // 10, which is asked about. A limit of 0 means none. A test counts as 0 here and gets the
  // question.
  const int unsent = campaign.Recipients.GetCount() - campaign.SentCount() - campaign.BarredCount(),
            most = campaign.Preferences.MaxCount;
  const int people = IsTest() ? 0 : most > 0 ? std::min(unsent, most) : unsent;
  if (people > MostWithoutTextVersion) // CountPeople would say no to "Send anyway"
    return Refuse(LocFormat("qsSendCanceledTextVersionError", people), SendPlace::Text);
  const TActQuestion question{
      .text = LocFormat("qsTextVersionError", Loc("qsTextVersionErrorSend"), Loc("qsTextVersionErrorEdit")),
      .caption = Loc("qsDialogCaptionAttention"),
      .acts = {"qsTextVersionErrorSend"},
      .leave = "qsTextVersionErrorEdit",
      .html = true,
      .noMoreText = Loc("qsTextTestNoMore")};
  if (AskUnlessNoMore(session_.Questions, NoMore::TextVersion, question, question.acts.front())) return true;
  dialogs_->ShowPlace(SendPlace::Text);
  return false;
}

/// The site that it is meant for may be gone.
bool TSendChecks::WebCopyQuestion() {
  if (!session_.WebCopy() || session_.WebCopySite()) return true;
  const TActQuestion question{.text = LocFormat("qsWebCopyNoFTPSelected", Loc(session_.WebCopy()->Name)),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsChooseSite", "qsSendWithoutWebCopy"}};
  const TAct act = AskAct(session_.Ask, question);
  if (!act) return false;
  if (act == "qsSendWithoutWebCopy") return true;
  dialogs_->EditWebCopy();
  // Whoever closes the window without choosing a site has decided nothing, and the send ends.
  return session_.WebCopySite();
}

/// The platform keeps one session of a campaign for later.
bool TSendChecks::ScheduledQuestion() {
  // Concerns sends that go over the platform at a later time, when it holds such a session
  // already.
  if (!order_.Numbers.ScheduledSendDate || !IsRouted() || !routing_.HasScheduled()) return true;
  const TActQuestion question{.text = Loc("qsNoMoreScheduledSessionsAllowed"),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsSendRadioSend"},
                              .enterLeaves = true};
  if (!AskAct(session_.Ask, question)) return false;
  // Agreeing takes the date away: the send goes on as one that isn't scheduled.
  order_.Numbers.ScheduledSendDate = {};
  return true;
}

/// Who has paid for the platform may have forgotten it. Without a mail server there is no other way.
bool TSendChecks::RoutingAdvice() {
  const TAccountAnswer &account = session_.Account;
  const bool hasPlatform = account.AccountType >= 3 && account.AccountType <= 8 && account.CanRout;
  const bool hasServer = !SMTPParamsEmpty(session_.Campaign.Preferences.Smtp);
  // No advice for who uses the platform already, for a test that has a mail server, for an account
  // without the platform, or for one whose two allowances add up to 0.
  if (IsRouted() || (IsTest() && hasServer) || !hasPlatform || account.RoutMonth + account.RoutYear == 0) return true;
  const TActQuestion question{.text = Loc("qsPreferUseRoutingMessage"),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsUsePlatform", "qsSendWithoutPlatform"}};
  // The question can be silenced when there is a mail server to fall back on. Without one it comes
  // each time, as a remembered "without" would lead nowhere.
  const TAct act = hasServer
                       ? AskUnlessNoMore(session_.Questions, NoMore::RoutingInstead, question, "qsSendWithoutPlatform")
                       : AskAct(session_.Ask, question);
  // The choice goes into the preferences of the campaign and not just into this order.
  if (act == "qsUsePlatform")
    session_.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Routing.Use = true; });
  return act.has_value();
}

/// Else people would read that they'll see who clicks, and only then that the service is silent. What is to be done about it
/// is asked last, when nothing else keeps the message from leaving.
void TSendChecks::AskService() {
  const TCampaign &campaign = session_.Campaign;
  if (!campaign.Content.TrackingActive) return DownloadRules();
  // What the service answers isn't looked at here, and a failure goes on like a success. Whether
  // it is silent is asked of tracking_ in the next step.
  request_ = tracking_.CheckRegister({.CampaignID = campaign.Preferences.Tracking.Id, .TriesLinks = true},
                                     [this](const TTrackingAnswer &) { DownloadRules(); });
}

/// Once a day, and the send goes on whatever comes of it: older rules do too.
void TSendChecks::DownloadRules() {
  const std::string &data = session_.Folders.ApplicationData();
  // A service that has just been silent isn't asked for the rules either; that would be one more
  // wait for nothing.
  if (!NeedsRules() || RulesAreOfToday(data) || tracking_.IsSilent()) return CheckAll();
  request_ =
      tracking_.TestUrl({.Url = Loc("~qvupdatedownload") + "?qv/addons/QualifyRecipientsRules.dat", .ToService = true},
                        [this, data](const TTrackingAnswer &answer) {
                          // The rules have to be stored first, because Check loads them from the
                          // folder and not from this answer.
                          KeepRules(data, answer);
                          CheckAll();
                        });
}

void TSendChecks::CheckAll() {
  // From here on Cancel has no effect. Check opens windows, and a cancel from within one of them
  // would end the send under the running check.
  waiting_.reset();
  bool isReady = false;
  try {
    isReady = Check();
  } catch (const EAbort &) {
    // The person stopped it.
  } catch (const std::exception &error) {
    // Whatever a step throws becomes a refusal, so that End is reached on this path too and the
    // receiver hears of it.
    Refuse(error.what(), SendPlace::None);
  }
  End(isReady);
}

void TSendChecks::OfferToPutBack() {
  // There is something to put back when CheckRows has kept the list from before it took rows out.
  // The copy is moved out at once, and a second call finds nothing and asks nothing.
  if (!beforeCleaning_) return;
  const TDataList before = *std::exchange(beforeCleaning_, std::nullopt);
  TCampaign &campaign = session_.Campaign;
  TAct act; // second rows of people who are still there are no loss: the next check takes them out again
  // When just duplicates were taken out, nothing is asked and act stays empty, which leads on to
  // putting them back.
  if (faults_.Filtered)
    act = AskAct(session_.Ask, {.text = LocFormat("qsSendPutBack", faults_.Filtered),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = {"qsSendPutBackNo"},
                                .leave = "qsSendPutBackYes",
                                .enterLeaves = true});
  // The rows stay out, so they are noted in the history now, in case the send ended before
  // SaveCampaign could do it. Notes that were written there already have left deleted_ empty.
  if (act) return void(WriteDeleted(campaign.History, std::exchange(deleted_, {})));
  // The rows come back, and the entry that SaveCampaign may have written about them would be
  // untrue. It is looked up by its value, since entries may have been added or removed meanwhile.
  auto &nodes = campaign.History.Nodes;
  if (const auto node = std::ranges::find(nodes, deletedNode_); node != nodes.end())
    campaign.History.Erase(static_cast<size_t>(node - nodes.begin()));
  // The order counts: the old list replaces the present one, then the states found since are put
  // onto it, then the marks, which were set on the list that has just been replaced.
  recipients_.History.Follow([&] {
    campaign.Recipients = before;
    campaign.Reached.Restore(campaign.Recipients); // whom the checks have found stays known
    if (!toMend_.empty()) Mark(toMend_);
  });
  NotePutBack(campaign);
  campaign.SetDirty(true);
  emit recipients_.DestFileChanged();
  if (showsToMend_) dialogs_->ShowMarkedRecipients();
}

// What must be right before anybody gets the message. Each step tells what is wrong.

bool TSendChecks::Check() {
  // The steps build on each other. The message is taken after its dead links are mended, the test
  // addresses are read before CheckTestAddresses walks them, and that walk needs the lists from
  // CheckLists.
  TCampaign &campaign = session_.Campaign;
  if (!SaveIncludedAgain()) return false;
  ReadSharedFiles(session_);
  recipients_.UseFirstOfSeveral();
  if (!MendDeadLinks(session_, *dialogs_)) return false;
  order_.Message = MessageToSend(session_);
  if (const auto refusal = CheckCampaign(session_, order_.Message)) return Refuse(*refusal);
  session_.Flags.SetAppFlag(AppFlag::TestSend, IsTest());
  session_.Flags.SetAppFlag(AppFlag::ScheduledSend, static_cast<bool>(order_.Numbers.ScheduledSendDate));
  order_.Tests = TTestAddresses(campaign.Preferences.TestEmails);
  if (!CheckLists() || (IsTest() && !CheckTestAddresses())) return false;
  if (const auto missing = MissingHere(session_); !missing.empty() && !MaySend("qsSendMissingHere", missing)) {
    dialogs_->ShowPlace(SendPlace::SendProperties);
    return false;
  }
  // Texts for some people and sample links are asked about when it is a real send; a test may well
  // be there to look at them.
  if (!MayLeaveFields() || (!IsTest() && (!MayLeaveReaders() || !MayLeaveSampleLinks()))) return false;
  if (!IsTest() && !MayLeaveMailsUnread()) return false;
  // An empty rules_ is allowed: CountPeople then counts without rules.
  if (NeedsRules()) rules_ = TQualificationRules::Load(session_.Folders.ApplicationData());
  // Whom an earlier session reached without the list knowing it.
  TakeInterruptedSession(session_.Ask, campaign);
  if (!recipients_.EmailsDbMerge() || (!IsTest() && !FreeWhoHasNone())) return false;
  // Each of these needs the one before. MayWriteToBoth finds the former rows that CheckRows leaves
  // out, CountPeople subtracts the faults that CheckRows has counted, and MayPublishWebCopy looks
  // at the total of CountPeople.
  if (!MayWriteToBoth() || !MayWriteToAlike() || !CheckRows() || !CountPeople() || !MayPublishWebCopy()) return false;
  if (!PrepareUnsubscribing(session_, *dialogs_) || !MayRepeat()) return false; // a message is known by its links, too
  // Taken again: the list, the columns and the links for unsubscribing may have changed since the
  // first snapshot.
  order_.Message = session_.Snapshot(BuildPurpose::Send);
  // A person can switch the checklist off, but for a real send it still comes when other owners
  // have people in the list or the checklist itself insists. A test shows it just when it is
  // switched on.
  const auto mustShow = [&] { return !OtherOwnersOfPeople(campaign).empty() || TChecklist::MustShow(session_); };
  if ((session_.Program.CheckList != 0 || (!IsTest() && mustShow())) &&
      !dialogs_->CheckFormDoCheck(order_.Numbers, campaign.Content.HasHtml(), faults_))
    return false;
  order_.Numbers.MessageSize = session_.MessageBuilds.CalcMsgSize(TMessageBuilds::KeptAs::ForSending);
  return SaveCampaign();
}

/// Who gives up the send, and his changes with it, gives up no half of a new letter.
bool TSendChecks::SaveIncludedAgain() {
  // Concerns campaigns whose reached people were cleared for a new letter. That state is saved on
  // its own before the checks change anything else, so that giving up later doesn't split it.
  if (IsTest() || !session_.Campaign.Reached.IsCleared()) return true;
  const std::string folder = session_.Campaign.Folder;
  if (!rooms_.SaveCampaign()) return false;
  // Another folder after saving means that the person now has a copy beside the campaign, and the
  // send would go on with the wrong one.
  return folder == session_.Campaign.Folder || Refuse(Loc("qsSendCopySaved"), SendPlace::Recipients);
}

/// What was planned there may have been canceled since. And whoever was told that people have the message already may have
/// forgotten to write the new one: it is new to them, also when the former one has left from here. While nobody has got
/// anything from here, a corrected one is asked about.
bool TSendChecks::FreeWhoHasNone() {
  TCampaign &campaign = session_.Campaign;
  const TElsewherePeople before = campaign.Record ? ReadElsewherePeople(campaign.Folder) : TElsewherePeople();
  // Without a record, or with nobody noted as having it elsewhere, there is nobody to free and no
  // campaign folder needs to be read.
  if (before.empty()) return true;
  bool isOneAway = false; // there nothing was canceled, as far as anybody knows
  // Sets isOneAway when a place with campaigns can't be reached. Then the absence of a letter
  // proves nothing, and below nobody is freed from this message.
  session_.CampaignPlaces(&isOneAway);
  const std::vector<std::string> digests = DigestsOfMessage(session_), wordings = InAllWordings(session_, digests);
  // These are keys, not addresses, and they are the people who do have the message according to
  // the records.
  const std::vector<std::string> having = WhoWouldGetItAgain(session_, digests, true);
  const auto isSame = [&](const std::string &message) {
    // The exact digest is the same message in each case. Another wording of it counts as the same
    // when a place is away or this campaign has letters out; with neither, the corrected text is
    // treated as new and its people are freed, to be asked about later.
    const bool mayBeCorrected = isOneAway || campaign.Record->LetterCount() > 0;
    return message == digests.front() || (mayBeCorrected && std::ranges::find(wordings, message) != wordings.end());
  };
  TElsewherePeople all = before;
  std::vector<std::string> free;
  RunLong(false, [&](TProgress *) {
    const std::unordered_set<std::string_view> stay(having.begin(), having.end());
    const auto keyOf = [&](const std::string &line) {
      return KeyOfAddress(AddressOfElsewhere(line), campaign.Recipients);
    };
    for (auto &[message, people] : all) {
      // First go the lines that say nothing any more: the person no longer counts as reached, or
      // has letters from this very campaign.
      std::erase_if(people, [&](const std::string &address) { // who was included again, perhaps to get it from here
        return !campaign.Reached.Has(keyOf(address)) || campaign.Record->LettersTo(keyOf(address)) > 0;
      });
      const bool isThis = isSame(message);
      const auto isFree = [&](const std::string &line) { // a colleague's computer may not know of his other address
        // For another message the answer is yes: having that one is no reason to miss this one.
        // For this message, with a place away, it is no.
        if (!isThis || isOneAway) return !isThis;
        // A line is an address, or an address, a tab and the key of the other address where the
        // person has it, as LeaveToOthers writes it. He stays when either key is among those who
        // have the message.
        const size_t tab = line.find('\t');
        return !stay.contains(keyOf(line)) && (tab == line.npos || !stay.contains(line.substr(tab + 1)));
      };
      for (const std::string &line : people)
        if (isFree(line)) free.push_back(AddressOfElsewhere(line));
      std::erase_if(people, isFree);
    }
  });
  // The list is changed before the file. When the person refuses here, the file still tells what
  // the list shows.
  if (!free.empty() && !recipients_.FreePeople(free)) return false;
  if (all != before) WriteElsewherePeople(campaign.Folder, all);
  return true;
}

/// Somebody of the list gets the other campaign, too.
static bool HasReaderOf(const TDataList &list, const std::string &folder) {
  TCampaignDocument other;
  try {
    other.Load(folder);
  } catch (const ETovarelle &) { // a colleague's, that this person may not read
    return false;
  }
  std::unordered_set<std::string> people;
  const int email = list.GetFieldByContent(ContentKind::Email),
            emailThere = other.Recipients.GetFieldByContent(ContentKind::Email);
  // Both sides are trimmed and put in lower case, so that a different spelling doesn't hide a
  // common reader.
  for (const TRow row : other.Recipients.Rows()) people.insert(LowerText(TrimView(row.GetField(emailThere))));
  return CountWhere(list.Rows(),
                    [&](const TRow &row) { return people.contains(LowerText(TrimView(row.GetField(email)))); }) > 0;
}

/// Whatever others have sent with nearly this text, this is as good as a copy of it. What they have planned leaves while nobody
/// is there to be asked.
bool TSendChecks::MayRepeatWords() {
  TCampaign &campaign = session_.Campaign;
  ForgetEarlierIssues(session_);
  const TSameWords same = FindSameWords(session_);
  // Starts with what is known of the originals; similar messages that were sent join them below.
  std::vector<std::string> names, sent = campaign.SentByOriginals();
  RunLong(false, [&, list = campaign.Recipients](TProgress *) {
    // Each planned campaign is loaded whole to compare its readers, which is why this runs behind
    // a window for a long list.
    for (const std::string &folder : same.Planned)
      if (HasReaderOf(list, folder)) names.push_back(LastFolder(folder));
  });
  if (!names.empty() && !MaySend("qsSendSameWordsPlanned", names)) return false;
  const size_t known = sent.size();
  // New digests go to the front. The last entry stays the last, and it names the lock file in
  // TSameMessage, so copies that know of each other go on waiting for the same file. For the same
  // reason MayRepeat calls this before it creates the TSameMessage.
  for (const std::string &message : same.Sent)
    if (std::ranges::find(sent, message) == sent.end()) sent.insert(sent.begin(), message);
  if (sent.size() > known) campaign.NoteOriginals(sent);
  return true;
}

/// A copy may be there to go on with a send that was stopped.
bool TSendChecks::MayRepeat() {
  if (IsTest()) return true;
  TCampaign &campaign = session_.Campaign;
  // Kept from before MayRepeatWords notes anything, to be put back when the person leaves the
  // question below.
  const std::string copied = campaign.Preferences.CopiedMessage;
  // Collected before MayRepeatWords adds similar messages. Thus isNearly can tell below whether
  // this very message was sent or just one with nearly its words.
  std::vector<std::string> message = DigestsOfMessage(session_);
  std::ranges::move(campaign.SentByOriginals(), std::back_inserter(message));
  if (!MayRepeatWords()) return false;
  // Created before the question is asked, as it counts the letters of now. What others send while
  // the window is open is then new to the send, and those people are left to them.
  order_.SameMessage = std::make_shared<TSameMessage>(session_);
  std::vector<std::string> others, people;
  std::vector<TMovedPerson> moved;
  bool hasOthers = false;
  std::string known;
  const std::vector<std::string> keys = WhoWouldGetItAgain(session_, &known);
  RunLong(false, [&, list = campaign.Recipients](TProgress *) {
    // Whoever is blocked by the lists gets nothing anyway, and shouldn't appear in a question
    // about getting it twice.
    const auto getsNothing = [this](const std::string &address) {
      return !MayBeWrittenTo(address, order_.Lists.get());
    };
    others = AddressesOf(list, keys);
    moved = WhoHasItAtFormerAddress(session_, list);
    std::erase_if(others, getsNothing);
    std::erase_if(moved, [&](const TMovedPerson &person) { return getsNothing(person.Address); });
    people = others;
    for (const TMovedPerson &person : moved) people.push_back(person.Address);
    // Decides what can be offered: with further recipients the person may write to just those,
    // without them he can send once more or not at all.
    hasOthers = !people.empty() && WritesToOthersThan(list, people);
  });
  if (people.empty()) return true;
  using TActs = std::vector<std::string>;
  // True when no record has this message itself, so that the people were found through similar
  // words alone.
  const bool isNearly = RecordsWithMessage(session_.CampaignPlaces(), message).empty();
  // Whoever writes a reminder expects the question. That a colleague has sent one already, he doesn't.
  const std::vector<std::string> campaigns = CampaignsWithMessage(session_, KeysOfAll(others));
  std::vector<std::string> names;
  for (const std::string &folder : campaigns) names.push_back(LastFolder(folder));
  std::string by = names.empty() || others.empty() ? "" : "||" + LocFormat("qsSentByCampaigns", NamesOf(names));
  std::vector<std::string> successors;
  RunLong(false, [&, list = campaign.Recipients](TProgress *) {
    successors = PeopleAtAddressesOfOthers(session_, list, others, campaigns);
  });
  if (!successors.empty()) by += "||" + LocFormat("qsImportReachedAsOthers", successors.size(), AllNamesOf(successors));
  const TAct act =
      AskAct(session_.Ask, {.text = LocFormat(isNearly ? hasOthers ? "qsSendNearlySameToSome" : "qsSendNearlySameAgain"
                                              : hasOthers ? "qsSendSameToSome"
                                                          : "qsSendSameAgain",
                                              people.size(), NamesOf(people) + by),
                            .caption = Loc("qsDialogCaptionAttention"),
                            .acts = hasOthers ? TActs{"qsSendToOthers", "qsSendToEverybody"} : TActs{"qsSendOnceMore"},
                            .leave = "qsDontSend",
                            .enterLeaves = true});
  if (!act) {
    // Giving up takes back what MayRepeatWords may have noted, and the next start asks again from
    // the same state.
    campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.CopiedMessage = copied; });
    return false;
  }
  // "To everybody" and "once more" both mean that these people get it again.
  if (act != "qsSendToOthers") {
    RepeatFor(others, moved, std::move(known));
    return true;
  }
  WriteHaveMessage(campaign.History, people, successors);
  if (!moved.empty()) recipients_.StayReached(moved);
  LeaveToOthers(others);
  // The people who have it are marked as reached by now, so the list, the total and the report are
  // made anew from what is left.
  return CountPeople();
}

/// Other campaigns have written to these addresses in the list, and will.
void TSendChecks::LeaveToOthers(const std::vector<std::string> &people) {
  if (people.empty()) return;
  // These are keys of people whom other campaigns have written to or will. An address of this list
  // may be missing among them when the person has the message at another one.
  std::unordered_set<std::string> elsewhere = WhoHasItElsewhere(session_);
  RunLong(false, [&, message = DigestOfMessage(session_), list = session_.Campaign.Recipients](TProgress *) {
    const std::unordered_set<std::string> reached = std::move(elsewhere); // a million go in this thread, too
    std::map<std::string, std::string> reachedAt;                         // keys of their other addresses
    // When F was reached and K, the present address, wasn't, reachedAt[K] becomes F, and the line
    // for K is written with a tab and F. The other direction serves a list that still has the
    // former address.
    for (const auto &[former, address] : PeopleAtOneAddress(session_.Folders.Blacklists)) {
      const std::string key = KeyOfAddress(address, list);
      if (reached.contains(former)) reachedAt[key] = former;
      if (reached.contains(key)) reachedAt[former] = key;
    }
    TElsewherePeople all = ReadElsewherePeople(session_.Campaign.Folder);
    std::vector<std::string> &ofMessage = all[message];
    for (const std::string &address : people) {
      const std::string key = KeyOfAddress(address, list);
      // Whoever was reached at the address of the list itself needs no second key, also when
      // another address of his was reached too.
      const auto other = reached.contains(key) ? reachedAt.end() : reachedAt.find(key);
      ofMessage.push_back(address + (other == reachedAt.end() ? "" : "\t" + other->second));
    }
    WriteElsewherePeople(session_.Campaign.Folder, all);
  });
  // The file comes first and the list second. FreeWhoHasNone frees people by the lines of the
  // file, and somebody marked without a line would stay reached for good.
  recipients_.ReachElsewhere(people);
}

/// The answer holds until everybody has it: a send may be stopped, and go on.
void TSendChecks::RepeatFor(const std::vector<std::string> &others, const std::vector<TMovedPerson> &moved,
                            std::string known) {
  std::vector<std::string> keysOfMoved;
  for (const TMovedPerson &person : moved)
    keysOfMoved.push_back(KeyOfAddress(person.Address, session_.Campaign.Recipients));
  // The two groups stay apart: the first is widened by the keys of other addresses, the second
  // holds the keys of the present ones alone. MayRepeat must have created SameMessage before.
  order_.SameMessage->Repeat(std::move(known), KeysOfAll(others), std::move(keysOfMoved));
}

/// Of these people, also those of their other addresses: they may have it there.
std::vector<std::string> TSendChecks::KeysOfAll(const std::vector<std::string> &addresses) const {
  std::unordered_set<std::string> people;
  RunLong(false, [&, list = session_.Campaign.Recipients](TProgress *) {
    for (const std::string &address : addresses) people.insert(KeyOfAddress(address, list));
    // One pass over the pairs adds the missing half: with K asked for, the pair F, K adds F; with
    // F asked for, it adds K. The set keeps a person with both in the list from coming twice, and
    // the result has no particular order.
    for (const auto &[former, address] : PeopleAtOneAddress(session_.Folders.Blacklists)) {
      const std::string key = KeyOfAddress(address, list);
      if (people.contains(key)) people.insert(former);
      else if (people.contains(former)) people.insert(key);
    }
  });
  return {people.begin(), people.end()};
}

bool TSendChecks::WritesToOthersThan(const TDataList &list, const std::vector<std::string> &people) const {
  const int email = list.GetFieldByContent(ContentKind::Email);
  const std::unordered_set<std::string_view> known(people.begin(), people.end());
  TRecipientWalk walk(list, order_.Tests, false, order_.Lists);
  // The walk stops at the first person who isn't known. The field is compared as it stands in the
  // list, without trimming.
  for (TNextDest next; walk.GetNextDest(next);)
    if (!known.contains(next.Row.GetField(email))) return true;
  return false;
}

/// After another list was imported, say, "Dear {First name}" would go to everybody.
bool TSendChecks::MayLeaveFields() {
  const std::vector<std::string> fields = FieldsWithoutValue(order_.Message);
  std::vector<std::string> names;
  for (const std::string &field : fields) {
    // Looking for a similar column takes time, and MaySend shows no more than MostNames names;
    // those after them are listed as they are.
    const std::string likely = names.size() < MostNames ? LikelyField(order_.Message, field) : "";
    names.push_back(likely.empty() ? field : LocFormat("qsSendLikelyField", field, likely));
  }
  if (fields.empty() || MaySend("qsSendFieldsWithoutColumn", names)) return true;
  // The person is led to the first of the fields. When it stands in the subject, the cursor goes
  // there as well.
  const SendPlace place = PlaceOfField(order_.Message, fields[0]);
  dialogs_->ShowPlace(place);
  const std::string &subject = session_.Campaign.Content.HeaderInfos.Subject;
  if (place == SendPlace::Header && subject.find(fields[0]) != subject.npos) dialogs_->ShowField("EditObject");
  return false;
}

/// Rules are lost with their column. Then "for our customers in Lyon" would go to nobody, or to everybody else.
bool TSendChecks::MayLeaveReaders() {
  const std::vector<std::string> references = ReferencesWithoutReaders(order_.Message);
  if (references.empty() || MaySend("qsSendTextsWithoutReaders", references)) return true;
  dialogs_->ShowPlace(SendPlace::TextsForSome);
  return false;
}

bool TSendChecks::MayLeaveSampleLinks() {
  if (!session_.Campaign.Content.HasHtml()) return true;
  const std::vector<std::string> links = SampleLinks(session_.Campaign.Content);
  const std::map<std::string, std::string> ofTexts = SampleLinksOfTexts(session_.Campaign);
  std::vector<std::string> all = links;
  const std::set<std::string_view> ofPage(links.begin(), links.end());
  // A link that stands both in the page and in a text is named once.
  for (const auto &[link, text] : ofTexts)
    if (!ofPage.contains(link)) all.push_back(link);
  if (all.empty() || MaySend("qsSendSampleLinks", all)) return true;
  dialogs_->ShowPlace(links.empty() ? SendPlace::TextsForSome : SendPlace::Html);
  // With no links in the page, the question can have come from the texts alone, so ofTexts has a
  // first entry here. Otherwise the first link of the page is shown.
  dialogs_->ShowField(links.empty() ? ofTexts.begin()->second : "a[href=\"" + links[0] + "\"]");
  return false;
}

/// Else whoever has unsubscribed by mail would get this one, too.
bool TSendChecks::MayLeaveMailsUnread() {
  const std::vector<std::string> mailboxes = UnreadMailboxes(session_);
  if (mailboxes.empty()) return true;
  // The answer holds for this campaign and these mailboxes. One more unread mailbox makes another
  // key, and the question comes again.
  std::vector<std::string> asked{session_.Campaign.Folder, "qsSendMailsUnread"};
  asked.insert(asked.end(), mailboxes.begin(), mailboxes.end());
  if (agreed_.contains(asked)) return true;
  const TActQuestion question{.text = LocFormat("qsSendMailsUnread", NamesInLine(mailboxes)),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsSendMailsRead"},
                              .leave = "qsSendEnterMailbox",
                              .enterLeaves = true};
  // The insertion succeeds, since the key was looked up above and wasn't there; its result serves
  // as the yes.
  if (AskAct(session_.Ask, question)) return agreed_.insert(std::move(asked)).second;
  dialogs_->ShowPlace(SendPlace::Bounces);
  return false;
}

bool TSendChecks::MaySend(const char *doubt, const std::vector<std::string> &names) {
  // An answer counts for the same campaign, the same doubt and the same names. The mark for a test
  // keeps a yes given there from counting for the real send. All names go into the key, also those
  // that the question doesn't show.
  std::vector<std::string> asked{session_.Campaign.Folder, IsTest() ? "test" : "", doubt};
  asked.insert(asked.end(), names.begin(), names.end());
  if (agreed_.contains(asked)) return true;
  std::string list;
  for (const std::string &name : std::span(names).first(std::min(names.size(), MostNames)))
    list += (list.empty() ? "" : ", ") + name;
  // Of 250 names the first 200 are shown, and then "… (250)" tells how many there are.
  if (names.size() > MostNames) list += ", … (" + std::to_string(names.size()) + ")";
  const TActQuestion question{.text = LocFormat(doubt, list),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsSendAnyway"},
                              .leave = "qsCheckMend",
                              .enterLeaves = true};
  if (!AskAct(session_.Ask, question)) return false;
  agreed_.insert(std::move(asked));
  return true;
}

/// Whether the message has values or texts of recipients, which an address outside the list lacks.
bool TSendChecks::HasValuesOfPeople() const {
  const TMsgBuilder builder(order_.Message);
  // Fields that begin with "$", the address and its md5 don't count here, as they don't make a
  // test to a stranger look empty.
  return std::ranges::any_of(builder.Usage().UsedFields, [](const std::string &field) {
    return !field.starts_with('$') && !EqualNoCase(field, "email") && !EqualNoCase(field, "md5");
  });
}

/// Perhaps the person has unsubscribed himself while he was trying the link.
bool TSendChecks::NameBlockedTests() {
  const TNotedAddresses noted(session_.Campaign.Recipients);
  std::string list;
  std::vector<SendPlace> places;
  const auto name = [&](const std::string &address, SendPlace place, const std::string &where) {
    list += (list.empty() ? "\t" : "|\t") + address + " (" + where + ")";
    places.push_back(place);
  };
  const auto tab = [](const std::string &text) { return Loc("MainForm.TBXItemFiltres.Caption") + ", " + text; };
  // An address is named once, with the first place that blocks it. The lists are asked before the
  // column of the recipients.
  for (const std::string &address : order_.Tests.Items())
    if (order_.Lists->IsInBlackList(address))
      name(address, SendPlace::Blocklists, tab(Loc("ListsPage.tsSelLists.Tab")));
    else if (order_.Lists->IsInAbusesList(address))
      name(address, SendPlace::Complaints, tab(Loc("ListsPage.tsAbuses.Tab")));
    else if (order_.Lists->IsInBounceList(address))
      name(address, SendPlace::Bounces, tab(Loc("ListsPage.tsBounces.Tab")));
    else if (noted.Has(address))
      name(address, SendPlace::Recipients,
           Loc("MainForm.TBXItemDestinataires.Caption") + ", " + std::string(noted.CellOf(address)));
  if (places.empty()) return true;
  const std::string text = LocFormat("qsTestBlocked", list);
  // The test ends when each of its addresses is blocked. With one of three blocked the person is
  // told, and the other two get the message.
  if (places.size() == order_.Tests.Items().size()) return Refuse(text, places.front());
  session_.Ask.Tell(text);
  return true;
}

bool TSendChecks::CheckTestAddresses() {
  if (order_.Tests.Items().empty()) return Refuse(Loc("qsSendCanceledNoDest"), SendPlace::TestOrSend);
  if (!NameBlockedTests()) return false;
  std::vector<std::string> strangers; // without a row
  size_t people = 0;
  // With the test flag the walk yields the test addresses. Those that are in the list come with
  // their row, the others without one.
  TRecipientWalk walk(session_.Campaign.Recipients, order_.Tests, true, order_.Lists);
  for (TNextDest next; walk.GetNextDest(next); ++people)
    if (!next.Row) strangers.push_back(next.Address);
  const bool isTracked = session_.Campaign.Content.TrackingActive && session_.Account.CanTrack;
  const bool keepsOut = session_.Campaign.Preferences.Tracking.Options & KeepTestsOutOfResults;
  // Three addresses of which one has no row still count in the results; three without a row don't,
  // and neither do tests that the settings keep out.
  const bool count = !keepsOut && strangers.size() < people; // results know only people of the list
  const std::string results = isTracked ? "||" + Loc(count ? "qsTestTrackingYes" : "qsTestTrackingNo") : "";
  if (strangers.empty()) session_.Ask.Tell(Loc("qsTestSomeMergeDatas4Fields") + results);
  else if (HasValuesOfPeople() && !MayTestWithoutValues(strangers, count ? "" : results)) return false;
  // Comes after the questions, so that a test which is given up deletes nothing.
  if (keepsOut) rooms_.DeleteDatasOf(order_.Tests.Items());
  return true;
}

/// Their message looks broken: "Hello ,", and the texts for some people one after the other.
bool TSendChecks::MayTestWithoutValues(const std::vector<std::string> &strangers, const std::string &results) {
  std::string list;
  for (const std::string &address : strangers) list += (list.empty() ? "" : "|") + std::string("\t") + address;
  const TAct act = AskAct(session_.Ask, {.text = LocFormat("qsTestNoMergeDatas4Fields", list) + results,
                                         .caption = Loc("qsDialogCaptionAttention"),
                                         .acts = {"qsTestIntoList", "qsTestAnyway"}});
  if (!act) return false;
  if (act == "qsTestAnyway") return true;
  const int email = recipients_.List().GetFieldByContent(ContentKind::Email);
  // Without a column for addresses there is no cell to put the new rows' address into.
  if (email < 0) return Refuse(Loc("qsNoEmailField"), SendPlace::Recipients);
  for (const std::string &address : strangers) {
    const TRow row = recipients_.InsertLines(-1, {address, {email}, true});
    recipients_.View.Chosen = row;
  }
  dialogs_->ShowPlace(SendPlace::Recipients); // where the person fills in the other values
  // The test isn't sent even though the addresses are in the list now: their other fields are
  // still empty.
  return false;
}

bool TSendChecks::CheckLists() {
  // First: the database may have new addresses for people who are blocked, and then the person is asked about them.
  if (!rooms_.UpdateRecipientsBeforeSend()) return Refuse(Loc("qsSQLImportAutoErrorSendRCPT"), SendPlace::Recipients);
  // An error ends the send, because nobody would know who is blocked. Lists that are merely
  // missing are told, and the send goes on with the rest.
  const TRowlistsAnswer answer = rooms_.CreateRowlists(true);
  if (!answer.Error.empty()) return Refuse(Loc("qsSQLImportAutoErrorSendBLK") + "||" + answer.Error, SendPlace::None);
  if (!answer.Missing.empty()) session_.Ask.Tell(answer.Missing);
  order_.Lists = answer.Lists;
  // Kept until MayWriteToAlike, which takes it away.
  alike_ = answer.Alike;
  // The update above may have brought other columns than those the message was taken with.
  order_.Message.Columns = session_.Campaign.MessageColumns();
  return true;
}

TRecipientPassResult TSendChecks::LookAtRows(bool canStop) {
  const TCampaign &campaign = session_.Campaign;
  // Puts together what the earlier steps have prepared, so both callers must have set order_.Lists
  // and former_ before. The pass itself changes nothing in the campaign: it fills a result, and
  // ApplyRecipientPass brings that into the list.
  const TRecipientPassRequest request{.List = campaign.Recipients,
                                      .Message = order_.Message,
                                      .Tests = order_.Tests,
                                      .IsTest = IsTest(),
                                      .Lists = order_.Lists,
                                      .Former = former_,
                                      .Rules = rules_,
                                      .ApplicationData = session_.Folders.ApplicationData(),
                                      .Reached = campaign.Reached,
                                      .Renewed = campaign.Renewed,
                                      .HasNeverSent = campaign.Preferences.StartSendCmp.empty() &&
                                                      campaign.Preferences.SendCount == 0 &&
                                                      campaign.Preferences.SessionCount == 0,
                                      .DeleteDuplicates = session_.Options.DelDupes,
                                      .LongestValue = session_.Options.MaxSubstField};
  TRecipientPassResult result;
  session_.Ask.RunWithProgress(Loc("qsCheckingRecipients"), canStop,
                               [&](TProgress &progress) { result = CheckRecipients(request, progress); });
  return result;
}

// The work must cope with both ways: in the calling thread with a null progress, or behind a
// window with a real one, perhaps on another thread. That is why callers hand the list over as a
// copy.
void TSendChecks::RunLong(bool canStop, const std::function<void(TProgress *)> &work) const {
  if (!session_.Campaign.Recipients.IsLong()) return work(nullptr);
  session_.Ask.RunWithProgress(Loc("qsCheckingRecipients"), canStop, [&](TProgress &progress) { work(&progress); });
}

/// Who gets it at both: the former address may be his father's.
static std::optional<std::vector<bool>> ChooseBoth(const std::vector<TAtBothAddresses> &people, const TDataList &list,
                                                   TAsk &ask) {
  TTicksQuestion question{.text = Loc("qsSendBothEach"),
                          .caption = Loc("qsDialogCaptionAttention"),
                          .names = Loc("qsSendToBoth"),
                          .texts = Loc("qsAgainOther"),
                          .act = "qsSendBothAct",
                          .none = "qsSendToPresent"};
  for (const TAtBothAddresses &person : people)
    question.rows.push_back({.name = person.Address, .text = person.FormerAddress});
  TellNames(question, list);
  return ask.AskTicks(question);
}

static std::optional<std::vector<bool>> AskWhetherBoth(const std::vector<TAtBothAddresses> &people,
                                                       const TDataList &list, TAsk &ask) {
  std::vector<std::string> names, acts{"qsSendToPresent", "qsSendToBoth"};
  for (const TAtBothAddresses &person : people) names.push_back(person.Address + " (" + person.FormerAddress + ")");
  constexpr size_t most = 1000; // nobody looks at each of more
  // Choosing one by one makes sense from two people on; for one the two plain answers say the
  // same, and for more than 1000 it isn't offered.
  if (names.size() > 1 && names.size() <= most) acts.emplace_back("qsKeepReachedChoose");
  const TAct act = AskAct(ask, {.text = LocFormat("qsSendBothAddresses", names.size(), AllNamesOf(names)),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = acts,
                                .leave = "qsDontSend"});
  if (!act) return std::nullopt;
  // One entry for each person in the order of the question, true for both addresses. Nothing at
  // all means that the send is given up.
  return act == "qsKeepReachedChoose" ? ChooseBoth(people, list, ask)
                                      : std::vector(people.size(), act == "qsSendToBoth");
}

std::vector<TAtBothAddresses> TSendChecks::BothAddresses() const {
  return FindBothAddresses(session_.Campaign.Recipients, session_.Folders.Blacklists, order_.Lists.get(),
                           session_.Campaign.Renewed);
}

bool TSendChecks::MayWriteToBoth() {
  if (IsTest()) return true;
  std::vector<TAtBothAddresses> found = BothAddresses(), asked;
  // Whoever has the message already isn't asked about, but stays in found, so that his former row
  // is left out further down.
  std::ranges::copy_if(found, std::back_inserter(asked), [](const auto &person) { return !person.HasIt; });
  TMovedPeople atOne, atBoth;
  if (!asked.empty()) {
    const std::optional<std::vector<bool>> both = AskWhetherBoth(asked, session_.Campaign.Recipients, session_.Ask);
    if (!both) return false;
    // The answers run parallel to asked, not to found.
    for (size_t i = 0; i < asked.size(); ++i) (both->at(i) ? atBoth : atOne).insert(asked[i].Moved);
  }
  // What remains are those who get it at one address, and their former rows go to CheckRows as
  // former_. People who want it at both must be gone from it, else their second row would be left
  // out all the same.
  std::erase_if(found, [&](const TAtBothAddresses &person) { return atBoth.contains(person.Moved); });
  KeepAtBoth(session_.Folders.Blacklists, std::move(atBoth));
  KeepMoved(session_.Folders.Blacklists, atOne); // a database brings the other address back
  former_ = FormerRowsOf(found);
  return true;
}

bool TSendChecks::MayWriteToAlike() {
  // Moved out also for a test, which doesn't use it: the list may be long and isn't needed again.
  const std::vector<TAlikePerson> alike = std::exchange(alike_, {});
  if (IsTest()) return true;
  const auto staying = recipients_.SettleNamesakes(AlikeWithMessage(session_, alike, order_.Lists.get()));
  // No answer means that the person has given up; an empty one means that nobody has to be left
  // out, and the send goes on.
  if (!staying || staying->empty()) return staying.has_value();
  TCampaign &campaign = session_.Campaign;
  std::set<std::string> people;  // one may be like two others
  std::vector<std::string> keys; // whom this campaign has reached has that of his former address by now
  for (const TMovedPerson &person : *staying) {
    people.insert(person.Address);
    // Whoever this campaign has reached is noted in its own record, and must not be noted as
    // somebody who has it from elsewhere as well.
    if (std::string key = KeyOfAddress(person.Address, campaign.Recipients); !campaign.Reached.Has(key))
      keys.push_back(std::move(key));
  }
  WriteHaveMessage(campaign.History, {people.begin(), people.end()}, {});
  LeaveToOthers(AddressesOf(campaign.Recipients, keys));
  return true;
}

bool TSendChecks::CheckRows() {
  TCampaign &campaign = session_.Campaign;
  TRecipientPassResult result = LookAtRows(true);
  faults_ = result.Faults;
  order_.Numbers.Uniques = result.UniqueCount;
  order_.Numbers.UniqueGenerics = result.UniqueGenerics;
  // A test takes nobody out of the list. Nor does a send with faults in the header fields: the
  // rows stay for the person to mend.
  const bool cleans = !IsTest() && result.HeaderFaults.empty();
  // The copy is for OfferToPutBack, when the send ends without having left.
  if (cleans && faults_.Filtered + faults_.Duplicates > 0)
    beforeCleaning_ = result.List; // with the states that the checks have found
  // Kept in memory until SaveCampaign or OfferToPutBack writes it into the history; a check that
  // finds no rows to take out leaves it empty.
  deleted_ = cleans ? std::move(result.Deleted) : TDeletedPeople();
  // Applied before the judgement, so that the states found are in the list even when JudgeRows
  // ends the send.
  recipients_.History.Follow([&] { ApplyRecipientPass(campaign, result, cleans); });
  return JudgeRows(result);
}

TSendChecks::TLeftOut TSendChecks::TakePeople(TSendOrder &order, std::vector<TDataList> rowsOfDatabase) {
  TCampaign &campaign = session_.Campaign;
  // The helpers read order_, so the planned order is put there for the time being; the parameter
  // keeps the people of then for the comparisons below.
  order_ = order;
  const TRowlistsAnswer answer = rooms_.CreateRowlists(false);
  // When the lists can't be made now, those from the time of planning go on protecting people.
  if (answer.Error.empty()) order_.Lists = answer.Lists;
  // A database brings back the rows with former addresses. Who wants it at both is known.
  former_ = FormerRowsOf(BothAddresses());
  order_.Message.Columns = campaign.MessageColumns();
  const TRecipientPassResult result = LookAtRows(false);
  ApplyRecipientPass(campaign, result, true);
  WriteDeleted(campaign.History, result.Deleted);

  order_.People = campaign.Recipients;
  const int email = order_.People.GetFieldByContent(ContentKind::Email);
  // Must come before people are taken out below, otherwise those would be reported as gone as
  // well.
  TLeftOut leftOut{.Gone = GoneSince(order, order_, campaign.Reached)};
  leftOut.Freed = LeaveOutFreed(order.People, order_.People);
  // LeaveOutFreed may return before it clears the flags, and the pack at the end would take along
  // whoever still bears one.
  order_.People.SetFlagOfAll(RowFlag::ToDelete, false);
  // The flag keeps somebody with two faults from being listed twice, here and in the loops that
  // follow. A row that was packed away a moment ago is tested for and passed over.
  for (const auto *rows : {&result.HeaderFaults, &result.TooManySeparators, &result.TooLongData})
    for (const TRowId id : *rows)
      if (const TRow row(order_.People, id); row && !IsSent(row) && !row.GetFlag(RowFlag::ToDelete)) {
        row.SetFlag(RowFlag::ToDelete, true);
        leftOut.Unusable.emplace_back(row.GetField(email));
      }
  std::unordered_set<std::string> alike;
  // Nobody is there to settle whether two similar people are one, so they are left out and
  // reported.
  for (const TNamesake &person : AlikeWithMessage(session_, answer.Alike, order_.Lists.get()))
    alike.insert(LowerText(person.Address));
  if (const std::vector<TMovedPerson> having = WhoHasItAtFormerAddress(session_, order_.People); !having.empty()) {
    // Somebody who was in the planned list stays, because the question about him was answered
    // then. Who has come in since and has the message at a former address is left out.
    const std::unordered_set<std::string> planned = AddressesIn(order.People); // a person was asked about these
    for (const TMovedPerson &person : having)
      if (std::string address = LowerText(TrimView(person.Address)); !planned.contains(address))
        alike.insert(std::move(address));
  }
  for (const TRow row : order_.People.Rows())
    if (!alike.empty() && !IsSent(row) && !row.GetFlag(RowFlag::ToDelete) &&
        alike.contains(LowerText(TrimView(row.GetField(email))))) {
      row.SetFlag(RowFlag::ToDelete, true);
      leftOut.Alike.emplace_back(row.GetField(email));
    }
  if (order_.Lists) { // a database has told it since a person was asked
    TEntrySet refusing;
    // The list of the campaign is added to what came from the database, and whoever refuses in one
    // of them is left out, wherever his row came from.
    for (rowsOfDatabase.push_back(campaign.Recipients); const TDataList &list : rowsOfDatabase)
      for (const std::string &address : rooms_.WhoRefusesIn(list, *order_.Lists)) refusing.Add(address);
    for (const TRow row : order_.People.Rows())
      if (const std::string_view address = TrimView(row.GetField(email));
          refusing.Count() > 0 && refusing.Has(address) && !IsSent(row) && !row.GetFlag(RowFlag::ToDelete)) {
        row.SetFlag(RowFlag::ToDelete, true);
        leftOut.Refusing.emplace_back(address);
      }
  }
  // One pack for what the loops above have flagged.
  order_.People.Rows().PackToDelete();

  TRecipientWalk walk(order_.People, order_.Tests, false, order_.Lists);
  // Counted when nobody is taken out any more; the limit of the campaign holds here too.
  order_.Numbers.TotalDest = CountDest(walk, campaign.Preferences.MaxCount);
  order_.Message.RecipientCount = order_.Numbers.TotalDest;
  // The parameter now has the order to send, and order_ is emptied so that the next start begins
  // without its people.
  order = std::exchange(order_, {});
  return leftOut;
}

bool TSendChecks::JudgeRows(const TRecipientPassResult &result) {
  const TDataList &list = session_.Campaign.Recipients;
  // Faults of the whole list come first, then those of single rows, and the first one found ends
  // the send. A test can do without people in the list, but not without the column for addresses.
  if (list.GetCount() == 0 && !IsTest()) return Refuse(Loc("qsSendCanceledNoDest"), SendPlace::Recipients);
  if (list.GetFieldByContent(ContentKind::Email) < 0) return Refuse(Loc("qsNoEmailField"), SendPlace::Recipients);
  // Tracking and the web copy know a person by this column.
  if ((session_.Campaign.Content.TrackingActive || session_.WebCopy()) && list.GetFieldByContent(ContentKind::Md5) < 0)
    return Refuse(Loc("qsNoMD5Field"), SendPlace::Recipients);
  // Bad addresses in header fields matter when the option asks for it; lines that are too long
  // matter in any case.
  const bool hasBadAddress = result.HasBadAddress && session_.Options.checkHeaderEmailOnSend;
  if (result.HasTooLongHeader || hasBadAddress) {
    std::string reason = result.HasTooLongHeader ? Loc("qsTooLongLines") : "";
    if (hasBadAddress) reason += (reason.empty() ? "" : " " + Loc("qsOR") + " ") + Loc("qsErrorEmails");
    // Without rows at fault there is nothing to mark. AskToMark then returns false for the empty
    // list without asking, so the person sees one message.
    if (result.HeaderFaults.empty()) Refuse(LocFormat("qsHeaderSubstSendCanceled", reason), SendPlace::Header);
    return AskToMark(result.HeaderFaults, LocFormat("qsHeaderSubstErrorMark", reason), "qsHeaderSubstErrorIndex");
  }
  if (!result.TooManySeparators.empty())
    return AskToMark(result.TooManySeparators, Loc("qsSomeTooMuchSepMark"), "qsSomeTooMuchSepIndex");
  if (!result.TooLongData.empty()) {
    // The question names the columns, as a value that is too long is hard to find by its row
    // alone.
    std::string columns;
    for (const int column : result.TooLongColumns)
      columns += (columns.empty() ? "" : ", ") + list.Fields()[column].FName;
    return AskToMark(result.TooLongData,
                     LocFormat("qsSomeTooMuchSubstDataMark", session_.Options.MaxSubstField, columns),
                     "qsSomeTooMuchSubstDataIndex");
  }
  return true;
}

void TSendChecks::Mark(const std::vector<TRowId> &rows) {
  TDataList &list = session_.Campaign.Recipients;
  list.BeginUpdate();
  // Old marks go first, so that the filter for marked rows shows just those to be mended.
  list.SetFlagOfAll(RowFlag::Marked, false);
  for (const TRowId id : rows) TRow(list, id).SetFlag(RowFlag::Marked, true);
  list.EndUpdate();
}

/// The send ends here: the person mends these rows. Always false.
bool TSendChecks::AskToMark(const std::vector<TRowId> &rows, const std::string &question, const char *indexQuestion) {
  if (rows.empty() || !ConfirmAct(session_.Ask, question, "qsMarkThem")) return false;
  Mark(toMend_ = rows); // once more when the list with the deleted rows comes back, as it was
  dialogs_->ShowPlace(SendPlace::Recipients);
  // Remembered because OfferToPutBack exchanges the list later, and then has to show the same view
  // again.
  showsToMend_ =
      AskAct(session_.Ask, {.text = Loc(indexQuestion), .acts = {"qsShowMarkedOnly"}, .leave = "qsShowAllPeople"})
          .has_value();
  if (showsToMend_) dialogs_->ShowMarkedRecipients();
  return false;
}

bool TSendChecks::CountPeople() {
  const TCampaign &campaign = session_.Campaign;
  TQualification qualities(rules_ ? &*rules_ : nullptr);
  // The order gets the people as they are now. This runs a second time when MayRepeat has taken
  // some out, and replaces the former numbers.
  order_.People = campaign.Recipients;
  RunLong(true,
          [&, people = campaign.Recipients, most = IsTest() ? 0 : campaign.Preferences.MaxCount](TProgress *progress) {
            // Walks a copy of the list, since it may run on another thread. A test has no limit,
            // which 0 stands for.
            TRecipientWalk walk(people, order_.Tests, IsTest(), order_.Lists);
            order_.Numbers.TotalDest = CountDest(walk, most, &qualities, progress, people.GetCount());
          });
  // The reason is looked for from the most precise to the general one: an upload in doubt, rows
  // whose address can't be used, people who are barred.
  if (order_.Numbers.TotalDest == 0) {
    // Perhaps everybody still counts as reached because the platform hasn't said what became of an upload.
    const bool isInDoubt = !IsTest() && !TSessionPeople::InDoubt(campaign.Folder).empty();
    if (const TUnaddressed left(campaign.Recipients, order_.Tests); !IsTest() && !isInDoubt && left.Rows > 0)
      return Refuse(Loc("qsSendCanceledNoDest") + "||" + left.Text() + "||" + Loc("qsCorrectAddresses"),
                    SendPlace::Recipients);
    const int barred = IsTest() ? 0 : campaign.BarredCount();
    return Refuse(Loc(isInDoubt ? "qsRoutingInDoubt" : "qsSendCanceledNoDest") +
                      (barred > 0 ? "||" + LocFormat("qsSendBarred", barred) + "." : ""),
                  SendPlace::TestOrSend);
  }
  // Here the number is exact. It also catches a test with more than 20 addresses, which the first
  // question let through as 0.
  if (!isTextVersionCorrect_ && order_.Numbers.TotalDest > MostWithoutTextVersion)
    return Refuse(LocFormat("qsSendCanceledTextVersionError", order_.Numbers.TotalDest), SendPlace::Text);
  // The size of the campaign without those who can't get it: 1000 rows with 10 invalid, 20
  // returned and 5 complaints make 965. People who have it already are still in it.
  order_.Numbers.TotalCampaign = campaign.Recipients.GetCount() - faults_.Invalid - faults_.Bounces - faults_.Abuses;
  order_.Numbers.Generics = qualities.Generics();
  order_.Numbers.Traps = qualities.SpamTraps();
  if (NeedsRules()) order_.Numbers.QualityReport = qualities.TopTen() + LinkDomains(campaign.Content.Links);
  return true;
}

bool TSendChecks::MayPublishWebCopy() {
  constexpr int many = 20'000;
  // Exactly 20,000 people go through without a question, 20,001 are asked about.
  return !session_.WebCopySite() || order_.Numbers.TotalDest <= many ||
         ConfirmAct(session_.Ask, LocFormat("qsWebCopyWarning", many), "qsPublishCopy");
}

bool TSendChecks::SaveCampaign() {
  if (!rooms_.FitCharset()) return false; // the page names its charset, and is compared below
  // The example gets a name of its own before the service knows it. Its message is the same in another place.
  const bool isExample = session_.Campaign.Preferences.CampaignId == TCampaignPreferences::SampleId;
  deletedNode_ = WriteDeleted(session_.Campaign.History, std::exchange(deleted_, {})); // saving loses them for good
  // Taken before saving, to notice below whether the campaign is still the one that was checked.
  const std::string checked = DigestOfSend(session_);
  if (!rooms_.SaveCampaign()) return false;
  // Another program had saved it, and the person keeps both: everybody would get the copy once more.
  if (!isExample && order_.Message.CampaignFolder != session_.Campaign.Folder)
    return Refuse(Loc("qsSendCopySaved"), SendPlace::Recipients);
  // A difference means that none of the answers given apply to what is there now, and the checks
  // have to start again.
  if (DigestOfSend(session_) != checked) { // the person keeps what another program had saved
    ForgetDeleted();                       // the list is that of the other one
    return Refuse(Loc("qsSendOtherVersion"), SendPlace::Recipients);
  }
  order_.Message = session_.Snapshot(BuildPurpose::Send); // as it is saved: perhaps in another charset by now
  // A scheduled send without the platform waits on this computer. Its order keeps the people as
  // they were counted.
  const bool waitsHere = order_.Numbers.ScheduledSendDate && !session_.Campaign.Preferences.Routing.Use;
  const TDataList counted = order_.People;
  if (!waitsHere) order_.People = session_.Campaign.Recipients; // else TakePeople compares them with those of its time
  // Saving may have brought newer states. Somebody who counted as reached at the count and waits
  // now isn't part of the total that the person has seen, and is left out.
  if (!waitsHere && !IsTest()) LeaveOutFreed(counted, order_.People);
  order_.Message.RecipientCount = order_.Numbers.TotalDest;
  if (order_.Message.WebCopy) {
    // Made after saving, when the example has got an id of its own. The line in the message is
    // built from the folder, so the folder comes first.
    order_.WebCopyFolder = NewWebCopyFolder(session_.Campaign.Preferences.CampaignId);
    order_.Message.WebCopy = WebCopyLine(session_, order_.WebCopyFolder);
    order_.Message.WebCopyKey = NewSecretName();
  }
  return true;
}
