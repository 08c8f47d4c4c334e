/*
 * Registers a checked send with the online service in a chain of requests, each answer starting
 * the next step. The account is asked first, then the person is asked about whatever it doesn't
 * allow; a company's own link domain is tested, a session is created, and the list of tracked
 * links is posted. Steps that have nothing to do are skipped, so an untracked campaign may end
 * early. The steps share the order, the campaign and the session's account data, and may change
 * the campaign and the order's message on the way. Whichever way the chain ends, End tells the
 * caller.
 */
#include "sending/SendRegistration.h"
#include "base/Errors.h"
#include "campaign/FirstSending.h"
#include "campaign/RecordFile.h"
#include "engine/blocks/Md5.h"
#include "message/CampaignVariables.h"
#include "online/AccountTexts.h"
#include "online/LinksList.h"
#include "online/LocalServers.h"
#include "online/ServiceMemory.h"
#include "sending/CampaignChecks.h"
#include "sending/DeadLinks.h"
#include "sending/MessageAsSent.h"
#include "sending/PlannedSend.h"
#include "sending/SentFlags.h"
#include "sending/UsedServers.h"
#include "session/Senders.h"
#include "shared/Acts.h"
#include "shared/Html.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "shared/Version.h"
#include <sstream>

namespace {

constexpr size_t LongestShownAnswer = 1024;
constexpr int FirstAccountWithAnalytics = 3;

/// What the service writes for the kinds of unsubscribe links.
const char *UnsubscribeCode(UnsubscribeKind kind) {
  switch (kind) {
  case UnsubscribeKind::Own: return "1";
  case UnsubscribeKind::Service:
  case UnsubscribeKind::ServiceConfirmed: return "2";
  case UnsubscribeKind::None: return "3";
  }
  // The kind is cast from a stored number, so a value outside the enumeration can arrive here. It
  // gets the same code that SessionParams sends for an untracked campaign.
  return "0";
}

/// Who sends with the address of the example has been warned of it.
std::string AddressOfSender(const TCampaign &campaign) {
  const std::string own = OwnAddress(campaign);
  return own.empty() ? UnsubscribeContact(campaign, false) : own;
}

/// Without the service the message reaches everybody all the same.
std::string WithUntrackedHint(const std::string &problem, const TCampaign &campaign) {
  return problem + "||" + LocFormat("qsSendUntrackedHint", AddressOfSender(campaign));
}

// Both sides of a comparison pass through here, so that "page" and "page?" count as the same
// address.
std::string WithQuestionMark(const std::string &address) { return address.ends_with('?') ? address : address + "?"; }

} // namespace

// Turns a member function into an answer handler. It captures the bare `this`, so this object has
// to outlive the request.
template <class TNext> TTrackingActions::TOnEnd TSendRegistration::Then(TNext next) {
  return [this, next](const TTrackingAnswer &answer) { (this->*next)(answer); };
}

// Only pointers to the order and the dialogs are kept, so both must live until `onEnd` has been
// called. That can happen before Start returns: with a silent connection and a campaign neither
// tracked nor routed, the whole chain runs within this call.
void TSendRegistration::Start(TSendOrder &order, TSendDialogs &dialogs, TOnEnd onEnd) {
  order_ = &order;
  dialogs_ = &dialogs;
  onEnd_ = std::move(onEnd);
  CheckAccount();
}

void TSendRegistration::Cancel() {
  request_.Drop();
  // Once the chain has ended `onEnd_` is empty, so a late Cancel reports nothing a second time.
  if (onEnd_) End(false);
}

void TSendRegistration::End(bool ok, const std::string &error) {
  // The callback is taken out before it is called: a second End finds nothing to call, and the
  // callback may itself start a new registration without having its `onEnd_` cleared afterwards.
  const TOnEnd onEnd = std::exchange(onEnd_, nullptr);
  // The order's snapshot was taken before the service answered, so the tracking data are read
  // again from the campaign as it is now.
  if (ok && IsTracked()) order_->Message.Tracking = session_.TrackingInfos(session_.Campaign);
  if (ok && OnRecord) {
    const TCampaignPreferences &settings = session_.Campaign.Preferences;
    OnRecord("[beforesend]:TrkID=" + settings.Tracking.Id + ":TrkDate=" + settings.Tracking.IdDate +
             ":RoutID=" + session_.Account.RoutID);
  }
  if (onEnd) onEnd(ok, error);
}

