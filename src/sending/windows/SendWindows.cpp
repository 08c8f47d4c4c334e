/*
 * Lets a send put its questions in dialogs, and afterwards leads people to the place where
 * something has to be changed. A place, a field and the wish for marked recipients are only noted
 * at first; ShowWantedPlace then uses them up together. It runs from a timer, either when a place
 * is noted while the session is idle or after the session's Ended signal, and directly at the end
 * of ShowChecklist. It asks for page and tab by signal, then has a helper find the field, link or
 * text there.
 */
#include "sending/windows/SendWindows.h"
#include "editor/windows/Editor.h"
#include "online/AccountTexts.h"
#include "recipients/Recipients.h"
#include "sending/Checklist.h"
#include "sending/SendSession.h"
#include "sending/UnsubscribeLine.h"
#include "sending/windows/CheckForm.h"
#include "sending/windows/ShowTracking.h"
#include "workspace/Workspace.h"
#include "workspace/windows/ConnectionOptionsPage.h"
#include <QApplication>
#include <QListWidget>
#include <QTimer>

namespace {

constexpr int ConnectionOptions = 3; // page of the options dialog

struct TPlace {
  const char *page, *tab;
};

// ShowWantedPlace deals with ServiceAddress and None itself, so the empty pair never reaches
// PageWanted. Without a default, a compiler can warn when a new SendPlace has no page.
TPlace PageOf(SendPlace place) {
  switch (place) {
  case SendPlace::Header: return {"nbpMessage", "tsHeader"};
  case SendPlace::Html: return {"nbpMessage", "tsWysiwyg"};
  case SendPlace::Source: return {"nbpMessage", "tsSource"};
  case SendPlace::Text: return {"nbpMessage", "tsText"};
  case SendPlace::Links: return {"nbpMessage", "tsLinks"};
  case SendPlace::Objects: return {"nbpMessage", "tsObjects"};
  case SendPlace::Attachments: return {"nbpMessage", "tsAttachements"};
  case SendPlace::TextsForSome: return {"nbpMessage", "tsSubstitutions"};
  case SendPlace::Recipients: return {"nbpDestinataires", "tsDestinataires"};
  case SendPlace::Blocklists: return {"nbpFiltres", "tsSelLists"};
  case SendPlace::Bounces: return {"nbpFiltres", "tsBounces"};
  case SendPlace::Complaints: return {"nbpFiltres", "tsAbuses"};
  case SendPlace::SendProperties: return {"nbpEnvoi", "tsSendProperties"};
  case SendPlace::TestOrSend: return {"nbpEnvoi", "tsTestOrSend"};
  case SendPlace::PlatformSessions: return {"nbpEnvoi", "tsRoutingInfos"};
  case SendPlace::ServiceAddress:
  case SendPlace::None: break;
  }
  return {"", ""};
}

/// On the page that is in sight now.
void FocusField(const std::string &field) {
  for (QWidget *window : QApplication::topLevelWidgets())
    for (const auto browser : window->findChildren<TIE4WebBrowser *>()) {
      if (!browser->isVisible()) continue;
      browser->setFocus();
      // The outer braces keep the const local to one run; declaring it again in the same page
      // would otherwise fail. A button is pressed as well as focused.
      browser->RunScript("{ const field = document.getElementById('" + field +
                         "'); if (field) { field.scrollIntoView({block: 'center'}); field.focus(); "
                         "if (field.tagName === 'BUTTON') field.click(); } }");
    }
}

/// `what`: a link or picture, "a[href=...]", "img[src=...]", or a text.
void SelectInMessage(const std::string &what) {
  for (QWidget *window : QApplication::topLevelWidgets())
    for (const auto editor : window->findChildren<Editor *>()) {
      if (!editor->isVisible()) continue;
      // Only the first visible editor is used, as both branches return. "img[src=...]" goes on as
      // a selector, anything else is searched as text.
      if (!what.starts_with("a[") && !what.starts_with("img[")) return editor->Find(what, true, false, [](bool) {});
      return editor->FindElements(what, [editor](const std::vector<TEditorElement> &links) {
        if (!links.empty()) editor->SelectElement(links[0].Id);
      });
    }
}

// MatchFixedString ignores case. If several texts of a list fit, the last one ends up selected
// alone.
void SelectTextForSome(const std::string &name) {
  for (QWidget *window : QApplication::topLevelWidgets())
    for (const auto texts : window->findChildren<QListWidget *>("LVReference"))
      for (QListWidgetItem *text : texts->findItems(QString::fromStdString(name), Qt::MatchFixedString))
        texts->setCurrentItem(text, QItemSelectionModel::ClearAndSelect);
}

} // namespace

