/*
 * Shows one contact on tabs and writes each field back by itself once the person leaves it. Show
 * takes a row and fills the fields, the group tree and the campaigns; Store compares a field with
 * stored_, the text last shown for it, and passes on only a real change. isShowing_ and isStoring_
 * keep filling and questions from starting further stores. A question lets the person move on to
 * another contact, so the storing code keeps its own copy of the row and compares it with row_
 * before it touches the fields again.
 */
#include "crm/windows/ContactPanel.h"
#include "crm/windows/Calendar.h"
#include "crm/windows/GroupTree.h"
#include "shared/Ask.h"
#include "shared/Greetings.h"
#include "shared/Loc.h"
#include "ui/EditText.h"
#include "ui/EmptyCard.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include "ui/PostOnce.h"
#include "ui/RichText.h"
#include "ui/TextEdit.h"
#include "ui/Windows.h"
#include <QComboBox>
#include <QEvent>
#include <QGridLayout>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QScopedValueRollback>
#include <QToolButton>
#include <QTreeWidget>

namespace {

// The constructor adds the field sheets first and the activities second; another order of those
// tabs needs another number here.
constexpr int ActivityPage = 1;

struct TFieldPlace {
  ContactField field;
  const char *name;
  int sheet, row, column;
};
// One table drives the making, showing, storing and watching of the fields. Here column counts
// pairs of label and control, not grid columns. A field without an entry, such as Group, keeps a
// null in fields_, so TextOf and SetText must not be called for it.
constexpr TFieldPlace Places[] = {{ContactField::Email, "EEmail", 0, 0, 0},
                                  {ContactField::Company, "ESociete", 0, 0, 1},
                                  {ContactField::LastName, "ENom", 0, 1, 0},
                                  {ContactField::FirstName, "EPrenom", 0, 1, 1},
                                  {ContactField::Greeting, "ECivilite", 0, 2, 0},
                                  {ContactField::BirthDate, "ENaissance", 0, 2, 1},
                                  {ContactField::Address, "EAdresse1", 1, 0, 0},
                                  {ContactField::ExtraAddress, "EAdresse2", 1, 0, 1},
                                  {ContactField::Zip, "ECP", 1, 1, 0},
                                  {ContactField::City, "EVille", 1, 1, 1},
                                  {ContactField::Country, "EPays", 1, 2, 0},
                                  {ContactField::Phone, "ETelephone", 2, 0, 0},
                                  {ContactField::Mobile, "EMobile", 2, 0, 1},
                                  {ContactField::Fax, "EFax", 2, 1, 0},
                                  {ContactField::Comment, "MCommentaire", 3, 0, 0}};

QString PictureOf(LinkRole role) {
  return role == LinkRole::Opening ? "envelope-open" : role == LinkRole::Unsubscribes ? "sign-out" : "link-simple";
}

} // namespace

TContactPanel::TContactPanel(TCRM &crm, TCrmGroups &groups, TContactList &contacts, bool allCampaigns)
    : crm_(crm), groups_(groups), contacts_(contacts), campaigns_(crm), allCampaigns_(allCampaigns),
      sheets_(Named<QTabWidget>("PageControl2")), tree_(new TGroupTree(crm, groups)) {
  setObjectName("PCEdition");
  // A group that is created here is not given to the shown contact by itself; the person has to
  // check it.
  tree_->ChoosesNew = false;
  sheets_->setDocumentMode(true);
  setDocumentMode(true);
  // The four field sheets must come before the groups sheet, because Places names them by their
  // index from 0 to 3.
  MakeFields();
  const auto groupSheet = Named<QWidget>("TSGroups");
  FillColumn(*groupSheet, {tree_->MakeTools(), tree_});
  sheets_->addTab(groupSheet, "");
  addTab(sheets_, "");
  addTab(MakeActivities(), "");
  connect(tree_, &TGroupTree::ChosenChanged, this, [this] {
    // A change that comes while Show is filling leaves the flag off, and StoreGroups then does
    // nothing.
    hasNewGroups_ = !isShowing_;
    PostOnce(this, "groups", [this] { StoreGroups(); }); // it may ask
  });
}

// The fields

