/*
 * Decides between light and dark and gives the application the palettes, face and style that
 * follow from it. The desktop's wish comes from its portal or, failing that, from the palette it
 * gave the application; TDesktopScheme keeps it, SetScheme weighs it against the person's choice,
 * and Apply carries out the result. `dark` is what is painted now and `scheme` what was asked for.
 * StartLook has to look at the desktop before the first Apply, which replaces the palette that
 * would tell.
 */
#include "ui/Look.h"
#include "ui/ClipboardOwner.h"
#include "ui/Language.h"
#include "ui/LookStyle.h"
#include "ui/SecondPress.h"
#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QFontDatabase>
#include <QPalette>
#include <QToolTip>

namespace {

// Written as 0xRRGGBB, which QColor takes as opaque. A field left out here or in the dark table
// would be an invalid colour, and DrawBox draws nothing for those.
const TColors LightColors{
    .window = 0xF7F7F9,
    .panel = 0xEFF0F4,
    .surface = 0xFFFFFF,
    .hover = 0xF0F2F7,
    .border = 0xDBDCE3,
    .control = 0x878F9F,
    .text = 0x1E2432,
    .mutedText = 0x5C6678,
    .disabledText = 0x9BA3B2,
    .accent = 0x2D5FD3,
    .fill = 0x3567DD,
    .fillHover = 0x2A57C2,
    .onFill = 0xFFFFFF,
    .accentSoft = 0xE5ECFC,
    .success = 0x1B7F50,
    .successSoft = 0xDFF3E8,
    .warning = 0x9A5B00,
    .warningSoft = 0xFCEFD6,
    .danger = 0xC23434,
    .dangerSoft = 0xFBE5E4,
    .dangerFill = 0xC93C3C,
    .tip = 0x2B3242,
};

const TColors DarkColors{
    .window = 0x1C1F26,
    .panel = 0x252932,
    .surface = 0x2A2F39,
    .hover = 0x343A46,
    .border = 0x3A404D,
    .control = 0x717B8E,
    .text = 0xE8EAF0,
    .mutedText = 0xA7B0C0,
    .disabledText = 0x6C7587,
    .accent = 0x8CAEFA,
    .fill = 0x426FDE,
    .fillHover = 0x5580EA,
    .onFill = 0xFFFFFF,
    .accentSoft = 0x2C3B5E,
    .success = 0x6CCB98,
    .successSoft = 0x203F31,
    .warning = 0xEDB45C,
    .warningSoft = 0x473619,
    .danger = 0xF28B86,
    .dangerSoft = 0x4B2729,
    .dangerFill = 0xC44444,
    .tip = 0x454D5E,
};

bool dark = false;
Scheme scheme = Scheme::Desktop;

QPalette PaletteOf(const TColors &c) {
  QPalette palette;
  // Active and Inactive get the same colour, so a window that loses the focus doesn't change its
  // look.
  const auto set = [&](QPalette::ColorRole role, const QColor &normal, const QColor &disabled) {
    palette.setColor(QPalette::Active, role, normal);
    palette.setColor(QPalette::Inactive, role, normal);
    palette.setColor(QPalette::Disabled, role, disabled);
  };
  set(QPalette::Window, c.window, c.window);
  set(QPalette::WindowText, c.text, c.disabledText);
  set(QPalette::Base, c.surface, c.window);
  set(QPalette::AlternateBase, c.window, c.window);
  set(QPalette::Text, c.text, c.disabledText);
  set(QPalette::PlaceholderText, c.mutedText, c.disabledText);
  set(QPalette::Button, c.surface, c.window);
  set(QPalette::ButtonText, c.text, c.disabledText);
  set(QPalette::BrightText, c.danger, c.disabledText);
  set(QPalette::Highlight, c.fill, c.control);
  set(QPalette::HighlightedText, c.onFill, c.onFill);
  set(QPalette::Link, c.accent, c.disabledText);
  set(QPalette::LinkVisited, c.accent, c.disabledText);
  set(QPalette::ToolTipBase, c.tip, c.tip);
  set(QPalette::ToolTipText, Qt::white, Qt::white);
  set(QPalette::Light, c.surface, c.surface);
  set(QPalette::Midlight, c.panel, c.panel);
  set(QPalette::Mid, c.border, c.border);
  set(QPalette::Dark, c.control, c.control);
  set(QPalette::Shadow, c.control, c.control);
  return palette;
}

const char *const PortalService = "org.freedesktop.portal.Desktop";
const char *const PortalPath = "/org/freedesktop/portal/desktop";
const char *const PortalSettings = "org.freedesktop.portal.Settings";
const char *const Appearance = "org.freedesktop.appearance";

/// A desktop without the portal, or without a preference, tells by the palette that it gave the application.
bool IsPaletteDark() {
  // Worked out once, at the first call, which the constructor of TDesktopScheme makes. Lightness
  // runs from 0 to 255: a window of 0xF7F7F9 has 248 and counts as light, one of 0x1C1F26 has 33
  // and counts as dark.
  static const bool isDark = QApplication::palette().color(QPalette::Window).lightness() < 128; // before it is ours
  return isDark;
}

/// The desktop's preference comes in one variant or in one within another: 1 is dark, 2 light, 0 none.
bool SaysDark(QVariant value) {
  while (value.canConvert<QDBusVariant>()) value = value.value<QDBusVariant>().variant();
  // What is no number becomes 0 and so, like an unknown value such as 3, leaves the decision to
  // the palette.
  const uint preference = value.toUInt();
  return preference == 1 || (preference != 2 && IsPaletteDark());
}

/// In lists what is chosen has a soft ground, so that pictures and coloured texts stay readable on it.
QPalette ListPaletteOf(const TColors &c) {
  auto palette = PaletteOf(c);
  palette.setColor(QPalette::Highlight, c.accentSoft);
  palette.setColor(QPalette::HighlightedText, c.text);
  palette.setColor(QPalette::Disabled, QPalette::Highlight, c.panel);
  palette.setColor(QPalette::Disabled, QPalette::HighlightedText, c.disabledText);
  return palette;
}

void Apply(bool toDark) {
  // Set before the palettes are built, because Colors() chooses its table by it.
  dark = toDark;
  // The palette for all classes comes first: setting it throws away those set for single classes,
  // so the lists and the calendar must follow, at each change again.
  QApplication::setPalette(PaletteOf(Colors()));
  for (const auto list : {"QAbstractItemView", "QCalToolButton"})
    QApplication::setPalette(ListPaletteOf(Colors()), list);
  auto calendar = ListPaletteOf(Colors());
  calendar.setColor(QPalette::Base, Colors().window); // which days outside the range have in any case
  QApplication::setPalette(calendar, "QCalendarView");
  // Tool tips keep a palette apart from the application's.
  QToolTip::setPalette(PaletteOf(Colors()));
}

/// Hears the desktop change between light and dark.
class TDesktopScheme : public QObject {
  Q_OBJECT
public:
  explicit TDesktopScheme(QObject *parent) : QObject(parent) {
    // Stands until the portal answers, and for good if there is no bus or no answer.
    desktopDark_ = IsPaletteDark();
    auto bus = QDBusConnection::sessionBus();
    if (!bus.isConnected()) return;
    // Connected before the value is read, so that a change in between is not lost.
    bus.connect(PortalService, PortalPath, PortalSettings, "SettingChanged", this, SLOT(Changed(QDBusMessage)));
    auto read = QDBusMessage::createMethodCall(PortalService, PortalPath, PortalSettings, "Read");
    read << QString(Appearance) << QString("color-scheme");
    // The start of the program waits for this answer, at most 300 ms.
    const auto answer = bus.call(read, QDBus::Block, 300);
    if (answer.type() == QDBusMessage::ReplyMessage && !answer.arguments().isEmpty())
      desktopDark_ = SaysDark(answer.arguments().first());
  }
  bool IsDark() const { return desktopDark_; }

private slots:
  /// Group, key and value of any setting of the desktop.
  void Changed(const QDBusMessage &change) {
    const auto setting = change.arguments();
    if (setting.size() != 3 || setting[0] != Appearance || setting[1] != "color-scheme") return;
    // Kept even while the person has fixed light or dark, so that going back to Scheme::Desktop
    // finds the present value.
    desktopDark_ = SaysDark(setting[2]);
    if (scheme == Scheme::Desktop) Apply(desktopDark_);
  }

private:
  bool desktopDark_;
};

// Null until StartLook; the application object owns it as its parent.
TDesktopScheme *desktopScheme = nullptr;

QString FaceName() {
  // Looked up once: Inter if it is installed, else the family of the desktop's general font.
  static const QString name =
      QFontDatabase::hasFamily("Inter") ? "Inter" : QFontDatabase::systemFont(QFontDatabase::GeneralFont).family();
  return name;
}

} // namespace

