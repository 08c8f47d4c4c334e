/*
 * Runs the map tab: it places the hits of chosen people or links on the map and turns areas
 * selected there into marks in the list of recipients. The map is read late, by InitMap, so the
 * constructor builds just menus, tool bar and hint, and ShowState keeps the tool buttons disabled
 * until map_ exists. A choice goes through AddResults2Map or PlacePeople to Place, which fills
 * hits_ and remembers the choice in placed_. ResultsRead replays placed_ when the results change,
 * and Legend names what it holds.
 */
#include "reports/map/windows/FormMapFrance.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "recipients/Recipients.h"
#include "recipients/windows/RecipientsGrid.h"
#include "reports/CampaignResults.h"
#include "reports/LinkResults.h"
#include "reports/ResultsDownload.h"
#include "reports/map/windows/GetSizeForm.h"
#include "reports/map/windows/MapOptionsForm.h"
#include "reports/map/windows/MapView.h"
#include "shared/Acts.h"
#include "shared/OptionsFile.h"
#include "ui/FileDialogs.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/ImagePrintJob.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include "ui/PostOnce.h"
#include "ui/ToolRow.h"
#include "ui/Windows.h"
#include "workspace/Workspace.h"
#include "workspace/windows/Help.h"
#include <QActionGroup>
#include <QBuffer>
#include <QButtonGroup>
#include <QImageWriter>
#include <QLabel>
#include <QMenu>
#include <QToolButton>
#include <QVBoxLayout>
#include <set>

namespace {

// Loading in the constructor and saving in OnApplyPrefs must use the same section, or the options
// would be lost between runs.
constexpr const char *OptionsSection = "Map_parameters";
/// Fewer hits are placed before a progress window could be read.
constexpr size_t LongResults = 8 << 20;
constexpr int SizeStep = 100;

/// Whether any hit knows where it came from: without a database of places the online service can't tell.
bool HaveAnyPlace(std::string_view results) {
  // Stops at the first hit with a place. A place that is empty or made of TABs alone has no other
  // character, so find_first_not_of gives npos, which is not below the size.
  while (!results.empty())
    if (const auto hit = ReadStoredHit(TakeLine(results));
        hit && hit->Place.find_first_not_of('\t') < hit->Place.size())
      return true;
  return false;
}

} // namespace

TFormMapFrance::TFormMapFrance(TWorkspace &workspace, TRecipientsGrid &grid, const TCampaignResults &results)
    : workspace_(workspace), grid_(grid), results_(results), places_(new QMenu(this)), views_(new QMenu(this)),
      targets_(new QMenu(this)), toolBar_(new TToolRow), hint_(Named<QLabel>("MapHint")) {
  // The options come before the menus: MakeTargetMenu takes the check mark of TBXMultiSelect from
  // them, and ShowState that of TBXMapHints.
  options_.LoadFromIni(TOptionsFile(workspace.Folders.ApplicationData()).ReadIfPossible(), OptionsSection);
  MakePlacesMenu();
  MakeTargetMenu();
  MakeToolBar();
  hint_->setWordWrap(true);
  hint_->setMargin(Space::Row);
  hint_->setTextInteractionFlags(Qt::TextSelectableByMouse);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  column->addWidget(toolBar_);
  column->addWidget(hint_);
  // This stretch keeps the map's room. InitMap takes the last item of the column away and puts the
  // map there, so nothing may be added after it.
  column->addStretch();
  texts_ = new TFormTexts(this, "FormMapFrance");
  texts_->OnLanguageChange = [this] { LanguageChanged(); };
  texts_->Fill();
  ShowState();
}

TFormMapFrance::~TFormMapFrance() = default;

// The tool bar

QAction *TFormMapFrance::AddCommand(QMenu &menu, const char *name, std::function<void()> run) {
  QAction *action = menu.addAction("");
  action->setObjectName(name);
  connect(action, &QAction::triggered, this, [this, name, run = std::move(run)] { PostOnce(this, name, run); });
  return action;
}

QToolButton *TFormMapFrance::AddButton(const char *name, const char *icon, std::function<void()> run) {
  return toolBar_->Add(name, icon, [this, name, run = std::move(run)] { PostOnce(this, name, run); });
}