QGridLayout *TContactPanel::AddSheet(const char *name) {
  const auto sheet = Named<QWidget>(name);
  const auto grid = new QGridLayout(sheet);
  grid->setContentsMargins(Space::Row, Space::Row, Space::Row, Space::Row);
  grid->setHorizontalSpacing(Space::Row);
  grid->setVerticalSpacing(Space::Near);
  grid->setColumnStretch(1, 1);
  grid->setColumnStretch(3, 1);
  sheets_->addTab(sheet, "");
  return grid;
}

void TContactPanel::MakeFields() {
  // A braced list is evaluated from left to right, so the tabs get the same indexes as this array.
  QGridLayout *const sheets[] = {AddSheet("TSIdentity"), AddSheet("TSAddress"), AddSheet("TSPhone"),
                                 AddSheet("TSOther")};
  for (const TFieldPlace &place : Places)
    AddField(*sheets[place.sheet], place.field, place.name, place.row, place.column);
  // Fields take rows 0 to 2 at most, so the empty row 3 takes the spare height. The comment's
  // sheet is left out, and its memo grows instead.
  for (QGridLayout *sheet : {sheets[0], sheets[1], sheets[2]}) sheet->setRowStretch(3, 1);
}

// Makes the kind of control that suits the field and decides what stores it: a choice for the
// greeting, the end of editing for a line, and for the comment the loss of focus, which
// eventFilter watches.
void TContactPanel::AddField(QGridLayout &sheet, ContactField field, const char *name, int row, int column) {
  QWidget *control = nullptr;
  if (field == ContactField::Comment) {
    const auto memo = new TTextEdit;
    memo->setTabChangesFocus(true);
    control = memo;
  } else if (field == ContactField::Greeting) {
    const auto list = new QComboBox;
    for (const std::string &greeting : GreetingChoices()) list->addItem(QString::fromStdString(greeting));
    // This signal comes only when the person chooses, not when SetText changes the index.
    connect(list, &QComboBox::activated, this, [this] { Store(ContactField::Greeting); });
    control = list;
  } else {
    const auto line = new QLineEdit;
    // The field's number is part of the key, so that the stores of two fields left one after the
    // other are not taken for the same task.
    connect(line, &QLineEdit::editingFinished, this,
            [this, field] { PostOnce(this, "store" + std::to_string(int(field)), [this, field] { Store(field); }); });
    if (field == ContactField::Email) line->setFont(Face(Type::Strong));
    if (field == ContactField::BirthDate) AddCalendar(*line, [this] { Store(ContactField::BirthDate); });
    control = line;
  }
  control->setObjectName(name);
  control->installEventFilter(this);
  const auto label = new QLabel(QString::fromStdString(CaptionOf(field)));
  label->setBuddy(control);
  // Each pair takes two grid columns: City has column 1, so its label stands in grid column 2 and
  // its control in 3.
  sheet.addWidget(label, row, column * 2);
  // The memo spans grid columns 1 to 3, the whole width beside its label.
  if (field == ContactField::Comment) sheet.addWidget(control, row, 1, 1, 3);
  else sheet.addWidget(control, row, column * 2 + 1);
  fields_[static_cast<size_t>(field)] = control;
}

// Reads the control as text, whatever its kind. The first greeting counts as none and gives an
// empty text, as does a list without a choice.
QString TContactPanel::TextOf(ContactField field) const {
  const QWidget *control = fields_[static_cast<size_t>(field)];
  if (const auto line = qobject_cast<const QLineEdit *>(control)) return line->text();
  if (const auto memo = qobject_cast<const QPlainTextEdit *>(control)) return memo->toPlainText();
  const auto list = qobject_cast<const QComboBox *>(control);
  return list->currentIndex() <= 0 ? QString() : list->currentText();
}

