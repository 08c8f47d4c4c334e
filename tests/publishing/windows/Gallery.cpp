/*
 * Opens the publishing windows on an example campaign, one after another, and saves pictures of
 * them into the folder that MakeGallery hands over. A local server answers for the three shop
 * links, so their check has both pages that are found and one that is not. The upload sites set up
 * at the start feed the later steps: the site form works on the same workspace, and the web copy
 * and progress pictures name the first site by its NickName.
 */
#include "support/Gallery.h"
#include "editor/windows/MessagePage.h"
#include "peers/RawServer.h"
#include "publishing/windows/FTPSitesForm.h"
#include "publishing/windows/LinksView.h"
#include "publishing/windows/Publishing.h"
#include "publishing/windows/WebCopyEdit.h"
#include "support/WaitUntil.h"
#include "ui/BoxAsk.h"
#include <QAction>
#include <QMenu>
#include <QTimer>
#include <thread>

int main(int argc, char **argv) {
  TRawServer web([](TRawServer::TConnection &connection, const std::string &request) {
    const bool isMissing = request.starts_with("GET /lost");
    // Content-Length is 31 for both answers, the exact size of the body: 17 characters of heading
    // and 14 of text. Another text needs another number.
    connection.Send(
        (isMissing ? "HTTP/1.1 404 No" : "HTTP/1.1 200 OK") +
        std::string("\r\nContent-Type: text/html\r\nContent-Length: 31\r\n\r\n<h1>The shop</h1>Spring sale !!"));
  });
  TLocalServers::AllowInTests(web.Address());
  return MakeGallery(argc, argv, [&](TWindowWorkspace &windows, const QString &folder, const std::string &) {
    TWorkspace &workspace = windows.workspace;
    windows.OpenExample();
    std::string html;
    for (const char *path : {"/a", "/lost",
                             "/products/spring/the-longest-address-of-the-whole-shop/that-has-a-query?"
                             "utm_source=newsletter&utm_medium=email&utm_campaign=spring&id=123456"})
      html += "<a href=\"" + web.Address(path) + "\">x</a>";
    workspace.Campaign.Content.SetSource(html + "<a href='http://YourUnsubscribeLink'>u</a><a href='mailto:me@shop.eg'>"
                                                "m</a><a href='javascript:x()'>j</a><img src='http://x.eg/a.png'>");
    TUploadSites &sites = workspace.UploadSites;
    for (const char *host : {"ftp.exemple.fr", "www.example.com"}) sites.AddSite().HostName = host;
    sites.Sites[0].SetFolder("www/news");
    sites.Sites[0].SetWebFolder("www.exemple.fr/news");

    TMessagePage page(workspace);
    ConnectPublishing(page, workspace);
    page.resize(820, 700); // what the smallest window leaves
    page.show();
    page.ShowTab("tsLinks");
    Save(page, folder + "links.png");
    TMessageLinks &links = page.findChild<TLinksView *>()->Links();
    // Counted from zero in the order of the source, 3 is the YourUnsubscribeLink address after the
    // three shop links.
    links.SetUnsubscribe(3, true);
    // The check goes on after InitCheck has returned, so the next picture waits until it is over.
    links.InitCheck();
    WaitUntil([&] { return !links.IsChecking(); });
    Save(page, folder + "links-checked.png");
    page.ShowTab("tsObjects");
    Save(page, folder + "objects.png");
    auto &menu = *page.findChild<QMenu *>("tbxPublish");
    menu.popup({0, 0});
    Save(menu, folder + "menu.png");
    menu.close();
    TFTPSitesForm form(workspace);
    // ShowFTPSites returns when the form is closed, so the picture and the closing are scheduled
    // before it is called.
    QTimer::singleShot(150, [&] {
      Save(form, folder + "sites.png");
      form.close();
    });
    form.ShowFTPSites();
    // A copy by value, so the changes below don't touch the item in the workspace.
    TWebCopyInfos copy = *workspace.WebCopies.GetItemByID(TWebCopies::DefaultId);
    copy.FTPNickName = sites.Sites[0].NickName;
    for (const bool advanced : {false, true}) {
      copy.UseAdvanced = advanced;
      TWebCopyEdit edit(workspace, copy);
      edit.show();
      Save(edit, folder + (advanced ? "webcopy-all.png" : "webcopy.png"));
    }

    TBoxAsk ask;
    SaveBoxes(folder + "progress", 1, [&] {
      ask.RunWithProgress(Loc("qsHistoWebCopyPrepare"), true, [&](TProgress &progress) {
        progress.Say(LocFormat("qsSendFileToSite", "grille12.php", sites.Sites[0].NickName));
        while (progress.Step(40, 100)) std::this_thread::sleep_for(std::chrono::milliseconds(20));
      });
    });
  });
}
