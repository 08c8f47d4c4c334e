/*
 * Gives Qt's widgets the look by standing in front of the Fusion style, which does whatever is not
 * handled here. Qt first asks for sizes and places, through sizeFromContents, pixelMetric and the
 * rect methods, and then has the parts drawn; the numbers of both sides must agree, or texts are
 * cut and clicks miss. The style is also an event filter on the whole application and there
 * changes how keys, open lists and text fields behave. Bars without a known end register when
 * painted and are repainted by a timer.
 */
#include "ui/LookStyle.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/LookDrawing.h"
#include <QAbstractButton>
#include <QAbstractItemView>
#include <QAbstractScrollArea>
#include <QAbstractSpinBox>
#include <QApplication>
#include <QCalendarWidget>
#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPainter>
#include <QPlainTextEdit>
#include <QProgressBar>
#include <QRadioButton>
#include <QScreen>
#include <QSlider>
#include <QStyleFactory>
#include <QStyleOption>
#include <QTabBar>
#include <QTextDocument>
#include <QTextEdit>
#include <QToolButton>
#include <QUrl>
#include <algorithm>
#include <limits>

namespace {

/// An editor inside a cell fills the cell and needs no frame of its own.
bool IsInCell(const QWidget *widget) {
  // A view keeps its editors in its viewport, so the view is the parent of the parent.
  return widget && widget->parentWidget() &&
         qobject_cast<const QAbstractItemView *>(widget->parentWidget()->parentWidget());
}

QColor ArrowColor(const QStyleOption *option) {
  return option->state & QStyle::State_Enabled ? Colors().mutedText : Colors().disabledText;
}

/// The title, with its check box if it has one, stands above the frame.
QRect GroupBoxPart(const QStyleOptionGroupBox &box, QStyle::SubControl part) {
  const auto area = box.rect;
  const QFontMetrics metrics(Face(Type::Strong));
  const bool checkable = box.subControls & QStyle::SC_GroupBoxCheckBox;
  // With a font 17 high the title takes max(17, 20) + 6 = 26 pixels: the frame starts at 26, the
  // contents at 28. Without title and check box the frame has the whole height.
  const int title = box.text.isEmpty() && !checkable ? 0 : std::max(metrics.height(), 20) + 6,
            check = checkable ? 26 : 0;
  // Places are worked out for left to right, and visualRect mirrors them for languages written the
  // other way.
  const auto place = [&](const QRect &rect) { return QStyle::visualRect(box.direction, area, rect); };
  switch (part) {
  case QStyle::SC_GroupBoxCheckBox: return place({area.x(), area.y(), 20, title - 6});
  case QStyle::SC_GroupBoxLabel:
    return place({area.x() + check, area.y(), metrics.horizontalAdvance(box.text) + 8, title - 6});
  case QStyle::SC_GroupBoxContents: return area.adjusted(2, title + 2, -2, -2);
  default: return area.adjusted(0, title, 0, 0);
  }
}

/// No arrows at the ends: the thumb has the whole length.
QRect ScrollBarPart(const QStyleOptionSlider &bar, QStyle::SubControl part) {
  const auto area = bar.rect;
  const bool flat = bar.orientation == Qt::Horizontal;
  const int length = flat ? area.width() : area.height();
  // In 64 bits, because the distance between two ints, and its product with the length, can exceed
  // an int.
  const auto range = int64_t(bar.maximum) - bar.minimum;
  // The thumb is to the bar as the visible part is to the whole. With a length of 300, a range
  // from 0 to 700 and a page of 300 it is 300 * 300 / 1000 = 90. If there is nothing to scroll it
  // fills the bar.
  const auto shown = range <= 0 ? length : int64_t(length) * bar.pageStep / (range + bar.pageStep);
  // Long documents still get a thumb of 32 pixels to grab. The lower limit shrinks with a very
  // short bar, since std::clamp must not get one above its upper limit.
  const int thumb = int(std::clamp<int64_t>(shown, std::min(32, length), length));
  const int start =
      QStyle::sliderPositionFromValue(bar.minimum, bar.maximum, bar.sliderPosition, length - thumb, bar.upsideDown);
  const auto piece = [&](int from, int size) {
    return QStyle::visualRect(bar.direction, area,
                              flat ? QRect(area.x() + from, area.y(), size, area.height())
                                   : QRect(area.x(), area.y() + from, area.width(), size));
  };
  switch (part) {
  case QStyle::SC_ScrollBarSlider: return piece(start, thumb);
  // The two pages fill what the thumb leaves on either side; a click there scrolls by a page.
  case QStyle::SC_ScrollBarSubPage: return piece(0, start);
  case QStyle::SC_ScrollBarAddPage: return piece(start + thumb, length - start - thumb);
  case QStyle::SC_ScrollBarGroove: return area;
  default: return {};
  }
}

QRect SpinBoxPart(const QStyleOptionSpinBox &spin, QStyle::SubControl part) {
  const auto area = spin.rect;
  // For an odd height the lower button gets the extra pixel: 33 is split into 16 and 17.
  const int buttons = spin.buttonSymbols == QAbstractSpinBox::NoButtons ? 0 : 22, half = area.height() / 2;
  const auto place = [&](const QRect &rect) { return QStyle::visualRect(spin.direction, area, rect); };
  switch (part) {
  // Starting at right() - buttons leaves the last column free, where the outline of the field
  // runs.
  case QStyle::SC_SpinBoxUp: return place({area.right() - buttons, area.y(), buttons, half});
  case QStyle::SC_SpinBoxDown: return place({area.right() - buttons, area.y() + half, buttons, area.height() - half});
  case QStyle::SC_SpinBoxEditField: return place(area.adjusted(3, 3, -buttons - 2, -3));
  default: return area;
  }
}

void DrawScrollBar(QPainter &painter, const QStyleOptionSlider &option, QRectF thumb) {
  // With nothing to scroll there is no thumb, just the empty strip.
  if (option.maximum <= option.minimum) return;
  const bool held = option.state & (QStyle::State_Sunken | QStyle::State_MouseOver);
  // Of the 13 pixels of the bar the thumb takes 13 - 7 = 6 at rest, and 13 - 4 = 9 while the mouse
  // is on it or holds it.
  const double inset = held ? 2 : 3.5;
  thumb = option.orientation == Qt::Horizontal ? thumb.adjusted(2, inset, -2, -inset)
                                               : thumb.adjusted(inset, 2, -inset, -2);
  DrawBox(painter, thumb, held ? Colors().mutedText : Colors().control, {},
          std::min(thumb.width(), thumb.height()) / 2);
}

void DrawSlider(QPainter &painter, const QStyleOptionSlider &option, const QRectF &handle) {
  const auto area = QRectF(option.rect);
  const bool flat = option.orientation == Qt::Horizontal, enabled = option.state & QStyle::State_Enabled;
  const auto groove = flat ? QRectF(area.x(), handle.center().y() - 2, area.width(), 4)
                           : QRectF(handle.center().x() - 2, area.y(), 4, area.height());
  auto done = groove;
  // Filled from the left up to the handle, or from the handle down to the bottom.
  flat ? done.setRight(handle.center().x()) : done.setTop(handle.center().y());
  DrawBox(painter, groove, Colors().border, {}, 2);
  DrawBox(painter, done, enabled ? Colors().fill : Colors().control, {}, 2);
  // Drawn around the centre of the handle, smaller than the 20 pixels that pixelMetric gives it.
  const QRectF knob(handle.center().x() - 8, handle.center().y() - 8, 16, 16);
  DrawBox(painter, knob, Colors().surface, enabled ? Colors().fill : Colors().control, 8,
          option.state & QStyle::State_HasFocus ? 3 : 2);
}

/// The calendar brings a coloured head and red weekends of its own.
void PolishCalendar(QCalendarWidget &calendar) {
  calendar.setHorizontalHeaderFormat(QCalendarWidget::ShortDayNames);
  for (const auto day : {Qt::Saturday, Qt::Sunday}) calendar.setWeekdayTextFormat(day, {});
  // Found by the names that Qt gives these parts inside its calendar. Where a name doesn't exist,
  // the part just keeps the look it has.
  if (const auto head = calendar.findChild<QWidget *>("qt_calendar_navigationbar")) {
    head->setBackgroundRole(QPalette::Window);
    auto palette = head->palette();
    palette.setColor(QPalette::HighlightedText, Colors().text); // month and year are written with it
    head->setPalette(palette);
  }
  for (const auto &[name, icon] :
       {std::pair("qt_calendar_prevmonth", "caret-left"), std::pair("qt_calendar_nextmonth", "caret-right")})
    if (const auto button = calendar.findChild<QAbstractButton *>(name)) button->setIcon(Icon(icon));
}

// Which of the program's icons replaces a standard picture of Qt; without a tone it has the colour
// of texts.
struct TStandardIcon {
  QStyle::StandardPixmap picture;
  const char *icon;
  Tone tone = Tone::Text;
};
const TStandardIcon StandardIcons[] = {
    {QStyle::SP_MessageBoxInformation, "info", Tone::Accent},
    {QStyle::SP_MessageBoxWarning, "warning", Tone::Warning},
    {QStyle::SP_MessageBoxCritical, "warning-circle", Tone::Danger},
    {QStyle::SP_MessageBoxQuestion, "question", Tone::Accent},
    {QStyle::SP_DirIcon, "folder"},
    {QStyle::SP_DirClosedIcon, "folder"},
    {QStyle::SP_DirOpenIcon, "folder-open"},
    {QStyle::SP_DirHomeIcon, "house"},
    {QStyle::SP_FileIcon, "file"},
    {QStyle::SP_DriveHDIcon, "hard-drive"},
    {QStyle::SP_ComputerIcon, "desktop"},
    {QStyle::SP_DesktopIcon, "desktop"},
    {QStyle::SP_FileDialogNewFolder, "folder-plus"},
    {QStyle::SP_FileDialogToParent, "arrow-up"},
    {QStyle::SP_FileDialogBack, "arrow-left"},
    {QStyle::SP_FileDialogListView, "list"},
    {QStyle::SP_FileDialogDetailedView, "list-dashes"},
    {QStyle::SP_ArrowBack, "arrow-left"},
    {QStyle::SP_ArrowForward, "arrow-right"},
    {QStyle::SP_LineEditClearButton, "x-circle", Tone::Muted},
    {QStyle::SP_TitleBarCloseButton, "x"},
    {QStyle::SP_DockWidgetCloseButton, "x"},
    {QStyle::SP_TitleBarNormalButton, "arrow-square-out"},
    {QStyle::SP_ToolBarHorizontalExtensionButton, "caret-double-right"},
    {QStyle::SP_ToolBarVerticalExtensionButton, "caret-down"},
};

// The filter lifts the limit only of fields that still have this one, so a limit that a window has
// set stays.
constexpr int UsualMaxLength = 32767; // of a QLineEdit
// Added to the width in sizeFromContents and taken off again before the label is drawn.
constexpr int MenuArrowWidth = 16;
/// Around the picture and the text of a tool button. The arrow stands nearer to its own text than to the next button.
constexpr int ToolPadding = Space::Near, ToolGap = Space::Tight;

/// A button that opens a menu.
bool HasMenuArrow(const QStyleOption *option) {
  const auto button = qstyleoption_cast<const QStyleOptionToolButton *>(option);
  // A button with MenuButtonPopup is split in two, and Fusion draws its separate arrow.
  return button && (button->features & QStyleOptionToolButton::HasMenu) &&
         !(button->features & QStyleOptionToolButton::MenuButtonPopup);
}

/// The button shows its text, if it has any, beside its picture.
const QStyleOptionToolButton *WithText(const QStyleOption *option) {
  const auto button = qstyleoption_cast<const QStyleOptionToolButton *>(option);
  // Null sends the caller to Fusion. Measuring and drawing both ask here, so they agree on which
  // buttons are laid out by this style.
  return button && button->toolButtonStyle == Qt::ToolButtonTextBesideIcon && !button->icon.isNull() ? button : nullptr;
}

} // namespace

