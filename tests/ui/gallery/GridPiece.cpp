/*
 * Shows a data grid beside the key list that filters it, both in one window. Forty made-up rows go
 * through LoadFromText, then the columns are set, the rows sorted, marked and selected, and the
 * key list is bound last, to the finished grid.
 */
#include "ui/Icons.h"
#include "ui/gallery/Pieces.h"
#include "ui/grids/GridColumns.h"
#include "ui/grids/KeyView.h"
#include <QHBoxLayout>

namespace {

std::string SomePeople() {
  static const char *const names[] = {"Zoé", "Bob", "Anne-Marie", "Émile", "Karim"};
  static const char *const towns[] = {"Lyon", "Paris", "Nice", "Saint-Germain-en-Laye"};
  std::string text = "Email\tPrénom\tVille\tEnvoyé\tActif\tInscription\n";
  for (int i = 0; i < 40; ++i)
    text += "person" + std::to_string(i) + "@example" + std::to_string(i % 5) + ".com\t" + names[i % 5] + "\t" +
            towns[i % 4] + "\t" + (i % 3 ? "1" : "") + "\t" + (i % 2 ? "True" : "") + "\t12/03/2024\n";
  return text;
}

} // namespace

std::unique_ptr<QWidget> GridPiece() {
  auto window = std::make_unique<QWidget>();
  auto *row = new QHBoxLayout(window.get());
  auto *grid = new TDataView;
  auto *keys = new TKeyView;
  row->addWidget(keys, 1);
  row->addWidget(grid, 3);
  grid->Table().LoadFromText(SomePeople());
  grid->SetOptions(grid->GetOptions() | goTag | goIndex | goCellEdit);
  TCol &sent = *getColByContent(*grid, ContentKind::Sent);
  sent.Kind = grid->getColByCaption("Actif")->Kind = CellKind::Check;
  sent.TrueImage = Icon("paper-plane-tilt", Tone::Success);
  grid->FitCol(*grid->EmailCol());
  grid->DoColSort(*grid->getColByCaption("Ville"));
  // These numbers mean places among the sorted rows, so marking follows the sort.
  for (int marked : {2, 3, 6}) grid->GetRow(marked).SetFlag(RowFlag::Marked, true);
  grid->SelectRows(4, 5);
  keys->Bind(*grid);
  keys->ChangeKeyField(0, {KeyKind::Domain});
  window->resize(1000, 400);
  return window;
}
