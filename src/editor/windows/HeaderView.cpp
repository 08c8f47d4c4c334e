/*
 * Runs the header form, which is an HTML page, and keeps it in step with fields_. What the person
 * does arrives through the methods that AddMethods registers and goes to fields_;
 * PrepareHeaderWebView then writes the outcome back to the page. texts_ notes what each text field
 * of the page holds, so that a write-back leaves alone what is being typed. Another language or
 * campaign loads the page anew through LoadAnew. The sender's domain is checked beside this and
 * shows its warning in the same page.
 */
#include "editor/windows/HeaderView.h"
#include "recipients/Recipients.h"
#include "recipients/windows/FieldMenus.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "ui/BoxAsk.h"
#include "ui/ClipboardOwner.h"
#include "ui/HintZones.h"
#include "ui/Messages.h"
#include "ui/PostOnce.h"
#include "ui/web/WebHint.h"
#include "workspace/Workspace.h"
#include <QApplication>
#include <QPointer>
#include <QScopedValueRollback>

namespace {
constexpr const char *senderField = "EditFromMail";
constexpr const char *ListIds[] = {"ComboMailer", "ComboXPriority"};
} // namespace

THeaderView::THeaderView(TWorkspace &workspace)
    : TIE4WebBrowser(PageKind::Program), workspace_(workspace), fields_(workspace),
      senderDomain_(workspace, workspace.Tracking), language_([this] { LoadAnew(); }) {
  setObjectName("Headerwb");
  senderDomain_.IsHeaderShown = [this] { return isVisible(); };
  senderDomain_.MayInvite = [] { return !QApplication::activeModalWidget(); };
  // Whether the domain matters depends on who sends, and on what the service knows.
  workspace.Tracking.OnAccountChanged = [view = QPointer<THeaderView>(this)] {
    if (view) view->CheckSenderDomain();
  };
  // The signal brings the former preferences. Only a change of these two calls for another check
  // of the domain.
  connect(&workspace.Campaign, &TCampaign::PreferencesChanged, this, [this](const TCampaignPreferences &before) {
    const auto &now = workspace_.Campaign.Preferences.Routing;
    if (before.Routing.Use != now.Use || before.Routing.Authenticated != now.Authenticated) CheckSenderDomain();
  });
  connect(&senderDomain_, &TCheckDNSEvents::PageWanted, this, &THeaderView::PageWanted);
  // Only the warning is written here; the rest of the page stays as it is.
  connect(&senderDomain_, &TCheckDNSEvents::HotfixChanged, this, [this] {
    TPageChanges page;
    ShowSenderDomain(page);
    Change(page);
  });
  // A page that comes back after its process has ended is empty: whoever fills it anew would write over his own words.
  connect(this, &TIE4WebBrowser::OnDocumentComplete, this, [this](bool loaded) {
    texts_.clear();
    // isAwaited_ tells two loads apart. After LoadAnew the values have already been handed over,
    // so the flag is just taken back. A load without it is a page that came back by itself, and
    // that one is filled here if it succeeded.
    if (!std::exchange(isAwaited_, false) && loaded) PrepareHeaderWebView();
  });
  AddMethods();
  OnBoxMenu = [this](QMenu &menu, const std::string &, const TInsertText &insert) {
    UpdateFieldMenu(menu, workspace_.Recipients, insert);
  };
  // Undoing would bring back the words of the former one.
  connect(&workspace.Campaign, &TCampaign::Opened, this, &THeaderView::LoadAnew);
  LoadAnew();
}

void THeaderView::LoadAnew() {
  isAwaited_ = true; // it gets what follows; somebody may have typed by the time it is there
  Navigate2("header.html");
  // Without this the texts known from the former page would count as already shown, and the new
  // page would miss them.
  texts_.clear();
  PrepareHeaderWebView();
}

