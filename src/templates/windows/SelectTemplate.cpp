/*
 * Lets people choose a template in a window of categories, designs and a preview, and puts the
 * chosen one into a message. ShowCategories leads to FillCategories, SelectCategory and
 * ShowSelected, each filling what depends on the step before. The catalogue and pictures arrive
 * later through callbacks, which refresh what they touch or fill the lists again. Rows of the two
 * lists match categories_ and templates_ by index, so list and vector have to change together.
 * isFilling_ keeps selections made by the program apart from those of people, which set
 * hasChosen_.
 */
#include "templates/windows/SelectTemplate.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "composition/pictures/Picture.h"
#include "exchange/MessageImport.h"
#include "session/Session.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Programs.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "templates/windows/TemplateList.h"
#include "templates/windows/TemplatePreview.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include "ui/RichText.h"
#include <QApplication>
#include <QCheckBox>
#include <QDialogButtonBox>
#include <QLabel>
#include <QPushButton>
#include <QShortcut>
#include <QToolButton>
#include <QVBoxLayout>
#include <algorithm>

namespace {

// Sizes are in pixels, NewsDelay is in milliseconds.
constexpr int CategoriesWidth = 220, CategoryHeight = 34, CategoryIcon = 24, NewsDelay = 1000;

/// Pictures may come from anybody.
QImage ReadImage(std::string_view bytes) {
  // Bytes that can't be read as a picture count as no picture: callers get a null image and test
  // for that instead of catching errors.
  try {
    return bytes.empty() ? QImage() : ReadPicture(bytes).Pixels;
  } catch (const ETovarelle &) {
    return {};
  }
}

QImage ReadImageFile(const std::string &path) {
  try {
    return path.empty() ? QImage() : ReadImage(ReadFileIfExists(path).value_or(""));
  } catch (const EFileError &) {
    return {};
  }
}

/// The picture as it is, also on a chosen row. Without one there is that of all templates.
QIcon IconOf(const QImage &picture) {
  if (picture.isNull()) return Icon("layout");
  QIcon icon(QPixmap::fromImage(picture));
  icon.addPixmap(QPixmap::fromImage(picture), QIcon::Selected);
  return icon;
}

QLabel *MakeNote(const char *name) {
  const auto note = Named<QLabel>(name);
  note->setWordWrap(true);
  note->setFont(Face(Type::Small));
  note->setForegroundRole(QPalette::PlaceholderText);
  return note;
}

} // namespace

// The service object is only referred to and outlives the window, so the callbacks set here have
// to be taken back in the destructor.
TFormSelectTemplate::TFormSelectTemplate(TSession &session, TOnlineTemplates &online)
    : TTradForm("FormSelectTemplate"), session_(session), online_(online), gallery_(session),
      thumbnails_(session.Jobs) {
  const auto areas = new QHBoxLayout;
  areas->setSpacing(Space::Group);
  areas->addWidget(MakeCategories());
  areas->addWidget(MakeTemplates(), 3);
  areas->addWidget(MakePreview(), 2);
  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Group);
  column->addLayout(areas, 1);
  column->addWidget(MakeFooter());
  AddKeys();

  newsTimer_.setSingleShot(true);
  newsTimer_.setInterval(NewsDelay);
  connect(&newsTimer_, &QTimer::timeout, this, &TFormSelectTemplate::SendNews);
  thumbnails_.OnMade = [this](const std::string &picture, bool isMade) {
    // Drawings ordered through DrawPicture are answered even when they failed, so that the one who
    // waits can go on. The entry leaves the map before its function runs, which may therefore
    // order the same picture again.
    if (const auto then = waiting_.extract(picture)) return then.mapped()();
    if (isMade) ThumbnailMade(picture);
  };
  online_.DrawPicture = [this](const std::string &page, const std::string &picture, std::function<void()> then) {
    // Noted before the drawing is ordered, so that OnMade finds the entry however soon it comes.
    waiting_[picture] = std::move(then);
    thumbnails_.Add(page, picture);
  };
  online_.OnCatalogue = [this] { CatalogueCame(); };
  online_.OnPicture = [this](const std::string &address) { PictureCame(address); };
  TradControls();
  LanguageChanged();
  setMinimumSize(820, 520);
  resize(1200, 760);
}

