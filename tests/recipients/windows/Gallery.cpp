/*
 * Saves numbered pictures of the recipients page and its dialogs, filled with made-up data. The
 * callback receives the workspace and the folders, opens a campaign, imports a generated list and
 * takes one page through a series of states, saving a picture of each. The order counts, because
 * later pictures build on the list and the columns that earlier steps put there. The dialogs are
 * shown without being executed, so nothing waits for an answer.
 */
#include "support/Gallery.h"
#include "base/Files.h"
#include "exchange/sheets/windows/DestSrcForm.h"
#include "exchange/sheets/windows/FormAddDests.h"
#include "exchange/sheets/windows/MailinglistsImportForm.h"
#include "recipients/RecipientColumns.h"
#include "recipients/Recipients.h"
#include "recipients/windows/FSelectColumnDest.h"
#include "recipients/windows/FormColNaming.h"
#include "recipients/windows/FormDock.h"
#include "recipients/windows/RecipientCommands.h"
#include "recipients/windows/RecipientsGrid.h"
#include "recipients/windows/RecipientsPage.h"
#include "recipients/windows/RecipientsView.h"
#include "recipients/windows/SelectAutoColLng.h"
#include "shared/Folders.h"
#include "shared/Loc.h"
#include "ui/grids/SeekBar.h"
#include "workspace/Campaigns.h"
#include <QAction>
#include <QLineEdit>
#include <QMenu>

namespace {

std::string SomePeople() {
  const char *const first[] = {"Zoé", "Bob", "Anne-Marie", "Émile", "Karim", "Ute", "José"};
  const char *const last[] = {"Martin", "Bernard", "Nguyen", "Müller", "García"};
  const char *const towns[] = {"Lyon", "Paris", "Nice", "Saint-Germain-en-Laye"};
  std::string text = "Email;Prénom;Nom;Société;Ville;Téléphone\n";
  for (int i = 0; i < 60; ++i)
    text += std::string(i == 7 ? "pas d'adresse"
                               : "contact" + std::to_string(i % 41) + "@exemple" + std::to_string(i % 5) + ".com") +
            ";" + first[i % 7] + ";" + last[i % 5] + ";" + (i % 3 ? "" : "Boulangerie du Port") + ";" + towns[i % 4] +
            ";04 72 00 00 " + std::to_string(10 + i) + "\n";
  return text;
}

} // namespace

int main(int argc, char **argv) {
  return MakeGallery(argc, argv, [&](TWindowWorkspace &windows, const QString &folder, const std::string &own) {
    TWorkspace &workspace = windows.workspace;
    WriteFile(own + "contacts.csv", SomePeople());
    workspace.CopyDataFiles();
    workspace.Campaigns.NewCampaign(own + "/Test/");
    TRecipientsPage page(workspace);
    page.resize(880, 620);
    page.show();
    Save(page, folder + "1-empty.png");
    workspace.Recipients.SrcSelectText(own + "contacts.csv");
    workspace.Recipients.MarkDest(workspace.Recipients.View, MarkRule::All);
    auto &view = *page.findChild<TRecipientsView *>();
    view.Grid().SetSelectedRow(3);
    Save(page, folder + "2-list.png");
    view.IndexationBtnClick(Indexation::Domains);
    view.ShowSeek(true);
    view.SeekBar().findChild<QLineEdit *>()->setText("nguyen");
    Save(page, folder + "3-groups.png");
    // The groups and the seek bar are put away again, so that they don't appear in the pictures of
    // the page that follow.
    view.HideKeyView();
    view.ShowSeek(false);
    TRecipientColumns columns(workspace.Campaign, workspace.Recipients, workspace.Ask);
    // The Comments column has to be added before its field is looked up for the cell below.
    for (const ContentKind kind : {ContentKind::Greeting, ContentKind::Comments}) columns.AddContent(kind);
    // The | separates two lines within one cell.
    workspace.Recipients.SetCell(view.Grid().GetCurrentRow(),
                                 workspace.Recipients.List().GetFieldByContent(ContentKind::Comments), "10:30|13:00");
    // Only the first element names its type; the braces of the second are converted to that same
    // pair.
    for (const auto &[place, name] : {std::pair(FormPlace::Top, "8-top.png"), {FormPlace::Left, "8-left.png"}}) {
      page.findChild<TFormDock *>()->Show(place);
      Save(page, folder + name);
    }
    for (const auto menu : {"TBXMarquer", "TBXBtnColonne", "TBXSource", "SousMenuDeTri", "tbx_showdest"}) {
      auto &shown = *page.findChild<QMenu *>(menu);
      // popup returns at once, whereas exec would wait here until an entry is chosen.
      shown.popup({0, 0});
      Save(shown, folder + "4-" + menu + ".png");
      shown.close();
    }
    TFormColNaming naming;
    naming.ColName().setText("Ville");
    naming.SelectItem(ContentKind::City);
    naming.show();
    Save(naming, folder + "5-naming.png");
    TFSelectColumnDest column({"Email", "Prénom", "Nom"}, Loc("qsSelectColumnDestMsg"), Loc("qsSelectColumnDestTitle"));
    column.show();
    Save(column, folder + "6-column.png");
    TSelectAutoColLng rules({"Ville", "Pays"}, {.Column = "Pays"}, workspace.Folders.ApplicationData() + "lngrules.dat",
                            AssetsFolder() + "Loc/lngrules.dat");
    rules.show();
    Save(rules, folder + "7-language.png");
    TDestSrcForm sources([](RecipientSource source) {
      // Archive and Sql are tested first and stay grey wherever they stand in the enumeration; of
      // the others, those before Campaign and the mailing lists are open, and the rest are hidden.
      return source == RecipientSource::Archive || source == RecipientSource::Sql            ? Offer::Greyed
             : source < RecipientSource::Campaign || source == RecipientSource::MailingLists ? Offer::Open
                                                                                             : Offer::Hidden;
    });
    sources.show();
    Save(sources, folder + "8-sources.png");
    TDataList other;
    // COURRIEL and PRENOM differ from the headers Email and Prénom of the imported list while Nom
    // and Ville agree, so the pairing meets both cases.
    other.LoadFromText("COURRIEL;PRENOM;Nom;Ville;Fidélité;Notes\nx@x.example;Zoé;Martin;Lyon;12;\n");
    TColumnPairs matched(workspace.Recipients.List(), other);
    matched.AddOneCol();
    TFormAddDests pairs(matched);
    pairs.show();
    Save(pairs, folder + "9-pairs.png");
    TMailinglistsImportForm lists(workspace, workspace.Tracking, workspace.Internet);
    lists.show();
    Save(lists, folder + "10-lists.png");
  });
}