TSendWindows::TSendWindows(TWorkspace &workspace) : workspace_(workspace) {
  workspace.Sending.Dialogs = this;
  connect(&workspace.Sending, &TSendSession::Ended, this,
          [this] { QTimer::singleShot(0, this, &TSendWindows::ShowWantedPlace); });
}

void TSendWindows::ShowPlace(SendPlace place) {
  // A later call replaces a place that wasn't shown yet. Because of the timer, the caller can
  // still call ShowField after this, as DoCheck does, before the place is used.
  place_ = place;
  // What stopped a send is told after its end.
  if (workspace_.Sending.Stage() == SendStage::Idle) QTimer::singleShot(0, this, &TSendWindows::ShowWantedPlace);
}

int TSendWindows::ShowTrackingForm(ServicePage page, const std::string &address) {
  return ::ShowTrackingForm(workspace_, static_cast<int>(page), address);
}

void TSendWindows::EnterServiceKey() {
  const auto makePage = [this] {
    auto *const page = new TConnectionOptionsPage(workspace_);
    page->BeginWithKey();
    return page;
  };
  TFormOptionsAffichage({{ConnectionOptions, "qsOptionsConnection", "globe", makePage}}, ConnectionOptions).Run();
}

bool TSendWindows::CheckFormDoCheck(const TSendNumbers &numbers, bool html, const TRowFaults &faults) {
  return DoCheck(html, faults, &numbers);
}

void TSendWindows::ShowChecklist() {
  // Both signals have to come before DoCheck reads the campaign, or the checklist could miss an
  // edit that is still open.
  emit workspace_.Campaign.EndCellEdits();
  emit workspace_.Campaign.FlushEdits();
  DoCheck(workspace_.Campaign.Content.HasHtml(), {}, nullptr);
  ShowWantedPlace();
}

bool TSendWindows::DoCheck(bool html, const TRowFaults &faults, const TSendNumbers *numbers) {
  const TChecklist checklist(workspace_, workspace_.Recipients, html, faults);
  std::vector<TSendRefusal> missing = CampaignFaults(workspace_, MessageToSend(workspace_));
  // The account's warning matters only to a message with links of the service. Its place leads to
  // the options dialog, not to a tab.
  if (HasLinksOfService(workspace_.Campaign.Content))
    if (const std::string warning = LinksWarning(workspace_.Account); !warning.empty())
      missing.push_back({warning, SendPlace::ServiceAddress});
  TCheckForm form(checklist, missing, !numbers);
  if (numbers) form.TellNumbers(*numbers);
  const int result = form.ShowModal();
  if (form.Place() != SendPlace::None) ShowPlace(form.Place());
  if (!form.Field().empty()) ShowField(form.Field());
  return result == Modal::Ok;
}

void TSendWindows::ShowWantedPlace() {
  // All three wishes are cleared before any return, so a field noted without a place can't turn up
  // with a later one, and a second call does nothing.
  const SendPlace place = std::exchange(place_, SendPlace::None);
  const std::string field = std::exchange(field_, "");
  const bool isMarkedWanted = std::exchange(isMarkedWanted_, false);
  if (place == SendPlace::None) return;
  if (place == SendPlace::ServiceAddress) return emit OptionsWanted(ConnectionOptions);
  const auto [page, tab] = PageOf(place);
  // This comes before the search for the field, since FocusField and SelectInMessage skip whatever
  // isn't visible.
  emit PageWanted(page, tab);
  // The place decides how the string is read: as a selector or text of the message, as the name of
  // a text in the list, or else as an element's id.
  if (!field.empty())
    (place == SendPlace::Html           ? SelectInMessage
     : place == SendPlace::TextsForSome ? SelectTextForSome
                                        : FocusField)(field);
  if (isMarkedWanted) emit workspace_.Recipients.MarkedWanted();
}