// The proxy takes over the Fusion style and deletes it with itself.
TLookStyle::TLookStyle() : QProxyStyle(QStyleFactory::create("Fusion")) {
  // From now on eventFilter sees the events of all objects in this thread, before they do.
  qApp->installEventFilter(this);
  // Labels and tips show words of strangers, too. Where these look like HTML, Qt would read the files that they name.
  QTextDocument::setDefaultResourceProvider([](const QUrl &) { return QVariant(QByteArray()); });
}

void TLookStyle::polish(QWidget *widget) {
  QProxyStyle::polish(widget);
  // With WA_Hover a widget is repainted when the mouse enters or leaves it; without, its hover
  // colours would come and go late.
  if (qobject_cast<QAbstractButton *>(widget) || qobject_cast<QLineEdit *>(widget) ||
      qobject_cast<QComboBox *>(widget) || qobject_cast<QAbstractSpinBox *>(widget) ||
      qobject_cast<QTabBar *>(widget) || qobject_cast<QSlider *>(widget))
    widget->setAttribute(Qt::WA_Hover);
  if (const auto calendar = qobject_cast<QCalendarWidget *>(widget)) PolishCalendar(*calendar);
}

void TLookStyle::drawPrimitive(PrimitiveElement element, const QStyleOption *option, QPainter *painter,
                               const QWidget *widget) const {
  const auto &c = Colors();
  const QRectF area(option->rect);
  switch (element) {
  case PE_PanelButtonCommand:
    if (const auto button = qstyleoption_cast<const QStyleOptionButton *>(option))
      DrawPushButton(*painter, *button, widget);
    return;
  case PE_PanelButtonTool: return DrawToolButton(*painter, *option);
  case PE_FrameFocusRect: return; // each control draws its ring itself
  case PE_PanelLineEdit: {
    const auto field = qstyleoption_cast<const QStyleOptionFrame *>(option);
    // Ground and outline are drawn in one go here, which is why PE_FrameLineEdit below has nothing
    // left to do. A field without a frame has a line width of 0.
    if (field && field->lineWidth > 0 && !IsInCell(widget)) return DrawField(*painter, *option);
    // The line inside a spin box is left alone, because the spin box has already drawn the field
    // under it.
    if (!widget || !qobject_cast<const QAbstractSpinBox *>(widget->parentWidget()))
      painter->fillRect(option->rect, option->palette.base());
    return;
  }
  case PE_FrameLineEdit: return;
  case PE_IndicatorCheckBox:
  case PE_IndicatorItemViewItemCheck: return DrawCheck(*painter, *option);
  case PE_IndicatorRadioButton: return DrawRadio(*painter, *option);
  case PE_Frame: {
    // An editor for plain text looks like a field that is filled in, with ground and hover; other
    // frames get just an outline.
    if (qobject_cast<const QPlainTextEdit *>(widget)) return DrawField(*painter, *option);
    const bool focus = qobject_cast<const QAbstractScrollArea *>(widget) && (option->state & State_HasFocus);
    return DrawBox(*painter, area, {}, focus ? c.accent : c.border, 4);
  }
  case PE_FrameGroupBox: return DrawBox(*painter, area, {}, c.border, 8);
  case PE_FrameTabWidget:
    // The page of a tab widget has no box, only a line below the tabs.
    return painter->fillRect(option->rect.x(), option->rect.y(), option->rect.width(), 1, c.border);
  case PE_FrameTabBarBase:
  case PE_FrameStatusBarItem:
  case PE_PanelScrollAreaCorner:
  case PE_PanelStatusBar: return;
  case PE_PanelToolBar:
  case PE_PanelMenuBar: return painter->fillRect(option->rect, c.panel);
  case PE_IndicatorToolBarSeparator: {
    const auto middle = option->rect.center();
    // State_Horizontal tells how the bar lies; the line stands across it.
    if (option->state & State_Horizontal)
      painter->fillRect(middle.x(), option->rect.y() + 6, 1, option->rect.height() - 12, c.border);
    else painter->fillRect(option->rect.x() + 6, middle.y(), option->rect.width() - 12, 1, c.border);
    return;
  }
  case PE_PanelMenu: return painter->fillRect(option->rect, c.surface);
  case PE_FrameMenu: return DrawBox(*painter, area, {}, c.border, 0);
  case PE_PanelTipLabel: return painter->fillRect(option->rect, option->palette.toolTipBase());
  case PE_IndicatorArrowDown: return DrawChevron(*painter, area, Qt::DownArrow, ArrowColor(option));
  case PE_IndicatorArrowUp: return DrawChevron(*painter, area, Qt::UpArrow, ArrowColor(option));
  case PE_IndicatorArrowLeft: return DrawChevron(*painter, area, Qt::LeftArrow, ArrowColor(option));
  case PE_IndicatorArrowRight: return DrawChevron(*painter, area, Qt::RightArrow, ArrowColor(option));
  case PE_IndicatorHeaderArrow:
    // QHeaderView passes SortDown for an ascending order, so the arrow points up when the smallest
    // values stand on top.
    if (const auto header = qstyleoption_cast<const QStyleOptionHeader *>(option))
      DrawChevron(*painter, area, header->sortIndicator & QStyleOptionHeader::SortUp ? Qt::DownArrow : Qt::UpArrow,
                  c.accent);
    return;
  case PE_IndicatorBranch:
    // Only rows with children get an arrow; the lines that would join the rows of a tree are left
    // out.
    if (option->state & State_Children)
      DrawChevron(*painter, area, option->state & State_Open ? Qt::DownArrow : Qt::RightArrow, ArrowColor(option));
    return;
  default: QProxyStyle::drawPrimitive(element, option, painter, widget);
  }
}

