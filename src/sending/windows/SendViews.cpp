#include "sending/windows/SendViews.h"
#include "data/RowsWhere.h"
#include "data/SentState.h"
#include "online/AccountTexts.h"
#include "recipients/Recipients.h"
#include "recipients/windows/FieldMenus.h"
#include "routing/RoutingSessions.h"
#include "routing/SessionTexts.h"
#include "sending/CampaignChecks.h"
#include "sending/DoubtfulPeople.h"
#include "sending/PlannedSend.h"
#include "sending/SendSession.h"
#include "sending/Unaddressed.h"
#include "session/Senders.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/HintZones.h"
#include "ui/PostOnce.h"
#include "ui/web/WebHint.h"
#include "workspace/CampaignWatch.h"
#include "workspace/Workspace.h"
#include <QApplication>
#include <QScopedValueRollback>
#include <optional>
#include <utility>

namespace {

std::vector<TPageChanges::TOption> Numbered(const std::vector<std::string> &texts) {
  std::vector<TPageChanges::TOption> options;
  for (const std::string &text : texts) options.push_back({std::to_string(options.size()), text});
  return options;
}

std::vector<TPageChanges::TOption> Addresses(const std::vector<std::string> &texts) {
  std::vector<TPageChanges::TOption> options;
  for (const std::string &text : texts) options.push_back({"", text});
  return options;
}

/// Some of them it may not have reached.
std::string TextOfAllSent(const TCampaign &campaign, const TUnaddressed &unaddressed) {
  const TDataList &list = campaign.Recipients;
  const int returned = CountWhere(list.Rows(), [sent = list.GetFieldByContent(ContentKind::Sent)](const TRow &row) {
    return ReadSentState(row.GetField(sent)) == SentState::Bounced;
  });
  const bool isComplete = unaddressed.Rows == 0;
  const std::string all = campaign.HasNewText() ? Loc("qsSendAllDoneFormer")
                          : returned            ? LocFormat("qsSendAllReturned", returned)
                                                : Loc(isComplete ? "qsSendAllDone" : "qsSendAllDoneValid");
  return all + (isComplete ? "" : " " + unaddressed.Text() + ". " + Loc("qsCorrectAddresses")) +
         (campaign.Preferences.AutoUpdate.empty() ? "" : " " + Loc("qsSendRefreshes")) + " " +
         LocFormat("qsSendAllDoneOther", Loc("qsSendReset"));
}

/// That a radio button stands for.
std::optional<SendKind> KindOf(std::string_view radio) {
  constexpr std::pair<const char *, SendKind> kinds[] = {
      {"RadioTest", SendKind::Test}, {"RadioSend", SendKind::Now}, {"RadioScheduledSend", SendKind::Scheduled}};
  for (const auto &[name, kind] : kinds)
    if (EqualNoCase(name, radio)) return kind;
  return std::nullopt;
}

} // namespace

TSendViews::TSendViews(TWorkspace &workspace, QObject *parent)
    : QObject(parent), Sendwb(new TIE4WebBrowser(PageKind::Program)), Sendwb2(new TIE4WebBrowser(PageKind::Program)),
      workspace_(workspace), settings_(workspace), commands_(workspace), language_([this] { Load(); }) {
  Sendwb->setObjectName("Sendwb");
  Sendwb2->setObjectName("Sendwb2");
  const auto external = SendwbExternalObject();
  for (TIE4WebBrowser *page : {Sendwb, Sendwb2}) {
    page->SetExternal(external);
    page->OnBoxMenu = [](QMenu &menu, const std::string &box, const TIE4WebBrowser::TInsertText &insert) {
      if (box.starts_with("Edit_utm_")) AddSystemVariables(menu, insert);
    };
    page->OnBeforeNavigate2([this](const std::string &address) { return SendwbBeforeNavigate2(address); });
    connect(&workspace.Campaign, &TCampaign::FlushEdits, page, &TIE4WebBrowser::AwaitKeys);
  }
  const auto refresh = [this] {
    if (!isTaking_) PostOnce(this, "UpdateSendPage", [this] { UpdateSendPage(); });
  };
  // A page that comes back after its process has ended shows a test, whatever was chosen: "Send the test" would go to everybody.
  for (TIE4WebBrowser *page : {Sendwb, Sendwb2})
    connect(page, &TIE4WebBrowser::OnDocumentComplete, this, [this, page](bool loaded) {
      if (awaited_.erase(page) == 0 && loaded) UpdateSendPage();
    });
  connect(&workspace.Campaign, &TCampaign::Opened, this, refresh);
  connect(&workspace.Campaign, &TCampaign::PreferencesChanged, this, refresh);
  connect(&workspace.Campaign, &TCampaign::ContentChanged, this, [this, refresh](unsigned changes) {
    if (changes & TMessageContent::TrackingChanged) refresh();
    if (changes & TMessageContent::HeaderChanged)
      PostOnce(this, "ShowUsual", [this] {
        TPageChanges page;
        ShowUsual(page);
        Sendwb->Change(page);
      });
  });
  connect(&workspace.Recipients, &TRecipients::DestFileChanged, this, refresh);
  connect(&workspace.Sending, &TSendSession::Ended, this, refresh);
  connect(&workspace.Watch, &TCampaignWatch::ResultsChanged, this, refresh);
  connect(&workspace.RoutingSessions, &TRoutingSessions::Changed, this, refresh);
  Load();
}

