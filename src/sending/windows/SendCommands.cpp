/*
 * Carries out what people ask for around a send: starting it, planning it, clearing the record of
 * who was reached, and looking after the signature and the web copy that go with the message.
 * Sends other than tests first settle what happens to people who were written to before, then go
 * to the sending session in the workspace. Simple choices are written through settings_ under the
 * name of their control, and groups of values through ChangePreferences. Edits of an existing
 * signature or web copy are stored from a copy of the whole collection, which replaces the one in
 * memory only after it was saved.
 */
#include "sending/windows/SendCommands.h"
#include "base/Errors.h"
#include "base/FolderLock.h"
#include "deliverability/Blacklists.h"
#include "online/InternetContext.h"
#include "online/TrackingActions.h"
#include "recipients/Recipients.h"
#include "recipients/windows/SelectAutoColLng.h"
#include "routing/RoutingSessions.h"
#include "routing/SessionTexts.h"
#include "sending/SendSession.h"
#include "sending/SentFlags.h"
#include "sending/UnsubscribePreview.h"
#include "sending/smtp/SPAM.h"
#include "sending/windows/ShowTracking.h"
#include "session/Senders.h"
#include "shared/Acts.h"
#include "shared/Dates.h"
#include "shared/Emails.h"
#include "shared/Html.h"
#include "shared/Loc.h"
#include "shared/Programs.h"
#include "ui/DateTimeForm.h"
#include "ui/Messages.h"
#include "ui/PostOnce.h"
#include "ui/dialogs/SmtpSetupForm.h"
#include "workspace/CampaignWatch.h"
#include "workspace/Campaigns.h"
#include "workspace/KnownCampaigns.h"
#include "workspace/Workspace.h"
#include <QApplication>

namespace {

constexpr int ScheduledDays = 90; // today and 89 more

/// Whoever doesn't say whose version holds goes on editing, and so does who can't store it now.
bool EditUntilStored(TAsk &ask, const std::function<bool()> &edit, const std::function<void()> &store) {
  // The edit callback works on an object that the caller keeps, so what was typed is still there
  // when the editor opens again. EAbort leads back to it without a message, an ETovarelle with
  // one; only leaving the editor gives false.
  while (edit()) {
    try {
      store();
      return true;
    } catch (const EAbort &) {
    } catch (const ETovarelle &error) {
      ask.Tell(error.what(), Picture::Error);
    }
  }
  return false;
}

} // namespace

TSendCommands::TSendCommands(TWorkspace &workspace) : w_(workspace), settings_(workspace) {}

void TSendCommands::Send(SendKind kind) {
  // A test goes out without the question about earlier messages, since it doesn't concern the
  // recipients of the campaign.
  if (kind != SendKind::Test && !MayLeaveOutEarlier()) return;
  if (kind == SendKind::Scheduled) return SendScheduled();
  if (kind == SendKind::Now) return w_.Sending.DoSendCampaign(false);
  // A test needs at least one test address; without one nothing is sent and a message says why.
  if (!settings_.TestEmails().empty()) return w_.Sending.DoSendCampaign(true);
  QApplication::beep();
  ModalMessage(Loc("qsNoTestEmail"), Loc("qsDialogCaptionAttention"), Picture::Information);
}

/// Next month's newsletter may be written over the last one: it would go to those who have come since.
bool TSendCommands::MayLeaveOutEarlier() {
  try {
    const int people = CountOfEarlierMessages(w_);
    // Nobody was written to earlier, so there is nothing to ask.
    if (people == 0) return true;
    const TAct act =
        AskAct(w_.Ask, {.text = LocFormat(WasSentBefore(w_) ? "qsSendPerhapsOther" : "qsSendOtherMessage", people),
                        .caption = Loc("qsDialogCaptionAttention"),
                        .acts = {"qsSendToOthers", "qsSendToEverybody"},
                        .enterLeaves = true}); // pressed twice on "Send"
    // Three ways out: closing the question gives no act and stops the send; "qsSendToOthers" goes
    // on with the record untouched; "qsSendToEverybody" first clears the record, except for those
    // who already have this very message. If the merge or the clearing fails, the send doesn't
    // start.
    return act == "qsSendToEverybody" ? w_.Recipients.EmailsDbMerge() && IncludeAgain(WhoHasThisMessage(w_))
                                      : act.has_value();
  } catch (const ETovarelle &error) {
    w_.Ask.Tell(error.what(), Picture::Error);
    // If it can't be found out who was written to, the send is held back rather than started on a
    // guess.
    return false;
  }
}

