/*
 * Fills a form from a table's properties and builds a new set from the fields in Values(), leaving
 * the caller's table alone. Lists are filled before entries are chosen in them, and the chosen
 * index stands directly for an enum value or a unit, so the order of the entries is part of the
 * logic. A length is a number field and a unit list handled as a pair, whose unit sets the upper
 * limit. On OK the number of cells is checked before the form closes.
 */
#include "composition/windows/FormTable.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "ui_FormTable.h"

namespace {

constexpr int MostCells = 20'000; // the editor needs a second for so many
constexpr int MostPercent = 100, MostPixels = 5000;

// Refills a list in the current language and keeps the choice by its index. An empty list has
// index -1, which max() turns into 0, so the first filling chooses the first entry. The index is
// read before clear(), which would lose it.
void FillList(QComboBox &list, std::initializer_list<const char *> keys) {
  const int chosen = std::max(list.currentIndex(), 0);
  list.clear();
  for (const char *key : keys) list.addItem(QString::fromStdString(Loc(key)));
  list.setCurrentIndex(chosen);
}

/// A length and its unit, whose first entry is percent.
struct TLengthFields {
  QSpinBox *size;
  QComboBox *unit;

  // A spin box cuts its value to a new maximum: 800 pixels switched to percent become 100, and
  // switching back does not restore them.
  void Connect() const {
    // Captures the spin box pointer and not `this`, because these objects are temporary and gone
    // when the signal comes.
    QObject::connect(unit, &QComboBox::currentIndexChanged, size,
                     [size = size](int entry) { size->setMaximum(entry == 0 ? MostPercent : MostPixels); });
  }
  // The maximum is set here too, since the list signals only when its index changes. It must come
  // before the value: 800 pixels under a limit of 100 would be cut to 100.
  void Set(TTableLength length) const {
    unit->setCurrentIndex(length.IsPercent ? 0 : 1);
    size->setMaximum(length.IsPercent ? MostPercent : MostPixels);
    size->setValue(length.Size);
  }
  TTableLength Get() const { return {size->value(), unit->currentIndex() == 0}; }
};

} // namespace

TFormTable::TFormTable(TPurpose purpose, const TTableProperties &table, std::string &folder, TAsk &ask)
    : TTradForm("FormTable"), ui_(std::make_unique<Ui::FormTable>()), purpose_(purpose), ask_(ask),
      cells_(table.Rows * table.Columns) {
  ui_->setupUi(this);
  TradControls();
  // Must come before any setCurrentIndex below, which needs the entries to be there.
  FillLists();
  const TLengthFields lengths[] = {{ui_->EditTableWidth, ui_->ComboWidthPercentPixels},
                                   {ui_->EditCellWidth, ui_->ComboCellWidthPercentPixels},
                                   {ui_->EditCellHeight, ui_->ComboCellHeightPercentPixels}};
  for (const TLengthFields &length : lengths) {
    length.Connect();
    // Shown instead of the number while the field stands at its minimum.
    length.size->setSpecialValueText(QString::fromStdString(Loc("qsAutomaticSize")));
  }
  ui_->EditRows->setValue(table.Rows);
  ui_->EditCols->setValue(table.Columns);

  lengths[0].Set(table.Table.Width);
  // The enum value serves as the index, so the lists in FillLists must keep the order of HAlign,
  // and the vertical one that of VAlign.
  ui_->ComboAlignementTable->setCurrentIndex(static_cast<int>(table.Table.Align));
  ui_->EditBorderWidth->setValue(table.Table.BorderSize);
  ui_->PanelBorderColor->SetColor(table.Table.BorderColor);
  ui_->EditCellSpacing->setValue(table.Table.CellSpacing);
  ui_->EditCellPadding->setValue(table.Table.CellPadding);
  ui_->PanelBkgndColor->SetColor(table.Table.BgColor);
  ui_->EditBackground->SetAddress(table.Table.Background);

  lengths[1].Set(table.Cell.Width);
  lengths[2].Set(table.Cell.Height);
  ui_->ComboAlignementCell->setCurrentIndex(static_cast<int>(table.Cell.Align));
  ui_->ComboAlignementCellVert->setCurrentIndex(static_cast<int>(table.Cell.VerticalAlign));
  ui_->CheckBoxNoWrap->setChecked(table.Cell.NoWrap);
  ui_->PanelCellBorderColor->SetColor(table.Cell.BorderColor);
  ui_->PanelCellBkgndColor->SetColor(table.Cell.BgColor);
  ui_->EditCellBackground->SetAddress(table.Cell.Background);

  for (TBackgroundEdit *field : {ui_->EditBackground, ui_->EditCellBackground}) {
    field->Folder = folder;
    // A folder chosen in one field becomes the start for both fields and for the caller, whose
    // string must therefore outlive the form.
    connect(field, &TBackgroundEdit::FolderChosen, this, [this, &folder](const std::string &chosen) {
      folder = ui_->EditBackground->Folder = ui_->EditCellBackground->Folder = chosen;
    });
  }
  ui_->EditRows->selectAll();
  ui_->EditRows->setFocus();
}