// The callbacks hold this window. They are emptied before Stop, so that nothing it sets off can
// reach a window that is going away.
TFormSelectTemplate::~TFormSelectTemplate() {
  online_.OnCatalogue = nullptr;
  online_.OnPicture = nullptr;
  online_.DrawPicture = nullptr;
  online_.Stop();
}

QWidget *TFormSelectTemplate::MakeCategories() {
  lbTheme_ = Named<QListWidget>("lbTheme");
  lbTheme_->setIconSize({CategoryIcon, CategoryIcon});
  connect(lbTheme_, &QListWidget::currentRowChanged, this, [this] {
    // FillCategories selects rows itself and calls SelectCategory once at its end. Without this
    // test its selection would pass for a choice of the person, and the list would be filled
    // twice.
    if (isFilling_) return;
    hasChosen_ = true;
    SelectCategory();
  });
  state_ = MakeNote("OnlineState");
  oldTemplates_ = Named<QPushButton>("BtnOldTemplates");
  oldTemplates_->setAutoDefault(false);
  oldTemplates_->setProperty("plain", true);
  connect(oldTemplates_, &QPushButton::clicked, this, [this] {
    // Changing sides is a choice too: from now on a late catalogue doesn't move people elsewhere.
    hasChosen_ = true;
    ShowCategories(!showsOld_);
  });
  const auto area = new QWidget;
  area->setFixedWidth(CategoriesWidth);
  const auto column = new QVBoxLayout(area);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(Space::Near);
  column->addWidget(lbTheme_, 1);
  column->addWidget(state_);
  column->addWidget(oldTemplates_);
  return area;
}

QWidget *TFormSelectTemplate::MakeTemplates() {
  list_ = Named<TTemplateList>("LVEx");
  // The row has to exist in templates_, or at() throws; SelectCategory fills both before it lets
  // go of isFilling_.
  list_->OnPicture = [this](int row) { return PictureOf(templates_.at(static_cast<size_t>(row))); };
  connect(list_, &QListWidget::currentRowChanged, this, [this] {
    if (isFilling_) return;
    hasChosen_ = true;
    ShowSelected();
  });
  connect(list_, &QListWidget::itemDoubleClicked, this, [this] { Import(); });
  return list_;
}

QToolButton *TFormSelectTemplate::AddTool(QHBoxLayout &row, const char *name, const char *icon,
                                          std::function<void()> run) {
  const auto button = Named<QToolButton>(name);
  button->setIcon(Icon(icon));
  button->setAutoRaise(true);
  connect(button, &QToolButton::clicked, this, std::move(run));
  row.addWidget(button);
  return button;
}

QWidget *TFormSelectTemplate::MakePreview() {
  preview_ = Named<TTemplatePreview>("Preview");
  connect(preview_, &TTemplatePreview::RenewAll, this, [this] { CalcMissingThumbs(true); });
  title_ = Named<QLabel>("TemplateTitle");
  title_->setFont(Face(Type::Strong));
  title_->setWordWrap(true);
  // Names may hold characters like < and &, which have to appear as they are.
  title_->setTextFormat(Qt::PlainText);
  author_ = MakeNote("TemplateAuthor");
  // Needed for the link to the author. Whatever goes into this label has to be escaped, as
  // ShowSelected does.
  author_->setTextFormat(Qt::RichText);
  connect(author_, &QLabel::linkActivated, this, [](const QString &address) { BrowseUrl(address.toStdString()); });

  const auto tools = new QHBoxLayout;
  tools->setSpacing(Space::Tight);
  AddTool(*tools, "SpeedPrec", "caret-left", [this] { Step(-1); });
  AddTool(*tools, "SpeedNext", "caret-right", [this] { Step(1); });
  tools->addStretch(1);
  showDetails_ = AddTool(*tools, "SpeedShowDetails", "info", [this] {
    // The template is looked up at the click, not when the button is made, because the selection
    // changes in between.
    if (const TGalleryTemplate *shown = Selected(); shown && shown->Online)
      TOnlineTemplates::ShowDetails(*shown->Online);
  });
  showFiles_ = AddTool(*tools, "SpeedShowFiles", "folder-open", [this] { ShowFiles(); });
  rename_ = AddTool(*tools, "SpeedRename", "pencil-simple", [this] { Rename(); });
  delete_ = AddTool(*tools, "SpeedDelete", "trash", [this] { Delete(); });

  const auto area = new QWidget;
  const auto column = new QVBoxLayout(area);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(Space::Near);
  constexpr int most = 100; // the picture comes first, what it doesn't need stays free above the buttons
  column->addWidget(preview_, most);
  column->addWidget(title_);
  column->addWidget(author_);
  column->addStretch(1);
  column->addLayout(tools);
  return area;
}