void TSendCommands::SendScheduled() {
  // Adding the hour before cutting the minutes lets the date move on too: 14:20 gives 15:00, and
  // 23:30 gives 00:00 of the next day.
  QDateTime when = QDateTime::currentDateTime().addSecs(60 * 60);
  when.setTime(QTime(when.time().hour(), 0)); // the next full hour
  // Something kept the campaign from being planned, and is mended now.
  if (const TDateTime chosen = w_.Sending.View().ScheduledTime; chosen > TDateTime::Now())
    when = QDateTime::fromMSecsSinceEpoch(LocalToUTC(chosen).Milliseconds());
  const TCampaignPreferences &preferences = w_.Campaign.Preferences;
  const char *help = !preferences.Routing.Use         ? "qsSendScheduledSelectDateTimeHelpMsg"
                     : preferences.AutoUpdate.empty() ? "qsSendScheduledSelectDateTimeHelpMsgRouting"
                                                      : "qsSendScheduledSelectDateTimeHelpMsgDatabase";
  // The hint about the platform is added only while routing is off and its check box could be used
  // now.
  const bool mayChoosePlatform = !preferences.Routing.Use && settings_.WhyDisabled("CheckUseRouting").empty();
  const std::string text = Loc(help) + (mayChoosePlatform ? " " + Loc("qsSendScheduledChoosePlatform") : "");
  // The dialog works on the same variable each time, so after a refused time it opens with that
  // choice. Canceling it ends the loop without a send.
  while (AskUserForDateTime(when, true, ScheduledDays, text)) {
    const TDateTime time = DateTimeOf(when);
    // Compared with the clock after the dialog has closed, because a time that was still ahead
    // when it opened may have passed meanwhile.
    if (time > TDateTime::Now()) return w_.Sending.DoSendCampaign(false, time);
    // Somebody who meant tomorrow may have left the day as it was.
    w_.Ask.Tell(LocFormat("qsSendScheduledPassed", DateAndTimeInWords(time)), Picture::Stopped);
  }
}

void TSendCommands::SmtpSetupButClick() {
  // True means the offer was accepted and routing is now switched on, so the server settings are
  // not asked for.
  if (PromoteKDWOnAction()) return;
  const TSmtpSetup &smtp = w_.Campaign.Preferences.Smtp;
  const TSmtpSetup usual;
  std::string server = smtp.Server;
  // A port written in the server text comes before the stored one, and the default is last: with
  // 2525 in the text and 25 stored, the form opens with 2525. TakePort gets a local copy, so
  // canceling the form changes nothing.
  const int written = TakePort(server);
  TSmtpSetupForm form({.port = written     ? written
                               : smtp.Port ? smtp.Port
                                           : usual.Port,
                       .timeout = smtp.Timeout ? smtp.Timeout : usual.Timeout,
                       .authenticated = smtp.Authentification,
                       .userName = smtp.UserName,
                       .password = smtp.Password,
                       .isPortWrong = w_.Sending.StoppedAt() == MendAt::Port});
  if (form.ShowModal() != Modal::Ok) return;
  const TSmtpSetupFields fields = form.Fields();
  w_.Campaign.ChangePreferences([&](TCampaignPreferences &settings) {
    // The server is stored as TakePort left it, beside the port from the form. All fields go in
    // through one change of the preferences.
    settings.Smtp.Server = server;
    // A field left at 0 gets the default, as when the form was filled.
    settings.Smtp.Port = fields.port ? fields.port : usual.Port;
    settings.Smtp.Timeout = fields.timeout ? fields.timeout : usual.Timeout;
    settings.Smtp.Authentification = fields.authenticated;
    settings.Smtp.UserName = fields.userName;
    settings.Smtp.Password = fields.password;
  });
}