void TContactPanel::SetText(ContactField field, const QString &text) {
  QWidget *control = fields_[static_cast<size_t>(field)];
  // A text beyond the limit is shown cut and can't be edited. ShowValues then remembers the cut
  // text as the shown one, so Store finds no change and the full text stays stored.
  const bool isCut = text.size() > qsizetype{LongestEditedText}; // then its beginning is only shown
  const QString shown = text.left(LongestEditedText);
  if (!qobject_cast<QComboBox *>(control)) {
    control->setProperty("readOnly", isCut);
    control->setToolTip(isCut ? QString::fromStdString(Loc("qsTextTooLongToEdit")) : QString());
  }
  // A greeting that is not in the list falls back to entry 0, which TextOf reads as empty.
  if (const auto line = qobject_cast<QLineEdit *>(control)) line->setText(shown);
  else if (const auto memo = qobject_cast<QPlainTextEdit *>(control)) memo->setPlainText(shown);
  else if (const auto list = qobject_cast<QComboBox *>(control))
    list->setCurrentIndex(std::max(list->findText(text), 0));
}

// The contact

void TContactPanel::Show(const TRow &row) {
  // Another row is let through even during a store, which is why Store compares row_ with its own
  // copy after the questions.
  if (isStoring_ && row == row_) return; // behind a question about what was typed
  const QScopedValueRollback showing(isShowing_, true);
  // For another contact, whatever stands in the fields is declared as already stored, so that
  // ShowValues replaces all of it. Typed text that was not stored yet is dropped here; a caller
  // who wants to keep it calls Save first.
  if (row != row_)
    for (const TFieldPlace &place : Places) stored_[static_cast<size_t>(place.field)] = TextOf(place.field);
  row_ = row;
  // A row that can't be read empties and disables the sheets just as no row does.
  const auto contact = row ? contacts_.Read(row) : std::nullopt;
  EnableChildControls(*sheets_, contact.has_value());
  ShowValues(contact);
  // Kept as the membership the person started from; StoreGroups hands it over together with the
  // new choice.
  memberOf_ = contact ? groups_.MembershipOf(TContactList::IdOf(row)) : TMembership();
  tree_->Show(memberOf_);
  ShowCampaigns();
}

/// What is being typed stays.
void TContactPanel::ShowValues(const std::optional<TCrmContact> &contact) {
  for (const TFieldPlace &place : Places) {
    const auto index = static_cast<size_t>(place.field);
    // A difference means unfinished typing. With "Paris" in stored_ and "Lyon" in the field, both
    // stored_ and cells_ keep their older state, so that Set still gets the cell that the person
    // saw before typing.
    if (TextOf(place.field) != stored_[index]) continue;
    // Qt's edits work with a bare line feed; Store turns it back into the stored pair.
    const QString text = contact ? QString::fromStdString((*contact)[place.field]).replace("\r\n", "\n") : QString();
    if (text != stored_[index]) SetText(place.field, text); // else the cursor stays
    // Read back from the control, since it may show less than it was given: a cut text, or no
    // greeting for an unknown one. With the original text here, that difference would look like
    // typing and be stored.
    stored_[index] = TextOf(place.field);
    cells_[index] = contact ? TContactList::CellOf(row_, place.field) : "";
  }
}

// Stores one field if its text differs from what was shown. True also when there was nothing to
// do, so that Save goes on; false when the new text was not taken.
bool TContactPanel::Store(ContactField field) {
  const auto index = static_cast<size_t>(field);
  const QString text = TextOf(field);
  if (isShowing_ || isStoring_ || !row_ || text == stored_[index]) return true;
  const QScopedValueRollback storing(isStoring_, true); // the questions below take the focus from the field
  // The questions below may let row_ change, so the row and its id are held here.
  const TRow row = row_;
  const int64_t id = TContactList::IdOf(row);
  const std::string value = QString(text).replace("\n", "\r\n").toStdString();
  // The first attempt passes the cell as it was shown. If somebody else has changed it since, Set
  // answers OthersText, and SetOrLeave tries again without that old cell.
  std::string problem = contacts_.Set(row, field, value, cells_[index]);
  if (problem == TContactList::OthersText) problem = contacts_.SetOrLeave(row, field, value);
  // When the address belongs to another contact, the person may join the two. A join counts as
  // success, although this contact is then gone.
  const bool isTaken = problem == TContactList::TakenAddress,
             isJoined = isTaken && contacts_.OfferToJoin(row, text.toStdString());
  const bool isShown = row_ == row; // the person may have gone on to somebody else before the question
  if (problem.empty() || isJoined) {
    if (isShown) {
      // Must come before ShowValues: as long as stored_ differs from the field, the text counts as
      // being typed, and the value as it was understood would not be shown.
      stored_[index] = text;
      ShowValues(contacts_.Read(row)); // as it was understood, with what others have changed
    }
    if (isJoined) emit RowsGone(id);
    emit Stored();
    return true;
  }
  // stored_ is left as it was, so the next Store finds the same difference.
  if (problem == TContactList::OthersText) return false; // it stays in its field, and the question comes again
  // The fields take the old value back only while they still belong to this contact.
  if (isShown) SetText(field, stored_[index]);
  if (isTaken) return false; // the person knows
  crm_.Ask().Ask({.text = contacts_.TextOf(problem) + "\n" + text.toStdString(),
                  .caption = Loc("qsCRMBeCarefull"),
                  .picture = Picture::Stopped});
  if (problem == TContactList::Gone) {
    // The panel lets go of the contact before the list forgets its row; the copy in row is still
    // there for that call.
    Show({});
    contacts_.Forget(row);
    emit RowsGone(id);
  }
  return false;
}

