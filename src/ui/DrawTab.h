// A tab control whose pages have names and come and go with the state of the program. A page's tab text is the
// language row "<page>.Tab".
#pragma once
#include <QTabWidget>
#include <functional>
#include <string>

class TDrawTab : public QTabWidget {
  Q_OBJECT
public:
  explicit TDrawTab(QWidget *parent = nullptr);
  /// `icon` is a picture of the program's family.
  void AddPage(QWidget *page, const std::string &name, const std::string &icon = "");

  std::string ActivePage() const;
  bool ActivePageIs(const std::string &name) const { return ActivePage() == name; }
  /// Does nothing for a page that is hidden or unknown.
  void SetActivePage(const std::string &name);

  /// Whether a page has a tab at the moment; asked by ReCreateTabs.
  std::function<bool(const std::string &name)> OnIsTabVisible;
  /// Shows and hides tabs by the answers; when the active page goes, the first one left becomes active.
  void ReCreateTabs();

protected:
  bool eventFilter(QObject *watched, QEvent *event) override;

signals:
  void PageChanged(const QString &name);
};