void TLookStyle::drawControl(ControlElement element, const QStyleOption *option, QPainter *painter,
                             const QWidget *widget) const {
  const auto &c = Colors();
  // A case that has drawn returns. One whose option is of another type than expected breaks, and
  // Fusion draws it at the end.
  switch (element) {
  case CE_PushButtonLabel:
    if (const auto button = qstyleoption_cast<const QStyleOptionButton *>(option))
      return DrawPushButtonLabel(*painter, *button, widget);
    break;
  case CE_ToolButtonLabel:
    if (const auto button = WithText(option)) {
      const bool enabled = option->state & State_Enabled;
      // Without a text beside the picture Fusion lays the button out. Here the picture stands at a
      // fixed distance from the left, not centred, as sizeFromContents has reckoned.
      QRect picture(QPoint(option->rect.x() + ToolPadding, 0), button->iconSize);
      picture.moveTop(option->rect.center().y() + 1 - picture.height() / 2);
      button->icon.paint(painter, picture, Qt::AlignCenter, enabled ? QIcon::Normal : QIcon::Disabled,
                         option->state & State_On ? QIcon::On : QIcon::Off);
      // With a picture of 20 the text starts at 8 + 20 + 4 = 32.
      const QRect text = option->rect.adjusted(ToolPadding + picture.width() + ToolGap, 0, 0, 0);
      const int mnemonics =
          styleHint(SH_UnderlineShortcut, option, widget, nullptr) ? Qt::TextShowMnemonic : Qt::TextHideMnemonic;
      painter->setFont(button->font);
      return drawItemText(painter, text, Qt::AlignLeft | Qt::AlignVCenter | mnemonics, option->palette, enabled,
                          button->text, QPalette::ButtonText);
    }
    break;
  case CE_MenuItem:
    if (const auto item = qstyleoption_cast<const QStyleOptionMenuItem *>(option))
      return DrawMenuItem(*painter, *item, widget);
    break;
  case CE_MenuBarEmptyArea: return painter->fillRect(option->rect, c.panel);
  case CE_MenuBarItem:
    if (const auto item = qstyleoption_cast<const QStyleOptionMenuItem *>(option)) {
      painter->fillRect(option->rect, c.panel);
      if (option->state & (State_Selected | State_Sunken))
        DrawBox(*painter, QRectF(option->rect).adjusted(1, 2, -1, -2), c.border, {});
      const int mnemonics =
          styleHint(SH_UnderlineShortcut, option, widget, nullptr) ? Qt::TextShowMnemonic : Qt::TextHideMnemonic;
      return drawItemText(painter, option->rect, Qt::AlignCenter | mnemonics, item->palette,
                          option->state & State_Enabled, item->text, QPalette::WindowText);
    }
    break;
  case CE_TabBarTabShape:
    if (const auto tab = qstyleoption_cast<const QStyleOptionTab *>(option)) return DrawTab(*painter, *tab);
    break;
  case CE_TabBarTabLabel:
    if (const auto given = qstyleoption_cast<const QStyleOptionTab *>(option)) {
      auto tab = *given;
      // DrawTab has drawn the ring with the shape of the tab, so the label is drawn as if without
      // focus.
      tab.state &= ~State_HasFocus;
      // A disabled tab keeps the disabled colour of its palette.
      if (tab.state & State_Enabled)
        tab.palette.setColor(QPalette::WindowText, tab.state & State_Selected ? c.text : c.mutedText);
      return QProxyStyle::drawControl(element, &tab, painter, widget);
    }
    break;
  case CE_ProgressBar:
    if (const auto bar = qstyleoption_cast<const QStyleOptionProgressBar *>(option)) {
      // As double, so that the distance between extreme limits can't overflow. From 0 to 200 with
      // a progress of 50 the part is 50 / 200 = 0.25.
      const double range = double(bar->maximum) - bar->minimum;
      // Equal limits are Qt's sign for work of unknown length. Each painting registers the bar for
      // the next step of its movement.
      if (range <= 0) KeepMoving(widget);
      return DrawProgress(*painter, QRectF(option->rect),
                          range > 0 ? (double(bar->progress) - bar->minimum) / range : -1);
    }
    break;
  case CE_Header:
    if (const auto given = qstyleoption_cast<const QStyleOptionHeader *>(option)) {
      drawControl(CE_HeaderSection, given, painter, widget);
      auto label = *given;
      // Headers that state only left, right or centre would otherwise have their text at the top.
      if (!(label.textAlignment & Qt::AlignVertical_Mask)) label.textAlignment |= Qt::AlignVCenter;
      const bool sorted = given->sortIndicator != QStyleOptionHeader::None;
      // A sorted column gives up 22 pixels at its end. The arrow takes 12 of them, from 20 before
      // the last pixel on, so a long title doesn't run under it.
      label.rect = visualRect(given->direction, given->rect, given->rect.adjusted(8, 0, sorted ? -22 : -6, 0));
      drawControl(CE_HeaderLabel, &label, painter, widget);
      if (!sorted) return;
      // The same copy serves again for the arrow, which needs only its sort order and the new
      // place.
      label.rect = visualRect(given->direction, given->rect,
                              {given->rect.right() - 20, given->rect.y(), 12, given->rect.height()});
      return drawPrimitive(PE_IndicatorHeaderArrow, &label, painter, widget);
    }
    break;
  case CE_HeaderSection:
    painter->fillRect(option->rect, option->state & State_MouseOver ? c.hover : c.panel);
    painter->fillRect(option->rect.x(), option->rect.bottom(), option->rect.width(), 1, c.border);
    // The line between two columns is 7 pixels shorter at both ends.
    painter->fillRect(option->rect.right(), option->rect.y() + 7, 1, option->rect.height() - 14, c.border);
    return;
  case CE_ToolBar:
    painter->fillRect(option->rect, c.panel);
    painter->fillRect(option->rect.x(), option->rect.bottom(), option->rect.width(), 1, c.border);
    return;
  case CE_HeaderEmptyArea: return painter->fillRect(option->rect, c.panel);
  case CE_Splitter: {
    // The handle is 7 pixels wide for the mouse, by PM_SplitterWidth, but shows only a line of one
    // in its middle.
    const auto middle = option->rect.center();
    if (option->state & State_Horizontal)
      painter->fillRect(middle.x(), option->rect.y(), 1, option->rect.height(), c.border);
    else painter->fillRect(option->rect.x(), middle.y(), option->rect.width(), 1, c.border);
    return;
  }
  case CE_ComboBoxLabel:
    // An editable box shows its text in a line edit of its own, so only the fixed one is drawn
    // here.
    if (const auto combo = qstyleoption_cast<const QStyleOptionComboBox *>(option); combo && !combo->editable) {
      // The 28 on the right keep clear of the arrow and are the same as for the edit field in
      // subControlRect.
      auto text = option->rect.adjusted(10, 0, -28, 0);
      if (!combo->currentIcon.isNull()) {
        const QRect icon(text.x(), text.center().y() - combo->iconSize.height() / 2, combo->iconSize.width(),
                         combo->iconSize.height());
        combo->currentIcon.paint(painter, icon, Qt::AlignCenter,
                                 option->state & State_Enabled ? QIcon::Normal : QIcon::Disabled);
        text.setLeft(icon.right() + 8);
      }
      // A value that is too long ends in dots; `text` has already lost the width of the icon.
      const auto shown = option->fontMetrics.elidedText(combo->currentText, Qt::ElideRight, text.width());
      return drawItemText(painter, text, Qt::AlignLeft | Qt::AlignVCenter, option->palette,
                          option->state & State_Enabled, shown, QPalette::Text);
    }
    break;
  default: break;
  }
  QProxyStyle::drawControl(element, option, painter, widget);
}