void TSendCommands::DisplayRoutingCost() {
  const TSendSession::TDestCounts counts = w_.Sending.CalcDest();
  const int recipients = counts.Send;
  // The answer comes through a callback, so the number of recipients and the problem found in
  // counting are captured by value.
  cost_ = w_.Tracking.CheckRegister(
      {.TotalRout = recipients, .MsgSize = static_cast<int>(w_.MessageBuilds.MessageSize())},
      [this, recipients, problem = counts.Error](const TTrackingAnswer &answer) {
        // Only the text of a failure is carried on, not the answer, which is a reference that may
        // be gone when the posted step runs.
        PostOnce(&w_.RoutingSessions, "cost",
                 [this, recipients, problem,
                  failure = answer.Result == TrackingResult::Done ? "" : ServiceFailure(answer.LastStatus)] {
                   if (!failure.empty()) return w_.Ask.Tell(failure, Picture::Error);
                   // A problem in counting doesn't keep the cost from being shown; it is added
                   // beneath it.
                   const std::string note = problem.empty() ? "" : "<br><br>" + HtmlToText(problem);
                   HtmlModalMessage(RoutingCostText(w_.Account, recipients) + note, Loc("qsDialogCaptionAttention"));
                 });
      });
}

void TSendCommands::InitSentFlags() {
  if (!w_.Recipients.EmailsDbMerge()) return; // else what an earlier send has left there would come back
  std::vector<std::string> except;
  std::string question;
  try {
    // Whoever has this message is found before any question, as both the choice offered and what
    // is cleared depend on it.
    except = WhoHasThisMessage(w_);
    question = QuestionBeforeClear(w_, w_.Blacklists.CreateRowlists(false).Lists.get());
  } catch (const ETovarelle &error) {
    return w_.Ask.Tell(error.what(), Picture::Error);
  }
  // If recipients of this campaign already have the message, people choose whether those are
  // included too; otherwise a plain confirmation is enough.
  if (const std::vector<std::string> people = AddressesOf(w_.Campaign.Recipients, except); !people.empty()) {
    const TAct act = AskAct(w_.Ask, {.text = LocFormat("qsIncludeWhoHasIt", people.size(), NamesOf(people)),
                                     .caption = Loc("qsDialogCaptionAttention"),
                                     .acts = {"qsIncludeOthers", "qsIncludeEverybody"},
                                     .destroys = true});
    if (!act) return;
    // An empty list of exceptions makes IncludeAgain clear the record for everybody.
    if (act == "qsIncludeEverybody") except.clear();
  } else if (!ConfirmAct(w_.Ask, question, "qsIncludeEverybody", true)) {
    return;
  }
  IncludeAgain(except);
}

bool TSendCommands::IncludeAgain(const std::vector<std::string> &except) {
  // Tracking that is only off for now still counts as tracked, so the tracking record is cleared
  // along with the addresses.
  const bool isOff = w_.Campaign.Preferences.Tracking.IsOffForNow, // what was sent is followed by nobody
      isTracked = w_.Campaign.Content.TrackingActive || isOff;
  // Asked only where results can be lost: tracking is on and the campaign has a tracking id. A
  // refusal leaves before anything is changed.
  if (isTracked && !isOff && !w_.Campaign.Preferences.Tracking.Id.empty() &&
      !ConfirmAct(w_.Ask, Loc("qsConfirmRAZResults"), "qsDeleteResults", true))
    return false;
  bool isDone = false;
  try {
    TakeOwnRecord(w_.Campaign);
    KnowCampaign(w_.Campaign.Folder, w_.Folders.ApplicationData(), w_.Campaign.Preferences.CampaignId);
    // Both ways spare the people in except, who stay marked as having got the message.
    isTracked ? TrackingAndEmailsDBClear(w_.Campaign, except) : EmailsDbClear(w_.Campaign, except);
    w_.Campaign.ChangePreferences([&](TCampaignPreferences &settings) {
      TSenders(w_).GiveBlacklists(w_.Campaign.Content.HeaderInfos.FromMail, settings);
    });
    // Set as the last step, so an error in any step before it makes the caller see a failure.
    isDone = true;
  } catch (const ETovarelle &error) {
    w_.Ask.Tell(error.what(), Picture::Stopped);
  }
  emit w_.Watch.ResultsChanged(); // the settings, which the page follows, may be as they were
  return isDone;
}