TCheckRegisterInfos TSendRegistration::RequestInfos(KindOfRequest kind) const {
  const TSendNumbers &numbers = order_->Numbers;
  const TAccountAnswer &account = session_.Account;
  // The account request names all that the campaign wants; the session request names only what the
  // account allows. With 500 recipients, tracking and routing wanted but routing not allowed, the
  // first carries 500 in both TotalDest and TotalRout, the second only in TotalDest.
  const bool isCheck = kind == KindOfRequest::Account;
  TCheckRegisterInfos infos;
  infos.KindOfRequest = kind;
  infos.CampaignID = session_.Campaign.Preferences.Tracking.Id;
  if (IsTracked() && (isCheck || account.CanTrack)) infos.TotalDest = numbers.TotalDest;
  if (IsRouted() && (isCheck || account.CanRout)) {
    infos.TotalRout = numbers.TotalDest;
    infos.MsgSize = static_cast<int>(numbers.MessageSize);
  }
  infos.TotalCampaign = numbers.TotalCampaign;
  infos.GenericsCampaign = numbers.Generics;
  infos.TrapsCampaign = numbers.Traps;
  return infos;
}

void TSendRegistration::Record(const char *what, const TCheckRegisterInfos &infos) const {
  if (!OnRecord) return;
  const auto part = [](const char *name, int64_t value) {
    return std::string(":") + name + "=" + std::to_string(value);
  };
  // The parts run together without spaces. With 500 people, 20 generics and no traps a line begins
  // "[info]:DstCmp=500:GenCmp=20:TrpCmp=0:TrkID=".
  OnRecord(what + part("DstCmp", infos.TotalCampaign) + part("GenCmp", infos.GenericsCampaign) +
           part("TrpCmp", infos.TrapsCampaign) + ":TrkID=" + infos.CampaignID + part("totDst", infos.TotalDest) +
           part("TotRout", infos.TotalRout) + part("MsgSz", infos.MsgSize));
}

void TSendRegistration::CheckAccount() {
  // This comes before the request is filled, because the numbers in it depend on whether the
  // campaign is still tracked. SetLinksAddress also comes back to this method, so the questions
  // after it can be asked again.
  if (IsTracked() && !session_.Campaign.Content.HasHtml()) SwitchTrackingOff(true);
  TCheckRegisterInfos infos = RequestInfos(KindOfRequest::Account);
  if (!order_->IsTest())
    infos.ExtraParams = "record=" + session_.Campaign.Id + "&message=" + ServiceNameOfMessage(session_);
  Record("[info]", infos);
  // No request leaves on a silent connection. The handler gets an answer saying that nothing was
  // exchanged, and decides as it does for a service out of reach.
  if (tracking_.IsSilent()) return TrackingCheckEvent2({.LastStatus = HttpResult::NotExchanged});
  request_ = tracking_.CheckRegister(infos, Then(&TSendRegistration::TrackingCheckEvent2));
}

/// The unsubscribe link would have led to the service. What is chosen for a test says nothing about the letter itself.
void TSendRegistration::SwitchTrackingOff(bool forNow) {
  // The order's message is renewed last, from the changed document, so that it takes over both the
  // missing tracking and the unsubscribe address.
  const auto switchOff = [&](TCampaignDocument &campaign) {
    campaign.Preferences.Tracking.IsOffForNow = forNow;
    campaign.Content.Change([](TMessageRecords &message) { message.TrackingActive = false; });
    UnsubscribeByMail(campaign, AddressOfSender(session_.Campaign));
    RenewMessage(*order_, session_, campaign);
  };
  if (!order_->IsTest()) return switchOff(session_.Campaign);
  // A test changes only a copy. The order's message is made from that copy, while the campaign in
  // the session keeps its tracking.
  TCampaignDocument tested = session_.Campaign.Copy();
  switchOff(tested);
}