const TColors &Colors() { return dark ? DarkColors : LightColors; }

bool IsDark() { return dark; }

QFont Face(Type type) {
  QFont face(FaceName());
  switch (type) {
  case Type::Small: face.setPointSizeF(9); break;
  case Type::Body: face.setPointSizeF(10); break;
  case Type::Strong: face.setPointSizeF(10), face.setWeight(QFont::DemiBold); break;
  case Type::Title: face.setPointSizeF(12.5), face.setWeight(QFont::DemiBold); break;
  case Type::Heading: face.setPointSizeF(17), face.setWeight(QFont::DemiBold); break;
  }
  return face;
}

void SetScheme(Scheme wanted) {
  scheme = wanted;
  // Without a desktopScheme, Scheme::Desktop means light.
  Apply(wanted == Scheme::Desktop ? desktopScheme && desktopScheme->IsDark() : wanted == Scheme::Dark);
}

// The macro declares a function, which must not land in a namespace.
static void LoadIcons() { Q_INIT_RESOURCE(icons); }

void StartLook() {
  LoadIcons();
  // Comes before the style and the palette are set, while the palette is still the desktop's own.
  desktopScheme = new TDesktopScheme(qApp);
  // The application owns the style from here on, and deletes it.
  QApplication::setStyle(new TLookStyle);
  QApplication::setFont(Face(Type::Body));
  // `scheme` is handed back to itself so that its palettes get applied.
  SetScheme(scheme);
  StartToolkitTexts();
  WatchPasting();
  DropSecondPresses();
}

#include "Look.moc"
