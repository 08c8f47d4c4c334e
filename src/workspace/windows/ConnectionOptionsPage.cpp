#include "workspace/windows/ConnectionOptionsPage.h"
#include "shared/Loc.h"
#include "shared/OptionsFile.h"
#include "shared/ServiceSecret.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "workspace/Workspace.h"
#include <QCheckBox>
#include <QClipboard>
#include <QFormLayout>
#include <QGuiApplication>
#include <QLabel>
#include <QLineEdit>
#include <QSpinBox>
#include <QToolButton>

namespace {

QLabel *Named(const char *name, QWidget *buddy = nullptr) {
  const auto label = new QLabel;
  label->setObjectName(name);
  label->setBuddy(buddy);
  label->setWordWrap(!buddy);
  return label;
}

QLineEdit *Field(const char *name, const std::string &text, bool secret) {
  const auto edit = new QLineEdit(QString::fromStdString(text));
  edit->setObjectName(name);
  if (secret) edit->setEchoMode(QLineEdit::Password);
  return edit;
}

} // namespace

TConnectionOptionsPage::TConnectionOptionsPage(TWorkspace &workspace)
    : workspace_(workspace), key_(workspace.Tracking.Secret()),
      proxy_(TProxyAuthenticate::InitProxyAuthenticate(workspace.Folders.ApplicationData())) {
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(2, 2, 2, 2);
  column->setSpacing(Space::Near);
  AddServiceKey(*column);
  column->addSpacing(Space::Group);
  AddProxy(*column);
  column->addSpacing(Space::Group);
  AddTimeOut(*column);
  column->addStretch();
  (new TFormTexts(this, "ConnectionOptionsPage"))->Fill();
}

void TConnectionOptionsPage::AddServiceKey(QVBoxLayout &column) {
  serviceKey_ = Field("ServiceKey", key_, true);
  const auto copy = new QToolButton;
  copy->setObjectName("CopyServiceKey");
  copy->setIcon(Icon("copy"));
  connect(copy, &QToolButton::clicked, this,
          [this] { QGuiApplication::clipboard()->setText(QString::fromStdString(KeyInField())); });
  const auto row = new QHBoxLayout;
  row->setSpacing(Space::Tight);
  row->addWidget(serviceKey_);
  row->addWidget(copy);
  column.addWidget(Named("ServiceKeyLabel", serviceKey_));
  column.addLayout(row);
  column.addWidget(Named("ServiceKeyHint"));
}

void TConnectionOptionsPage::AddProxy(QVBoxLayout &column) {
  const TSystemProxy system = GetDefaultProxyServer();
  const bool script = system.Kind & (TSystemProxy::Script | TSystemProxy::FoundScript);
  const auto label =
      new QLabel(QString::fromStdString(script                 ? Loc("qsProxyByScript")
                                        : system.Proxy.empty() ? Loc("qsProxyNone")
                                                               : LocFormat("qsProxyOfSystem", system.Proxy)));
  label->setWordWrap(true);
  proxyActive_ = new QCheckBox;
  proxyActive_->setObjectName("ProxyActive");
  proxyActive_->setChecked(proxy_.Active);
  proxyLogin_ = Field("ProxyLogin", proxy_.Login, false);
  proxyPassword_ = Field("ProxyPassword", proxy_.Password, true);
  for (QLineEdit *const edit : {proxyLogin_, proxyPassword_}) {
    edit->setEnabled(proxy_.Active);
    connect(proxyActive_, &QCheckBox::toggled, edit, &QWidget::setEnabled);
  }
  const auto login = new QFormLayout;
  login->addRow(Named("ProxyLoginLabel", proxyLogin_), proxyLogin_);
  login->addRow(Named("ProxyPasswordLabel", proxyPassword_), proxyPassword_);
  column.addWidget(label);
  column.addWidget(proxyActive_);
  column.addLayout(login);
}

void TConnectionOptionsPage::AddTimeOut(QVBoxLayout &column) {
  timeOut_ = new QSpinBox;
  timeOut_->setObjectName("TimeOut");
  timeOut_->setRange(5, 600);
  timeOut_->setValue(workspace_.Options.TimeOut_Com / 1000);
  const auto row = new QHBoxLayout;
  row->addWidget(Named("TimeOutLabel", timeOut_));
  row->addWidget(timeOut_);
  row->addStretch();
  column.addLayout(row);
}

std::string TConnectionOptionsPage::KeyInField() const { return serviceKey_->text().trimmed().toStdString(); }

bool TConnectionOptionsPage::Check() {
  if (KeyInField() == key_ || IsServiceSecret(KeyInField())) return true;
  ErrorMessage(Loc("qsServiceKeyWrong"));
  serviceKey_->setFocus();
  serviceKey_->selectAll();
  return false;
}

void TConnectionOptionsPage::Apply() {
  const std::string &data = workspace_.Folders.ApplicationData();
  if (KeyInField() != key_) SetServiceSecret(ServiceSecretFolder(data), KeyInField());
  const TProxyAuthenticate proxy{.Active = proxyActive_->isChecked(),
                                 .Login = proxyLogin_->text().toStdString(),
                                 .Password = proxyPassword_->text().toStdString()};
  if (proxy.Active != proxy_.Active || proxy.Login != proxy_.Login || proxy.Password != proxy_.Password)
    proxy.MemProxyAuthenticate(data);
  if (timeOut_->value() != workspace_.Options.TimeOut_Com / 1000)
    TOptionsFile(data).Change(
        [this](TIni &options) { options.WriteInteger("HOT", "TimeOut_Com", timeOut_->value() * 1000); });
}
