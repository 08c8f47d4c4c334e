/*
 * Turns the tag that the campaign keeps for its source into words and paints them as one muted
 * line. SetLastImportedDestFileName is the way in: it stores the tag and the databases, hides or
 * shows the widget and renews tooltip, accessible name and picture. Text() builds the sentence
 * anew from these two members at each call, so what is painted and what the tooltip says come from
 * the same words.
 */
#include "recipients/windows/ImportFileName.h"
#include "base/Paths.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/Look.h"
#include "ui/RichText.h"
#include <QApplication>
#include <QClipboard>
#include <QPainter>
#include <algorithm>
#include <set>
#include <utility>

std::string SourceName(const std::string &tag) {
  constexpr std::string_view mailingLists = "MailingLists";
  // The whole tag must equal one of these: "SQL" gives the text of qsSQLImported, "SQL2" goes on
  // to the tests below.
  constexpr std::pair<const char *, const char *> known[] = {{"QM", "qsQuillametItem"},
                                                             {"WAB", "qsWindowsAddressBook"},
                                                             {"OTL", "qsOutlookAddressBook"},
                                                             {"WinMail", "qsWindowsMailAddressBook"},
                                                             {"SQL", "qsSQLImported"}};
  for (const auto &[name, key] : known)
    if (tag == name) return Loc(key);
  if (ExtensionOf(tag) == "tvz") return LocFormat("qsArchiveItem", ExtractFilenameNoExt(tag));
  if (tag.find(mailingLists) != std::string::npos)
    return LocFormat("qsMailingLists", tag.substr(std::min(mailingLists.size(), tag.size())));
  return tag;
}

TImportFileName::TImportFileName(QWidget *parent) : QWidget(parent) {
  setObjectName("PNLImportFileName");
  setFont(Face(Type::Small));
}

void TImportFileName::SetLastImportedDestFileName(const std::string &tag,
                                                  std::span<const TAutoUpdateListInfos> refreshed) {
  tag_ = tag;
  std::set<std::string> names; // older programs remembered the connection's alone
  for (const TAutoUpdateListInfos &infos : refreshed)
    names.insert(infos.Place.Database.empty() ? infos.Connection : infos.Place.Database);
  databases_.clear();
  // The set has merged equal names and sorted them: "b", "a", "b" becomes "a, b".
  for (const std::string &name : names) databases_ += (databases_.empty() ? "" : ", ") + name;
  setVisible(!tag.empty());
  setToolTip(PlainTip(Text()));
  setAccessibleName(Text());
  update();
}

QString TImportFileName::Text() const {
  // French puts a space before the colon, too.
  const std::string colon = InterfaceLanguage() == "fr" ? " : " : ": ";
  const std::string advice = databases_.empty() ? "" : ". " + LocFormat("qsRefreshedSource", databases_);
  return QString::fromStdString(Loc("qsLastImportedSource") + colon + SourceName(tag_) + advice);
}

QSize TImportFileName::sizeHint() const { return {200, fontMetrics().height() + 2 * Space::Tight}; }

void TImportFileName::paintEvent(QPaintEvent *) {
  QPainter painter(this);
  painter.setPen(Colors().mutedText);
  // Shortened in the middle, so that the first words and the end of the name stay readable. The
  // width allowed here must match the margins of the rectangle.
  painter.drawText(rect().adjusted(Space::Row, 0, -Space::Row, 0), Qt::AlignVCenter | Qt::TextSingleLine,
                   fontMetrics().elidedText(Text(), Qt::ElideMiddle, width() - 2 * Space::Row));
}

void TImportFileName::mouseDoubleClickEvent(QMouseEvent *) {
  // An archive is copied as its bare tag, any other source as the whole sentence.
  const bool isArchive = ExtensionOf(tag_) == "tvz";
  QApplication::clipboard()->setText(isArchive ? QString::fromStdString(tag_) : Text());
}