/// A campaign that was copied from another customer's has his signature. What is changed there becomes an own one.
bool TSendCommands::IsOfAnotherCompany(SenderPart part, const std::string &id) const {
  // Companies are compared, not addresses, so colleagues share their signatures and copies; a part
  // without a known owner counts as nobody else's.
  const std::string &sender = w_.Campaign.Content.HeaderInfos.FromMail, owner = TSenders(w_).OwnerOf(part, id, sender);
  return !owner.empty() && CompanyOf(owner) != CompanyOf(sender);
}

/// Other campaigns lose what they use, too: which ones they are.
std::string TSendCommands::UsedElsewhere(std::string TCampaignFolder::*used, const std::string &id) const {
  constexpr int most = 10;
  std::string names;
  int count = 0;
  // The campaign at hand is left out. The count goes on after the tenth name, though no more are
  // added: with 12 others there are ten names and then the "…".
  for (const TCampaignFolder &campaign : CampaignFolders(w_.Folders.Campaigns))
    if (campaign.*used == id && campaign.Name != w_.Campaign.Name() && ++count <= most) names += "|\t" + campaign.Name;
  if (count > most) names += "|\t…";
  return names.empty() ? "" : "||" + Loc("qsUsedByCampaigns") + names;
}

void TSendCommands::DeleteSignature() {
  // Kept as a copy, since the setting it comes from is changed at the end.
  const std::string id = w_.Campaign.Preferences.SignatureId;
  if (!w_.Signatures.SignatureExists(id)) return QApplication::beep();
  if (!ConfirmAct(w_.Ask, Loc("qsConfirmDeleteSignature") + UsedElsewhere(&TCampaignFolder::SignatureId, id),
                  "qsdestroy", true))
    return;
  w_.Signatures.TakeOthers();
  w_.Signatures.DeleteSignature(id);
  w_.Signatures.SaveSignatures(w_.Folders.ApplicationData());
  // The campaign must not go on naming a signature that is gone.
  settings_.SetValue("ComboIncludeSignature", TCampaignPreferences::NoId);
}

void TSendCommands::ChooseWebCopy(const std::string &id) {
  const std::string former = w_.Campaign.Preferences.WebCopyId;
  // The choice is set first and then tried: if FitCharset refuses, the former one is put back.
  const auto choose = [&](const std::string &chosen) {
    settings_.SetValue("ComboWebCopyInclude", chosen);
    if (!w_.Campaigns.FitCharset()) settings_.SetValue("ComboWebCopyInclude", former);
  };
  // An ordinary copy is chosen directly; "-1" and the default one lead to making a new copy.
  if (id != "-1" && id != TWebCopies::DefaultId) return choose(id);
  TWebCopyInfos copy;
  // A model that is found fills the editor in advance. Its link text is a key and is translated
  // here, and the id is emptied because the result is a new item, not a change of the model.
  if (const TWebCopyInfos *model = w_.WebCopies.GetItemByID(id)) {
    copy = *model;
    copy.Link.Text = Loc(copy.Link.Text);
    copy.ID.clear();
  }
  if (!EditWebCopy || !EditWebCopy(copy)) return;
  const TFolderLock lock(w_.Folders.ApplicationData()); // nobody else takes its id meanwhile
  const std::string added = w_.WebCopies.AddItem(copy);
  w_.WebCopies.Save(w_.Folders.ApplicationData());
  // If the choice is refused, only the campaign's setting goes back; the new copy has been saved
  // and stays in the list.
  choose(added);
}

