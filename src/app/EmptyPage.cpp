/*
 * Builds a page from a list of tabs, each with the same content: a muted picture above a line of
 * text. The constructor adds all tabs first and calls TradControls when they exist.
 */
#include "app/EmptyPage.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QLabel>
#include <QPainter>
#include <QVBoxLayout>

namespace {

/// The picture takes its colours when it is painted, so that it follows light and dark.
class TEmptyPicture : public QWidget {
public:
  // Keeps the icon rather than a finished pixmap, because a pixmap would hold the colours of the
  // moment it was made.
  explicit TEmptyPicture(const char *icon) : icon_(Icon(icon, Tone::Muted)) { setFixedSize(56, 56); }

protected:
  void paintEvent(QPaintEvent *) override {
    QPainter painter(this);
    painter.setOpacity(0.6);
    icon_.paint(&painter, rect());
  }

private:
  QIcon icon_;
};

QWidget *EmptyTabContent(const char *icon) {
  const auto content = new QWidget;
  const auto text = new QLabel;
  text->setObjectName("EmptyLabel");
  text->setForegroundRole(QPalette::PlaceholderText);
  const auto column = new QVBoxLayout(content);
  column->setSpacing(Space::Row);
  // Two parts of the free height go above and three below, so of 500 spare pixels 200 are above
  // and the content sits a little over the middle.
  column->addStretch(2);
  column->addWidget(new TEmptyPicture(icon), 0, Qt::AlignHCenter);
  column->addWidget(text, 0, Qt::AlignHCenter);
  column->addStretch(3);
  (new TFormTexts(content, "EmptyPage"))->Fill();
  return content;
}

} // namespace

TEmptyPage::TEmptyPage(const char *form, TWorkspace &workspace, const std::vector<TEmptyTab> &tabs)
    : TMainPage(form, workspace) {
  for (const auto &tab : tabs) AddTab(EmptyTabContent(tab.icon), tab.name);
  TradControls();
}
