/*
 * Shows the hits of one person on one link in a modal dialog. The constructor cuts the text of the
 * history into lines and fields, puts the icon, the person, the address and the count on top, and
 * gives the fields to MakeList for the table below. The table asks for its cells through a
 * callback that holds its own copy of the fields.
 */
#include "reports/windows/HitDetailForm.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "shared/Strings.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include "ui/RichText.h"
#include "ui/grids/CustomGrille.h"
#include <QLabel>
#include <QPainter>
#include <QPushButton>
#include <QVBoxLayout>

namespace {

constexpr int TextWidth = 380, ListHeight = 260, PlaceColumn = 2;

/// One line, cut where there is no room; the hint has the whole text then.
class TCutLabel : public QLabel {
public:
  TCutLabel(const std::string &text, Type type) : QLabel(QString::fromStdString(text)) {
    // Addresses are shown as they are; QLabel might otherwise take some of the text for markup.
    setTextFormat(Qt::PlainText);
    setFont(Face(type));
    setMinimumWidth(TextWidth);
    // With an ignored width the length of the text doesn't stretch the dialog; the minimum width
    // alone holds the label open.
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
  }

protected:
  void resizeEvent(QResizeEvent *event) override {
    QLabel::resizeEvent(event);
    // Whether the text fits changes with the width, so this is decided again at each resize; an
    // empty hint takes the former one away.
    setToolTip(fontMetrics().horizontalAdvance(text()) > width() ? PlainTip(text()) : QString());
  }
  // Replaces the drawing of QLabel, which would clip a long text without showing that something is
  // missing.
  void paintEvent(QPaintEvent *) override {
    QPainter painter(this);
    painter.setPen(palette().color(foregroundRole()));
    painter.drawText(rect(), Qt::AlignLeft | Qt::AlignVCenter | Qt::TextSingleLine,
                     fontMetrics().elidedText(text(), Qt::ElideRight, width()));
  }
};

TCustomGrille *MakeList(const std::vector<std::vector<std::string>> &hits) {
  const auto list = Named<TCustomGrille>("HitsDateTimeList");
  list->SetOptions(goIndex | goColSize);
  // Captured by value because the list lives on after MakeList has returned, and the caller's
  // vector is a local of the constructor.
  list->OnGetStringCell = [hits](const TCol &col, int row) {
    const std::vector<std::string> &hit = hits[static_cast<size_t>(row)];
    const auto field = static_cast<size_t>(col.Tag);
    // A line with fewer fields than there are columns shows an empty cell.
    return field < hit.size() ? hit[field] : "";
  };
  // The first hit decides for the whole list: with three fields the column of places is added,
  // with two it is left out, as it is when there are no hits.
  const bool hasPlaces = !hits.empty() && hits[0].size() > PlaceColumn;
  const std::string captions[] = {Loc("qsDate"), Loc("qsHitTime"), Loc("qsGeoLocalisation")};
  for (int column = 0; column < (hasPlaces ? 3 : 2); ++column) {
    TCol &col = list->AddCol(captions[column]);
    // The tag is the index of the field in a hit, which is how the callback finds its text.
    col.Tag = column;
    col.ReadOnly = true;
    col.Sortable = false;
    col.SetWidth(column == PlaceColumn ? 170 : 105);
  }
  list->UpdateCols();
  // The callback looks up its row without a check, so the number of rows must not exceed the
  // number of hits.
  list->SetRowCount(static_cast<int>(hits.size()));
  list->setMinimumHeight(ListHeight);
  return list;
}

} // namespace

THitDetailForm::THitDetailForm(const TLinkResult &link, const std::string &email, const THitHistory &history)
    : TTradForm("HitDetailForm") {
  std::vector<std::vector<std::string>> hits;
  // Windows line ends are reduced first, or the last field of each line would keep a "\r". A line
  // such as "date, tab, time, tab, place" then gives three fields.
  for (const std::string &line : StringToList(Replace(history.Lines, "\r\n", "\n"), '\n'))
    hits.push_back(StringToList(line, '\t'));
  const auto picture = new QLabel;
  const char *icon = link.Kind == LinkKind::Opening       ? "envelope-open"
                     : link.Kind == LinkKind::Unsubscribe ? "user-minus"
                                                          : "cursor-click";
  picture->setPixmap(IconPixmap(icon, Size::LargeIcon, devicePixelRatioF(), Tone::Accent));
  const auto texts = new QVBoxLayout;
  texts->setSpacing(Space::Tight);
  const std::string count = NumberText(history.Count);
  for (const auto &[name, text, type] : {std::tuple("PbEmail", email, Type::Strong),
                                         {"pbUrl", link.Address, Type::Body},
                                         {"pbNbHits", LocFormat("qsHitCount", count), Type::Body}}) {
    const auto label = Named<TCutLabel>(name, text, type);
    texts->addWidget(label);
  }
  const auto top = new QHBoxLayout;
  top->setSpacing(Space::Group);
  top->addWidget(picture, 0, Qt::AlignTop);
  top->addLayout(texts, 1);

  const auto close = Named<QPushButton>("CloseBut", QString::fromStdString(Loc("qsClose")));
  close->setDefault(true);
  connect(close, &QPushButton::clicked, this, &QDialog::accept);
  const auto list = MakeList(hits);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Page);
  column->setSpacing(Space::Group);
  column->addLayout(top);
  column->addWidget(list, 1);
  column->addWidget(close, 0, Qt::AlignRight);
  TradControls();
  list->setFocus();
}

void ShowHitDetails(const TLinkResult &link, const std::string &email, const THitHistory &history) {
  THitDetailForm(link, email, history).ShowModal();
}
