#include "recipients/windows/RecipientWindows.h"
#include "base/Errors.h"
#include "exchange/sheets/windows/FormAddDests.h"
#include "recipients/windows/FSelectColumnDest.h"
#include "recipients/windows/FormColNaming.h"
#include "shared/Loc.h"
#include "ui/Messages.h"
#include <QLineEdit>
#include <algorithm>

std::optional<int> TRecipientWindows::ShowSelectColmunDest(const std::vector<std::string> &captions,
                                                           const std::string &message, const std::string &caption) {
  return TFSelectColumnDest(captions, message, caption).Execute();
}

std::optional<int> TRecipientWindows::AskEmailColumn(const std::string &why, const std::vector<std::string> &captions,
                                                     std::optional<int> likely) {
  const int first = likely.value_or(0);
  std::vector<std::string> items = captions; // the box begins with the first one
  std::rotate(items.begin(), items.begin() + first, items.end());
  const int answer = ModalRadioCombo(Loc("qsDialogCaptionAttention"), why,
                                     {Loc("qsImportEmailColNotFoundSelectACol"), Loc("qsIgnore")}, items,
                                     Picture::Question, likely ? 0 : 1);
  if (answer == -1) throw EAbort();
  if (answer > -1000) return std::nullopt;
  return (-1000 - answer + first) % static_cast<int>(captions.size());
}

std::optional<TColumnNaming> TRecipientWindows::NameColumn(const TColumnNaming &now) {
  TFormColNaming form;
  form.ShowTypeColumn(true);
  form.SelectItem(now.Kind);
  form.ColName().setText(QString::fromStdString(now.Name));
  form.ColName().selectAll();
  if (form.ShowModal() != Modal::Ok) return std::nullopt;
  return TColumnNaming{form.ColName().text().toStdString(), form.GetColumnType()};
}

bool TRecipientWindows::PairColumns(TColumnPairs &pairs) {
  pairs.AddAllCols(); // nobody sees what would be left out
  return TFormAddDests(pairs).ShowModal() == Modal::Ok;
}
bool TRecipientWindows::PairRefreshed(TColumnPairs &pairs) {
  return TFormAddDests(pairs, Pairing::Refresh).ShowModal() == Modal::Ok;
}
