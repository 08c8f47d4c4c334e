#include "exchange/sql/RequestApproval.h"
#include "shared/Acts.h"
#include "shared/Ciphers.h"
#include "shared/Loc.h"
#include "shared/OptionsFile.h"
#include "shared/Strings.h"
#include <QRegularExpression>
#include <QStringList>

namespace {

constexpr const char *Approved = "SQLApproved";

/// Those that fill the list, which the message may name. Anybody may have written them.
std::string ColumnsThatCome(const TAutoUpdateListInfos &infos) {
  std::string columns;
  for (const auto &[column, targets] : infos.Mapping)
    if (!targets.empty()) columns += (columns.empty() ? "" : ", ") + ShownName(column);
  return columns;
}

std::string DigestOf(const TAutoUpdateListInfos &infos) {
  // A file gives the line ends back in another form.
  const std::string request = TextOf(infos.Place) + "\n" + Replace(infos.Request, "\r", "");
  return lowercaseStringToMd5(infos.Given.empty() ? request
                                                  : request + "\n" + infos.Given + "\n" + ColumnsThatCome(infos));
}

/// In HTML, where "|" is no line break. Nothing that a query does may stand where nobody looks: behind empty lines or
/// blanks, in a word that is wider than the screen, or under signs without a width, which also turn a line's direction.
QStringList LinesToRead(const std::string &request) {
  constexpr int widest = 40; // letters of a word
  QStringList lines;
  for (QString line :
       QString::fromStdString(request).split(QRegularExpression("[\\r\\n\\v\\f\\x{85}\\x{2028}\\x{2029}]"))) {
    line.removeIf([](QChar c) { return c.category() == QChar::Other_Format; });
    QString shown;
    int length = 0;
    for (const QChar c : line.simplified()) {
      length = c == ' ' ? 0 : length + 1;
      if (length % widest == 0 && length) shown += QChar(0x200B); // a line may end here
      shown += c == '|' ? "&#124;" : QString(c).toHtmlEscaped();
    }
    if (!shown.isEmpty()) lines.append(shown);
  }
  return lines;
}

} // namespace

void ApproveRequest(const std::string &applicationData, const TAutoUpdateListInfos &infos) {
  TOptionsFile(applicationData).Change([&](TIni &options) { options.WriteBool(Approved, DigestOf(infos), true); });
}

bool IsApproved(const std::string &applicationData, const TAutoUpdateListInfos &infos) {
  return TOptionsFile(applicationData).Read().ReadBool(Approved, DigestOf(infos));
}

std::string TextOf(const TDatabasePlace &place) {
  std::string text = place.Database + (place.Database.empty() ? "" : " @ ") + place.Server;
  if (!place.User.empty()) text += " (" + place.User + ")";
  return text;
}

bool MayRun(const std::string &applicationData, const TAutoUpdateListInfos &infos, TAsk &ask,
            const TDatabasePlace &former) {
  const bool leadsElsewhere = former.IsKnown() && !former.IsSameDatabase(infos.Place);
  if (!leadsElsewhere && IsApproved(applicationData, infos)) return true;
  const QStringList lines = LinesToRead(infos.Request);
  const std::string place = TextOf(infos.Place);
  const QString text = QString::fromStdString(
      leadsElsewhere         ? LocFormat("qsSQLOtherDatabase", infos.Table, TextOf(former), infos.Connection, place)
      : !infos.Given.empty() ? LocFormat("qsSQLGivenRequest", place, ColumnsThatCome(infos))
                             : LocFormat("qsSQLForeignRequest", static_cast<int>(lines.size()), place));
  const TActQuestion question{.text = (text.toHtmlEscaped() + "||" + lines.join('|')).toStdString(),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsRunQuery"},
                              .enterLeaves = true,
                              .html = true};
  if (!AskAct(ask, question)) return false;
  ApproveRequest(applicationData, infos);
  return true;
}