QWidget *TFormSelectTemplate::MakeFooter() {
  const auto area = new QWidget;
  const auto row = new QHBoxLayout(area);
  row->setContentsMargins(0, 0, 0, 0);
  row->setSpacing(Space::Tight);
  // The folders are shown again at once; the answer of the service comes later and goes through
  // CatalogueCame.
  refresh_ = AddTool(*row, "SpeedRefreshAll", "arrows-clockwise", [this] {
    gallery_.ReadFolders();
    online_.DownloadTemplateXML();
    ShowCategories(showsOld_);
  });
  credentials_ = AddTool(*row, "SpeedSetCredentials", "key", [this] { online_.ChangeLogin(); });
  for (QToolButton *button : {refresh_, credentials_}) button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
  row->addSpacing(Space::Row);
  news_ = Named<QCheckBox>("cbNewsMailing");
  // The signal clicked comes from people only. With toggled, each setChecked in CatalogueCame or
  // SendNews would send the choice back to the service.
  connect(news_, &QCheckBox::clicked, this, &TFormSelectTemplate::NewsClicked);
  row->addWidget(news_);
  row->addStretch(1);

  const auto buttons = new QDialogButtonBox;
  import_ = buttons->addButton("", QDialogButtonBox::AcceptRole);
  import_->setObjectName("Button1");
  import_->setDefault(true);
  buttons->addButton("", QDialogButtonBox::RejectRole)->setObjectName("Button2");
  // Goes to Import rather than accept, because not each design can be taken and the window then
  // stays open.
  connect(buttons, &QDialogButtonBox::accepted, this, &TFormSelectTemplate::Import);
  connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
  row->addWidget(buttons);
  return area;
}

// The keys work even while the matching buttons are hidden, so the methods behind them test for
// themselves whether the selection allows the act.
void TFormSelectTemplate::AddKeys() {
  const auto add = [this](const QKeySequence &keys, void (TFormSelectTemplate::*run)()) {
    connect(new QShortcut(keys, this), &QShortcut::activated, this, run);
  };
  add(Qt::Key_F2, &TFormSelectTemplate::Rename);
  add(QKeySequence::Delete, &TFormSelectTemplate::Delete);
  add(Qt::Key_F5, &TFormSelectTemplate::RefreshPictures);
  add(Qt::CTRL | Qt::Key_R, &TFormSelectTemplate::RefreshPictures);
}

void TFormSelectTemplate::LanguageChanged() {
  setWindowTitle(QString::fromStdString(Loc("qsSelectTemplateCaption")));
  // The button names the side that it leads to, not the one on show.
  oldTemplates_->setText(QString::fromStdString(Loc(showsOld_ ? "qsShowNewTemplates" : "qsShowOLDTemplates")));
}

// True only when people confirmed a design and it was really imported. The window opens with what
// the disk and the present catalogue offer, and the download is started after that, so nobody
// waits for the service.
bool TFormSelectTemplate::Execute(TMessageImport &message) {
  reselect_ = session_.Options.LastTemplate;
  gallery_.SetCatalogue(online_.Catalogue());
  gallery_.ReadFolders();
  const auto &local = gallery_.LocalCategories();
  // When the last design came from a local category that isn't the person's own, the window opens
  // on the old side, since the new one wouldn't show it.
  const bool wasOld = std::ranges::any_of(local, [this](const TThemeGroupObject &category) {
    return !category.IsOwn() && BeginsNoCase(reselect_, category.Path);
  });
  ShowCategories(wasOld);
  CalcMissingThumbs(false);
  online_.DownloadTemplateXML();
  list_->setFocus();
  return ShowModal() == Modal::Ok && Take(message);
}

void TFormSelectTemplate::done(int result) {
  // A running timer means a click on the news box that wasn't sent yet. It is sent now, by the
  // call without an answer, as the window is closing; stopping the timer keeps SendNews from
  // sending it again.
  if (newsTimer_.isActive()) online_.SendUserChoiceForTemplateNews(news_->isChecked());
  newsTimer_.stop();
  TTradForm::done(result);
}