void TFormMapFrance::MakeToolBar() {
  views_->setIcon(Icon("map-trifold"));
  targets_->setIcon(Icon("selection-plus"));
  toolBar_->Add("BtnPlaces", places_);
  AddButton("TBXMarkDests", "user-check", [this] { MarkTargeted(); });
  toolBar_->AddSpace();
  toolBar_->Add("TBXBtnMapSubMenu", views_);
  connect(views_, &QMenu::aboutToShow, this, &TFormMapFrance::PrepareViews);
  AddButton("TBXZoomPlus", "magnifying-glass-plus", [this] { map_->Zoom(true); });
  AddButton("TBXZoomMoins", "magnifying-glass-minus", [this] { map_->Zoom(false); });
  // The group is exclusive: checking one mode unchecks the others, which SetTarget relies on when
  // it checks TBXmmSelect itself.
  const auto modes = new QButtonGroup(this);
  for (const auto &[name, icon, mode] :
       {std::tuple("TBXmmZoom", "frame-corners", MouseMode::Zoom), std::tuple("TBXmmMove", "hand", MouseMode::Move),
        std::tuple("TBXmmSelect", "target", MouseMode::Select)}) {
    QToolButton *button = toolBar_->Add(name, icon, [this, mode = mode] { map_->SetMouseMode(mode); });
    button->setCheckable(true);
    button->setChecked(mode == MouseMode::Select);
    modes->addButton(button);
  }
  toolBar_->Add("BtnTarget", targets_);
  toolBar_->AddStretch();
  // The switch is made in a copy, because OnApplyPrefs is what stores the options, saves them and
  // redraws the map. ShowState then sets the button from the options, so the two can't drift
  // apart.
  QToolButton *labels = AddButton("TBXMapHints", "tag", [this] {
    TMapOptions options = options_;
    options.Hints.Active = !options.Hints.Active;
    OnApplyPrefs(options);
  });
  labels->setCheckable(true);
  AddButton("TbxmapPrefs", "palette", [this] { ShowPrefs(); });
  AddButton("ExportMapDropDown", "image", [this] { ExportPicture(); });
  AddButton("TbxPrintMap", "printer", [this] { PrintMap(); });
}

void TFormMapFrance::MakeTargetMenu() {
  const auto kinds = new QActionGroup(this);
  for (const auto &[name, target] : {std::pair("TBXSelTown", TargetKind::Town),
                                     {"TBXSelDpt", TargetKind::Department},
                                     {"TBXSelRgn", TargetKind::Region}}) {
    QAction *action = AddCommand(*targets_, name, [this, target = target] { SetTarget(static_cast<int>(target)); });
    action->setCheckable(true);
    action->setChecked(target == TargetKind::Department);
    kinds->addAction(action);
  }
  targets_->addSeparator();
  for (const auto &[menuName, allName, noneName, country] :
       {std::tuple("TBXFRCiblage", "TBXSelAllDepts", "TBXSelNoDepts", "FR"),
        std::tuple("TBXESCiblage", "TBXSelAllProvinces", "TBXSelNoProvinces", "ES")}) {
    QMenu *menu = targets_->addMenu("");
    menu->setObjectName(menuName);
    AddCommand(*menu, allName, [this, country = country] { map_->SelectAll(true, country); });
    AddCommand(*menu, noneName, [this, country = country] { map_->SelectAll(false, country); });
  }
  targets_->addSeparator();
  QAction *several = AddCommand(*targets_, "TBXMultiSelect", [this] { options_.MultiSelect = !options_.MultiSelect; });
  several->setCheckable(true);
  several->setChecked(options_.MultiSelect);
  // With towns as the target the command is grey. This is decided at each opening of the menu,
  // since the target may have changed in between.
  connect(targets_, &QMenu::aboutToShow, several,
          [this, several] { several->setEnabled(!map_ || map_->Target() != TargetKind::Town); });
  AddCommand(*targets_, "TBXDeleteMapSelections", [this] { map_->ClearSelections(); });
}

/// Chosen targets are there to be clicked.
void TFormMapFrance::SetTarget(int target) {
  map_->SetTargetKind(static_cast<TargetKind>(target));
  map_->SetMouseMode(MouseMode::Select);
  // The mode was set without a click, so its button has to be checked by hand.
  findChild<QToolButton *>("TBXmmSelect")->setChecked(true);
}

