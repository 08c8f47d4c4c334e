// Pictures of the map of the results and its dialogs, in each language, light and dark: build/tests/map_gallery FOLDER
#include "reports/map/windows/GetSizeForm.h"
#include "reports/map/windows/MapOptionsForm.h"
#include "reports/map/windows/MapView.h"
#include "reports/windows/MappedCampaign.h"
#include "reports/windows/ResultsPage.h"
#include "support/Gallery.h"
#include <QAction>

// Campaign files go below own and the pictures into folder, so the two stay apart. The order of
// steps matters: map-empty.png has to be saved before TBXMapAll is triggered, because that command
// places the people.
int main(int argc, char **argv) {
  return MakeGallery(argc, argv, [](TWindowWorkspace &windows, const QString &folder, const std::string &own) {
    TWorkspace &workspace = windows.workspace;
    // The map tab exists only for a French or Spanish installation, so this has to stand before
    // the page is shown.
    workspace.Settings.Write("", "InstallLng", "FR");
    const std::vector<TPersonOnMap> hits = PeopleEverywhere(150);
    // PeopleEverywhere numbers its hits from 0 without gaps, so a list of hits.size() people holds
    // a recipient for each hit.
    OpenMappedCampaign(workspace, own + "Spring/", hits, static_cast<int>(hits.size()));
    TResultsPage page(workspace);
    page.resize(1180, 720);
    page.show();
    page.Entered();
    Save(page, folder + "results.png");
    page.ShowTab("tsFranceRes");
    Save(page, folder + "map-empty.png");
    page.findChild<QAction *>("TBXMapAll")->trigger();
    Save(page, folder + "map.png");
    if (auto *map = page.findChild<TMapView *>()) {
      map->ShowView("SR65");
      map->SelectAll(true, "ES");
      Save(page, folder + "map-france.png");
      // The picture is drawn at its own 800 by 600, whatever size the window has.
      map->MakePicture({800, 600}).save(folder + "export.png");
    }
    // The value of part both chooses the page the dialog opens on and names the picture, so a
    // changed page number also changes the file names.
    for (const unsigned part : {MapOptionsPage::Map, MapOptionsPage::Hints, MapOptionsPage::Shortcuts}) {
      TMapOptionsForm form(TMapOptions(), 22, part, [](const TMapOptions &) {});
      form.show();
      Save(form, folder + "options-" + QString::number(part) + ".png", 100);
    }
    TMapOptionsForm all(TMapOptions(), 0, MapOptionsPage::Popup, [](const TMapOptions &) {});
    all.show();
    Save(all, folder + "options-all.png", 100);
    TGetSizeForm size({800, 600}, 100, Loc("qsInputImageSize"));
    size.show();
    Save(size, folder + "size.png", 100);
  });
}