void TSendViews::Load() {
  awaited_ = {Sendwb, Sendwb2}; // they get what follows; somebody may have clicked by the time they are there
  Sendwb->Navigate2("SendPage.html");
  Sendwb2->Navigate2("SendPage2.html");
  UpdateSendPage();
}

/// What opens a dialog or takes long waits until the call of the page has returned.
void TSendViews::Later(const std::string &name, std::function<void()> work) { PostOnce(this, name, std::move(work)); }

// Program to page

void TSendViews::UpdateSendPage() {
  TPageChanges first, second;
  ShowChoices(first);
  ShowSettings(first);
  Sendwb->Change(first);
  ShowTests(second);
  ShowSendBtn(second);
  Sendwb2->Change(second);
  for (TIE4WebBrowser *page : {Sendwb, Sendwb2}) page->CallEvent("UpdateControlsState", {2});
}

void TSendViews::TakeKeys() {
  for (TIE4WebBrowser *page : {Sendwb, Sendwb2}) {
    if (!page->isVisible()) continue;
    page->setFocus();
    page->RunScript("(document.querySelector('[name=what]:checked') || "
                    "[...document.querySelectorAll('input:enabled, select:enabled')].find(field => field.offsetParent))"
                    "?.focus()");
  }
}

void TSendViews::ShowChoices(TPageChanges &page) const {
  std::vector<TPageChanges::TOption> signatures;
  for (const TSignature &signature : workspace_.Signatures.Items())
    signatures.push_back({signature.Id, signature.Name});
  // It stays chosen until the person takes another one, or none.
  const auto addMissing = [this](std::vector<TPageChanges::TOption> &options, const char *name, bool exists) {
    if (const std::string id = settings_.GetValue(name); !exists && !id.empty() && id != TCampaignPreferences::NoId)
      options.push_back({id, Loc("qsMissingOnComputer")});
  };
  const TCampaignPreferences &chosen = workspace_.Campaign.Preferences;
  addMissing(signatures, "ComboIncludeSignature", workspace_.Signatures.SignatureExists(chosen.SignatureId));
  page.Options("ComboIncludeSignature", signatures);
  std::vector<TPageChanges::TOption> copies;
  for (const TWebCopyInfos &copy : workspace_.WebCopies.Items())
    if (copy.ID != TWebCopies::DefaultId) copies.push_back({copy.ID, copy.Name});
  addMissing(copies, "ComboWebCopyInclude", workspace_.WebCopies.ExistsID(chosen.WebCopyId));
  page.Options("ComboWebCopyInclude", copies);
  page.Options("ComboUnsubscribeKind", Numbered(TTrackingSettings::Kinds()));
  page.Options("ComboUnsubscribeTheme", Numbered(TTrackingSettings::Themes()));
}

