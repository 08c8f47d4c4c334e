// Pictures of the map of the results and its dialogs, in each language, light and dark: build/tests/map_gallery FOLDER
#include "reports/map/windows/GetSizeForm.h"
#include "reports/map/windows/MapOptionsForm.h"
#include "reports/map/windows/MapView.h"
#include "reports/windows/MappedCampaign.h"
#include "reports/windows/ResultsPage.h"
#include "support/Gallery.h"
#include <QAction>
#include <QTabWidget>

int main(int argc, char **argv) {
  return MakeGallery(argc, argv, [](TWindowWorkspace &windows, const QString &folder, const std::string &own) {
    TWorkspace &workspace = windows.workspace;
    workspace.Settings.Write("", "InstallLng", "FR");
    const std::vector<TPersonOnMap> hits = PeopleEverywhere(150);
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
      map->MakePicture({800, 600}).save(folder + "export.png");
    }
    TMapOptionsForm options(TMapOptions(), [](const TMapOptions &) {});
    options.show();
    const auto tabs = options.findChild<QTabWidget *>();
    for (int tab = 0; tab < tabs->count(); ++tab) {
      tabs->setCurrentIndex(tab);
      Save(options, folder + "options-" + QString::number(tab) + ".png", 100);
    }
    TGetSizeForm size({800, 600}, 100, Loc("qsInputImageSize"));
    size.show();
    Save(size, folder + "size.png", 100);
  });
}