/// False when the chain has ended.
bool TSendRegistration::MaySendTracked(bool isCheck) {
  // `isCheck` is true for the answer about the account and false for the one about the session.
  // The information page and the comparison of ids belong to the first, so the person doesn't meet
  // them twice.
  const TAccountAnswer &account = session_.Account;
  if (!IsTracked()) return true;
  if (account.CanTrack) {
    if (isCheck && !account.ComUrlTracking.empty())
      dialogs_->ShowTrackingForm(ServicePage::TrackingInformation, account.ComUrlTracking);
    return true;
  }
  // The stored id went out with the request. An answer without any id means that the service
  // doesn't take this campaign for one of its own, and the send ends here.
  if (isCheck && !session_.Campaign.Preferences.Tracking.Id.empty() && account.CampaignID.empty()) {
    End(false, Loc("qsTrackingCIDError"));
    return false;
  }
  // Button 1 means to go on without tracking; any other ends the chain. A send without windows
  // gets 3 from the default dialogs, and so ends.
  if (dialogs_->ShowTrackingForm(ServicePage::CantTrack, account.ComUrlTracking) != 1) {
    End(false);
    return false;
  }
  SwitchTrackingOff(!session_.Program.NoMoreTrackingAsk); // he was told of this campaign alone
  return true;
}

/// The campaigns may have come back from a backup, or lie in a copy that a tool brings up to date later, and whoever has sent
/// since isn't there to tell.
bool TSendRegistration::MaySendWithoutRecord() {
  // Unlike the other questions of this chain, this one doesn't call End: the caller does so on
  // false. A test is never asked.
  const std::optional<TReportedSend> unknown = order_->IsTest() ? std::nullopt : SentUnknownHere(session_);
  if (!unknown) return true;
  const TCampaign &campaign = session_.Campaign;
  const std::string time = InterfaceDateTime(UTCToLocal(TDateTime::FromUnixTime(unknown->Time * 1000)));
  // When the record is this campaign's own, the text also gives the number of people reached as
  // known here, for comparison. For another record that number would have no bearing.
  const TActQuestion question{.text =
                                  unknown->Record == campaign.Id
                                      ? LocFormat("qsSentUnknownHere", unknown->People, time, campaign.Reached.Count())
                                      : LocFormat("qsSameUnknownHere", unknown->People, time),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .picture = Picture::Stopped,
                              .acts = {"qsSendAnyway"},
                              .leave = "qsDontSend",
                              .enterLeaves = true};
  return AskAct(session_.Ask, question).has_value();
}

bool TSendRegistration::MaySendRouted() {
  const TAccountAnswer &account = session_.Account;
  // False means that End has been called already.
  if (!IsRouted() || account.CanRout) return true;
  if (dialogs_->ShowTrackingForm(ServicePage::CantRoute, account.ComUrlRouting) != 1) {
    End(false);
    return false;
  }
  // Unlike tracking in a test, routing is switched off in the campaign itself, even for a test. It
  // stays off when the send then ends for want of SMTP settings.
  session_.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Routing.Use = false; });
  // Without routing the message needs SMTP settings of the campaign's own. If they are empty, the
  // person is led to the page where they are entered.
  if (!SMTPParamsEmpty(session_.Campaign.Preferences.Smtp)) return true;
  dialogs_->ShowPlace(SendPlace::SendProperties);
  End(false, Loc("qsSMTPErroneous"));
  return false;
}

/// A large message costs several credits for each recipient. False when the chain has ended.
bool TSendRegistration::MayCostMore() {
  const int cost = session_.Account.RoutCost;
  if (!IsRouted() || cost <= 1) return true;
  const std::string send = Loc("qsTextVersionErrorSend"), edit = Loc("qsEditMessage");
  // The text names the cost per message and the total: 2 credits for 500 recipients make 1000. The
  // product is taken in 64 bits, since a large list times the cost could exceed an int.
  const TActQuestion question{.text = LocFormat("qsSendCampaignWithMoreThanOneCreditPerMessage", cost,
                                                int64_t{cost} * order_->Numbers.TotalDest, send, edit),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsTextVersionErrorSend"},
                              .leave = "qsEditMessage",
                              .html = true};
  if (AskAct(session_.Ask, question)) return true;
  dialogs_->ShowPlace(SendPlace::Header);
  End(false);
  return false;
}