/// In the order in which the page has always known them. What opens a dialog is posted.
void THeaderView::AddMethods() {
  const auto external = std::make_shared<TIEExternalAutoObject>();
  const auto post = [this](const std::string &name, std::function<void()> work) {
    PostOnce(this, name, std::move(work));
  };
  external->AddMethod("SelectChange", [this, post](TPageCall &call) {
    const std::string id = call[0].Text();
    // The value is read now, while the call from the page lasts; the work runs later, because the
    // entries for a new mailer or charset open a dialog.
    post(id, [this, id, value = call.Field(id).Text()] { SelectChange(id, value); });
    return "";
  });
  for (const char *unused : {"GetValue", "GetOptionsNb", "GetOptionsText", "GetOptionsSelected"})
    external->AddMethod(unused, [](TPageCall &) { return ""; });
  external->AddMethod("EditChanged", [this](TPageCall &call) {
    const QScopedValueRollback taking(isTaking_, true);
    // The same step notes the text in texts_. The next PrepareHeaderWebView then finds field and
    // note equal and doesn't write the text back under the cursor. If fields_ holds something else
    // by then, the page gets that.
    fields_.EditChanged(call[0].Text(), texts_[call[0].Text()] = call[1].Text());
    if (call[0].Text() == senderField) QTimer::singleShot(0, this, &THeaderView::ShowContent); // others may follow it
    return "";
  });
  external->AddMethod("CheckClick", [this, post](TPageCall &call) {
    const std::string id = call[0].Text();
    post(id, [this, id, checked = call[1].Flag()] { CheckClick(id, checked); });
    return "";
  });
  external->AddMethod("WbToolTipInit", [this](TPageCall &call) {
    WbShowHint(Loc(call[0].Text()), workspace_.Options.HintHidePause * 100);
    return "";
  });
  external->AddMethod("WbToolTipClose", [](TPageCall &) {
    WbHideHint();
    return "";
  });
  external->AddMethod("SelectStart", [this](TPageCall &) { return isInText_; });
  external->AddMethod("EditFocus", [this](TPageCall &call) {
    // The flag is set at once, so that CanDo is right from here on; the signal waits until the
    // call from the page is over.
    isInText_ = call[1].Flag();
    QTimer::singleShot(0, this, &THeaderView::StateChanged);
    return "";
  });
  external->AddMethod("EditSelect", [this](TPageCall &) {
    QTimer::singleShot(0, this, &THeaderView::StateChanged);
    return "";
  });
  external->AddMethod("WebClick", [](TPageCall &) { return ""; });
  external->AddMethod("Loc", [](TPageCall &call) { return Loc(call[0].Text()); });
  SetExternal(external);
}

// Program to page

void THeaderView::PrepareHeaderWebView() {
  TPageChanges page;
  // What the page has already told isn't written again: there may be more letters by now.
  for (const std::string &id : THeaderFields::Texts())
    if (const std::string text = fields_.Text(id); !texts_.contains(id) || texts_[id] != text)
      page.Value(id, texts_[id] = text);
  // Taken before the boxes and lists are added, which would make the changes non-empty each time.
  // Only a written text is reported to early_.
  const bool isWritten = !page.IsEmpty();
  for (const std::string &id : THeaderFields::Boxes()) page.Checked(id, fields_.IsChecked(id));
  ShowLists(page);
  ShowEnabled(page);
  ShowSenderDomain(page);
  Change(page);
  if (isWritten) early_.Changed();
}

void THeaderView::ShowContent() {
  PrepareHeaderWebView();
  CheckSenderDomain();
}

void THeaderView::CheckSenderDomain() { senderDomain_.CheckDNS_ErrorGest(fields_.Text(senderField)); }

// Shows or hides the hint and marks the row of the sender with the class "wrong"; an empty class
// takes the mark away.
void THeaderView::ShowSenderDomain(TPageChanges &page) const {
  const bool warns = senderDomain_.IsWarningShown();
  page.Shown("KDW_CheckSPFDKIM_Hotfix", warns).Set("TR_Normal_FROM", "className", warns ? "wrong" : "");
}

void THeaderView::ShowLists(TPageChanges &page) const {
  const auto options = [](const THeaderFields::TEntries &entries) {
    std::vector<TPageChanges::TOption> options;
    for (const auto &[value, text] : entries) options.push_back({value, text});
    return options;
  };
  // The options go before the value, since a list can only show a value that it has an option for.
  page.Options("ComboMailer", options(fields_.Mailers())).Value("ComboMailer", fields_.Mailer());
  page.Options("ComboEncoding", options(fields_.Charsets()));
  // The page compares values with their case. If the campaign says "UTF-8" and the list "utf-8",
  // the spelling of the list is sent, or nothing would be chosen. A charset that the list lacks is
  // sent as it is.
  std::string charset = workspace_.Campaign.Content.GetProjectCharset();
  for (const auto &[name, text] : fields_.Charsets())
    if (LowerText(name) == LowerText(charset)) charset = name;
  page.Value("ComboEncoding", charset).Value("ComboXPriority", fields_.Priority());
}

void THeaderView::ShowEnabled(TPageChanges &page) const {
  const auto show = [&](const std::string &id, const std::string &kind) {
    const bool enabled = fields_.IsEnabled(id);
    page.Enabled(id, enabled);
    // The look hangs on the class name: "InputAll" becomes "InputAllG" when the field is disabled.
    // An empty kind leaves the class alone, as for the check box below.
    if (!kind.empty()) page.Set(id, "className", kind + (enabled ? "" : "G"));
  };
  for (const std::string &id : THeaderFields::Texts()) show(id, "InputAll");
  for (const char *id : ListIds) show(id, "SelectAll");
  show("CheckUseXmailer", "");
}

// Page to program

