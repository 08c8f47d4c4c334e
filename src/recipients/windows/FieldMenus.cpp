/*
 * Fills menus whose entries pass a text in braces to the caller's callback. The two Update
 * functions clear the menu first, so they can run at each opening. AddSystemVariables appends, so
 * a second call on the same menu would double its entries.
 */
#include "recipients/windows/FieldMenus.h"
#include "message/References.h"
#include "recipients/ColumnRules.h"
#include "recipients/Recipients.h"
#include "shared/Loc.h"
#include "ui/RichText.h"
#include <QMenu>
#include <algorithm>
#include <span>

namespace {

constexpr int LongestValue = 60;      // shown beside a field
constexpr size_t MostEntries = 1'000; // nobody finds anything in a longer menu, and it would hold up each click

// The action outlives this call, so its lambda holds copies of the callback and the field. Only
// the caption gets doubled "&" signs: "{R&D}" is still inserted as it is.
void AddField(QMenu &menu, const QString &caption, const std::string &field, const TInsertField &insert) {
  // In menus an "&" underlines what follows.
  const auto action = menu.addAction(QString(caption).replace("&", "&&"), [insert, field] { insert(field); });
  action->setToolTip(PlainTip(QString::fromStdString(field)));
}

} // namespace

void UpdateFieldMenu(QMenu &menu, const TRecipients &recipients, const TInsertField &insert) {
  menu.clear();
  const TDataList &list = recipients.List();
  std::vector<int> columns = PlaceholderColumns(list);
  columns.resize(std::min(columns.size(), MostEntries));
  for (const int column : columns) {
    const std::string field = "{" + list.getFieldCaption(column) + "}";
    QString caption = QString::fromStdString(field);
    // The cut to 60 comes after the conversion to QString, so it can't split a UTF-8 sequence.
    if (const TRow row = recipients.GetCurrent())
      caption += " = " + QString::fromStdString(std::string(row.GetField(column))).left(LongestValue);
    AddField(menu, caption, field, insert);
  }
}

void UpdateReferenceMenu(QMenu &menu, const std::vector<const TReference *> &references, const TInsertField &insert) {
  menu.clear();
  for (const TReference *reference : std::span(references).first(std::min(references.size(), MostEntries)))
    AddField(menu, QString::fromStdString("{" + reference->ID() + "}"), "{" + reference->ID() + "}", insert);
  menu.setEnabled(!references.empty());
  // The menu's own action is its entry in a parent menu, which has to be greyed too.
  menu.menuAction()->setEnabled(!references.empty());
}

void AddSystemVariables(QMenu &menu, const TInsertField &insert) {
  for (const char *variable :
       {"{$campaignname}", "{$date}", "{$dateYMD}", "{$recipientcount}", "{$routingid}", "{$time}", "{$timeHMS}"})
    AddField(menu, variable, variable, insert);
}