// Without force only the person's own templates that lack a picture are drawn; with it each local
// template that has a page is drawn anew. Old pictures are cleaned away first in the categories
// visited. A folder that can't be changed is passed over, and the others still get their turn.
void TFormSelectTemplate::CalcMissingThumbs(bool force) {
  for (const TThemeGroupObject &category : gallery_.LocalCategories()) {
    if (!force && !category.IsOwn()) continue;
    try {
      CleanThumbs(category.Path);
    } catch (const EFileError &) { // a folder of others
    }
    for (const TGalleryTemplate &each : gallery_.TemplatesOf(category)) {
      if (!force && !each.OnDisk.Picture.empty()) continue;
      const std::string page = TTemplateGallery::PageOf(category, each);
      // A renewed picture keeps its language, a first one gets that of the interface.
      // ThumbnailMade builds the path by the same rule, and both have to stay alike.
      const std::string language = each.OnDisk.Language.empty() ? InterfaceLanguage() : each.OnDisk.Language;
      if (!page.empty()) thumbnails_.Add(page, ThumbnailOf(each.Name, category.Path, language));
    }
  }
}

// Pictures for categories not on show need nothing here. For the others the path is worked out
// again and compared: with the interface in "fr", a template Sale without a picture expects
// fr_Sale.png, or Sale.png among the person's own.
void TFormSelectTemplate::ThumbnailMade(const std::string &picture) {
  const TThemeGroupObject *category = Category();
  if (!category || category->IsOnline() || !IsInside(picture, category->Path)) return;
  for (size_t i = 0; i < templates_.size(); ++i) {
    TTemplateOnDisk &each = templates_[i].OnDisk;
    const std::string language = each.Language.empty() ? InterfaceLanguage() : each.Language;
    if (ThumbnailOf(each.Name, category->Path, language) != picture) continue;
    each.Picture = picture;
    // The list has to drop the picture it holds for this row, or it would go on showing the former
    // one.
    list_->Forget(static_cast<int>(i));
    if (Selected() == &templates_[i]) ShowSelected();
  }
}

void TFormSelectTemplate::ShowCategories(bool old) {
  const TThemeGroupObject *category = Category();
  // The selection is kept only when the side stays the same. It has to be read before showsOld_
  // changes, and as a copy, because FillCategories replaces the categories.
  const std::string selected = showsOld_ == old && category ? category->Path : "";
  showsOld_ = old;
  LanguageChanged();
  // On the old side the button stays even without old categories, as it is the way back.
  oldTemplates_->setVisible(old || gallery_.HasOldCategories());
  refresh_->setVisible(!old);
  credentials_->setVisible(!old);
  FillCategories(selected);
}

// Chooses the row by the first rule that fits: the category named in selected, that of the last
// used design, the first with any designs, the first at all. Without categories no row is chosen,
// and SelectCategory empties the list.
void TFormSelectTemplate::FillCategories(const std::string &selected) {
  categories_ = showsOld_ ? gallery_.LocalCategories() : gallery_.NewCategories();
  isFilling_ = true;
  lbTheme_->clear();
  for (const TThemeGroupObject &category : categories_) {
    QImage icon = ReadImageFile(category.Icon);
    if (category.IsOnline()) icon = ReadImage(online_.PictureAt(category.ImageUrl));
    const auto item = new QListWidgetItem(IconOf(icon), QString::fromStdString(category.Name), lbTheme_);
    item->setSizeHint({0, CategoryHeight});
  }
  const auto choose = [this](const auto &isIt) {
    const auto found = std::ranges::find_if(categories_, isIt);
    if (found == categories_.end()) return false;
    lbTheme_->setCurrentRow(static_cast<int>(found - categories_.begin()));
    return true;
  };
  choose([&](const auto &category) { return !selected.empty() && category.Path == selected; }) ||
      choose([&](const auto &category) {
        // The slash keeps a category from matching one whose name merely begins alike: "Sale/"
        // doesn't fit "Sales/Spring", while "Sale" would.
        return !session_.Options.LastTemplate.empty() &&
               BeginsNoCase(session_.Options.LastTemplate, AddEndSlash(category.Path));
      }) ||
      choose([&](const auto &category) { return !gallery_.TemplatesOf(category).empty(); }) ||
      choose([](const auto &) { return true; });
  isFilling_ = false;
  // Called by hand because the signal was held back while filling, and needed even when the row
  // number is the same as before.
  SelectCategory();
}