void TSendViews::ShowSettings(TPageChanges &page) const {
  for (const std::string &name : TSendSettings::Values()) page.Value(name, settings_.GetValue(name));
  ShowUsual(page);
  ShowLogin(page);
  for (const char *name : {"ComboIncludeSignature", "ComboWebCopyInclude"})
    if (settings_.GetValue(name).empty()) page.Value(name, TCampaignPreferences::NoId);
  for (const std::string &name : TSendSettings::Boxes())
    if (name != "CheckDelStatsForTestEmails") page.Checked(name, settings_.GetChecked(name));
  for (const std::string &name : TSendSettings::Controls()) {
    const std::string why = settings_.WhyDisabled(name);
    page.Enabled(name, why.empty()).Set(name, "title", why.empty() ? "" : Loc(why));
  }
  const bool isRouted = settings_.GetChecked("CheckUseRouting"),
             hasAnalytics = settings_.GetChecked("CheckGoogleAnalytics");
  page.Shown("BtnRoutCost", CountsCredits(workspace_.Account));
  page.Shown("RoutingParameters", isRouted).Shown("RoutingPromote", !isRouted);
  for (int row = 1; row <= 7; ++row) page.Shown("analytics_row" + std::to_string(row), hasAnalytics);
}

void TSendViews::ShowUsual(TPageChanges &page) const {
  page.Set("EditSender", "placeholder", MailServerOf(workspace_.Campaign).Sender);
  page.Set("EditUSBAdmin", "placeholder", UnsubscribeContact(workspace_.Campaign));
}

/// Whoever mends the server's name reads at once that the password went with the former one.
void TSendViews::ShowLogin(TPageChanges &page) const {
  page.Shown("LoginMissing", LacksPassword(workspace_.Campaign.Preferences.Smtp));
}

void TSendViews::ShowTests(TPageChanges &page) const {
  page.Options("TestEmails", Addresses(settings_.TestEmails()));
  page.Options("TestRepository", Addresses(settings_.TestRepository()));
  page.Checked("CheckDelStatsForTestEmails", settings_.GetChecked("CheckDelStatsForTestEmails"));
  page.Checked("RadioTest", kind_ == SendKind::Test).Checked("RadioSend", kind_ == SendKind::Now);
  page.Checked("RadioScheduledSend", kind_ == SendKind::Scheduled);
  const bool isRouted = workspace_.Campaign.Preferences.Routing.Use;
  const bool mayBeOff = isRouted && workspace_.Campaign.Preferences.AutoUpdate.empty();
  page.Text("LaterHint", Loc(mayBeOff ? "qsSendRadioLaterHintRouting" : "qsSendRadioLaterHint"));
}

void TSendViews::ShowSendBtn(TPageChanges &page) const {
  const bool isIdle = workspace_.Sending.Stage() == SendStage::Idle && workspace_.Campaign.IsOpen();
  const int people = workspace_.Campaign.Recipients.GetCount(), sent = workspace_.Campaign.SentCount();
  const int barred = workspace_.Campaign.BarredCount(); // somebody may have taken them off the lists since
  const TUnaddressed unaddressed =
      sent > 0 && sent < people
          ? TUnaddressed(workspace_.Campaign.Recipients, TTestAddresses(workspace_.Campaign.Preferences.TestEmails))
          : TUnaddressed();
  const int left = people - sent - unaddressed.Rows;
  const bool isTest = kind_ == SendKind::Test, isAllSent = left <= 0;
  const bool isModerated = workspace_.RoutingSessions.IsModerated();
  const bool isRefreshed = !workspace_.Campaign.Preferences.AutoUpdate.empty(); // only a send tells who is new
  const bool canSend = isModerated ? false : isTest ? !settings_.TestEmails().empty() : isRefreshed || !isAllSent;
  page.Enabled("BtnSend", isIdle && canSend);
  // Who corrects a slip in the middle of a send would write to the first half twice. After its end, and with another letter,
  // everybody may be meant, whoever has come since or can't be reached.
  const TRecord *record = workspace_.Campaign.Record.get();
  const bool isAtEnd = left <= barred || workspace_.Campaign.ReachedCount() == 0 || (record && record->HasSendEnded());
  page.Enabled("BtnInitSentFlags", isIdle && !isTest && sent > 0 && isAtEnd);
  const auto label = [&]() -> std::string {
    if (isModerated)
      return Loc(workspace_.RoutingSessions.WaitsForAnswer() ? "qsSendWaitsForAnswer" : "qsSendModerated");
    if (isTest) return canSend ? Loc("qsSendpage2_14") : Loc("qsSendNoTests");
    if (people == 0) return Loc("qsSendNobody") + (isRefreshed ? " " + Loc("qsSendRefreshes") : "");
    const std::string doubtful = sent > 0 && record ? TextOfDoubtful(workspace_.Campaign.Recipients, *record) : "";
    if (isAllSent && !doubtful.empty()) return doubtful;
    if (isAllSent) {
      if (const TRoutingSession *session = workspace_.RoutingSessions.UnderWay())
        return session->State == RoutingState::Scheduled && session->SendDate
                   ? GetScheduledSendDateTime(session->SendDate)
                   : SessionText(*session, TIni(), false).State;
      if (workspace_.RoutingSessions.OwesAnswer()) return Loc("qsSuivi01");
      return TextOfAllSent(workspace_.Campaign, unaddressed);
    }
    const int waiting = std::max(left - barred, 0);
    const std::string others = isIdle ? TextOfOthersSend(workspace_.Campaign.RecordPlaces()) : "";
    const std::string text = others + (others.empty() ? "" : " ") +
                             LocFormat(sent > 0 ? "qsSendpage2_14bis" : "qsSendToAll", waiting, people) +
                             (barred > 0 ? ". " + LocFormat("qsSendBarred", barred) : "") +
                             (unaddressed.Rows > 0 ? ". " + unaddressed.Text() : "") +
                             (doubtful.empty() ? "" : ". " + doubtful);
    const TCampaignPreferences &preferences = workspace_.Campaign.Preferences;
    const int most = preferences.MaxCount;
    return most > 0 && most < waiting ? text + ". " + LocFormat("qsSendStopsAfter", most) : text;
  };
  page.Text("qsSendpage2_14", label());
}