void TLookStyle::drawComplexControl(ComplexControl control, const QStyleOptionComplex *option, QPainter *painter,
                                    const QWidget *widget) const {
  switch (control) {
  case CC_ScrollBar:
    if (const auto bar = qstyleoption_cast<const QStyleOptionSlider *>(option))
      return DrawScrollBar(*painter, *bar, subControlRect(control, option, SC_ScrollBarSlider, widget));
    break;
  case CC_Slider:
    // Sliders with tick marks are left to Fusion, as DrawSlider draws none.
    if (const auto slider = qstyleoption_cast<const QStyleOptionSlider *>(option);
        slider && slider->tickPosition == QSlider::NoTicks)
      return DrawSlider(*painter, *slider, subControlRect(control, option, SC_SliderHandle, widget));
    break;
  case CC_ComboBox:
    // In a cell of a table the box has no outline, only a ground that hides the text of the cell
    // behind it.
    if (IsInCell(widget)) painter->fillRect(option->rect, Colors().surface);
    else DrawField(*painter, *option);
    return DrawChevron(*painter, subControlRect(control, option, SC_ComboBoxArrow, widget), Qt::DownArrow,
                       ArrowColor(option));
  case CC_SpinBox:
    if (const auto spin = qstyleoption_cast<const QStyleOptionSpinBox *>(option)) {
      if (spin->frame && !IsInCell(widget)) DrawField(*painter, *option);
      if (spin->buttonSymbols == QAbstractSpinBox::NoButtons) return;
      // At the end of its range the arrow that would lead further turns pale.
      const auto color = [&](QAbstractSpinBox::StepEnabledFlag step) {
        return spin->stepEnabled & step ? Colors().mutedText : Colors().disabledText;
      };
      // Three pixels less at the top, and for the other arrow at the bottom, move each centre by
      // 1.5, so the two arrows stand closer together.
      DrawChevron(*painter, QRectF(subControlRect(control, option, SC_SpinBoxUp, widget)).adjusted(0, 3, 0, 0),
                  Qt::UpArrow, color(QAbstractSpinBox::StepUpEnabled));
      DrawChevron(*painter, QRectF(subControlRect(control, option, SC_SpinBoxDown, widget)).adjusted(0, 0, 0, -3),
                  Qt::DownArrow, color(QAbstractSpinBox::StepDownEnabled));
      return;
    }
    break;
  case CC_ToolButton:
    if (const auto given = qstyleoption_cast<const QStyleOptionToolButton *>(option)) {
      // A copy, since the option belongs to the caller and its state and place are changed below.
      auto button = *given;
      // The toolkit doesn't tell a button that the mouse left it while its menu was open.
      if (widget && !widget->rect().contains(widget->mapFromGlobal(QCursor::pos()))) button.state &= ~State_MouseOver;
      // Fusion calls back into drawPrimitive and drawControl for the panel and the label, so such
      // a button still gets this look.
      if (!HasMenuArrow(&button)) {
        QProxyStyle::drawComplexControl(control, &button, painter, widget);
        return DrawToolFocus(*painter, button); // also of a flat one, which draws no panel
      }
      DrawToolButton(*painter, button);
      DrawToolFocus(*painter, button);
      const auto area = button.rect;
      // The label gets the button without its arrow. With a width of 100 it has the pixels 0 to
      // 83, and the arrow is centred in 81 to 96, two pixels nearer to the text than the plain
      // rest would be.
      button.rect.setRight(area.right() - MenuArrowWidth);
      drawControl(CE_ToolButtonLabel, &button, painter, widget);
      const QRect arrow(area.right() - MenuArrowWidth - 2, area.y(), MenuArrowWidth, area.height());
      return DrawChevron(*painter, visualRect(option->direction, area, arrow), Qt::DownArrow, ArrowColor(option));
    }
    break;
  case CC_GroupBox:
    if (const auto given = qstyleoption_cast<const QStyleOptionGroupBox *>(option)) {
      auto box = *given;
      // With an invalid colour the title is written in the text colour of the palette.
      box.textColor = {};
      painter->save();
      // GroupBoxPart measures with this same face. With another one the title would not fit its
      // place.
      painter->setFont(Face(Type::Strong));
      QProxyStyle::drawComplexControl(control, &box, painter, widget);
      return painter->restore();
    }
    break;
  default: break;
  }
  QProxyStyle::drawComplexControl(control, option, painter, widget);
}

