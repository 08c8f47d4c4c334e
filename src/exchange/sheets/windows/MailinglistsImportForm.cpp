/*
 * Fetches the names of an account's mailing lists, lets the person pick one and downloads it, all
 * in one modal window with three pages: waiting, names and error. Run starts the enumeration and
 * opens the window, and NamesCame fills the grid or shows the error. OkButClick asks for the
 * password and starts the download, whose callback stores the result in imported_ and closes the
 * window. Pages change only through Show, which keeps the OK button and the gauge in step with
 * them.
 */
#include "exchange/sheets/windows/MailinglistsImportForm.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "ui/HtmlLabel.h"
#include "ui/Icons.h"
#include "ui/ImGauge.h"
#include "ui/Look.h"
#include "ui/PostOnce.h"
#include "ui/grids/CustomGrille.h"
#include <QApplication>
#include <QDialogButtonBox>
#include <QHeaderView>
#include <QLabel>
#include <QPainter>
#include <QPushButton>
#include <QStackedWidget>
#include <QVBoxLayout>

namespace {

QLabel *PictureLabel(const char *icon) {
  const auto picture = new QLabel;
  picture->setPixmap(Icon(icon, Tone::Muted).pixmap(Size::LargeIcon, Size::LargeIcon));
  picture->setAlignment(Qt::AlignCenter);
  return picture;
}

// Without `fills` a stretch above and one below keep the widgets in the middle; with it they share
// the spare height. The layout makes the page the parent of what it is given.
QWidget *PageOf(const char *icon, std::initializer_list<QWidget *> widgets, bool fills = false) {
  const auto page = new QWidget;
  const auto column = new QVBoxLayout(page);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(Space::Row);
  if (!fills) column->addStretch();
  column->addWidget(PictureLabel(icon));
  for (QWidget *widget : widgets) column->addWidget(widget);
  if (!fills) column->addStretch();
  return page;
}

} // namespace

TMailinglistsImportForm::TMailinglistsImportForm(TSession &session, TTrackingActions &tracking,
                                                 const TInternetContext &internet)
    : TTradForm("MailinglistsImportForm"), lists_(session, tracking, internet), pages_(new QStackedWidget),
      waitText_(new QLabel), gauge_(new TimGauge), names_(new TCustomGrille), error_(new THtmlLabel) {
  // The order must be that of the enum Page, since Show hands its value to the stack as an index:
  // 0 waiting, 1 names, 2 error.
  pages_->addWidget(MakeWaiting());
  pages_->addWidget(MakeNames());
  pages_->addWidget(MakeError());
  pages_->setMinimumSize(420, 300);
  const auto buttons = new QDialogButtonBox;
  ok_ = buttons->addButton("", QDialogButtonBox::AcceptRole);
  ok_->setObjectName("OkBut");
  ok_->setDefault(true);
  QPushButton *cancel = buttons->addButton("", QDialogButtonBox::RejectRole);
  cancel->setObjectName("CancelBut");
  // Otherwise Enter would choose Cancel while it has the focus, instead of the default button.
  cancel->setAutoDefault(false);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Page);
  column->setSpacing(Space::Group);
  column->addWidget(pages_, 1);
  column->addWidget(buttons);
  connect(buttons, &QDialogButtonBox::accepted, this, [this] { PostOnce(this, "choose", [this] { OkButClick(); }); });
  connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
  TradControls();
}

QWidget *TMailinglistsImportForm::MakeWaiting() {
  waitText_->setObjectName("lblWait");
  waitText_->setAlignment(Qt::AlignCenter);
  waitText_->setTextFormat(Qt::PlainText);
  waitText_->setWordWrap(true);
  gauge_->SetRange(0, 0);
  return PageOf("cloud-arrow-down", {waitText_, gauge_});
}

