/*
 * Splits a page between the list and the form of one person, which stands on any of four sides or
 * is hidden. Show() makes each change of place, whether it comes from the menu, the form's own
 * close signal or the kept state. The options are read once, at the first Show() or soon after the
 * first appearance, and width_ stays 0 until then. KeepState() writes back what has changed.
 */
#include "recipients/windows/FormDock.h"
#include "base/Errors.h"
#include "recipients/windows/FieldPanels.h"
#include "recipients/windows/PersonForm.h"
#include "shared/OptionsFile.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/PostOnce.h"
#include "ui/ToolRow.h"
#include "workspace/Workspace.h"
#include <QActionGroup>
#include <QMenu>
#include <algorithm>

namespace {

constexpr const char *Section = "Dest_Edit", *HeightKey = "FormHeight", *WidthKey = "FormWidth";
constexpr QSize SmallestList(217, 120); // what stays of the list

} // namespace

TFormDock::TFormDock(TWorkspace &workspace, QWidget &list, TPersonForm &form, const char *placeKey)
    : workspace_(workspace), list_(list), form_(form), menu_(new QMenu(this)), placeKey_(placeKey) {
  // A larger minimum that the list already has is kept.
  list.setMinimumSize(SmallestList.expandedTo(list.minimumSize()));
  addWidget(&list);
  addWidget(&form);
  // Dragging the handle can't shrink the form to nothing; it disappears through Show() alone, so
  // place_ agrees with what is seen.
  setChildrenCollapsible(false);
  form.hide();
  MakeMenu();
  connect(&form, &TPersonForm::CloseWanted, this, [this] { Show(FormPlace::Hidden); });
  // The signal comes from moving the handle, not from setSizes(). So isSized_ marks a size that
  // the person chose, as opposed to one that Show() worked out.
  connect(this, &QSplitter::splitterMoved, this, [this] {
    Extent() = IsAtSide() ? form_.width() : form_.height();
    isSized_ = true;
  });
}

QAction *TFormDock::Add(const char *name, const char *icon, std::function<void(bool on)> run) {
  QAction *action = menu_->addAction(*icon ? Icon(icon) : QIcon(), "");
  action->setObjectName(name);
  action->setCheckable(true);
  // Triggered is sent when a person picks the entry, not by setChecked(). Ticks can therefore be
  // set below without running the callbacks.
  connect(action, &QAction::triggered, this, std::move(run));
  return action;
}

void TFormDock::MakeMenu() {
  menu_->setObjectName("tbx_showdest");
  menu_->setIcon(Icon("identification-card"));
  const auto places = new QActionGroup(this);
  for (const auto &[name, icon, place] : {std::tuple("tbx_showdesttop", "align-top", FormPlace::Top),
                                          {"tbx_showdestbottom", "align-bottom", FormPlace::Bottom},
                                          {"tbx_showdestleft", "align-left", FormPlace::Left},
                                          {"tbx_showdestright", "align-right", FormPlace::Right},
                                          {"tbx_dontshowdest", "", FormPlace::Hidden}}) {
    QAction *action = Add(name, icon, [this, place = place](bool) { Show(place); });
    action->setData(static_cast<int>(place));
    places->addAction(action);
  }
  menu_->addSeparator();
  QAction *lock = Add("cmd_blockViewdest", "lock-simple", [this](bool on) { form_.Fields().Lock(on); });
  QAction *order = Add("tbx_synchroDest", "arrows-left-right", [this](bool on) { form_.Synchronise(on); });
  order->setChecked(true);
  connect(menu_, &QMenu::aboutToShow, this, [this, places, lock, order] {
    for (QAction *action : menu_->actions()) action->setEnabled(isVisible()); // the menu bar is on every page
    // The place can change without the menu, by the form's close signal or the kept state, so the
    // ticks are taken from place_ at each opening.
    for (QAction *action : places->actions()) action->setChecked(action->data().toInt() == static_cast<int>(place_));
    for (QAction *action : {lock, order}) action->setVisible(place_ != FormPlace::Hidden);
  });
  (new TFormTexts(menu_, "FormDock"))->Fill();
}

void TFormDock::Show(FormPlace place) {
  // The sizes are needed below. Reading them here also sets width_, so a posted first showing that
  // comes later leaves this choice alone.
  if (!width_) ReadState();
  place_ = place;
  form_.setVisible(place != FormPlace::Hidden);
  if (place == FormPlace::Hidden) return;
  setOrientation(IsAtSide() ? Qt::Horizontal : Qt::Vertical);
  if (const TToolRow *tools = list_.findChild<TToolRow *>()) // its pictures keep their size
    list_.setMinimumWidth(std::max(SmallestList.width(), tools->minimumSizeHint().width()));
  const int index = place == FormPlace::Left || place == FormPlace::Top ? 0 : 1;
  // A widget that is already in the splitter is moved, not added again.
  insertWidget(index, &form_);
  // When the window grows, the list takes the gain. Both factors are set each time because the two
  // widgets may have changed places.
  setStretchFactor(index, 0);
  setStretchFactor(1 - index, 1);
  form_.Fields().SetAtSide(IsAtSide());
  // The form gets at most half: a kept width of 500 in a room of 800 becomes 400. The kept number
  // itself isn't lowered, so a larger window gives the form its full size again.
  const int room = IsAtSide() ? width() : height(), extent = std::min(Extent(), room / 2);
  setSizes(index ? QList<int>{room - extent, extent} : QList<int>{extent, room - extent});
  form_.Refresh();
}

/// The first time it is as it was when the program ended.
void TFormDock::showEvent(QShowEvent *event) {
  QSplitter::showEvent(event);
  PostOnce(this, "place", [this] { // when the page has its size
    // This event comes at each return to the page, but the state is restored just once.
    if (width_) return;
    ReadState();
    if (kept_ != FormPlace::Hidden) Show(kept_);
  });
}

void TFormDock::ReadState() {
  const QSize smallest = form_.minimumSizeHint();
  // These sizes serve as defaults when the options hold none. They need the form's size hints, so
  // they are worked out here and not in the constructor.
  width_ = smallest.width();
  height_ = smallest.height() + form_.Fields().Cell().height(); // two rows
  const TIni options = TOptionsFile(workspace_.Folders.ApplicationData()).ReadIfPossible();
  width_ = static_cast<int>(options.ReadInteger(Section, WidthKey, width_));
  height_ = static_cast<int>(options.ReadInteger(Section, HeightKey, height_));
  const auto place = options.ReadInteger(Section, placeKey_, 0);
  // Zero, a negative number or one above Bottom leaves kept_ as it was, so an unknown value in the
  // file can't become a place.
  if (place > 0 && place <= static_cast<int>(FormPlace::Bottom)) kept_ = static_cast<FormPlace>(place);
}

void TFormDock::KeepState() {
  // Without a moved handle or a new place the file isn't touched.
  if (!isSized_ && place_ == kept_) return;
  try {
    TOptionsFile(workspace_.Folders.ApplicationData()).Change([this](TIni &options) {
      options.WriteInteger(Section, placeKey_, static_cast<int>(place_));
      // Sizes that nobody chose are not written, so the defaults can still follow the font next
      // time.
      if (!isSized_) return;
      options.WriteInteger(Section, WidthKey, width_);
      options.WriteInteger(Section, HeightKey, height_);
    });
  } catch (const EFileError &) { // nor is it one to hold up the end of the program
  }
}