TFormTable::~TFormTable() = default;

void TFormTable::accept() {
  const int cells = ui_->EditRows->value() * ui_->EditCols->value();
  // A table that was larger at first may keep its size. One that came with 30,000 cells passes up
  // to 30,000; one that came with 4 is stopped at 20,001, and the form stays open.
  if (cells > std::max(MostCells, cells_))
    return ask_.Tell(LocFormat("qsTooManyCells", NumberText(MostCells)), Picture::Stopped);
  TTradForm::accept();
}

// FillList keeps the indices, so a change of language does not alter what was chosen.
void TFormTable::LanguageChanged() { FillLists(); }

void TFormTable::FillLists() {
  setWindowTitle(QString::fromStdString(Loc(purpose_ == Insert ? "qsAddTable" : "qsTableAndCellsProperties")));
  for (QComboBox *list : {ui_->ComboAlignementTable, ui_->ComboAlignementCell})
    FillList(*list, {"qsHAlignDefault", "qsHAlignLeft", "qsHAlignCenter", "qsHAlignRight"});
  FillList(*ui_->ComboAlignementCellVert,
           {"qsVAlignDefault", "qsVAlignTop", "qsVAlignMiddle", "qsVAlignBottom", "qsVAlignBaseline"});
  // Percent has to stay first, as TLengthFields takes index 0 for percent.
  for (QComboBox *list :
       {ui_->ComboWidthPercentPixels, ui_->ComboCellWidthPercentPixels, ui_->ComboCellHeightPercentPixels})
    FillList(*list, {"qsPercentOfWindow", "qsPixels"});
}

void TFormTable::ShowCells() {
  // The page is brought to the front first, since a field on a hidden page could not show the
  // focus.
  ui_->Pages->setCurrentWidget(ui_->tsCells);
  ui_->EditCellWidth->setFocus();
}

void TFormTable::EnableCells(bool on) { ui_->tsCells->setEnabled(on); }

// Mirrors the constructor field by field; a property added to one needs its line in the other, or
// it is lost on the way through the form.
TTableProperties TFormTable::Values() const {
  TTableProperties table;
  table.Rows = ui_->EditRows->value();
  table.Columns = ui_->EditCols->value();
  // The pairs of number and unit must be the same as in the constructor's `lengths`.
  table.Table.Width = TLengthFields{ui_->EditTableWidth, ui_->ComboWidthPercentPixels}.Get();
  table.Table.Align = static_cast<HAlign>(ui_->ComboAlignementTable->currentIndex());
  table.Table.BorderSize = ui_->EditBorderWidth->value();
  table.Table.BorderColor = ui_->PanelBorderColor->Color();
  table.Table.CellSpacing = ui_->EditCellSpacing->value();
  table.Table.CellPadding = ui_->EditCellPadding->value();
  table.Table.BgColor = ui_->PanelBkgndColor->Color();
  table.Table.Background = ui_->EditBackground->Address();

  table.Cell.Width = TLengthFields{ui_->EditCellWidth, ui_->ComboCellWidthPercentPixels}.Get();
  table.Cell.Height = TLengthFields{ui_->EditCellHeight, ui_->ComboCellHeightPercentPixels}.Get();
  table.Cell.Align = static_cast<HAlign>(ui_->ComboAlignementCell->currentIndex());
  table.Cell.VerticalAlign = static_cast<VAlign>(ui_->ComboAlignementCellVert->currentIndex());
  table.Cell.NoWrap = ui_->CheckBoxNoWrap->isChecked();
  table.Cell.BorderColor = ui_->PanelCellBorderColor->Color();
  table.Cell.BgColor = ui_->PanelCellBkgndColor->Color();
  table.Cell.Background = ui_->EditCellBackground->Address();
  return table;
}