bool TSendRegistration::MayUseAnalytics() {
  // Account type 2 brings up the page, type 3 passes. The method runs after the account answer and
  // again after the session answer; once analytics are switched off, the second run passes without
  // a question.
  const bool isAllowed = session_.Account.AccountType >= FirstAccountWithAnalytics;
  if (!IsTracked() || !session_.Campaign.Preferences.Analytics.Use || isAllowed) return true;
  if (dialogs_->ShowTrackingForm(ServicePage::NoAnalytics, "") != 1) {
    End(false);
    return false;
  }
  session_.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Analytics.Use = false; });
  return true;
}

/// A service that was never given a public address can be tried by the person at this machine, and by nobody else. One that
/// doesn't answer at its address may still do so outside this network: only the person knows.
bool TSendRegistration::LinksReachPeople() {
  // Tests and untracked sends get no warning, and so pass at the next return.
  const std::string warning = IsTracked() && !order_->IsTest() ? LinksWarning(session_.Account) : "";
  const std::string &links = session_.Account.HitUrl;
  const bool isInNetwork = !IsLoopback(links) && LeadsToOwnNetwork(links);    // where all recipients may be, too
  const bool mayBeRight = isInNetwork || session_.Account.IsAtLinks == false; // seen from another network
  // An earlier confirmation by the person counts only while the address may be right. For a
  // loopback address that isn't otherwise in doubt, the question comes even if it was once
  // confirmed.
  if (warning.empty() || (mayBeRight && IsRightLinksAddress(session_))) return true;
  TActQuestion question{.text = WithUntrackedHint(warning, session_.Campaign),
                        .caption = Loc("qsDialogCaptionAttention"),
                        .picture = Picture::Stopped,
                        .acts = {"qsSendUntracked", "qsSetLinksAddress"}};
  // Offered under the same condition as above, as otherwise the confirmation noted below would be
  // ignored next time.
  if (mayBeRight) question.acts.push_back("qsLinksAddressIsRight");
  const TAct act = AskAct(session_.Ask, question);
  if (act == "qsLinksAddressIsRight") {
    NoteRightLinksAddress(session_);
    return true;
  }
  if (act == "qsSendUntracked") {
    SwitchTrackingOff(true);
    return true;
  }
  // False stops the caller in both cases, but only End closes the chain. SetLinksAddress keeps it
  // open and continues it from its own answers.
  act ? SetLinksAddress() : End(false);
  return false;
}

/// The send goes on by itself. After a refused address the same question comes again.
void TSendRegistration::SetLinksAddress() {
  const std::string present = tracking_.LinksAddress();
  const TTextAnswer address = session_.Ask.AskText({.text = Loc("qsLinksAddressText"),
                                                    .value = IsLoopback(present) ? "" : present, // it was refused
                                                    .caption = Loc("qsDialogCaptionAttention")});
  if (!address.confirmed) return End(false);
  // First the address is changed, then the links are tried, then the account is asked again from
  // the start. Neither answer is looked at here: CheckAccount leads back to LinksReachPeople,
  // which judges by the renewed account data.
  request_ = tracking_.ChangeLinksAddress(address.value, [this](const TTrackingAnswer &) {
    request_ = tracking_.CheckRegister({.TriesLinks = true}, [this](const TTrackingAnswer &) { CheckAccount(); });
  });
}

void TSendRegistration::TrackingCheckEvent2(const TTrackingAnswer &answer) {
  const TAccountAnswer &account = session_.Account;
  if (answer.Result != TrackingResult::Done) {
    // Who neither follows nor routes the campaign needs no service.
    if (!IsTracked() && !IsRouted()) return End(true);
    // A routed campaign can't do without the service, so no choice is offered. One that is only
    // tracked may still leave untracked, as asked below.
    if (IsRouted()) return End(false, ServiceFailure(answer.LastStatus));
    const TActQuestion question{.text = WithUntrackedHint(ServiceFailure(answer.LastStatus), session_.Campaign),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .picture = Picture::Stopped,
                                .acts = {"qsSendUntracked"},
                                .leave = "qsDontSend"};
    if (!AskAct(session_.Ask, question)) return End(false);
    SwitchTrackingOff(true);
    return End(true);
  }
  if (!account.ComUrl.empty() && dialogs_->ShowTrackingForm(ServicePage::Information, account.ComUrl) == 2)
    return End(false);
  if (!MaySendWithoutRecord()) return End(false);
  // These methods call End themselves before they return false, so a plain return is enough;
  // another End would be superfluous. Tracking comes first because the later questions depend on
  // whether it is still on.
  if (!MaySendTracked(true) || !MaySendRouted()) return;
  if (IsRouted() && !account.ComUrlRouting.empty())
    dialogs_->ShowTrackingForm(ServicePage::RoutingInformation, account.ComUrlRouting);
  if (!MayCostMore() || !MayUseAnalytics() || !LinksReachPeople()) return;
  // Only what is wanted and also allowed needs a session. Otherwise the same successful answer
  // goes straight to TrackingEvent2, which ends the chain for an untracked campaign.
  if ((IsTracked() && account.CanTrack) || (IsRouted() && account.CanRout)) CheckPersoTrkLinks();
  else TrackingEvent2(answer); // nothing to register
}