QRect TLookStyle::subControlRect(ComplexControl control, const QStyleOptionComplex *option, SubControl part,
                                 const QWidget *widget) const {
  // These three are laid out entirely here, and what is drawn and what the mouse hits both come
  // from these functions.
  if (control == CC_ScrollBar)
    if (const auto bar = qstyleoption_cast<const QStyleOptionSlider *>(option)) return ScrollBarPart(*bar, part);
  if (control == CC_SpinBox)
    if (const auto spin = qstyleoption_cast<const QStyleOptionSpinBox *>(option)) return SpinBoxPart(*spin, part);
  if (control == CC_GroupBox)
    if (const auto box = qstyleoption_cast<const QStyleOptionGroupBox *>(option)) return GroupBoxPart(*box, part);
  const auto area = option->rect;
  // In a box 120 wide the arrow has the pixels 93 to 112 and the edit field ends at 91, so they
  // don't touch. Other parts, such as the place of the open list, come from Fusion.
  if (control == CC_ComboBox && part == SC_ComboBoxArrow)
    return visualRect(option->direction, area, {area.right() - 26, area.y(), 20, area.height()});
  if (control == CC_ComboBox && part == SC_ComboBoxEditField)
    return visualRect(option->direction, area, area.adjusted(3, 3, -28, -3));
  return QProxyStyle::subControlRect(control, option, part, widget);
}

