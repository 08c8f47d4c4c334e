/*
 * Edits the service key, the address for links, the proxy login and the time-out. The constructor
 * remembers the key and the login as they were, Check refuses entries that can't be used and moves
 * the focus to the field at fault, and Apply compares with the remembered or current values so
 * that only what differs is stored or sent. Apply tests nothing itself, so Check has to come
 * first.
 */
#include "workspace/windows/ConnectionOptionsPage.h"
#include "online/LocalServers.h"
#include "online/TrackingActions.h"
#include "shared/Loc.h"
#include "shared/ServiceSecret.h"
#include "shared/Services.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/NumberEdit.h"
#include "workspace/Workspace.h"
#include <QCheckBox>
#include <QClipboard>
#include <QFormLayout>
#include <QGuiApplication>
#include <QLabel>
#include <QLineEdit>
#include <QToolButton>

namespace {

constexpr int LongestTimeOut = 600; // seconds

// The object name is how the label can be found for its text; the buddy lets the label's shortcut
// lead to the field. Hint passes null, as it belongs to no field.
QLabel *LabelFor(const char *name, QWidget *field) {
  const auto label = new QLabel;
  label->setObjectName(name);
  label->setBuddy(field);
  return label;
}

QLabel *Hint(const char *name) {
  const auto hint = LabelFor(name, nullptr);
  hint->setWordWrap(true);
  hint->setForegroundRole(QPalette::PlaceholderText);
  return hint;
}

/// Each program makes a key of its own. As long as a service on another machine hasn't accepted it, it isn't that service's, unless
/// a person has entered it.
std::string KeyOfService(const TWorkspace &workspace) {
  // One of three is enough: an account type other than 0, a service on this very machine, or a key
  // that was given. Otherwise the page begins with an empty key, and leaving it empty counts as no
  // change.
  const bool isKnown = workspace.Account.AccountType != 0 || IsLoopback(LocUrl("~qvservice")) ||
                       IsServiceSecretGiven(ServiceSecretFolder(workspace.Folders.ApplicationData()));
  return isKnown ? workspace.Tracking.Secret() : "";
}

} // namespace

// Members are initialized in the order of their declaration, so key_ and stored_ have to stay
// declared before the fields that are filled from them.
TConnectionOptionsPage::TConnectionOptionsPage(TWorkspace &workspace)
    : workspace_(workspace), key_(KeyOfService(workspace)),
      stored_(TProxyAuthenticate::InitProxyAuthenticate(workspace.Folders.ApplicationData())), proxy_(new QLabel),
      active_(new QCheckBox), serviceKey_(new QLineEdit(QString::fromStdString(key_))),
      linksAddress_(new QLineEdit(QString::fromStdString(workspace.Tracking.LinksAddress()))),
      login_(new QLineEdit(QString::fromStdString(stored_.Login))),
      password_(new QLineEdit(QString::fromStdString(stored_.Password))), timeOut_(new TNumberEdit),
      texts_(new TFormTexts(this, "ConnectionOptionsPage")) {
  proxy_->setWordWrap(true);
  proxy_->setTextFormat(Qt::PlainText);
  active_->setObjectName("ProxyActive");
  login_->setObjectName("ProxyLogin");
  password_->setObjectName("ProxyPassword");
  password_->setEchoMode(QLineEdit::Password);
  timeOut_->setObjectName("TimeOut");
  timeOut_->setRange(1, LongestTimeOut);
  // The option is in milliseconds, the field in whole seconds: 30500 is shown as 30.
  timeOut_->setValue(workspace.Options.TimeOut_Com / 1000);

  const auto fields = new QFormLayout(this);
  fields->setContentsMargins(2, 2, 2, 2);
  fields->setVerticalSpacing(Space::Near);
  AddServiceKey(*fields);
  AddLinksAddress(*fields);
  fields->addItem(new QSpacerItem(0, Space::Tight));
  fields->addRow(proxy_);
  fields->addRow(active_);
  fields->addRow(LabelFor("ProxyLoginLabel", login_), login_);
  fields->addRow(LabelFor("ProxyPasswordLabel", password_), password_);
  fields->addItem(new QSpacerItem(0, Space::Tight));
  const auto wait = new QHBoxLayout; // its long name would take the room of the fields above
  wait->addWidget(LabelFor("TimeOutLabel", timeOut_));
  wait->addWidget(timeOut_);
  wait->addStretch();
  fields->addRow(wait);
  const auto enable = [this](bool on) {
    login_->setEnabled(on);
    password_->setEnabled(on);
  };
  connect(active_, &QCheckBox::toggled, this, enable);
  active_->setChecked(stored_.Active);
  // A new check box is off, so setting it to off emits no toggled signal. Without this call the
  // login fields would then stay enabled.
  enable(stored_.Active);
  // The proxy's text is put together in code, so it has to be built anew in the new language.
  texts_->OnLanguageChange = [this] { ShowSystemProxy(); };
  texts_->Fill();
  ShowSystemProxy();
}