// A company may send its links through a domain of its own: it must lead to the service.

void TSendRegistration::CheckPersoTrkLinks() {
  const TAccountAnswer &account = session_.Account;
  // One differing address is enough to count as a domain of the company's own. Untracked campaigns
  // skip the test, since it concerns only tracked links.
  const bool isOwn =
      !EqualNoCase(account.HitUrl, account.RealHitUrl) || !EqualNoCase(account.UsbUrl, account.RealUsbUrl);
  if (!isOwn || !IsTracked()) return ServerCampaignSessionCreate();
  ownLinksReport_.clear();
  redirections_ = 0;
  // The unsubscribe address follows from OwnLinkAnswered once this one has passed, and the session
  // is created after both.
  TestOwnLink(OwnLink::Hits, account.HitUrl);
}

void TSendRegistration::TestOwnLink(OwnLink link, const std::string &address) {
  // Redirects aren't followed by the request itself, so that OwnLinkAnswered can compare each
  // target with the service's real address.
  request_ = tracking_.TestUrl({.Url = WithQuestionMark(address), .FollowRedirects = false},
                               [this, link](const TTrackingAnswer &answer) { OwnLinkAnswered(link, answer); });
}

void TSendRegistration::OwnLinkAnswered(OwnLink link, const TTrackingAnswer &answer) {
  const TAccountAnswer &account = session_.Account;
  const bool isHits = link == OwnLink::Hits;
  const std::string target = Trim(answer.RedirectUrl);
  const bool isRedirected = answer.LastStatus >= 300 && answer.LastStatus < 400 && !target.empty();
  const std::string &real = isHits ? account.RealHitUrl : account.RealUsbUrl;
  if (isRedirected && EqualNoCase(WithQuestionMark(target), WithQuestionMark(real))) {
    ownLinksReport_ += Loc(isHits ? "qsPersoTrkLinks_Page1TestOK" : "qsPersoTrkLinks_Page2TestOK") + "<BR><BR>";
    if (!isHits) return ServerCampaignSessionCreate();
    // The unsubscribe link gets the full number of redirects again, whatever the first link has
    // used up.
    redirections_ = 0;
    return TestOwnLink(OwnLink::Unsubscribe, account.UsbUrl);
  }
  // With a maximum of 2, the address itself and two further targets are requested. If the third
  // answer again leads somewhere other than the real address, the test fails.
  if (isRedirected && redirections_ < session_.Options.CheckTrkLnkRedirMax) {
    ++redirections_;
    return TestOwnLink(link, target);
  }
  // The report is added to, not replaced: when the second link fails, the person still sees that
  // the first one passed.
  ownLinksReport_ += Loc(isHits ? "qsPersoTrkLinks_Page1TestERROR" : "qsPersoTrkLinks_Page2TestERROR") + " (" +
                     std::to_string(answer.LastStatus) + ")<BR>";
  ErrorPersoTrkLinks(answer);
}

void TSendRegistration::ErrorPersoTrkLinks(const TTrackingAnswer &answer) {
  // The answer is cut first and then reduced to text, since the report around it is HTML. Of an
  // answer of 3000 bytes the first 1024 are used, and the dots show that more followed.
  std::string shown = HtmlToText(std::string_view(answer.AnswerText).substr(0, LongestShownAnswer));
  if (answer.AnswerText.size() > LongestShownAnswer) shown += "<BR>...";
  ownLinksReport_ += "<FONT color=\"#FF0000\">" + shown + "</FONT>";
  session_.Ask.Ask({.text = Loc("qsErrorPersoTrkLinks") + "<BR><BR>" + ownLinksReport_,
                    .caption = Loc("qsDialogCaptionAttention"),
                    .picture = Picture::Error,
                    .html = true});
  // No text goes with it, because the person has just read the report.
  End(false);
}