// Stops at the first field that is refused. Those before it stay stored, while the later ones and
// the groups wait for the next call.
bool TContactPanel::Save() {
  for (const TFieldPlace &place : Places)
    if (!Store(place.field)) return false;
  StoreGroups();
  return true;
}

void TContactPanel::StoreGroups() {
  // The flag is cleared before anything else, so that a post still waiting after Save has called
  // this directly doesn't store the same choice twice.
  if (!std::exchange(hasNewGroups_, false) || !row_) return;
  const TRow row = row_;
  if (!contacts_.SetGroups(row, tree_->Chosen(), memberOf_)) crm_.TellError("qsCRMUpdateContactError");
  if (row_ != row) return; // behind a question
  // The membership is read again even after a failure, and the tree goes back to what is really
  // stored if that differs from the checks.
  const TMembership stored = groups_.MembershipOf(TContactList::IdOf(row));
  if (stored != tree_->Chosen()) {
    tree_->Refresh();
    tree_->Show(stored);
  }
  memberOf_ = stored;
  emit Stored();
}

void TContactPanel::Refresh() {
  tree_->Refresh();
  // With the same row, a text that is being typed survives this.
  Show(row_);
}

void TContactPanel::ShowField(ContactField field) {
  // Somebody who looks at the activities is not pulled away from them while moving through the
  // grid's columns. Otherwise only the sheet is turned; the focus stays where it is.
  if (currentIndex() == ActivityPage) return;
  for (const TFieldPlace &place : Places)
    if (place.field == field) return sheets_->setCurrentIndex(place.sheet);
  if (field == ContactField::Group) sheets_->setCurrentWidget(tree_->parentWidget());
}

bool TContactPanel::eventFilter(QObject *watched, QEvent *event) {
  for (const TFieldPlace &place : Places) {
    if (watched != fields_[static_cast<size_t>(place.field)]) continue;
    if (LeavesKeyToPage(watched, *event)) return true;
    if (event->type() == QEvent::Wheel && place.field == ContactField::Greeting) {
      event->ignore(); // as beside the recipients: nobody's greeting changes on the way
      return true;
    }
    // Focus that comes from filling or goes back and forth around a question is no new visit. A
    // window that becomes active again does refresh the fields, but it doesn't report that a field
    // was entered.
    if (event->type() == QEvent::FocusIn && !isShowing_ && !isStoring_) {
      if (const auto contact = row_ ? contacts_.Read(row_) : std::nullopt)
        ShowValues(contact); // others may have changed it
      if (static_cast<QFocusEvent *>(event)->reason() != Qt::ActiveWindowFocusReason) emit FieldEntered(place.field);
    }
    // A plain text edit has no signal for finished editing, so its loss of focus stands in for it.
    if (event->type() == QEvent::FocusOut && place.field == ContactField::Comment)
      PostOnce(this, "comment", [this] { Store(ContactField::Comment); });
  }
  return QTabWidget::eventFilter(watched, event);
}

// What the contact did