// Page to program. Names and order of the methods are those that pages have always known.

std::shared_ptr<TIEExternalAutoObject> TSendViews::SendwbExternalObject() {
  const auto external = std::make_shared<TIEExternalAutoObject>();
  AddValues(*external);
  AddServices(*external);
  external->AddProperty("IsTracking",
                        [this] { return workspace_.Account.AccountType >= 2 && workspace_.Account.AccountType <= 8; });
  external->AddProperty("IsRouting",
                        [this] { return workspace_.Account.AccountType >= 3 && workspace_.Account.AccountType <= 8; });
  return external;
}

void TSendViews::AddValues(TIEExternalAutoObject &external) {
  external.AddMethod("ComboChanged", [this](TPageCall &call) {
    ComboChanged(call[0].Text(), call[1].Text());
    return "";
  });
  external.AddMethod("BtnClick", [this](TPageCall &call) { return BtnClick(call[0].Text(), call[1].Text()); });
  external.AddMethod("RadioClick", [](TPageCall &) { return ""; });
  external.AddMethod("CheckClick", [this](TPageCall &call) {
    CheckClick(call);
    return "";
  });
  external.AddMethod("EditChanged", [this](TPageCall &call) {
    EditChanged(call);
    return "";
  });
  external.AddMethod("GetValue", [this](TPageCall &call) -> TPageValue {
    const std::string name = call[0].Text(), value = settings_.GetValue(name);
    const bool isNumber = EqualNoCase(name, "EditNbBeforeSuspend") || EqualNoCase(name, "EditNbBeforeStop");
    return isNumber ? TPageValue(std::atoi(value.c_str())) : TPageValue(value);
  });
  external.AddMethod("GetChecked", [this](TPageCall &call) { return settings_.GetChecked(call[0].Text()); });
  external.AddMethod("SetComboSelection", [this](TPageCall &call) {
    const std::string id = call[0].Text();
    const bool isPause = EqualNoCase(id, "ComboSuspendDuration");
    call.Changes.Set(id, "selectedIndex", isPause ? workspace_.Campaign.Preferences.PauseType : 0);
    return "";
  });
}

void TSendViews::AddServices(TIEExternalAutoObject &external) {
  external.AddMethod("WbToolTipInit", [this](TPageCall &call) {
    WbShowHint(call[0].Text(), workspace_.Options.HintHidePause * 100);
    return "";
  });
  external.AddMethod("WbToolTipClose", [](TPageCall &) {
    WbHideHint();
    return "";
  });
  external.AddMethod("SelectStart", [](TPageCall &) { return true; });
  external.AddMethod("EditFocus", [this](TPageCall &) {
    settings_.ValueEntered();
    return "";
  });
  external.AddMethod("WebClick", [](TPageCall &) { return ""; });
  external.AddMethod("MessageBeep", [](TPageCall &) {
    QApplication::beep();
    return "";
  });
  external.AddMethod("Loc", [](TPageCall &call) { return Loc(call[0].Text()); });
  external.AddMethod("SelectChange", [](TPageCall &) { return ""; });
  external.AddMethod("CorrectEmail", [](TPageCall &call) { return CorrectEmail(call[0].Text()); });
}