std::string TSendRegistration::SessionParams() const {
  const TSendNumbers &numbers = order_->Numbers;
  // Both are needed for an unsubscribe code; a campaign without tracking, or an account that
  // doesn't allow it, sends "0".
  const bool isTracked = IsTracked() && session_.Account.CanTrack;
  const auto kind = static_cast<UnsubscribeKind>(session_.Campaign.Preferences.Tracking.UnsubscribeKind);
  std::string params = "ver=" + VersionDigits() + "&gens=" + std::to_string(numbers.Generics) +
                       "&traps=" + std::to_string(numbers.Traps) + "&unics=" + std::to_string(numbers.Uniques) +
                       "&test=" + (numbers.IsTest ? "1" : "0") + "&WKSgens=" + std::to_string(numbers.UniqueGenerics) +
                       "&proves=1&USB=" + (isTracked ? UnsubscribeCode(kind) : "0");
  if (numbers.ScheduledSendDate)
    params += "&ScheduledSend=" + HTTPEncode(FormatDateTime("dd/MM/yyyy hh:nn", numbers.ScheduledSendDate));
  return params;
}

void TSendRegistration::ServerCampaignSessionCreate() {
  TCheckRegisterInfos infos = RequestInfos(KindOfRequest::Session);
  infos.ExtraParams = SessionParams();
  // A request body is attached only when the checks have left a quality report.
  if (const std::string &report = order_->Numbers.QualityReport; !report.empty())
    infos.PostStream = std::make_shared<std::istringstream>(report);
  Record("[create]", infos);
  request_ = tracking_.CheckRegister(infos, Then(&TSendRegistration::TrackingEvent2));
}

void TSendRegistration::TrackingEvent2(const TTrackingAnswer &answer) {
  // From here on a failure ends the send with its text; the choice to go on untracked was offered
  // only at the account request.
  if (answer.Result != TrackingResult::Done) return End(false, ServiceFailure(answer.LastStatus));
  // The permissions are looked at again, as this answer may have brought other account data than
  // the first. Each method has called End when it returns false.
  if (!MaySendTracked(false) || !MaySendRouted() || !MayUseAnalytics()) return;
  const TAccountAnswer &account = session_.Account;
  if (!IsTracked() || !account.CanTrack) return End(true);
  // With the same id, compared without regard to case, the date and the state of the links stay as
  // they were.
  if (!EqualNoCase(session_.Campaign.Preferences.Tracking.Id, account.CampaignID))
    session_.Campaign.ChangePreferences([&](TCampaignPreferences &settings) {
      settings.Tracking.Id = account.CampaignID;
      settings.Tracking.AreLinksGiven = false; // nobody has a mail with its links
      settings.Tracking.IdDate = InterfaceDateTime(TDateTime::Now());
    });
  if (account.CampaignID.empty()) return End(false, Loc("qsExecError001"));
  // The id is written down with the campaign before the links are posted. If that fails, the send
  // ends and no links leave.
  try {
    NoteLetter(session_.Campaign.RecordPlaces(), account.CampaignID);
  } catch (const EFileError &error) {
    return End(false, error.what());
  }
  // True means that a request is under way and HttpPostEvent2 will end the chain. Without links
  // there is no answer to wait for, so it ends here.
  if (!SendTrackingLinks()) End(true);
}

/// What web pages learn of those who come from the mail. Later sessions tell the date of the first one, else the campaign
/// would have a new name in the company's statistics each time.
std::string TSendRegistration::Analytics() const {
  // The settings and the message below are copies. A first sending date and a routing id go into
  // them only to fill the variables, so neither the campaign nor the order is changed by a send
  // that may still fail.
  TCampaignPreferences settings = session_.Campaign.Preferences;
  if (!settings.Analytics.Use) return "";
  if (settings.StartSendCmp.empty()) SetFirstSending(settings, order_->Start);
  TMessageSnapshot message = order_->Message;
  message.RoutingId = session_.Account.RoutID;
  if (IsRouted()) message.Mode = SendMode::Routing;
  const std::tm clock = SendersClock(settings);
  const auto filled = [&](const std::string &text) { return FillVariables(text, message, clock); };
  return GetGoogleAnalyticsURLSuffix(filled(settings.Analytics.Source), filled(settings.Analytics.Medium),
                                     filled(settings.Analytics.Campaign));
}