void TFormMapFrance::PrepareViews() {
  // The menu is built anew at each opening, which also brings the captions up to date.
  views_->clear();
  if (InitMap()) FillViewMenu(*views_, "root");
}

// Walks the tree of views: a key without children becomes a command, one with children a submenu
// filled by calling this again with that key as the node. The keys "-", "InitialView" and "focus"
// are told apart first, since they have meanings of their own.
void TFormMapFrance::FillViewMenu(QMenu &menu, const std::string &node) {
  const auto add = [&](const std::string &caption, const std::string &key) {
    // A single & would be taken for the mark of a menu shortcut and vanish from the caption.
    QAction *action = menu.addAction(QString::fromStdString(caption).replace('&', "&&"));
    connect(action, &QAction::triggered, this, [this, key] { map_->ShowView(key); });
  };
  const TMapViews &views = map_->Views();
  for (const std::string &key : views.GetViewKeys(node)) {
    if (key == "-") menu.addSeparator();
    else if (key == "InitialView") add(Loc("qsMapInitialView"), key);
    else if (key == "focus") add(Loc("qsMapFocus"), node);
    else if (views.GetViewKeys(key).empty()) add(views.GetViewCaption(key), key);
    else FillViewMenu(*menu.addMenu(QString::fromStdString(views.GetViewCaption(key)).replace('&', "&&")), key);
  }
}

// The map

bool TFormMapFrance::InitMap() {
  if (map_) return true;
  const TWaitCursor wait;
  // When something here throws, map_ stays null: the hint tells the reason, and the next call
  // tries again. hits_ comes first because the map is made from its towns.
  try {
    const std::shared_ptr<const TMapData> data = TMapData::Shared();
    hits_ = std::make_unique<TPlacedHits>(data);
    map_ = new TMapView(data, hits_->Towns(), options_);
  } catch (const ETovarelle &error) {
    hint_->setText(QString::fromStdString(Loc("qsMapMissing") + "\n" + error.what()));
    return false;
  }
  auto &column = static_cast<QVBoxLayout &>(*layout());
  // takeAt hands the item over to the caller, who has to delete it.
  delete column.takeAt(column.count() - 1); // the room that the map takes now
  column.addWidget(map_, 1);
  connect(map_, &TMapView::MouseMoved, this, &TFormMapFrance::TellStatus);
  connect(map_, &TMapView::SelectionChanged, this, &TFormMapFrance::ShowState);
  connect(map_, &TMapView::ControlHelp, this, [this] { PostOnce(this, "help", [] { ShowHelp("tsFranceRes"); }); });
  // Some captions come from the map's views and couldn't be set before; this also runs ShowState,
  // which enables the tool buttons.
  LanguageChanged();
  return true;
}

void TFormMapFrance::Entered() {
  if (!InitMap()) return ShowState();
  // The results are asked for before ShowState, which judges by them what the hint says.
  emit ResultsWanted();
  ShowState();
  TellStatus("");
  map_->setFocus();
}

/// There is always something to tell: the map would change its size with the status bar.
void TFormMapFrance::TellStatus(const QString &nearestTown) {
  // hits_ must exist here: callers come once InitMap has succeeded, and MouseMoved comes from the
  // map itself.
  const auto towns = static_cast<int>(hits_->Towns().Towns().size());
  emit StatusChanged(nearestTown.isEmpty() ? QString::fromStdString(LocFormat("qsMapTownsPlaced", towns))
                                           : nearestTown);
}

void TFormMapFrance::LanguageChanged() {
  // The two country menus are named by views of the map, so without a map their titles have to
  // wait; InitMap calls this again.
  if (map_)
    for (const auto &[menu, key] : {std::pair("TBXFRCiblage", "SR65"), std::pair("TBXESCiblage", "SR59")})
      findChild<QMenu *>(menu)->setTitle(QString::fromStdString(map_->Views().GetViewCaption(key)));
  ShowState();
}