// Null without a selection. The pointer leads into categories_ and is good only until
// FillCategories runs again; whoever needs the category longer has to copy it.
const TThemeGroupObject *TFormSelectTemplate::Category() const {
  const int row = lbTheme_->currentRow();
  return row < 0 || row >= static_cast<int>(categories_.size()) ? nullptr : &categories_[static_cast<size_t>(row)];
}

// Null without a selection, and good only until SelectCategory fills templates_ again. The range
// test also matters while the list and the vector are being exchanged.
const TGalleryTemplate *TFormSelectTemplate::Selected() const {
  const int row = list_->currentRow();
  return row < 0 || row >= static_cast<int>(templates_.size()) ? nullptr : &templates_[static_cast<size_t>(row)];
}

void TFormSelectTemplate::SelectCategory() {
  const TThemeGroupObject *category = Category();
  // Copied before the list is cleared, so that reading the same category again can return to the
  // same design.
  const std::string former = Selected() ? Selected()->Name : "";
  isFilling_ = true;
  list_->clear();
  list_->ForgetAll();
  templates_ = category ? gallery_.TemplatesOf(*category) : std::vector<TGalleryTemplate>();
  // The first design is the fallback; -1 means that nothing is selected, which ShowSelected
  // handles.
  int row = templates_.empty() ? -1 : 0;
  for (size_t i = 0; i < templates_.size(); ++i) {
    const QString title = QString::fromStdString(templates_[i].Title);
    list_->addItem(title);
    list_->item(list_->count() - 1)->setToolTip(PlainTip(title)); // long ones are cut
    const bool isLast = !reselect_.empty() && EqualNoCase(TTemplateGallery::IdOf(*category, templates_[i]), reselect_);
    if (isLast || (reselect_.empty() && templates_[i].Name == former)) row = static_cast<int>(i);
    // Once found, the wish is spent, or later fillings would jump back to it. Not found, it stays,
    // since the design may come with the catalogue.
    if (isLast) reselect_.clear();
  }
  list_->SetEmptyText(Loc(category && category->IsOwn() ? "qsNoOwnTemplates" : "qsNoTemplates"));
  list_->setCurrentRow(row);
  if (row >= 0) list_->scrollToItem(list_->item(row));
  isFilling_ = false;
  ShowSelected();
}

QImage TFormSelectTemplate::PictureOf(const TGalleryTemplate &shown) const {
  return shown.Online ? ReadImage(online_.PictureAt(TOnlineTemplates::PictureAddress(*shown.Online)))
                      : ReadImageFile(shown.OnDisk.Picture);
}

// Brings the preview, the texts and the buttons in line with the selection, and may be called at
// any time after filling. Without a design nothing of the category is touched, so a missing
// category does no harm.
void TFormSelectTemplate::ShowSelected() {
  const TGalleryTemplate *shown = Selected();
  const TThemeGroupObject *category = Category();
  const bool isOwn = shown && category->IsOwn(), isOnline = shown && shown->Online;
  import_->setEnabled(shown);
  rename_->setVisible(isOwn);
  delete_->setVisible(isOwn);
  showDetails_->setVisible(isOnline && !shown->Online->DetailsUrl.empty());
  showFiles_->setVisible(shown && !isOnline && DirectoryExists(category->Path + shown->Name));
  title_->setText(shown ? QString::fromStdString(shown->Title) : QString());
  author_->setVisible(isOnline && !shown->Online->AuthorName.empty());
  if (!shown) return preview_->Show({});
  if (isOnline) {
    // Name and address come from the service and land in a rich text label, so both are escaped:
    // "A&B" becomes "A&amp;B". Without an address the name stands there as plain text, not as a
    // link.
    const std::string name = EscapeHtml(shown->Online->AuthorName), &address = shown->Online->AuthorUrl;
    author_->setText(
        QString::fromStdString(address.empty() ? name : "<a href=\"" + EscapeHtml(address) + "\">" + name + "</a>"));
  }
  preview_->Show(PictureOf(*shown), isOnline ? ReadImage(online_.PictureAt(shown->Online->BannerUrl)) : QImage(), true);
}