bool TSendCommands::EditOwnCopy() {
  w_.WebCopies.TakeOthers();
  const TWebCopyInfos *stored = w_.WebCopies.GetItemByID(w_.Campaign.Preferences.WebCopyId);
  if (!stored) return QApplication::beep(), false;
  TWebCopyInfos copy = *stored;
  // The id from before the edit: store may give the copy another one, and the comparison at the
  // end shows whether it did.
  const std::string id = copy.ID;
  const bool isOfAnother = IsOfAnotherCompany(SenderPart::WebCopy, id);
  /// Both have sent with it, and only one of them moves.
  const auto leavesAnother = [&] {
    // Looked up under the former id at each attempt to store, so a retry compares with what the
    // collection holds then.
    const TWebCopyInfos *now = w_.WebCopies.GetItemByID(id);
    return now && !EqualNoCase(now->FTPNickName, copy.FTPNickName) &&
           TSenders(w_).WebCopiesOfOthers(w_.Campaign.Content.HeaderInfos.FromMail).contains(id);
  };
  const auto store = [&] {
    // Changes go to a copy of the collection; if saving throws, the one in memory stays as it was
    // and the editor opens again.
    TWebCopies copies = w_.WebCopies;
    if (isOfAnother || leavesAnother()) {
      const std::string name = copy.Name;
      // Numbers are tried until a name is free: if "Shop" is taken, "Shop 2" is next, then "Shop
      // 3".
      for (int number = 2; !copies.GetItemIDByName(copy.Name).empty(); ++number) // the other's
        copy.Name = name + " " + std::to_string(number);
      copy.ID = copies.AddItem(copy);
    } else {
      copies.Replace(copy);
    }
    copies.Save(w_.Folders.ApplicationData(), &w_.Ask);
    w_.WebCopies = std::move(copies);
  };
  if (!EditUntilStored(
          w_.Ask, [&] { return EditWebCopy && EditWebCopy(copy); }, store))
    return false;
  // A new id means that a separate copy was added, so the campaign has to be switched over to it.
  if (copy.ID != id) settings_.SetValue("ComboWebCopyInclude", copy.ID);
  // Needed even if the id is the same, because then no setting has changed though the copy has.
  w_.Campaign.SetDirty(true);
  return true;
}

void TSendCommands::DeleteOwnCopy() {
  const TWebCopyInfos *copy = w_.WebCopies.GetItemByID(w_.Campaign.Preferences.WebCopyId);
  // The default copy can't be deleted; it is the model from which ChooseWebCopy makes new ones.
  if (!copy || copy->ID == TWebCopies::DefaultId) return QApplication::beep();
  if (!ConfirmAct(w_.Ask,
                  LocFormat("qsConfirmDeleteWebCopy", copy->Name) +
                      UsedElsewhere(&TCampaignFolder::WebCopyId, copy->ID),
                  "qsdestroy", true))
    return;
  w_.WebCopies.DeleteItemByID(copy->ID);
  w_.WebCopies.Save(w_.Folders.ApplicationData());
  settings_.SetValue("ComboWebCopyInclude", TCampaignPreferences::NoId);
}