// Brings tool buttons, legend and hint in line with map_, hits_, placed_ and the options. To be
// called after a change to one of them.
void TFormMapFrance::ShowState() {
  // This comes first, because TBXMarkDests is narrowed further below and would be enabled again by
  // it.
  for (QToolButton *button : toolBar_->findChildren<QToolButton *>()) button->setEnabled(map_);
  findChild<QToolButton *>("TBXMapHints")->setChecked(options_.Hints.Active);
  // Without a map the hint is shown just when InitMap has left a message in it.
  if (!map_) return hint_->setVisible(!hint_->text().isEmpty());
  map_->SetLegend(Legend());
  const bool isPlaced = !hits_->IsEmpty();
  findChild<QToolButton *>("TBXMarkDests")->setEnabled(isPlaced && !map_->Selection().IsEmpty());
  hint_->setVisible(!isPlaced);
  if (isPlaced || !isVisible()) return; // a long look at the results
  // The reasons go from the broadest to the narrowest: no results and none to come, no results
  // yet, results in which no hit has a place, and last results with places of which none is on the
  // map now.
  std::string why = results_.IsEmpty() ? WhyNoneWillCome(workspace_) : "";
  if (why.empty())
    why = Loc(results_.IsEmpty()               ? "qsMapNoResults"
              : !HaveAnyPlace(results_.Hits()) ? "qsMapNoPlaces"
                                               : "qsMapNothingPlaced");
  hint_->setText(QString::fromStdString(why));
}

// Placing hits

void TFormMapFrance::MakePlacesMenu() {
  places_->setObjectName("TBXBtnMapSubMenuRez");
  places_->setIcon(Icon("map-pin"));
  AddCommand(*places_, "TBXMapSelection", [this] { AddResults2Map(Places::Selection); });
  AddCommand(*places_, "TBXMapMarked", [this] { AddResults2Map(Places::Marked); });
  AddCommand(*places_, "TBXMapAll", [this] { AddResults2Map(Places::All); });
  places_->addSeparator();
  // PrepareLinks inserts the commands for links before this separator and finds it by its name.
  // When there are no links, Qt shows the two neighbouring separators as one.
  QAction *endOfLinks = places_->addSeparator();
  endOfLinks->setObjectName("EndOfLinks");
  AddCommand(*places_, "TbxMoreForMap", [this] { OnMore(); });
  places_->addSeparator();
  AddCommand(*places_, "TBXMapDeleteAll", [this] { RazRez(); });
  connect(places_, &QMenu::aboutToShow, this, &TFormMapFrance::PrepareLinks);
}

// Runs at each opening of the menu: enables what can work with the list as it is now and replaces
// the commands for links by those of the current campaign.
void TFormMapFrance::PrepareLinks() {
  const bool hasRows = grid_.GetRowCount() > 0;
  const auto enable = [this](const char *name, bool enabled) {
    places_->findChild<QAction *>(name)->setEnabled(enabled);
  };
  enable("TBXMapSelection", hasRows && (grid_.GetFirstRow() >= 0 || grid_.GetSelectedRow() >= 0));
  enable("TBXMapMarked", grid_.View().MarkedCount() > 0);
  enable("TBXMapAll", hasRows);
  // Calling an empty std::function throws, so the command stays grey while OnMore isn't set.
  enable("TbxMoreForMap", hasRows && OnMore);
  enable("TBXMapDeleteAll", !placed_.empty());
  for (QAction *action : links_) {
    places_->removeAction(action); // the menu opens before it is gone
    action->deleteLater();
  }
  links_.clear();
  for (const TLinkResult &link : LinksOf(workspace_)) {
    const auto action = new QAction(QString::fromStdString(link.Caption).replace('&', "&&"), places_);
    action->setObjectName("LnkGeo_" + QString::number(link.LinkId));
    action->setEnabled(hasRows);
    connect(action, &QAction::triggered, this,
            [this, id = link.LinkId] { PostOnce(this, "link", [this, id] { AddResults2Map(Places::Link, id); }); });
    // Inserting before the same separator each time keeps the order that LinksOf gives.
    places_->insertAction(places_->findChild<QAction *>("EndOfLinks"), action);
    links_.push_back(action);
  }
}

