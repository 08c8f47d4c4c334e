// The links tab of the message page: the links with their marks, the check of where they lead, and a look at the chosen
// one as the chosen recipient would see it.
#pragma once
#include "publishing/MessageLinks.h"
#include <QTimer>
#include <QWidget>

class QToolButton;
class TLinkPreview;
class TLinksGrid;
class TWorkspace;

class TLinksView : public QWidget {
  Q_OBJECT
public:
  explicit TLinksView(TWorkspace &workspace);
  TMessageLinks &Links() { return links_; }

signals:
  void StatusChanged(const QString &text);

protected:
  void showEvent(QShowEvent *event) override;

private:
  QWidget *MakeToolBar();
  /// Of the chosen link.
  size_t Index() const;
  void UnsubscribeClicked();
  void Update();
  void ShowPreview();

  TWorkspace &workspace_;
  TMessageLinks links_;
  TLinksGrid *grid_;
  TLinkPreview *preview_;
  QToolButton *check_, *stop_, *tracked_, *unsubscribe_;
  QTimer previewSoon_; // who runs through the list with the keys visits no site on the way
  std::string shown_;
};