QRect TLookStyle::subElementRect(SubElement element, const QStyleOption *option, const QWidget *widget) const {
  if (element == SE_LineEditContents) {
    const auto field = qstyleoption_cast<const QStyleOptionFrame *>(option);
    // The same condition as for PE_PanelLineEdit: a field with an outline keeps its text 8 pixels
    // away from it, one in a cell 5.
    return field && field->lineWidth > 0 && !IsInCell(widget) ? option->rect.adjusted(8, 2, -8, -2)
                                                              : option->rect.adjusted(5, 0, -5, 0);
  }
  // The bar is drawn in one go over its whole width, with no percentage beside it.
  if (element == SE_ProgressBarGroove || element == SE_ProgressBarContents) return option->rect;
  return QProxyStyle::subElementRect(element, option, widget);
}

QSize TLookStyle::sizeFromContents(ContentsType type, const QStyleOption *option, const QSize &contents,
                                   const QWidget *widget) const {
  // Fusion's size is the start. The cases add to it or raise it to a least size; those that return
  // or set a width or height ignore it there.
  auto size = QProxyStyle::sizeFromContents(type, option, contents, widget);
  const auto atLeast = [&](int width, int height) { size = size.expandedTo({width, height}); };
  switch (type) {
  case CT_PushButton:
    size.rwidth() += 12;
    // Looks like a field and draws its focus inside its outline, so it is as high as one and needs
    // no room for a ring.
    if (const auto button = qstyleoption_cast<const QStyleOptionButton *>(option);
        button && (button->features & QStyleOptionButton::HasMenu))
      return {std::max(size.width(), 92), Size::Control};
    atLeast(92, Size::Control + 4); // with room for the ring around it
    break;
  case CT_LineEdit:
    // The line in a spin box is left out: the spin box itself gets the height, and a line as high
    // would push it further.
    if (widget && !IsInCell(widget) && !qobject_cast<const QAbstractSpinBox *>(widget->parentWidget()))
      atLeast(0, Size::Control);
    break;
  case CT_ComboBox:
    size.rwidth() += 14;
    if (!IsInCell(widget)) atLeast(0, Size::Control);
    break;
  case CT_SpinBox:
    size.rwidth() += 12;
    if (!IsInCell(widget)) atLeast(0, Size::Control);
    break;
  case CT_ToolButton:
    if (const auto button = WithText(option)) {
      // Without a text, -ToolGap takes back the gap in the sum below. With a picture of 20 that is
      // 8 + 20 + 4 - 4 + 8 = 36, and with a text of 50 it is 8 + 20 + 4 + 50 + 8 = 90.
      const int text =
          button->text.isEmpty() ? -ToolGap : button->fontMetrics.size(Qt::TextShowMnemonic, button->text).width();
      const bool separate = button->features & QStyleOptionToolButton::MenuButtonPopup; // an arrow to press on its own
      const int after = separate ? ToolPadding + pixelMetric(PM_MenuButtonIndicator, option, widget) : ToolPadding;
      size.setWidth(ToolPadding + button->iconSize.width() + ToolGap + text + after);
    }
    // Counts for buttons without a text, too: the 90 from above become 106.
    if (HasMenuArrow(option)) size.rwidth() += MenuArrowWidth;
    atLeast(Size::Control, Size::Control);
    break;
  case CT_CheckBox:
  case CT_RadioButton: atLeast(0, 24); break;
  case CT_TabBarTab:
    size.rwidth() += 12;
    atLeast(0, 38);
    break;
  case CT_HeaderSection: atLeast(0, Size::Control); break;
  case CT_ProgressBar: size.setHeight(12); break;
  case CT_GroupBox: size += QSize(0, 12); break;
  case CT_MenuBarItem: size += QSize(8, 6); break;
  case CT_ItemViewItem: atLeast(0, 28); break;
  case CT_MenuItem:
    if (const auto item = qstyleoption_cast<const QStyleOptionMenuItem *>(option)) {
      // In a height of 9 the line of DrawMenuItem has four pixels above and four below it.
      if (item->menuItemType == QStyleOptionMenuItem::Separator) return {contents.width(), 9};
      const bool shortcut = item->text.contains('\t');
      // Places for picture and text as in DrawMenuItem, and room at the end: a text of 100 gives
      // 100 + 12 + 18 + 10 + 32 = 172, or 204 with a shortcut.
      return {contents.width() + 12 + Size::Icon + 10 + 32 + (shortcut ? 32 : 0), 30};
    }
    break;
  default: break;
  }
  return size;
}