void TFormMapFrance::AddResults2Map(Places places, int32_t link) {
  emit ResultsWanted();
  const TDataList &list = workspace_.Campaign.Recipients;
  // For Places::All both parts stay unset, which means no limit. People that are set but empty
  // mean nobody, so the two must not be mixed up.
  TPlacedHits::TChoice choice;
  if (places == Places::Link) choice.Link = link;
  if (places == Places::Marked) choice.People = KeysOf(list, grid_.View().MarkedRows());
  if (places == Places::Selection) {
    std::vector<TRow> rows = grid_.SelectedRows();
    // With no rows selected the current row stands for the selection.
    if (const TRow current = grid_.GetCurrentRow(); rows.empty() && current) rows.push_back(current);
    choice.People = KeysOf(list, rows);
  }
  // Nobody is marked, or chosen.
  if (choice.People && choice.People->empty()) return;
  // Everybody's hits replace what was placed, since adding them would count the earlier ones
  // twice; the other choices are added to it.
  if (Place({{places, std::move(choice)}}, places == Places::All)) emit MapWanted();
}

void TFormMapFrance::PlacePeople(const std::vector<TRow> &people) {
  emit ResultsWanted();
  if (Place({{Places::People, {.People = KeysOf(workspace_.Campaign.Recipients, people)}}}, true)) emit MapWanted();
}

void TFormMapFrance::ResultsRead() {
  // Place clears placed_ before it inserts the choices it was given, so it gets a copy: given
  // placed_ itself, it would have nothing left to insert.
  if (!placed_.empty()) Place(std::vector(placed_), true);
}

// Counts the added choices into a copy of the hits and takes the copy over when the work is
// complete. Without a map it gives true, so that callers still bring the tab with its explanation
// into view.
bool TFormMapFrance::Place(const std::vector<TPlaced> &added, bool replace) {
  if (!InitMap()) return true; // the tab says why
  TPlacedHits placed = *hits_;
  if (replace) placed.Clear();
  bool isDone = true;
  const auto work = [&](TProgress *progress) {
    // Once a choice was stopped, isDone is false and the && skips the remaining ones.
    for (const TPlaced &each : added) isDone = isDone && placed.AddResults(results_.Hits(), each.Choice, progress);
  };
  if (results_.Hits().size() < LongResults) work(nullptr);
  else workspace_.Ask.RunWithProgress(Loc("qsMapPlacing"), true, [&](TProgress &progress) { work(&progress); });
  // Up to here hits_ and placed_ are untouched, so stopping leaves both in agreement. Afterwards
  // the object behind hits_ is assigned, not exchanged: it is still the one whose towns InitMap
  // handed to the map.
  if (!isDone) return false;
  *hits_ = std::move(placed);
  if (replace) placed_.clear();
  placed_.insert(placed_.end(), added.begin(), added.end());
  map_->ApplySettings();
  ShowState();
  if (isVisible()) TellStatus("");
  return true;
}

std::string TFormMapFrance::NameOf(const TPlaced &placed) const {
  // The texts of the menu commands serve as names, so the legend follows the language without
  // texts of its own.
  const auto command = [this](const char *name) { return places_->findChild<QAction *>(name)->text().toStdString(); };
  switch (placed.Which) {
  case Places::Selection: return command("TBXMapSelection");
  case Places::Marked: return command("TBXMapMarked");
  case Places::All: return command("TBXMapAll");
  case Places::People: return Loc("qsMapByDeeds");
  case Places::Link: break;
  }
  const std::vector<TLinkResult> links = LinksOf(workspace_);
  const auto link = std::ranges::find(links, *placed.Choice.Link, &TLinkResult::LinkId);
  // A link that the campaign no longer has is named by its number.
  return link == links.end() ? std::to_string(*placed.Choice.Link) : link->Caption;
}

std::string TFormMapFrance::Legend() const {
  if (placed_.empty()) return "";
  std::string names;
  std::set<std::string> known; // marked people may have been added several times
  for (const TPlaced &placed : placed_)
    if (const std::string name = NameOf(placed); known.insert(name).second)
      names += (names.empty() ? "" : " + ") + name;
  std::string text = LocFormat("qsMapCounted", names);
  if (hits_->Elsewhere()) text += "\n" + LocFormat("qsMapElsewhere", hits_->Elsewhere());
  return text;
}

void TFormMapFrance::RazRez() {
  // hits_ and placed_ are filled after InitMap has succeeded, so without a map there is nothing to
  // clear.
  if (!map_) return;
  hits_->Clear();
  placed_.clear();
  map_->ClearSelections(); // which shows it
  TellStatus("");
}

void TFormMapFrance::RazAll() { RazRez(); }