void TSendCommands::EditSignature() {
  w_.Signatures.TakeOthers();
  const TSignature *stored = w_.Signatures.GetSignatureInfos(w_.Campaign.Preferences.SignatureId);
  if (!stored) return QApplication::beep();
  TSignature signature = *stored;
  // Decided once, before the edit: store overwrites signature.Id, and a retry must still add a
  // separate signature.
  const bool isOfAnother = IsOfAnotherCompany(SenderPart::Signature, signature.Id);
  const auto store = [&] {
    TSignatures signatures = w_.Signatures;
    if (isOfAnother) {
      const std::string name = signature.Name;
      // AddSignature gives an empty id when the name is taken, so numbers from 2 upward are
      // appended until one is accepted.
      signature.Id = signatures.AddSignature(name, signature.Html, signature.Text);
      for (int number = 2; signature.Id.empty(); ++number) // its own name is taken by the other's
        signature.Id = signatures.AddSignature(name + " " + std::to_string(number), signature.Html, signature.Text);
    } else {
      // The user's own signature keeps its id, so campaigns that refer to it need no new choice.
      signatures.ReplaceAndRenameSignature(signature.Id, signature.Html, signature.Text, signature.Name);
    }
    signatures.SaveSignatures(w_.Folders.ApplicationData(), &w_.Ask);
    w_.Signatures = std::move(signatures);
  };
  if (!EditUntilStored(
          w_.Ask, [&] { return EditContent && EditContent(signature); }, store))
    return;
  if (isOfAnother) settings_.SetValue("ComboIncludeSignature", signature.Id);
  w_.Campaign.SetDirty(true);
  emit w_.Campaign.ContentChanged(0); // what is sent is another message now
  // The new text may need another charset. Unlike in ChooseSignature, there is no former choice to
  // go back to, so the result isn't used.
  w_.Campaigns.FitCharset();
}

void TSendCommands::NewSignature() {
  TSignature signature;
  if (!EditContent || !EditContent(signature)) return;
  const TFolderLock lock(w_.Folders.ApplicationData()); // nobody else takes its id or name meanwhile
  const std::string id = w_.Signatures.AddSignature(signature.Name, signature.Html, signature.Text);
  // The name was refused: nothing is saved and the campaign keeps its signature.
  if (id.empty()) return QApplication::beep();
  w_.Signatures.SaveSignatures(w_.Folders.ApplicationData());
  ChooseSignature(id);
}

void TSendCommands::ChooseSignature(const std::string &id) {
  const std::string former = w_.Campaign.Preferences.SignatureId;
  settings_.SetValue("ComboIncludeSignature", id);
  // The same trial as for a web copy: a refusal by FitCharset brings the former signature back.
  if (!w_.Campaigns.FitCharset()) settings_.SetValue("ComboIncludeSignature", former);
}

void TSendCommands::DoOptionClickEvent(const std::string &value) {
  // Any value but "-1" is a finished choice; "-1" asks for the column and the languages first.
  if (value != "-1") return void(settings_.SetValue("ComboAutoLanguage", value));
  TAutoLanguage language = w_.Campaign.Preferences.Language;
  if (SelectColLng(w_, language) != Modal::Ok) return;
  // The form worked on a copy, so canceling leaves the preferences alone. The mode is set after
  // it, and mode and details are stored in one change.
  language.Mode = DetectLanguage;
  w_.Campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.Language = language; });
}

void TSendCommands::UnsubscribePreview() {
  // The preview is made for the current recipient, and a beep tells that the browser couldn't be
  // opened.
  const std::string address = UnsubscribePreviewUrl(w_, w_.Recipients.GetCurrent());
  if (!BrowseUrl(address)) QApplication::beep();
}

bool TSendCommands::PromoteKDWOnAction() {
  const int account = w_.Account.AccountType;
  const std::string address = LocUrl("~ActionSMTPPromoteKDZ"); // without its page an offer is none
  // The offer is made only if the account can use routing, its type isn't one from 3 to 8, the
  // question hasn't been turned off and the page can be reached. The question to the network comes
  // last, so it is spared when a local condition already fails.
  if (!w_.Account.CanRout || !w_.Questions.IsWanted(NoMore::RoutingSwitchedOff) || (account >= 3 && account <= 8) ||
      address.empty() || !w_.Internet.CanReach(address))
    return false;
  // Only the answer 1 accepts the offer; with any other the caller goes on as if nothing had been
  // offered.
  if (ShowTrackingForm(w_, static_cast<int>(ServicePage::RoutingSwitchedOff), "") != 1) return false;
  settings_.Check("CheckUseRouting", true);
  return true;
}