/// Corrected links lead elsewhere for those who have got them, too. That is for the sender alone to say.
void TSendRegistration::KeepLinksOfMails() {
  TCampaign &campaign = session_.Campaign;
  if (!campaign.Preferences.Tracking.AreLinksGiven) return;
  // New numbers keep the links of this send apart from those in mails already delivered. The flag
  // is cleared so that another attempt doesn't number them again, and the order's message is
  // renewed to carry the new numbers.
  campaign.Content.Change([](TMessageRecords &message) { message.Links.NumberAnew(); });
  campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Tracking.AreLinksGiven = false; });
  RenewMessage(*order_, session_, campaign);
}

/// Each time: the service may have been restored from a backup that doesn't know them. False when there are none.
bool TSendRegistration::SendTrackingLinks() {
  KeepLinksOfMails();
  // This has to stand between its neighbours: the step before may replace the order's message, and
  // the list is calculated from the message with its tracking data.
  order_->Message.Tracking = session_.TrackingInfos(session_.Campaign);
  const std::string list = CalcLinksStream(order_->Message, Analytics());
  if (list.empty()) return false;
  // Kept until the answer comes, as HttpPostEvent2 stores exactly the list that was posted and
  // takes its digest.
  newLinks_ = list;
  const TUrlParts server = ParseURL(session_.Account.GetUrl);
  request_ = tracking_.HttpPost({.Host = server.Host,
                                 .Port = server.Port,
                                 .Referrer = "QVPOST",
                                 .Path = "/qv/ev",
                                 .Body = std::make_shared<std::istringstream>(list),
                                 .Secure = server.Secure},
                                Then(&TSendRegistration::HttpPostEvent2));
  return true;
}

void TSendRegistration::HttpPostEvent2(const TTrackingAnswer &answer) {
  if (!IsLinksListAcceptedByServer(answer))
    return End(false, LocFormat("qsTrackingLinksListPostError", answer.LastStatus,
                                answer.AnswerText.empty() ? answer.LastErrorText : answer.AnswerText));
  try {
    TServiceMemory(session_.Folders.ApplicationData()).AddLinks(newLinks_);
  } catch (const ETovarelle &error) { // else the links of these mails could die with the service
    return End(false, error.what());
  }
  const std::string digest = MD5DigestToStr(MD5String(newLinks_));
  // An unchanged digest leaves the preferences alone.
  if (digest != session_.Campaign.Preferences.Tracking.LinksListMd5)
    session_.Campaign.ChangePreferences([&](auto &settings) { settings.Tracking.LinksListMd5 = digest; });
  End(true);
}

bool TSendRegistration::IsLinksListAcceptedByServer(const TTrackingAnswer &answer) const {
  if (answer.Result != TrackingResult::Done || answer.LastStatus != 200) return false;
  std::vector<std::string> lines;
  std::istringstream text(answer.AnswerText);
  // Lines are split at the line feed, and trimming takes off a carriage return before it, which
  // would spoil the comparisons below.
  for (std::string line; std::getline(text, line);) lines.push_back(Trim(line));
  if (lines.empty()) return false;
  const TCampaign &campaign = session_.Campaign;
  // An empty list is fine only when the campaign has no active tracked links; otherwise links have
  // been lost on the way.
  if (EqualNoCase(lines[0], "Empty LinksList not saved"))
    return campaign.Content.Links.GetTrackedLinksActiveCount(true) == 0;
  if (!EqualNoCase(lines[0], "LinksList Saved")) return false;
  // The id line is optional: an answer that only says "LinksList Saved" passes. If there is one,
  // it must name this message, so "ID=7" is refused when the links carry 8.
  return lines.size() < 2 || lines[1].empty() || EqualNoCase(lines[1], "ID=" + order_->Message.Tracking.IdInLinks());
}