// Runs after each attempt to get the catalogue, also a failed one. It shows the state of the
// service and then fills the categories again, without taking away what people have chosen
// meanwhile.
void TFormSelectTemplate::CatalogueCame() {
  const bool isThere = online_.State() == TOnlineTemplates::TState::There;
  state_->setText(isThere ? QString() : QString::fromStdString(Loc("qsTemplateConnectionError")));
  // The label wraps its text, so its height depends on the width. Qt answers -1 where no such
  // height applies, hence the lower bound of 0.
  state_->setMinimumHeight(
      std::max(0, state_->heightForWidth(CategoriesWidth))); // the list above it leaves room for each line
  state_->setVisible(!isThere);
  news_->setVisible(isThere);
  // While the timer runs, the box holds a click that wasn't sent yet, which the older value of the
  // catalogue mustn't overwrite.
  if (!newsTimer_.isActive()) news_->setChecked(online_.Catalogue().InfoMail);
  if (showsOld_) return;
  // Nobody should begin with an empty list while there are designs.
  const bool isEmpty = templates_.empty() && !hasChosen_;
  if (!isThere && isEmpty && gallery_.LocalCategories().size() > 1) return ShowCategories(true);
  // The last one may be of the service.
  const bool isLastThere = !hasChosen_ && !reselect_.empty();
  const TThemeGroupObject *category = Category();
  // An empty text lets FillCategories choose afresh, beginning with the category of the last
  // design. It is given only when nothing worth keeping is selected or the last design is still
  // being looked for; otherwise the present category stays.
  FillCategories(isEmpty || isLastThere || !category ? "" : category->Path);
}

// Several categories and templates may share an address, so the search goes on after a match. A
// category whose picture can't be read keeps the icon it has.
void TFormSelectTemplate::PictureCame(const std::string &address) {
  for (size_t i = 0; i < categories_.size(); ++i)
    if (categories_[i].IsOnline() && categories_[i].ImageUrl == address)
      if (const QImage icon = ReadImage(online_.PictureAt(address)); !icon.isNull())
        lbTheme_->item(static_cast<int>(i))->setIcon(IconOf(icon));
  for (size_t i = 0; i < templates_.size(); ++i) {
    const auto &online = templates_[i].Online;
    // The banner counts as well, because the preview lays it over the picture of the selected
    // design.
    if (!online || (TOnlineTemplates::PictureAddress(*online) != address && online->BannerUrl != address)) continue;
    list_->Forget(static_cast<int>(i));
    if (Selected() == &templates_[i]) ShowSelected();
  }
}

void TFormSelectTemplate::RefreshPictures() {
  const TThemeGroupObject *category = Category();
  if (!category || !category->IsOnline()) return;
  // The beep tells people that no download was started.
  if (!online_.LaunchImageDownloads(TTemplateGallery::OnlineId(*category), true)) QApplication::beep();
}

// Each click starts the waiting time anew, so quick changes of mind are sent once: clicks at 0 and
// 600 ms lead to one message at 1600 ms, with the last state.
void TFormSelectTemplate::NewsClicked() { newsTimer_.start(); }

void TFormSelectTemplate::SendNews() {
  const bool wanted = news_->isChecked();
  online_.SetUserChoiceForTemplateNews(wanted, [this, wanted](bool isStored) {
    // When the service didn't store the choice, the box goes back to the opposite of what was
    // sent. A newer click that still waits for its turn is left alone.
    if (!isStored && !newsTimer_.isActive()) news_->setChecked(!wanted);
  });
}

// Stops with a beep at both ends instead of going round. Setting the row sends the signal that
// shows the design and counts as a choice.
void TFormSelectTemplate::Step(int by) {
  const int row = list_->currentRow() + by;
  if (row < 0 || row >= list_->count()) return QApplication::beep();
  list_->setCurrentRow(row);
}

void TFormSelectTemplate::ShowFiles() {
  if (Selected() && !Category()->IsOnline()) BrowseUrl(FileUrl(Category()->Path + Selected()->Name));
}

// Fills the list again after a change on the disk and selects the template of this name. The name
// has to be a copy, as the templates are replaced on the way.
void TFormSelectTemplate::ReadAgain(const std::string &name) {
  reselect_ = AddEndSlash(Category()->Path) + name;
  SelectCategory();
  // If the name wasn't found, the wish must not linger, or a later catalogue would still act on
  // it.
  reselect_.clear();
  CalcMissingThumbs(false);
}

