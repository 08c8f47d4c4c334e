/*
 * Holds the table of the main window's pages and the recipe for making each one. The table itself
 * is built once, but a page comes into being only when its `make` function is called with a
 * workspace. That function also ties the page to other modules, through the Connect functions or
 * callbacks set here. Since these callbacks keep a reference to the workspace, it must outlive the
 * pages.
 */
#include "app/Pages.h"
#include "composition/windows/AttachmentsView.h"
#include "composition/windows/Hyperlinks.h"
#include "composition/windows/PageCommands.h"
#include "composition/windows/Pictures.h"
#include "composition/windows/Tables.h"
#include "contents/windows/Contents.h"
#include "crm/windows/MainCRM.h"
#include "deliverability/windows/AntiSpamForm.h"
#include "deliverability/windows/ListsPage.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/MessagePage.h"
#include "exchange/lists/windows/ExportMenu.h"
#include "exchange/sheets/windows/MailinglistsImportForm.h"
#include "exchange/sql/windows/SQLConfigForm.h"
#include "exchange/windows/Exchange.h"
#include "previews/windows/PreviewView.h"
#include "publishing/windows/Publishing.h"
#include "publishing/windows/WebCopyEdit.h"
#include "recipients/windows/RecipientsPage.h"
#include "reports/windows/ResultsPage.h"
#include "sending/windows/SendPage.h"
#include "spelling/windows/SpellCommands.h"
#include "workspace/Workspace.h"
#include "workspace/windows/OpenCampaignForm.h"

// The table is a local static: the first call builds it, and the reference stays valid until the
// program ends. The order of the entries counts, since the buttons follow it.
const std::vector<TPageEntry> &Pages() {
  static const std::vector<TPageEntry> pages{
      {"nbpDestinataires", "TBXItemDestinataires", "users-three",
       [](TWorkspace &workspace) {
         // These sources go into the workspace, not into the page, so running this function again
         // for the same workspace would add them again.
         AddSqlSource(workspace.Sources, workspace, workspace.SqlImports);
         AddCampaignSource(workspace);
         AddAccountSource(workspace.Sources, workspace, workspace.Tracking, workspace.Internet);
         const auto page = new TRecipientsPage(workspace);
         // The history is held by a shared pointer inside the callback. It thus lasts from one
         // call to the next, copies of the callback share it, and it can be changed although the
         // lambda is const.
         page->ShowCRMModule = [&workspace, history = std::make_shared<TContactHistory>()] {
           ShowCRMModule(workspace, *history);
         };
         ConnectExport(*page, workspace);
         return page;
       }},
      {"nbpMessage", "TBXItemMessage", "envelope-open",
       [](TWorkspace &workspace) {
         const auto page = new TMessagePage(workspace);
         ConnectHyperlinks(*page, workspace);
         ConnectPictures(*page, workspace);
         ConnectExchange(*page, workspace);
         ConnectTables(*page, workspace);
         ConnectPageCommands(*page, workspace);
         ConnectAttachments(*page, workspace);
         ConnectContents(*page, workspace);
         ConnectPublishing(*page, workspace);
         ConnectSpelling(*page, workspace);
         // The second function reads the state of the campaign whenever it is called, so no stale
         // answer is kept here.
         page->Commands().Connect(
             "aLSTest", [&workspace] { AntispamCheck(workspace); },
             [&workspace] { return workspace.Campaign.IsOpen(); });
         return page;
       }},
      {"nbpFiltres", "TBXItemFiltres", "shield-check", [](TWorkspace &workspace) { return new TListsPage(workspace); }},
      {"nbpEnvoi", "TBXItemEnvoi", "paper-plane-tilt",
       [](TWorkspace &workspace) {
         const auto page = new TSendPage(workspace);
         page->EditWebCopy([&workspace](TWebCopyInfos &copy) { return TWebCopyEdit::EditWebCopy(workspace, copy); });
         ConnectSignatures(*page, workspace);
         const auto preview = new TPreviewView(workspace);
         // The preview and the page are tied here, where both are known. Qt ends the connection
         // when either one is destroyed.
         QObject::connect(preview, &TPreviewView::PlaceWanted, page, &TSendPage::ShowWantedPlace);
         page->SetPreview(preview);
         return page;
       }},
      {"nbpResultats", "TBXItemResultats", "chart-bar",
       [](TWorkspace &workspace) { return new TResultsPage(workspace); }},
  };
  return pages;
}