int TLookStyle::pixelMetric(PixelMetric metric, const QStyleOption *option, const QWidget *widget) const {
  // Several of these are tied to the drawing: whoever changes one has to look at the functions
  // that paint that control.
  switch (metric) {
  case PM_DefaultFrameWidth: // the line, and room inside for its soft corners
    return qobject_cast<const QPlainTextEdit *>(widget) ? Space::Tight : 2;
  case PM_ScrollBarExtent: return 13;
  // The same least length as in ScrollBarPart.
  case PM_ScrollBarSliderMin: return 32;
  case PM_ScrollView_ScrollBarOverlap:
  case PM_ScrollView_ScrollBarSpacing:
  case PM_ButtonShiftHorizontal:
  case PM_ButtonShiftVertical:
  case PM_TabBarTabShiftVertical:
  case PM_TabBarTabShiftHorizontal:
  case PM_TabBarTabOverlap:
  case PM_TabBarBaseOverlap:
  case PM_MenuBarPanelWidth: return 0;
  case PM_MenuPanelWidth: return 1;
  case PM_HeaderMargin: return 8;
  case PM_MenuHMargin: return 0;
  case PM_MenuVMargin: return 4;
  case PM_IndicatorWidth:
  case PM_IndicatorHeight:
  case PM_ExclusiveIndicatorWidth:
  // The box is 16 wide; the other four pixels are for the ring around it.
  case PM_ExclusiveIndicatorHeight: return 20;
  case PM_CheckBoxLabelSpacing:
  case PM_RadioButtonLabelSpacing: return 6;
  case PM_SmallIconSize:
  case PM_ButtonIconSize:
  case PM_TabBarIconSize:
  case PM_ListViewIconSize: return Size::Icon;
  // sizeFromContents adds it to buttons whose arrow can be pressed on its own.
  case PM_MenuButtonIndicator: return 14; // near its button
  case PM_ToolBarIconSize: return 20;
  case PM_ToolBarItemSpacing: return 2;
  case PM_ToolBarItemMargin: return 4;
  case PM_ToolBarFrameWidth: return 0;
  case PM_SplitterWidth: return 7;
  case PM_SliderThickness:
  case PM_SliderLength:
  case PM_SliderControlThickness: return 20;
  case PM_ToolTipLabelFrameWidth: return 6;
  case PM_LayoutLeftMargin:
  case PM_LayoutTopMargin:
  case PM_LayoutRightMargin:
  // A window keeps a wide edge, a layout nested in it a narrow one.
  case PM_LayoutBottomMargin: return widget && widget->isWindow() ? int(Space::Page) : int(Space::Row);
  case PM_LayoutHorizontalSpacing:
  case PM_LayoutVerticalSpacing: return Space::Near;
  default: return QProxyStyle::pixelMetric(metric, option, widget);
  }
}

int TLookStyle::layoutSpacing(QSizePolicy::ControlType, QSizePolicy::ControlType, Qt::Orientation, const QStyleOption *,
                              const QWidget *) const {
  // The same for all pairs of controls, so that rows with different ones keep even distances.
  return Space::Near;
}

int TLookStyle::styleHint(StyleHint hint, const QStyleOption *option, const QWidget *widget,
                          QStyleHintReturn *result) const {
  switch (hint) {
  case SH_DialogButtonLayout: return QDialogButtonBox::GnomeLayout;
  case SH_DialogButtonBox_ButtonsHaveIcons:
  case SH_EtchDisabledText:
  case SH_ComboBox_Popup:
  // The hints above share this line and get 0; only the last one is switched on. Alt then leads
  // into the menu bar.
  case SH_MenuBar_AltKeyNavigation: return hint == SH_MenuBar_AltKeyNavigation;
  // Underlines are shown only while Alt is held; eventFilter keeps the flag and has the window
  // repainted.
  case SH_UnderlineShortcut: return showMnemonics_;
  case SH_ItemView_ShowDecorationSelected:
  // A click on the groove brings the handle straight there, instead of moving it by a page.
  case SH_Slider_AbsoluteSetButtons: return hint == SH_Slider_AbsoluteSetButtons ? int(Qt::LeftButton) : 1;
  case SH_ToolTip_WakeUpDelay: return 500;
  case SH_TabBar_ElideMode: return Qt::ElideNone;
  default: return QProxyStyle::styleHint(hint, option, widget, result);
  }
}

QIcon TLookStyle::standardIcon(StandardPixmap picture, const QStyleOption *option, const QWidget *widget) const {
  // Compared by `picture` alone, and the first match counts. What the table lacks comes from
  // Fusion.
  const auto known = std::ranges::find(StandardIcons, picture, &TStandardIcon::picture);
  return known == std::end(StandardIcons) ? QProxyStyle::standardIcon(picture, option, widget)
                                          : Icon(known->icon, known->tone);
}

// Called while a bar is painted, hence const and the casts: repainting and the timer need objects
// that can change. Each bar stands in the list once, and one timer, about 30 times a second,
// serves them all. Without a widget nothing could be repainted, and the call does nothing.
void TLookStyle::KeepMoving(const QWidget *bar) const {
  const auto widget = const_cast<QWidget *>(bar);
  if (!widget || std::find(movingBars_.begin(), movingBars_.end(), widget) != movingBars_.end()) return;
  movingBars_.push_back(widget);
  if (!movement_.isActive()) movement_.start(33, const_cast<TLookStyle *>(this));
}

void TLookStyle::timerEvent(QTimerEvent *event) {
  // The base class may have timers of its own.
  if (event->timerId() != movement_.timerId()) return QProxyStyle::timerEvent(event);
  // Painted again, a bar that is still moving registers itself anew.
  const auto bars = std::exchange(movingBars_, {});
  for (const auto &bar : bars)
    if (bar) bar->update();
  // A bar that is hidden, finished or gone isn't painted and so doesn't come back into the list.
  // The first step that finds the list empty stops the timer, and the next KeepMoving starts it
  // again.
  if (bars.empty()) movement_.stop();
}

/// A text that was dragged quickly out of its field leaves the field scrolling by itself, which would drag the next one
/// without a button, again and again, and nothing else would get a key or a click.
static bool ScrollsWithoutButton(QObject *object, QEvent *event) {
  // Holds back each timer event of such an editor while the left button is up, whatever the timer
  // is for. An editor class with timers of its own would have to be excepted.
  return event->type() == QEvent::Timer && !(QApplication::mouseButtons() & Qt::LeftButton) &&
         (qobject_cast<QPlainTextEdit *>(object) || qobject_cast<QTextEdit *>(object));
}

/// These answer a question and press a button.
static bool IsAnswer(int key) {
  return key == Qt::Key_Return || key == Qt::Key_Enter || key == Qt::Key_Space || key == Qt::Key_Escape;
}