QWidget *TMailinglistsImportForm::MakeNames() {
  const auto message = new QLabel;
  message->setObjectName("LabelMessage");
  message->setAlignment(Qt::AlignCenter);
  message->setWordWrap(true);
  names_->setObjectName("DTVLists");
  names_->SetOptions(goLines);
  names_->horizontalHeader()->hide();
  // The painting lambda below keeps this reference, so the column must stay at its place as long
  // as the grid lives.
  TCol &name = names_->AddCol();
  names_->horizontalHeader()->setStretchLastSection(true);
  // Rows and lists share their index without a check, which holds because NamesCame takes the row
  // count from the same lists.
  names_->OnGetStringCell = [this](const TCol &, int row) { return lists_.Lists()[static_cast<size_t>(row)].Name; };
  names_->OnPaintCell = [this, &name](QPainter &painter, const QString &text, const TCol &col, int row,
                                      const QRect &area) {
    if (&col != &name) return false;
    const QString count =
        "(" + QString::fromStdString(NumberText(lists_.Lists()[static_cast<size_t>(row)].Count)) + ")";
    const QPalette::ColorRole role = names_->IsSelected(row) ? QPalette::HighlightedText : QPalette::Text;
    const QRect place = area.adjusted(Space::Near, 0, -Space::Near, 0);
    // The name gives way to the count: in a place 300 wide, a count of 40 and a gap of 8 leave 252
    // before the name is cut with an ellipsis.
    const int countWidth = names_->fontMetrics().horizontalAdvance(count) + Space::Near;
    painter.setPen(names_->palette().color(role));
    painter.drawText(place, Qt::AlignVCenter,
                     names_->fontMetrics().elidedText(text, Qt::ElideRight, place.width() - countWidth));
    painter.drawText(place, Qt::AlignVCenter | Qt::AlignRight, count);
    return true;
  };
  connect(names_, &TCustomGrille::CellClicked, this, [this](TCol *, int, Qt::KeyboardModifiers, bool isDouble) {
    if (isDouble) PostOnce(this, "choose", [this] { OkButClick(); });
  });
  return PageOf("cloud", {message, names_}, true);
}

QWidget *TMailinglistsImportForm::MakeError() {
  error_->setObjectName("HTMLabel1");
  error_->setAlignment(Qt::AlignCenter);
  return PageOf("cloud-slash", {error_});
}

std::optional<TImportedList> TMailinglistsImportForm::Run() {
  Wait(Loc("qsMailingListsWaitForEnumerate"));
  lists_.Enumerate([this](const std::string &error) { NamesCame(error); });
  return ShowModal() == Modal::Ok ? std::move(imported_) : std::nullopt;
}

void TMailinglistsImportForm::Show(Page page) {
  pages_->setCurrentIndex(page);
  ok_->setEnabled(page == Names);
  ok_->setVisible(page == Names);
  if (page != Waiting) gauge_->StopAnimation();
  if (page == Names) names_->setFocus();
}

void TMailinglistsImportForm::Wait(const std::string &text) {
  waitText_->setText(QString::fromStdString(text));
  gauge_->StartAnimation();
  Show(Waiting);
}

void TMailinglistsImportForm::ShowError(const std::string &html) {
  error_->SetCaption(QString::fromStdString(html));
  Show(Error);
}

void TMailinglistsImportForm::NamesCame(const std::string &error) {
  if (!error.empty()) return ShowError(error);
  // An account without lists ends on the error page, so row 0 exists when it is selected below.
  if (lists_.Lists().empty()) return ShowError(Loc("qsMailingListsNoLists"));
  names_->SetRowCount(static_cast<int>(lists_.Lists().size()));
  names_->SetSelectedRow(0);
  Show(Names);
}

void TMailinglistsImportForm::OkButClick() {
  const int row = names_->GetSelectedRow();
  // A row may be selected while another page is in front, so the page is checked too; this keeps a
  // late second choice from starting another download.
  if (row < 0 || pages_->currentIndex() != Names) return QApplication::beep();
  const TAccountLists::TList list = lists_.Lists()[static_cast<size_t>(row)];
  const std::optional<std::string> password = lists_.AskPassword(list);
  if (!password) return names_->setFocus();
  Wait(LocFormat("qsMailingListsWaitForDownload", list.Name));
  // A failure ends on the error page, from which nothing leads back to the names. Only
  // done(Modal::Ok) lets Run hand the list out.
  lists_.Download(list, *password, [this](std::optional<TImportedList> imported, const std::string &error) {
    if (!imported) return ShowError(error);
    imported_ = std::move(imported);
    done(Modal::Ok);
  });
}

void AddAccountSource(TListSources &sources, TSession &session, TTrackingActions &tracking,
                      const TInternetContext &internet) {
  // The lambda holds references: session, tracking and internet must live as long as the source
  // may be read. Each reading makes a new form.
  sources.Add(RecipientSource::MailingLists, {.Read = [&](const TListRequest &) {
                return TMailinglistsImportForm(session, tracking, internet).Run();
              }});
}