// Asks until there is a usable name or people give up, offering again what they typed. A refused
// name and a taken one lead to the next round; an unchanged name or an error of the disk ends it.
void TFormSelectTemplate::Rename() {
  if (!Selected() || !Category()->IsOwn()) return;
  const std::string category = Category()->Path, former = Selected()->Name;
  std::string typed = former;
  for (;;) {
    const TTextAnswer answer = session_.Ask.AskText(
        {.text = Loc("qsRenameTemplateWhat"), .value = typed, .caption = Loc("qsRenameTemplateCaption")});
    if (!answer.confirmed) return;
    typed = answer.value;
    const std::string name = TemplateFolderName(typed);
    if (name == former) return;
    if (name.empty()) {
      // The text typed stays in the box, so people can correct it instead of starting over.
      session_.Ask.Tell(Loc("qsTemplateNameRefused"), Picture::Stopped);
    } else if (!EqualNoCase(name, former) && DirectoryExists(FindWhateverCase(category + name))) {
      if (!ConfirmAct(session_.Ask, Loc("qsTemplateFolderExists"), "qsChooseOtherName")) return;
    } else {
      try {
        TTemplateGallery::Rename(category, former, name);
        return ReadAgain(name);
      } catch (const EFileError &error) {
        return session_.Ask.Tell(error.what(), Picture::Error);
      }
    }
  }
}

void TFormSelectTemplate::Delete() {
  if (!Selected() || !Category()->IsOwn()) return;
  const std::string name = Selected()->Name;
  const TActQuestion question{.text = LocFormat("qsDeleteTemplateWarning", name),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsdestroy"},
                              .destroys = true};
  if (!AskAct(session_.Ask, question)) return;
  const size_t row = static_cast<size_t>(list_->currentRow());
  // The neighbour is chosen while the deleted one is still in the list. Of three rows, deleting
  // row 0 leads to row 1, row 1 to row 2, and row 2 back to row 1; a single one names itself and
  // just isn't found afterwards.
  const size_t next = row + 1 < templates_.size() ? row + 1 : row == 0 ? row : row - 1;
  const std::string neighbour = templates_[next].Name;
  try {
    TTemplateGallery::Delete(Category()->Path, name);
  } catch (const EFileError &error) {
    session_.Ask.Tell(error.what(), Picture::Error);
  }
  // Also after an error, since part of the folder may be gone and the list should show what is
  // there.
  ReadAgain(neighbour);
}

// Closes the window only for a design that has something to import: a ZIP address from the
// service, or a page on the disk. Otherwise it stays open, with a beep or a web page that tells
// more. The import itself follows in Take, once the window is closed.
void TFormSelectTemplate::Import() {
  const TGalleryTemplate *chosen = Selected();
  if (!chosen) return QApplication::beep();
  // One that can't be fetched is only looked at, and people go on choosing.
  if (chosen->Online && chosen->Online->ZipUrl.empty()) return TOnlineTemplates::ShowDetails(*chosen->Online);
  if (!chosen->Online && TTemplateGallery::PageOf(*Category(), *chosen).empty()) {
    if (Category()->IsOwn()) return QApplication::beep();
    BrowseUrl(Loc("~BuyTemplatesNewsletters") + "&lng=" + InterfaceLanguage());
    return;
  }
  done(Modal::Ok);
}

// Relies on Import, which ends with Ok only when a design is selected; both pointers would
// otherwise be null.
bool TFormSelectTemplate::Take(TMessageImport &message) {
  // Copies, because the callbacks of the service are still set during the import and may fill the
  // lists again, which would leave pointers into them dangling.
  const TThemeGroupObject category = *Category();
  const TGalleryTemplate chosen = *Selected();
  const bool isTaken = chosen.Online
                           ? online_.ImportTemplate(*chosen.Online, message)
                           : message.HtmlFromTemplate(TTemplateGallery::PageOf(category, chosen), category.Path);
  // Only a design that was really imported is remembered. The next Execute takes this id as
  // reselect_, and SelectCategory compares it with the ids from IdOf.
  if (isTaken) RememberLast(TTemplateGallery::IdOf(category, chosen));
  return isTaken;
}

void TFormSelectTemplate::RememberLast(const std::string &id) {
  try {
    session_.Options.Change(session_.Folders.ApplicationData(), [&](TOptions &options) { options.LastTemplate = id; });
  } catch (const EFileError &) { // it holds for this run
  }
}