void THeaderView::SelectChange(const std::string &id, const std::string &value) {
  // The value "-1" is the entry that asks for a new mailer or charset. The page is written again
  // at the end even when the dialog was cancelled, so that the list goes back from that entry to
  // the value in use.
  if (id == "ComboXPriority") fields_.SelectPriority(value);
  if (id == "ComboMailer") value == "-1" ? NewMailer() : fields_.SelectMailer(value);
  if (id == "ComboEncoding") {
    if (value == "-1") NewCharset();
    else fields_.SelectCharset(value);
  }
  PrepareHeaderWebView();
}

void THeaderView::NewMailer() {
  std::string line;
  if (ModalEdit(Loc("qsEnterSignatureMailer"), line, Loc("qsEnterSignatureMailerCaption")) == 1)
    fields_.AddMailer(line);
}

void THeaderView::NewCharset() {
  std::string name;
  // Asks until the charset is accepted or the dialog is left. The name is declared outside the
  // loop, so the person can correct a wrong one instead of typing it again.
  while (ModalEdit(Loc("qsNewCharset"), name, Loc("qsNewCharsetCaption")) == 1) {
    if (fields_.AddCharset(name)) return void(fields_.SelectCharset(name));
    ErrorMessage(LocFormat("qsUnknownCharset", name));
  }
}

// The first two ids are commands that change no field, so they return without writing the page. A
// deletion that is refused only beeps. An id without a branch of its own is taken as a check box
// of fields_.
void THeaderView::CheckClick(const std::string &id, bool checked) {
  if (id == "CloseHintZone") return THintZones::Instance().ShowAllHintZones(false);
  if (id == "SolveHotFix") return senderDomain_.CheckDNS_ErrorGestDetails();
  if (id == "BtnDeleteSignature") {
    if (!fields_.DeleteMailer(fields_.Mailer())) return QApplication::beep();
  } else if (id == "BtnDeleteCodage") {
    if (!fields_.DeleteCharset(workspace_.Campaign.Content.GetProjectCharset())) return QApplication::beep();
  } else if (id == "CheckUseTo") {
    CheckUseTo(checked);
  } else {
    fields_.Check(id, checked);
  }
  // The page has already drawn the click, while fields_ may have decided otherwise; this shows
  // what really holds.
  PrepareHeaderWebView();
}

/// With another address in "To" people don't see their own.
void THeaderView::CheckUseTo(bool checked) {
  const TActQuestion question{.text = Loc("qsHeaderUseTOEmailTopo"),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsHeaderUseTOEmailEdit"},
                              .leave = "qsHeaderUseTOEmailDefault",
                              .html = true};
  // Clearing the box asks nothing. Setting it asks first, and it stays off unless AskAct gives a
  // yes.
  fields_.Check("CheckUseTo", checked && AskAct(TBoxAsk(), question));
}

void THeaderView::TBXClearHeaderClick() {
  // The emptied texts differ from those in texts_, so the next line writes them to the page.
  fields_.Clear();
  PrepareHeaderWebView();
}

// Keys that come too early

void THeaderView::showEvent(QShowEvent *event) {
  TIE4WebBrowser::showEvent(event);
  early_.Shown();
}

void THeaderView::hideEvent(QHideEvent *event) {
  early_.Hidden();
  TIE4WebBrowser::hideEvent(event);
}

bool THeaderView::eventFilter(QObject *object, QEvent *event) {
  // Keys reach the child widget that is the focus proxy, not this view, so only its events are
  // looked at. The result is worked out first and the base class still sees the event; either of
  // them can stop it.
  const bool isKept = object == focusProxy() && early_.Keeps(*event);
  return TIE4WebBrowser::eventFilter(object, event) || isKept; // the page is waited for
}

void THeaderView::Commit() {
  early_.Finish();
  AwaitKeys();
}

// Editing

void THeaderView::DoEditAction(EditItem item) {
  switch (item) {
  case EditItem::Undo: return triggerPageAction(QWebEnginePage::Undo);
  case EditItem::Cut: return triggerPageAction(QWebEnginePage::Cut);
  case EditItem::Copy: return triggerPageAction(QWebEnginePage::Copy);
  // Pasted without its formatting, as these are plain text fields. Nothing happens when the
  // clipboard doesn't answer.
  case EditItem::Paste: return ClipboardAnswers() ? triggerPageAction(QWebEnginePage::PasteAndMatchStyle) : void();
  // The engine has no page action for deleting, so a script does it.
  case EditItem::Delete: return RunScript("document.execCommand('delete')");
  case EditItem::SelectAll: return triggerPageAction(QWebEnginePage::SelectAll);
  }
}

// Outside a text field nothing is possible, even if something in the page is selected. Within one,
// undo, paste and select all are offered without asking whether they would have an effect.
bool THeaderView::CanDo(EditItem item) const {
  const bool needsSelection = item == EditItem::Cut || item == EditItem::Copy || item == EditItem::Delete;
  return isInText_ && (!needsSelection || page()->hasSelection());
}

void THeaderView::InsertField(const std::string &field) { CallEvent("InsertText", {field}); }
