/*
 * Builds a column of check boxes, each tied to one bool of TOptions, and writes them back on
 * demand. Add reads the present value when a box is made and remembers the pair, so ticking a box
 * changes no option. Apply later goes through the same pairs, which is why a new option needs just
 * one more Add in the constructor.
 */
#include "editor/windows/HtmlOptionsPage.h"
#include "ui/FormTexts.h"
#include "ui/Look.h"
#include "workspace/Workspace.h"
#include <QCheckBox>
#include <QLabel>
#include <QVBoxLayout>

THtmlOptionsPage::THtmlOptionsPage(TWorkspace &workspace) : workspace_(workspace) {
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(2, 2, 2, 2);
  column->setSpacing(Space::Near);
  // The label gets a name but no text here; Fill runs at the end, when the named widgets exist.
  const auto label = [&](const char *name) {
    const auto text = new QLabel;
    text->setObjectName(name);
    text->setWordWrap(true);
    column->addWidget(text);
    return text;
  };
  column->addWidget(Add("HtmlSourceOptions", &TOptions::HtmlSourceOptions));
  label("PreserveHint")->setForegroundRole(QPalette::PlaceholderText);
  column->addSpacing(Space::Row);
  label("FormLabel");
  column->addWidget(Add("HtmlSourceOptions_LowNames", &TOptions::HtmlSourceOptions_LowNames));
  column->addWidget(Add("HtmlSourceOptions_LowAttribute", &TOptions::HtmlSourceOptions_LowAttribute));
  column->addWidget(Add("HtmlSourceOptions_LowStyle", &TOptions::HtmlSourceOptions_LowStyle));
  column->addWidget(Add("HtmlSourceOptions_QuoteAtributes", &TOptions::HtmlSourceOptions_QuoteAtributes));
  column->addWidget(Add("HtmlSourceOptions_Indent", &TOptions::HtmlSourceOptions_Indent));
  column->addWidget(Add("HtmlSourceOptions_AddNbsp", &TOptions::HtmlSourceOptions_AddNbsp));
  column->addSpacing(Space::Row);
  column->addWidget(Add("HtmlSourceWordWrap", &TOptions::HtmlSourceWordWrap));
  column->addStretch();
  (new TFormTexts(this, "HtmlOptionsPage"))->Fill();
}

QCheckBox *THtmlOptionsPage::Add(const char *name, bool TOptions::*option) {
  const auto box = new QCheckBox;
  box->setObjectName(name);
  box->setChecked(workspace_.Options.*option);
  // A box made without this entry would show its option but never save it.
  boxes_.emplace_back(option, box);
  return box;
}

void THtmlOptionsPage::Apply() {
  // One Change covers the whole set of boxes.
  workspace_.Options.Change(workspace_.Folders.ApplicationData(), [this](TOptions &options) {
    for (const auto &[option, box] : boxes_) options.*option = box->isChecked();
  });
}