void TConnectionOptionsPage::AddServiceKey(QFormLayout &fields) {
  serviceKey_->setObjectName("ServiceKey");
  serviceKey_->setEchoMode(QLineEdit::Password);
  const auto copy = new QToolButton;
  copy->setObjectName("CopyServiceKey");
  copy->setIcon(Icon("copy"));
  // A line edit in password mode doesn't let its text be copied, hence the button. It copies what
  // is in the field now, trimmed, even if it isn't applied yet.
  connect(copy, &QToolButton::clicked, this,
          [this] { QGuiApplication::clipboard()->setText(QString::fromStdString(KeyInField())); });
  const auto row = new QHBoxLayout;
  row->setSpacing(Space::Tight);
  row->addWidget(serviceKey_);
  row->addWidget(copy);
  fields.addRow(LabelFor("ServiceKeyLabel", serviceKey_));
  fields.addRow(row);
  fields.addRow(Hint("ServiceKeyHint"));
}

/// Known only once the service has answered.
void TConnectionOptionsPage::AddLinksAddress(QFormLayout &fields) {
  linksAddress_->setObjectName("LinksAddress");
  // Without an address there is nothing to change yet. Check and Apply go by this state, and skip
  // the field while it is disabled.
  linksAddress_->setEnabled(!linksAddress_->text().isEmpty());
  linksAddress_->selectAll();
  if (linksAddress_->isEnabled()) setFocusProxy(linksAddress_);
  fields.addRow(LabelFor("LinksAddressLabel", linksAddress_));
  fields.addRow(linksAddress_);
  fields.addRow(Hint("LinksAddressHint"));
}

void TConnectionOptionsPage::BeginWithKey() {
  isAskedAgain_ = true;
  // Takes the focus over from the links address, which may have got it in the constructor.
  setFocusProxy(serviceKey_);
  serviceKey_->selectAll();
}

std::string TConnectionOptionsPage::KeyInField() const { return serviceKey_->text().trimmed().toStdString(); }

void TConnectionOptionsPage::ShowSystemProxy() {
  const TSystemProxy proxy = GetDefaultProxyServer();
  // The order decides when several flags are set: a proxy goes before a script, and a script with
  // a known address before one that was found. A proxy "host" with port 8080 is shown as
  // "host:8080".
  const std::string text = proxy.Kind & TSystemProxy::ThroughProxy
                               ? LocFormat("qsProxyOfSystem", proxy.Proxy + ":" + std::to_string(proxy.Port))
                           : proxy.Kind & TSystemProxy::Script      ? LocFormat("qsProxyByScript", proxy.ScriptUrl)
                           : proxy.Kind & TSystemProxy::FoundScript ? Loc("qsProxyFound")
                                                                    : Loc("qsProxyNone");
  proxy_->setText(QString::fromStdString(text));
}

bool TConnectionOptionsPage::Check() {
  // The key that was there at the start passes untested, even an empty one, so that other options
  // can be changed without entering a key. An emptied field that held a key is tested like any new
  // entry.
  if (KeyInField() != key_ && !IsServiceSecret(KeyInField())) {
    workspace_.Ask.Tell(Loc("qsServiceKeyWrong"), Picture::Stopped);
    serviceKey_->setFocus();
    return false;
  }
  const std::string address = linksAddress_->text().trimmed().toStdString();
  // Blanks at the ends are already trimmed, so this finds only those inside. An empty address
  // passes.
  if (linksAddress_->isEnabled() && address.find_first_of(" \t") != address.npos) { // the service judges the rest
    workspace_.Ask.Tell(Loc("qsLinksAddressWrong"), Picture::Error);
    linksAddress_->setFocus();
    return false;
  }
  // A login is needed only while the proxy login is switched on; a missing password is let
  // through.
  if (!active_->isChecked() || !login_->text().trimmed().isEmpty()) return true;
  workspace_.Ask.Tell(Loc("qsProxyLoginMissing"), Picture::Stopped);
  login_->setFocus();
  return false;
}

void TConnectionOptionsPage::Apply() {
  const std::string data = workspace_.Folders.ApplicationData();
  if (KeyInField() != key_) {
    SetServiceSecret(ServiceSecretFolder(data), KeyInField());
    // The answer may come after the page is gone, so the callback holds the workspace's Ask and a
    // copy of the flag, and not the page. The flag keeps a refusal quiet here when whoever opened
    // the page asks the service again.
    workspace_.Tracking.AskForAccount([&ask = workspace_.Ask, isTold = isAskedAgain_](const TTrackingAnswer &answer) {
      if (!isTold && IsKeyRefused(answer.LastStatus)) ask.Tell(Loc("qsServiceKeyRefused"), Picture::Error);
    });
  }
  if (const std::string address = linksAddress_->text().trimmed().toStdString();
      linksAddress_->isEnabled() && address != workspace_.Tracking.LinksAddress())
    workspace_.Tracking.ChangeLinksAddress(address);
  // The login is trimmed but the password isn't, since blanks can belong to a password.
  const TProxyAuthenticate chosen{active_->isChecked(), login_->text().trimmed().toStdString(),
                                  password_->text().toStdString()};
  const bool isSame =
      chosen.Active == stored_.Active && chosen.Login == stored_.Login && chosen.Password == stored_.Password;
  if (!isSame) chosen.MemProxyAuthenticate(data);
  const int timeOut = timeOut_->value() * 1000;
  // Compared in seconds, so that a stored 30500 shown as 30 isn't cut to 30000 when nobody touched
  // the field. This return skips whatever is added below it.
  if (timeOut / 1000 == workspace_.Options.TimeOut_Com / 1000) return;
  workspace_.Options.Change(data, [timeOut](TOptions &options) { options.TimeOut_Com = timeOut; });
}
