/*
 * Lists the objects of the message in a grid and previews the selected one beside it. Refresh
 * rebuilds objects_ from the campaign, and grid rows are plain indexes into that vector, so the
 * two must change together. A switch alters the campaign's content, whose signal leads back to
 * Refresh; a fetched file changes no content and calls Refresh itself. SelectObj follows each
 * selection and fills the preview.
 */
#include "editor/windows/ObjectsGrid.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ForeignFiles.h"
#include "editor/windows/PictureToShow.h"
#include "session/Session.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/RichText.h"
#include "ui/TextEdit.h"
#include "ui/grids/CustomGrille.h"
#include <QContextMenuEvent>
#include <QHBoxLayout>
#include <QLabel>
#include <QPainter>
#include <QScrollBar>
#include <QSplitter>
#include <QStackedWidget>

namespace {

// Counted in bytes of the file, before decoding.
constexpr size_t LongestText = 200'000;

} // namespace

TObjectsGrid::TObjectsGrid(TSession &session, const TInternetContext &internet, QWidget *parent)
    : QWidget(parent), session_(session), download_(session, internet), grid_(new TCustomGrille),
      preview_(new QStackedWidget), picture_(new QLabel), text_(new TTextEdit) {
  setObjectName("ObjectsGrid");
  // FetchAnew is the one user of download_, and a cached copy would bring back what is already
  // there.
  download_.SkipCache = true;

  grid_->setObjectName("DVObjects");
  grid_->SetOptions(goColSize);
  // One number serves as the column's tag, its index in GetCol and its place among the captions in
  // Refresh, so the order of the enum is the order on screen.
  for (int column = Embedded; column <= Bytes; ++column) grid_->AddCol().Tag = column;
  // No check of the row here: Refresh has to keep the row count equal to the size of objects_.
  grid_->OnGetStringCell = [this](const TCol &col, int row) {
    return Text(objects_[static_cast<size_t>(row)], col.Tag);
  };
  // True means the cell has been painted here. Only the Embedded cell of an object that can't be
  // switched is drawn, in grey; a selected row is left to the grid.
  grid_->OnPaintCell = [this](QPainter &painter, QString &text, const TCol &col, int row, const QRect &area) {
    if (col.Tag != Embedded || objects_[static_cast<size_t>(row)].CanSwitch || grid_->IsSelected(row)) return false;
    painter.setPen(Colors().disabledText);
    painter.drawText(area.adjusted(Space::Near, 0, 0, 0), Qt::AlignVCenter, text);
    return true;
  };
  grid_->OnKeyDown = [this](QKeyEvent &event) {
    if (event.key() != Qt::Key_Space) return false;
    Switch();
    return true;
  };
  connect(grid_, &TCustomGrille::CellClicked, this, [this](TCol *col, int row, Qt::KeyboardModifiers, bool isDouble) {
    if (col) Clicked(col->Tag, row, isDouble);
  });
  // The hand and the tip appear just where a double click would do something, as Hint has words
  // only for those cells.
  connect(grid_, &TCustomGrille::MouseOverCell, this, [this](TCol *col, int row) {
    const bool isCell = col && row >= 0 && row < static_cast<int>(objects_.size());
    const QString hint = isCell ? Hint(objects_[static_cast<size_t>(row)], col->Tag) : QString();
    grid_->viewport()->setToolTip(hint.isEmpty() ? hint : PlainTip(hint));
    grid_->viewport()->setCursor(hint.isEmpty() ? Qt::ArrowCursor : Qt::PointingHandCursor);
  });
  connect(grid_, &TCustomGrille::Selected, this, &TObjectsGrid::SelectObj);
  grid_->viewport()->installEventFilter(this);

  picture_->setAlignment(Qt::AlignCenter);
  // With any other policy the label would ask for the size of its picture, and ShowPicture, which
  // fits the picture to the label, could never shrink it again.
  picture_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
  picture_->installEventFilter(this);
  text_->setReadOnly(true);
  // SelectObj uses the kind of preview as the index, so the order must stay nothing, picture,
  // text.
  preview_->addWidget(new QWidget);
  preview_->addWidget(picture_);
  preview_->addWidget(text_);

  const auto halves = new QSplitter;
  halves->addWidget(grid_);
  halves->addWidget(preview_);
  halves->setStretchFactor(0, 1);
  halves->setSizes({700, 250});
  halves->setChildrenCollapsible(false);
  preview_->setMinimumWidth(160);
  const auto row = new QHBoxLayout(this);
  row->setContentsMargins(0, 0, 0, 0);
  row->addWidget(halves);

  connect(&session.Campaign, &TCampaign::Opened, this, &TObjectsGrid::Refresh);
  connect(&session.Campaign, &TCampaign::ContentChanged, this, [this](unsigned changes) {
    if ((changes & TMessageContent::ObjectsChanged)) Refresh();
  });
  Refresh();
}

