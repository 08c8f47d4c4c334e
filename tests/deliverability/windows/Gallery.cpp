#include "support/Gallery.h"
#include "base/Files.h"
#include "deliverability/Blacklists.h"
#include "deliverability/Collections.h"
#include "deliverability/MemoryOutlook.h"
#include "deliverability/SpamReasons.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "deliverability/windows/AntiSpamForm.h"
#include "deliverability/windows/BounceCausesPage.h"
#include "deliverability/windows/CollectionForm.h"
#include "deliverability/windows/ListGrid.h"
#include "deliverability/windows/ListView.h"
#include "deliverability/windows/ListsPage.h"
#include "deliverability/windows/OutlookSelFolderForm.h"
#include "deliverability/windows/PoolView.h"
#include "deliverability/windows/PopSitesForm.h"
#include "ui/TicksForm.h"
#include "workspace/Campaigns.h"
#include <QAction>
#include <QLineEdit>
#include <QMenu>
#include <QTimer>
#include <QTreeWidget>

namespace {

/// What half a year of sending brings.
void FillLists(const std::string &folder, const std::string &campaign) {
  std::vector<std::string> addresses;
  for (int i = 0; i < 40; ++i)
    addresses.push_back("contact" + std::to_string(i * 7) + "@exemple" + std::to_string(i % 5) + ".com");
  AddToBlacklist(folder + ListName::DefaultEmails, addresses);
  AddToBlacklist(folder + ListName::DefaultDomains, {"concurrent.example", ".ru"});
  AddToBlacklist(folder + "Clients fâchés.dbe", {addresses.begin(), addresses.begin() + 5});
  const char *const codes[] = {"550", "452", "5.7.1", "", "999", "421"};
  ChangeList(folder + ListName::Bounces, [&](TDataList &rows) {
    for (size_t i = 0; i < 30; ++i) {
      rows.AddLine(addresses[i] + "\t" + (i % 3 ? campaign : "07E8031409") + "\t" + codes[i % 6] + "\t20240312");
      rows.AddLine(addresses[i + 5] + "\t" + std::string(i % 2 ? ListSource::Pop : ListSource::Manual) +
                   "\t\t20240415");
    }
    return true;
  });
  ChangeList(folder + ListName::Abuses, [&](TDataList &rows) {
    for (size_t i = 0; i < 6; ++i) rows.AddLine(addresses[i * 3] + "\t" + campaign + "\t\t20240502");
    return true;
  });
}

/// What the answers to an invitation bring.
void FillWishes(const std::string &folder, int count) {
  const TUnsettledPerson people[] = {
      {.Who = "eva.kern@firma.example",
       .Claim = TClaim::Answered,
       .Words = "Bitte melden Sie uns ab. Mein Sohn ist krank und kann nicht mitkochen. Viele Grüße, Eva und Tim Kern"},
      {.Who = "jean-francois.delavallee@entreprise-generale.example",
       .Claim = TClaim::Answered,
       .Words = "Retirez-moi de votre liste de diffusion. Je reçois trop de messages."},
      {.Who = "u21@kunde.example", .Claim = TClaim::Perhaps, .Message = "u21@kunde.example 1", .Words = "Unsubscribe"},
      {.Who = "k000@verein0.example",
       .Claim = TClaim::Perhaps,
       .Message = "k000@verein0.example 1",
       .Words = "Please remove me from your list.",
       .Reader = "mallory@evil.example"},
      {.Who = "mallory@evil.example",
       .Claim = TClaim::Perhaps,
       .Message = "k000@verein0.example 1",
       .Words = "Please remove me from your list."},
      {.Who = "pedidos@bodega.example",
       .Claim = TClaim::Answered,
       .Words = "Gracias, quiero 2 cajas. Un saludo, Ana Ruiz. En cumplimiento de la LSSI, si no desea recibir "
                "comunicaciones comerciales de nuestra parte puede darse de baja respondiendo a este correo con el "
                "asunto BAJA. Antes de imprimir este mensaje, piense en el medio ambiente ..."},
      {.Who = "anna@weinfreunde.example", .Claim = TClaim::Answered, .Words = "Bitte 12 Flaschen vom Roten. Anna Berg"},
      {.Who = "tom@c.example", .Claim = TClaim::Answered, .Words = "When do you open on Saturday?"}};
  ChangeUnsettled(folder, [&](TUnsettledPeople &unsettled) {
    unsettled.clear();
    for (int i = 0; i < count; ++i) {
      unsettled.push_back(people[static_cast<size_t>(i) % std::size(people)]);
      unsettled.back().List = ListName::DefaultEmails;
      unsettled.back().Message += std::string(static_cast<size_t>(i / std::ssize(people)), '1'); // another mail
    }
  });
}

} // namespace

