/*
 * Shows a web address in an embedded browser that is made at first need, or a notice in its place.
 * Show takes an address from outside and Go the one in the address bar; both set asked_ first and
 * then call Navigate, because MayFetch reads it. The same MayFetch decides on the first address,
 * on where a page navigates and on what the profile requests. Update derives the state of the
 * buttons from the page in front and the browser.
 */
#include "publishing/windows/LinkPreview.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include "ui/Windows.h"
#include "ui/web/IE4WebBrowser.h"
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QStackedWidget>
#include <QToolButton>
#include <QWebEngineHistory>
#include <QWebEngineProfile>

namespace {

/// A site can't use this browser to reach what itself may not. And a look changes nothing there: pages that unsubscribe whoever
/// comes by his own link do so with a form that they send themselves.
class TOutsideFilter : public TRequestFilter {
public:
  TOutsideFilter(std::function<bool(const std::string &)> mayFetch, QObject *parent)
      : TRequestFilter(PageKind::Web, parent), mayFetch_(std::move(mayFetch)) {}
  // The base filter has its say first, and this one only adds blocks. A POST is stopped even when
  // its address may be fetched.
  void interceptRequest(QWebEngineUrlRequestInfo &info) override {
    TRequestFilter::interceptRequest(info);
    if (info.requestMethod() != "GET" || !mayFetch_(info.requestUrl().toString().toStdString())) info.block(true);
  }

private:
  std::function<bool(const std::string &)> mayFetch_;
};

} // namespace

TLinkPreview::TLinkPreview()
    : pages_(new QStackedWidget), nothing_(Named<QLabel>("PreviewFiltered")),
      address_(Named<QLineEdit>("TBXUrlPreview")) {
  setObjectName("LinkPreview");
  const auto bar = new QFrame;
  const auto row = new QHBoxLayout(bar);
  row->setContentsMargins(Space::Row, Space::Tight, Space::Row, Space::Tight);
  row->setSpacing(Space::Tight);
  // browser_ is still null here. These four can't be clicked before it is made, because Update
  // keeps them disabled or hidden until the browser is in front.
  back_ = Add("TBXPrevPreview", "caret-left", [this] { browser_->back(); });
  forward_ = Add("TBXNextPreview", "caret-right", [this] { browser_->forward(); });
  reload_ = Add("TBXReloadPreview", "arrow-clockwise", [this] { browser_->reload(); });
  stop_ = Add("TBXStopPreview", "x", [this] { browser_->stop(); });
  go_ = Add("TBXGoPreview", "arrow-right", [this] { Go(); });
  for (QWidget *widget : std::initializer_list<QWidget *>{back_, forward_, reload_, stop_}) row->addWidget(widget);
  row->addWidget(address_, 1);
  row->addWidget(go_);

  nothing_->setAlignment(Qt::AlignCenter);
  nothing_->setWordWrap(true);
  nothing_->setForegroundRole(QPalette::PlaceholderText);
  pages_->addWidget(nothing_);
  FillColumn(*this, {bar, pages_});

  connect(address_, &QLineEdit::textChanged, this, &TLinkPreview::Update);
  // Clicking a disabled button does nothing, so Enter in an empty address bar has no effect.
  connect(address_, &QLineEdit::returnPressed, go_, &QToolButton::click);
  Update();
}

QToolButton *TLinkPreview::Add(const char *name, const char *icon, std::function<void()> run) {
  const auto button = Named<QToolButton>(name);
  button->setIcon(Icon(icon));
  button->setAutoRaise(true);
  connect(button, &QToolButton::clicked, this, [run = std::move(run)] { run(); });
  return button;
}