/// Held a little too long, a key repeats in whatever window has opened meanwhile, and would answer there unread. X tells a
/// repetition as a release and a press at one moment; Qt doesn't see that when the window was busy between them.
bool TLookStyle::RepeatsElsewhere(const QWidget &widget, const QKeyEvent &event) {
  // Other keys may go on repeating in a new window; they press nothing there.
  if (!IsAnswer(event.key())) return false;
  // A release is let through, but its time is kept for the press that may follow.
  if (event.type() == QEvent::KeyRelease) return releasedAt_ = event.timestamp(), false;
  // Enter is pressed in one window and held, and a question opens. X then reports a release at
  // 1500 and a press at 1500: equal times, so a repetition, and the window is not the one that was
  // answered, so it is swallowed. In the first window itself the key may repeat.
  if (event.isAutoRepeat() || (releasedAt_ && event.timestamp() == releasedAt_)) return widget.window() != answered_;
  // A fresh press, say at 2100 after a release at 2000, counts wherever it happens and makes its
  // window the one where repetitions are allowed.
  answered_ = widget.window();
  return false;
}

// A dynamic property of the box that holds the index from before the list opened. It exists only
// while the list is open.
static constexpr const char *ChosenBefore = "chosenBefore";

/// Whose open list this is.
static QComboBox *BoxOfList(const QObject &list) {
  // The class of the list is private to Qt, so it is known by its name; its parent is the box.
  return list.inherits("QComboBoxPrivateContainer") ? qobject_cast<QComboBox *>(list.parent()) : nullptr;
}

/// Its box follows the arrow keys while the list is open. Nobody has chosen before it closes.
static void FollowList(QComboBox &box, bool isOpen) {
  if (box.isEditable()) return;
  if (isOpen) {
    box.setProperty(ChosenBefore, box.currentIndex());
    // Set after the index is stored. While the list is open, the box can change its index without
    // telling anybody.
    box.blockSignals(true);
  } else if (const QVariant before = box.property(ChosenBefore); before.isValid()) {
    // The old index returns while the signals are still blocked, so this step is silent, too. A
    // choice that arrives afterwards is then a change from the old index and is told as usual.
    // Without the stored value, as when a list hides that was not seen opening, nothing is
    // touched.
    box.setCurrentIndex(before.toInt());
    box.blockSignals(false);
    box.setProperty(ChosenBefore, QVariant());
  }
}

/// A window may leave its box less room than the words in the list need.
static void ShowWhole(QWidget &list, const QComboBox &box) {
  // What the widest entry needs, less what the list has. Zero or less means that all is readable.
  const int missing = box.view()->sizeHintForColumn(0) - box.view()->viewport()->width();
  const QScreen *const screen = box.screen();
  if (missing <= 0 || !screen) return;
  QRect place = list.geometry();
  const QRect room = screen->availableGeometry();
  // Wider by what is missing, but never than the screen. A list of 220 at x = 1700 that lacks 100
  // becomes 320 wide and would end at 2019; on a screen that ends at 1919 it moves left to 1600.
  place.setWidth(std::min(place.width() + missing, room.width()));
  if (place.right() > room.right()) place.moveRight(room.right());
  list.setGeometry(place);
}

// Sees an event before its receiver; true keeps it from getting there. The order matters:
// repetitions are swallowed before Enter can click a button or reach a window below.
bool TLookStyle::eventFilter(QObject *object, QEvent *event) {
  // Qt cuts every text after 32,767 characters, and what was only shown would be stored so. This is the first event of a new
  // line, before it has its text.
  if (const auto line = event->type() == QEvent::CursorChange ? qobject_cast<QLineEdit *>(object) : nullptr;
      line && line->maxLength() == UsualMaxLength)
    line->setMaxLength(std::numeric_limits<int>::max());
  if (ScrollsWithoutButton(object, event)) return true;
  const bool press = event->type() == QEvent::KeyPress;
  // Keys also pass through the QWindow, which is no widget. Looking at widgets alone avoids
  // judging the press there, and the cast needs it.
  if ((press || event->type() == QEvent::KeyRelease) && object->isWidgetType()) {
    const auto &widget = *static_cast<QWidget *>(object);
    const auto &key = *static_cast<QKeyEvent *>(event);
    // Acts only when the flag really changes, so holding Alt doesn't repaint the window at each
    // repetition.
    if (key.key() == Qt::Key_Alt && showMnemonics_ != press) {
      showMnemonics_ = press;
      for (const auto shown : widget.window()->findChildren<QWidget *>()) shown->update();
    }
    if (RepeatsElsewhere(widget, key)) return true;
  }
  if (event->type() == QEvent::Show || event->type() == QEvent::Hide)
    if (const auto box = BoxOfList(*object)) {
      // Before ShowWhole and before the list gets a key, so that the index stored is the one from
      // before.
      FollowList(*box, event->type() == QEvent::Show);
      if (event->type() == QEvent::Show) ShowWhole(*static_cast<QWidget *>(object), *box);
    }
  // By themselves only the space bar presses these buttons. The mouse gives them no focus.
  if (const auto button = press ? qobject_cast<QToolButton *>(object) : nullptr; button && button->hasFocus()) {
    const int key = static_cast<QKeyEvent *>(event)->key();
    // Ends here, or Enter would also press the main button of the window.
    if (key == Qt::Key_Return || key == Qt::Key_Enter) return button->click(), true;
  }
  // On some desktops Enter would tick a box or choose: everywhere it belongs to the window, which presses its button.
  if (press && (qobject_cast<QCheckBox *>(object) || qobject_cast<QRadioButton *>(object))) {
    const int key = static_cast<QKeyEvent *>(event)->key();
    const auto parent = static_cast<QWidget *>(object)->parentWidget();
    // Handed to the parent, which passes it on upwards until somebody takes it, and kept from the
    // box itself. A box that is a window of its own has no parent and gets the key as usual.
    if (parent && (key == Qt::Key_Return || key == Qt::Key_Enter))
      return QCoreApplication::sendEvent(parent, event), true;
  }
  return QProxyStyle::eventFilter(object, event);
}