void TSendViews::ComboChanged(const std::string &name, const std::string &value) {
  if (EqualNoCase(name, "ComboAutoLanguage")) {
    // A column that wasn't chosen in the end leaves the old language, which the page shows again.
    return Later(name, [this, value] {
      commands_.DoOptionClickEvent(value);
      UpdateSendPage();
    });
  }
  if (EqualNoCase(name, "ComboWebCopyInclude"))
    return Later(name, [this, value] {
      commands_.ChooseWebCopy(value);
      UpdateSendPage();
    });
  if (EqualNoCase(name, "ComboIncludeSignature"))
    return Later(name, [this, value] {
      value == "-1" ? commands_.NewSignature() : commands_.ChooseSignature(value);
      UpdateSendPage(); // which shows the former one again when there is no new one
    });
  settings_.SetValue(name, value);
}

TPageValue TSendViews::BtnClick(const std::string &name, const std::string &argument) {
  if (EqualNoCase(name, "BtnAddEmail")) {
    const std::string address = CorrectEmail(argument);
    return IsEmail(address) && settings_.CanAddTestEmail(address);
  }
  const auto run = [&](const char *button, void (TSendCommands::*command)()) {
    if (EqualNoCase(name, button)) Later(button, [this, command] { (commands_.*command)(); });
  };
  run("BtnSMTPProperties", &TSendCommands::SmtpSetupButClick);
  run("BtnInitSentFlags", &TSendCommands::InitSentFlags);
  run("BtnRoutCost", &TSendCommands::DisplayRoutingCost);
  run("BtnDeleteOwnCopy", &TSendCommands::DeleteOwnCopy);
  if (EqualNoCase(name, "BtnEditOwnCopy"))
    Later(name, [this] {
      commands_.EditOwnCopy();
      UpdateSendPage();
    });
  if (EqualNoCase(name, "BtnEditSignature"))
    Later(name, [this] {
      commands_.EditSignature();
      UpdateSendPage();
    });
  run("BtnDeleteSignature", &TSendCommands::DeleteSignature);
  run("BtnUnsubscribePreview", &TSendCommands::UnsubscribePreview);
  if (EqualNoCase(name, "BtnSend")) {
    kind_ = KindOf(argument).value_or(
        kind_); // "Send the test" sends a test, whatever was clicked before the page showed it
    Later("BtnSend", [this] { commands_.Send(kind_); });
  }
  if (EqualNoCase(name, "BtnEditLngCol")) Later(name, [this] { commands_.DoOptionClickEvent("-1"); });
  return "";
}

void TSendViews::CheckClick(TPageCall &call) {
  const std::string name = call[0].Text();
  if (EqualNoCase(name, "CloseHintZone")) return Later(name, [] { THintZones::Instance().ShowAllHintZones(false); });
  if (const auto kind = KindOf(name)) {
    kind_ = *kind;
    return ShowSendBtn(call.Changes);
  }
  const bool wasRouted = settings_.GetChecked("CheckUseRouting");
  settings_.Check(name, call[1].Flag());
  if (wasRouted && !settings_.GetChecked("CheckUseRouting"))
    Later("PromoteKDW", [this] { commands_.PromoteKDWOnAction(); });
}

void TSendViews::EditChanged(TPageCall &call) {
  const std::string name = call[0].Text(), value = call[1].Text();
  const QScopedValueRollback taking(isTaking_, true);
  if (EqualNoCase(name, "TestEmails")) settings_.SetTestEmails(value);
  else if (EqualNoCase(name, "TestRepository")) settings_.SetTestRepository(value);
  // Nothing yet is no mistake while somebody types.
  else if (!settings_.SetValue(name, value) && !TrimView(value).empty()) call.Changes.Value(name, "0");
  if (BeginsNoCase(name, "Test")) ShowSendBtn(call.Changes);
  if (EqualNoCase(name, "EditSMTP")) ShowLogin(call.Changes);
}

bool TSendViews::SendwbBeforeNavigate2(const std::string &address) {
  if (const size_t help = address.find("CHM?"); help != std::string::npos) {
    Later("help", [this, topic = address.substr(help + 4)] { emit HelpWanted(topic); });
    return false;
  }
  if (address.find("WEB?") != std::string::npos) {
    QApplication::beep();
    return false;
  }
  return address.find("/SendPage") != std::string::npos;
}
