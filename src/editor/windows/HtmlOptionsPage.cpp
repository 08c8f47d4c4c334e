#include "editor/windows/HtmlOptionsPage.h"
#include "shared/Ini.h"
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
  const auto label = [&](const char *name) {
    const auto text = new QLabel;
    text->setObjectName(name);
    text->setWordWrap(true);
    column->addWidget(text);
    return text;
  };
  const TOptions &options = workspace.Options;
  column->addWidget(Add("HtmlSourceOptions", options.HtmlSourceOptions));
  label("PreserveHint")->setForegroundRole(QPalette::PlaceholderText);
  column->addSpacing(Space::Row);
  label("FormLabel");
  column->addWidget(Add("HtmlSourceOptions_LowNames", options.HtmlSourceOptions_LowNames));
  column->addWidget(Add("HtmlSourceOptions_LowAttribute", options.HtmlSourceOptions_LowAttribute));
  column->addWidget(Add("HtmlSourceOptions_LowStyle", options.HtmlSourceOptions_LowStyle));
  column->addWidget(Add("HtmlSourceOptions_QuoteAtributes", options.HtmlSourceOptions_QuoteAtributes));
  column->addWidget(Add("HtmlSourceOptions_Indent", options.HtmlSourceOptions_Indent));
  column->addWidget(Add("HtmlSourceOptions_AddNbsp", options.HtmlSourceOptions_AddNbsp));
  column->addSpacing(Space::Row);
  column->addWidget(Add("HtmlSourceWordWrap", options.HtmlSourceWordWrap));
  column->addStretch();
  (new TFormTexts(this, "HtmlOptionsPage"))->Fill();
}

QCheckBox *THtmlOptionsPage::Add(const char *key, bool checked) {
  const auto box = new QCheckBox;
  box->setObjectName(key);
  box->setChecked(checked);
  boxes_.emplace_back(key, box);
  return box;
}

void THtmlOptionsPage::Apply() {
  const auto file = workspace_.Folders.ApplicationData() + "Options.Ini";
  TIni options = TIni::FromFile(file);
  for (const auto &[key, box] : boxes_) options.WriteBool("Options", key, box->isChecked());
  options.SaveTo(file);
}