int main(int argc, char **argv) {
  return MakeGallery(argc, argv, [&](TWindowWorkspace &windows, const QString &folder, const std::string &own) {
    TWorkspace &workspace = windows.workspace;
    workspace.CopyDataFiles();
    workspace.Folders.Blacklists = own + "/lists/";
    workspace.Campaigns.NewCampaign(own + "/Test/");
    FillLists(workspace.Folders.Blacklists, workspace.Campaign.Preferences.CampaignId);
    workspace.Blacklists.Pool.InitPool();

    TListsPage page(workspace);
    page.resize(960, 640);
    page.show();
    page.Entered();
    QCoreApplication::processEvents();
    const auto view = [&page]() -> TListView & {
      for (TListView *each : page.findChildren<TListView *>())
        if (each->isVisible()) return *each;
      throw std::logic_error("no list is seen");
    };
    view().Grid().SetSelectedRow(2);
    Save(page, folder + "1-blacklist.png");
    page.findChild<TPoolView *>()->Open(1);
    Save(page, folder + "2-domains.png");
    for (const auto &[tab, group] : {std::pair("tsBounces", "aIndexCampaign"),
                                     {"tsRoutingBounces", "aIndexDomain"},
                                     {"tsAbuses", "aIndexCampaign"}}) {
      page.ShowTab(tab);
      view().Grid().SetSelectedRow(1);
      view().Grid().GetRow(2).SetFlag(RowFlag::Marked, true);
      Save(page, folder + "3-" + tab + ".png");
      view().Action(group)->trigger();
      QCoreApplication::processEvents();
      view().Action("aShowHideSeekBar")->trigger();
      Save(page, folder + "4-" + tab + "-groups.png");
    }
    page.ShowTab("tsBounces");
    for (const auto menu : {"CTNImport", "CTNMark", "CTNIndex", "CTNLines", "PopupMenu"}) {
      auto &shown = *view().findChild<QMenu *>(menu);
      shown.popup({0, 0});
      Save(shown, folder + "5-" + menu + ".png");
      shown.close();
    }
    workspace.Recipients.ImportText("Email\neva.kern@firma.example\nu21@kunde.example\nk000@verein0.example\n"
                                    "jean-francois.delavallee@entreprise-generale.example\npedidos@bodega.example\n"
                                    "anna@weinfreunde.example\ntom@c.example\n");
    for (const int count : {3, 8, 300}) {
      FillWishes(workspace.Folders.Blacklists, count);
      windows.ask.AnswerTicks(std::nullopt);
      workspace.Blacklists.SettleDoubts();
      TTicksForm wishes(windows.ask.Ticks);
      wishes.show();
      Save(wishes, folder + "13-wishes-" + QString::number(count) + ".png");
    }
    TBounceCausesPage causes(workspace);
    causes.resize(560, 420);
    causes.show();
    Save(causes, folder + "6-causes.png");

    const std::string mail = "From: a@b.example\r\nSubject: !!! FREE\r\nContent-Type: text/plain\r\n\r\n"
                             "Click here. Limited time, satisfaction guaranteed.\r\n";
    const std::string hint = "=click here (12);=limited time (20);=satisfaction guarant... (20)";
    const std::string heavy =
        hint + ";$Subst vars (80);^Shouting (30);suspect subject (25);Clickable image only message (50)";
    for (const auto &[verdict, cause, name] : {std::tuple(SpamVerdict::Spam, heavy, "10-spam"),
                                               {SpamVerdict::NotSpam, hint, "11-hint"},
                                               {SpamVerdict::NotSpam, "", "12-good"}}) {
      TFormAntiSpam test(verdict, SpamReasons(cause, mail));
      test.show();
      Save(test, folder + name + ".png");
    }

    TPOPSites sites;
    for (const char *host : {"pop.exemple.fr", "mail.example.com"}) sites.AddSite().HostName = host;
    sites.Sites[0].UserName = "retours@exemple.fr";
    sites.Sites[0].SetClearPassword("secret");
    sites.Save(workspace.Folders.ApplicationData() + TPOPSites::FileName);
    TPOPSitesForm accounts(workspace, true);
    QTimer::singleShot(150, [&] {
      Save(accounts, folder + "7-accounts.png");
      accounts.close();
    });
    accounts.Run();
    TFormOutlookSelFolder outlook(workspace, MemoryOutlook(), true);
    outlook.findChild<QTreeWidget *>()->topLevelItem(1)->setCheckState(0, Qt::Checked);
    outlook.show();
    Save(outlook, folder + "9-outlook.png");
    outlook.close();
    // No such server: the report of a failure.
    TCollectionForm collection(workspace, [](const TBouncesResults &results) { return BounceReport(results, false); });
    QTimer::singleShot(400, [&] {
      Save(collection, folder + "8-report.png");
      collection.close();
    });
    collection.Run([&](TCollections::TCallbacks callbacks) {
      return workspace.Collections.UpdateBounces({.MessageFolder = own + "/none/"}, std::move(callbacks));
    });
  });
}