void TLinkPreview::MakeBrowser() {
  const auto profile = NewProfile();
  // The interceptor belongs to the profile, not to this widget. Should it be asked after the
  // widget is gone, the pointer is null and the request is refused.
  profile->setUrlRequestInterceptor(new TOutsideFilter(
      [alive = QPointer(this)](const std::string &address) { return alive && alive->MayFetch(address); }, profile));
  browser_ = Named<TIE4WebBrowser>("PreviewLinkwb", PageKind::Web, nullptr, profile);
  pages_->addWidget(browser_);
  // Handed over once, when the browser is made, so the owner has to set it before the first
  // address is shown. MayShow, in contrast, is looked up at each request.
  browser_->OnProxyCredentials = OnProxyCredentials;
  browser_->OnBeforeNavigate2([this](const std::string &address) { return MayFetch(address); });
  browser_->OnNewWindow2([](const std::string &) {}); // a site opens no windows here
  browser_->OnContextMenu = [](const QPoint &) -> QMenu * { return nullptr; };
  connect(browser_, &TIE4WebBrowser::OnNavigateComplete2, this, [this](const QString &address) {
    // The blank page stands for a refused or empty address, and the bar keeps what it had.
    if (address != "about:blank") address_->setText(address);
    address_->setCursorPosition(0);
  });
  connect(browser_, &QWebEngineView::loadStarted, this, &TLinkPreview::Update);
  connect(browser_, &TIE4WebBrowser::OnDocumentComplete, this, &TLinkPreview::Update);
  connect(browser_->page(), &QWebEnginePage::linkHovered, this, &TLinkPreview::StatusChanged);
}

void TLinkPreview::Show(const std::string &address) {
  address_->setText(QString::fromStdString(address));
  address_->setCursorPosition(0);
  // Empty means that the person has only looked; an address typed earlier must not widen what this
  // one may fetch.
  asked_.clear();
  Navigate(address);
}

void TLinkPreview::Go() {
  const std::string typed = address_->text().trimmed().toStdString();
  asked_ = typed.empty() || typed.find("://") != std::string::npos ? typed : "http://" + typed;
  Navigate(asked_);
}

// Without MayShow everything passes. The three schemes named here don't go to a server themselves,
// so they pass without asking.
bool TLinkPreview::MayFetch(const std::string &address) const {
  const QString scheme = QUrl(QString::fromStdString(address)).scheme();
  return !MayShow || scheme == "about" || scheme == "data" || scheme == "blob" || MayShow(address, asked_);
}

void TLinkPreview::Navigate(const std::string &address) {
  const bool isShown = !address.empty() && MayFetch(address);
  // Takes effect on the old page at once, while the new one may take a while to arrive.
  if (browser_) browser_->page()->runJavaScript("document.documentElement.remove()"); // it is another link's
  if (isShown && !browser_) MakeBrowser();
  if (browser_ && browser_->Busy()) browser_->stop();
  if (isShown) browser_->Navigate2(address);
  else if (browser_) browser_->Navigate2("about:blank");
  // Asks again as if the person had typed this very address. If that would be allowed, the notice
  // says so, and a click on the button beside the bar, which sets asked_, can show it. MayShow
  // can't be empty here, since without it MayFetch would have agreed.
  const bool waits = !isShown && !address.empty() && MayShow(address, address);
  nothing_->setText(QString::fromStdString(Loc(waits ? "qsPreviewOfOwnNetwork" : "qsNoPreview")));
  pages_->setCurrentWidget(isShown ? static_cast<QWidget *>(browser_) : nothing_);
  Update();
}

void TLinkPreview::Update() {
  address_->setAccessibleName(QString::fromStdString(Loc("qsAddress")));
  // The order of the conditions keeps Busy() and history() from being called on a null browser_.
  const bool isShown = browser_ && pages_->currentWidget() == browser_, isBusy = isShown && browser_->Busy();
  back_->setEnabled(isShown && browser_->history()->canGoBack());
  forward_->setEnabled(isShown && browser_->history()->canGoForward());
  reload_->setEnabled(isShown);
  // Reload and stop take turns in the bar: just one of them is visible.
  reload_->setVisible(!isBusy);
  stop_->setVisible(isBusy);
  go_->setEnabled(!address_->text().trimmed().isEmpty());
}