QWidget *TContactPanel::MakeActivities() {
  campaign_ = Named<QComboBox>("CBCampagne");
  // The width follows the minimum length and not the longest campaign name, which could otherwise
  // widen the whole panel.
  campaign_->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
  campaign_->setMinimumContentsLength(40);
  const auto details = Named<QToolButton>("BDetailCampaign");
  details->setIcon(Icon("info"));
  hits_ = Named<QTreeWidget>("DVActivite");
  hits_->setRootIsDecorated(false);
  hits_->setUniformRowHeights(true);
  hits_->setColumnCount(2);
  hits_->setHeaderLabels({QString::fromStdString(Loc("qsDate")), QString::fromStdString(Loc("qsCRMLink"))});
  hits_->setColumnWidth(0, 160);
  ShowWhileEmpty(*hits_, "qsCRMNoActivity");
  const auto page = Named<QWidget>("TSActivity");
  const auto grid = new QGridLayout(page);
  grid->setContentsMargins(Space::Row, Space::Row, Space::Row, Space::Row);
  grid->addWidget(campaign_, 0, 0);
  grid->addWidget(details, 0, 1);
  grid->addWidget(hits_, 1, 0, 1, 2);
  grid->setColumnStretch(0, 1);
  // Both a new campaign and a change of tab lead to ShowHits, so hits that were put off are looked
  // up when the page is opened.
  connect(campaign_, &QComboBox::currentIndexChanged, this, &TContactPanel::ShowHits);
  connect(this, &QTabWidget::currentChanged, this, &TContactPanel::ShowHits);
  connect(details, &QToolButton::clicked, this, [this] {
    if (campaign_->currentIndex() >= 0) emit DetailsWanted(campaign_->currentData().toLongLong());
  });
  return page;
}

void TContactPanel::ShowCampaigns() {
  // Read before the list is cleared, so that the same campaign can be chosen again for the next
  // contact.
  const QVariant chosen = campaign_->currentData();
  {
    // Clearing and filling would each announce a new index; with the signals held back, ShowHits
    // runs once, at the end.
    const QSignalBlocker quiet(campaign_);
    campaign_->clear();
    if (row_) {
      const std::vector<TCrmItem> own = campaigns_.CampaignsOf(TContactList::IdOf(row_));
      for (const TCrmItem &item : allCampaigns_ ? campaigns_.CampaignsOf({}) : own) {
        campaign_->addItem(QString::fromStdString(item.Text), static_cast<qlonglong>(item.Id));
        // With all campaigns on offer, those the contact was not in are greyed but can still be
        // chosen.
        if (std::ranges::find(own, item.Id, &TCrmItem::Id) == own.end())
          campaign_->setItemData(campaign_->count() - 1, Colors().disabledText, Qt::ForegroundRole);
      }
      const bool isHis = std::ranges::find(own, chosen.toLongLong(), &TCrmItem::Id) != own.end();
      // The former choice stays if the contact was in that campaign, or in none at all. With 7
      // chosen and own campaigns 3 and 5, the list goes to 3.
      const QVariant shown = isHis || own.empty() ? chosen : QVariant(static_cast<qlonglong>(own.front().Id));
      campaign_->setCurrentIndex(std::max(campaign_->findData(shown), 0));
    }
  }
  ShowHits();
}

/// A look for hits goes through all of them: only when somebody sees it.
void TContactPanel::ShowHits() {
  // Emptied at once, so that the hits of the former contact or campaign don't stand under the new
  // one.
  hits_->clear();
  if (currentIndex() == ActivityPage) PostOnce(this, "hits", [this] { FillHits(); });
}

void TContactPanel::FillHits() {
  campaigns_.PrepareHits(); // the person may have moved on behind its window
  hits_->clear();
  // Page, row and campaign are looked at only after PrepareHits, since each may have changed
  // meanwhile. An empty campaign list has index -1 and ends here too.
  if (currentIndex() != ActivityPage || !row_ || campaign_->currentIndex() < 0) return;
  for (const TCrmHit &hit : campaigns_.HitsOf(TContactList::IdOf(row_), campaign_->currentData().toLongLong())) {
    const auto item = new QTreeWidgetItem(hits_);
    item->setIcon(0, Icon(PictureOf(hit.Role).toStdString(), Tone::Muted));
    item->setText(0, QString::fromStdString(hit.Date));
    item->setText(1, QString::fromStdString(hit.Text));
    item->setToolTip(1, PlainTip(item->text(1)));
  }
}