void TObjectsGrid::Refresh() {
  // Copied, because the next line replaces the vector that Object() points into.
  const std::string chosen = Object() ? Object()->Address : "";
  objects_ = session_.Campaign.IsOpen() ? MessageObjects(session_.Campaign.Content) : std::vector<TMessageObject>();
  const char *captions[] = {"qsEmbedCaption", "qsObjectName", "qsObjectPlace", "qsObjectSize"};
  for (int column = Embedded; column <= Bytes; ++column) grid_->GetCol(column)->Caption = Loc(captions[column]);
  grid_->UpdateCols();
  grid_->SetEmptyText(Loc("qsNoPictures"));
  grid_->SetRowCount(static_cast<int>(objects_.size()));
  // The selection follows the address, not the row number. If the object is gone, the first row is
  // taken, and -1 when the list is empty.
  int row = 0;
  for (size_t i = 0; i < objects_.size(); ++i)
    if (objects_[i].Address == chosen) row = static_cast<int>(i);
  grid_->SetSelectedRow(objects_.empty() ? -1 : row);
  grid_->Invalidate();
  FitColumns();
  // Called outright, since the same row may now hold another object or a renewed file.
  SelectObj();
}

// The pointer leads into objects_ and is good only until the next Refresh.
const TMessageObject *TObjectsGrid::Object() const {
  const int row = grid_->GetSelectedRow();
  return row >= 0 && row < static_cast<int>(objects_.size()) ? &objects_[static_cast<size_t>(row)] : nullptr;
}

// An unknown address leaves the selection where it was.
void TObjectsGrid::Choose(const std::string &address) {
  for (size_t i = 0; i < objects_.size(); ++i)
    if (objects_[i].Address == address) grid_->SetSelectedRow(static_cast<int>(i));
  SelectObj();
}

std::string TObjectsGrid::Text(const TMessageObject &object, int column) const {
  switch (column) {
  case Embedded: return Loc(object.IsEmbedded ? "qsYes" : "qsNo");
  case Name: return ShownName(object.Name);
  case Place: {
    if (object.Place.empty()) return Loc("qsIncludedFolder");
    const int width = grid_->fontMetrics().horizontalAdvance(QString::fromStdString(object.Place));
    // Twice Space::Row is kept for the margins of the cell. Only addresses outside are shortened;
    // other places are given in full.
    const bool fits = width < grid_->GetCol(Place)->GetWidth() - 2 * Space::Row;
    return fits || !object.IsOutside ? object.Place : ShortDisplayUrl(object.Place);
  }
  default: return object.Bytes ? GetStrSize(*object.Bytes) : Loc("qsNotAvailableCaption");
  }
}

QString TObjectsGrid::Hint(const TMessageObject &object, int column) const {
  const char *key = column == Name && object.IsOutside        ? "qsDblclkToUpdate"
                    : column != Embedded || !object.CanSwitch ? ""
                    : object.IsEmbedded                       ? "qsDblclkToExclude"
                                                              : "qsDblclkToInclude";
  return *key ? QString::fromStdString(Loc(key)) : QString();
}

void TObjectsGrid::Clicked(int column, int row, bool isDouble) {
  // Switch and FetchAnew work on the selected row, not on this one, and count on the click having
  // selected it.
  if (!isDouble || row < 0 || row >= static_cast<int>(objects_.size())) return;
  if (column == Embedded) Switch();
  if (column == Name) FetchAnew();
}

void TObjectsGrid::Switch() {
  const TMessageObject *object = Object();
  if (!object || !object->CanSwitch) return;
  const std::string address = object->Address; // the row goes with the change
  session_.Campaign.Content.SetEmbedded(address, !object->IsEmbedded);
  session_.MessageBuilds.BuildMessage(true);
}

void TObjectsGrid::EmbedAll(bool embedded) {
  session_.Campaign.Content.SetAllEmbedded(embedded);
  session_.MessageBuilds.BuildMessage(true);
}