void TFormMapFrance::MarkTargeted() {
  if (map_->Selection().IsEmpty()) return;
  {
    // The wait cursor ends with this block, before the signals let others do their work.
    const TWaitCursor wait;
    hits_->MarkTargeted(map_->Selection(), workspace_.Recipients.ResultsView);
  }
  emit workspace_.Recipients.RowsMarked();
  emit ListWanted();
}

// Options, pictures and paper

void TFormMapFrance::OnApplyPrefs(const TMapOptions &options) {
  // MultiSelect belongs to the target menu, which may have changed it since the caller took its
  // copy of the options; the present value wins.
  const bool several = options_.MultiSelect;
  options_ = options;
  options_.MultiSelect = several;
  // A failed save is told, but the new options still hold until the program ends.
  try {
    TOptionsFile(workspace_.Folders.ApplicationData()).Change([this](TIni &ini) {
      options_.SaveToIni(ini, OptionsSection);
    });
  } catch (const ETovarelle &error) {
    workspace_.Ask.Tell(error.what(), Picture::Error);
  }
  map_->ApplySettings();
  ShowState();
}

void TFormMapFrance::ShowPrefs() {
  TMapOptionsForm form(options_, MapOptionsPage::Map | MapOptionsPage::Hints | MapOptionsPage::Shortcuts,
                       MapOptionsPage::Map, [this](const TMapOptions &options) { OnApplyPrefs(options); });
  form.Execute();
}

void TFormMapFrance::ExportPicture() {
  const TOptionsFile options(workspace_.Folders.ApplicationData());
  const TIni stored = options.Read();
  QSize size(static_cast<int>(stored.ReadInteger("Options", "LatestExportWidth", 800)),
             static_cast<int>(stored.ReadInteger("Options", "LatestExportHeight", 600)));
  if (!GetSizeExecute(size, SizeStep, Loc("qsInputImageSize"))) return;
  // A reference: the assignment after the dialog changes the folder that the program remembers.
  std::string &folder = workspace_.Program.Folder(DefaultFolder::ExportMap);
  // The dialog doesn't ask about replacing a file, because ConfirmAct does so below; otherwise
  // people would be asked twice.
  TFileDialog dialog{.filter = Loc("qsImgFiles") + "|*.bmp;*.png;*.jpg",
                     .save = true,
                     .start = AddEndSlash(folder) + "Export.bmp",
                     .defaultExtension = "bmp",
                     .filterIndex = 1,
                     .asksToReplace = false};
  const auto file = OpenSaveFileDialog(this, dialog);
  if (!file) return;
  folder = FolderOf(*file);
  if (FileExists(*file) && !ConfirmAct(workspace_.Ask, LocFormat("qsFileExists", *file), "qsReplace", true)) return;
  // The size is remembered once file and replacement are settled, so an export given up earlier
  // leaves the old one.
  options.Change([&](TIni &ini) {
    ini.WriteInteger("Options", "LatestExportWidth", size.width());
    ini.WriteInteger("Options", "LatestExportHeight", size.height());
  });
  const TWaitCursor wait;
  // The picture is encoded in memory first. When Qt can't write the format that the extension
  // names, the file on disk is left as it was.
  QByteArray bytes;
  QBuffer buffer(&bytes);
  QImageWriter writer(&buffer, QByteArray::fromStdString(ExtensionOf(*file)).toLower());
  if (!writer.write(map_->MakePicture(size)))
    return workspace_.Ask.Tell(LocFormat("qsMapNoPicture", *file), Picture::Error);
  WriteFile(*file, {bytes.constData(), static_cast<size_t>(bytes.size())});
}

void TFormMapFrance::PrintMap() {
  TImagePrintJob job;
  job.SetTitle(Loc("qsMapPrintJobName"));
  // The paper lies the way the map does on the screen; a square map is printed upright.
  job.SetOrientation(map_->width() > map_->height() ? QPageLayout::Landscape : QPageLayout::Portrait);
  job.OnDraw = [&](QPainter &painter, int, TImagePrintJob::TArea, const QRect &page) {
    constexpr double ScreenDots = 96; // an inch
    // Scales what is sized for the screen to the printer: at 600 dots an inch the factor is 600 /
    // 96 = 6.25.
    map_->DrawPicture(painter, page, job.DpiY() / ScreenDots);
  };
  job.Print(this);
}
