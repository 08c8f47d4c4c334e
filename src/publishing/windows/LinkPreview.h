// Where a link leads, as a small browser with its address bar.
#pragma once
#include <QWidget>
#include <functional>
#include <optional>
#include <string>
#include <utility>

class QLabel;
class QLineEdit;
class QStackedWidget;
class QToolButton;
class TIE4WebBrowser;

class TLinkPreview : public QWidget {
  Q_OBJECT
public:
  TLinkPreview();
  /// Empty when there is nothing that can be shown. It may take a click on the button beside the address.
  void Show(const std::string &address);

  /// Whether an address may be fetched at all, also one that a page leads to or shows. `asked`: what the person wanted to
  /// see, empty while he has only looked at the list.
  std::function<bool(const std::string &address, const std::string &asked)> MayShow;
  /// See TIE4WebBrowser.
  std::function<std::optional<std::pair<std::string, std::string>>()> OnProxyCredentials;

signals:
  /// The address under the mouse.
  void StatusChanged(const QString &text);

private:
  QToolButton *Add(const char *name, const char *icon, std::function<void()> run);
  void MakeBrowser();
  void Navigate(const std::string &address);
  void Go();
  bool MayFetch(const std::string &address) const;
  void Update();

  std::string asked_;
  TIE4WebBrowser *browser_ = nullptr; // made when it is needed: each one costs a process
  QStackedWidget *pages_;
  QLabel *nothing_;
  QLineEdit *address_;
  QToolButton *back_, *forward_, *reload_, *stop_, *go_;
};