void TObjectsGrid::FetchAnew() {
  const TMessageObject *object = Object();
  if (!object || !object->IsOutside) return;
  // The answer comes later. The folder is copied into the call, so an answer that arrives after
  // another campaign was opened is dropped and not written into the wrong one.
  download_.InitGet(object->Address, [this, folder = session_.Campaign.Folder](const TGetUrl &fetched) {
    if (folder != session_.Campaign.Folder) return;
    if (!IsShownContent(fetched.Content)) // the page by which a server says no, or one that nobody else should read
      return session_.Ask.Tell(LocFormat("qsObjectNotFetched", fetched.Url), Picture::Stopped);
    try {
      CopyFile2Campaign(folder, fetched.Url, fetched.Content);
    } catch (const EFileError &error) {
      return session_.Ask.Tell(error.what(), Picture::Stopped);
    }
    Refresh();
    session_.MessageBuilds.BuildMessage(true);
  });
}

// Preview

bool TObjectsGrid::IsPictureShown() const { return preview_->currentWidget() == picture_ && !shown_.isNull(); }

void TObjectsGrid::SelectObj() {
  const TMessageObject *object = Object();
  const auto kind = object ? object->Preview() : TMessageObject::None;
  // Emptied first, so that no earlier picture outlives a change to text or to nothing.
  shown_ = {};
  if (kind == TMessageObject::Picture) {
    shown_ = QPixmap::fromImage(PictureToShow(object->File));
    ShowPicture();
  } else if (kind == TMessageObject::Text) {
    try {
      text_->setPlainText(QString::fromStdString(DecodeMixed(ReadFile(object->File).substr(0, LongestText))));
    } catch (const EFileError &error) {
      // The reason takes the place of the text; a message box at each selected row would be in the
      // way.
      text_->setPlainText(error.what());
    }
  }
  preview_->setCurrentIndex(kind);
  emit ObjectChanged();
}

/// Never larger than it is.
void TObjectsGrid::ShowPicture() {
  if (shown_.isNull()) return picture_->setPixmap(Icon("image-broken").pixmap(Size::LargeIcon));
  // Reckoned in pixels of the screen. A label of 200 by 150 at ratio 2 has room for 400 by 300: a
  // picture of 800 by 400 is scaled to 400 by 200, and one of 300 by 200 stays as it is.
  const QSize room = picture_->size() * picture_->devicePixelRatio();
  const bool fits = shown_.width() <= room.width() && shown_.height() <= room.height();
  QPixmap picture = fits ? shown_ : shown_.scaled(room, Qt::KeepAspectRatio, Qt::SmoothTransformation);
  // Without the ratio Qt would draw the picture twice as large on such a screen and cut it off.
  picture.setDevicePixelRatio(picture_->devicePixelRatio());
  picture_->setPixmap(picture);
}

// Sizes

void TObjectsGrid::FitColumns() {
  const auto width = [&](int column, const char *widest) {
    const QFontMetrics metrics(grid_->font());
    const int text = metrics.horizontalAdvance(QString::fromStdString(Loc(widest)));
    const int caption = metrics.horizontalAdvance(QString::fromStdString(grid_->GetCol(column)->Caption));
    return std::max(text, caption) + 2 * Space::Row;
  };
  const int embedded = width(Embedded, "qsEmbedCaption"), name = 170, bytes = width(Bytes, "qsNotAvailableCaption");
  grid_->GetCol(Embedded)->SetWidth(embedded);
  grid_->GetCol(Name)->SetWidth(name);
  grid_->GetCol(Bytes)->SetWidth(bytes);
  // The place gets what the others leave, but at least 100. With 800 in all, 90 and 110 for the
  // outer columns and 170 for the name, that is 429; with 400 in all only 29 would be left, so it
  // gets 100.
  grid_->GetCol(Place)->SetWidth(std::max(100, grid_->viewport()->width() - embedded - name - bytes - 1));
}

bool TObjectsGrid::eventFilter(QObject *object, QEvent *event) {
  if (object == picture_ && event->type() == QEvent::Resize) ShowPicture();
  if (object == grid_->viewport() && event->type() == QEvent::Resize) FitColumns();
  if (object == grid_->viewport() && event->type() == QEvent::ContextMenu) {
    const auto menu = static_cast<QContextMenuEvent *>(event);
    const int row = grid_->rowAt(menu->pos().y());
    // The row under the pointer is selected first, so the menu concerns what was clicked. Below
    // the last row the selection stays, and the menu is for that one.
    if (row >= 0) grid_->SetSelectedRow(row);
    if (Object()) emit MenuWanted(menu->globalPos());
    return true;
  }
  return QWidget::eventFilter(object, event);
}
