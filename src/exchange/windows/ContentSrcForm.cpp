/*
 * Builds a dialog with one button for each source and turns the click into a ContentSource. The
 * public constructors differ in their choices and pass them to the protected one, which makes the
 * buttons. A click ends the dialog with the source's number, which Execute() reads back.
 */
#include "exchange/windows/ContentSrcForm.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QDialogButtonBox>
#include <QPushButton>
#include <QToolButton>
#include <QVBoxLayout>

TContentSrcForm::TContentSrcForm()
    : TContentSrcForm("ContentSrcForm", {{ContentSource::Templates, "LinkTemplate", "layout"},
                                         {ContentSource::LocalFile, "LinkLocal", "file-html"},
                                         {ContentSource::WebPage, "LinkWeb", "globe-simple"},
                                         {ContentSource::Campaign, "LinkArchive", "envelope-open"},
                                         {ContentSource::Studio, "LinkStudio", "paint-brush"}}) {
  // The delegated constructor has finished here, so the button exists and can be found by its
  // name. It is hidden also when there is no address for it.
  const bool hasStudio = !Loc("~TovarelleStudio").empty() && InterfaceLanguage() != "es"; // its pages aren't in Spanish
  findChild<QWidget *>("LinkStudio")->setVisible(hasStudio);
}

TContentSrcTextForm::TContentSrcTextForm()
    : TContentSrcForm("ContentSrcTextForm", {{ContentSource::LocalFile, "LinkLocal", "file-txt"},
                                             {ContentSource::Campaign, "LinkArchive", "envelope-open"}}) {}

TContentSrcForm::TContentSrcForm(const std::string &form, const std::vector<TChoice> &choices) : TTradForm(form) {
  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Near);
  for (const TChoice &choice : choices) {
    const auto button = new QPushButton;
    button->setObjectName(choice.name);
    button->setIcon(Icon(choice.icon));
    button->setAutoDefault(true); // Enter chooses it, not Cancel
    button->setProperty("plain", true);
    // The choice is captured by copy, because the list of choices ends with the constructor.
    connect(button, &QPushButton::clicked, this, [this, choice] { done(static_cast<int>(choice.source)); });
    column->addWidget(button);
  }
  const auto buttons = new QDialogButtonBox;
  const auto cancel = buttons->addButton("", QDialogButtonBox::RejectRole);
  cancel->setObjectName("CancelBut");
  cancel->setProperty("plain", true);
  connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
  column->addSpacing(Space::Near);
  column->addWidget(buttons);
  TradControls();
  setMinimumWidth(360);
}

ContentSource TContentSrcForm::Execute() {
  const int answer = ShowModal();
  // The sources start at 101, clear of Qt's own results: 103 becomes Templates, while 0 from
  // Cancel becomes None. LocalFile has to remain the lowest.
  return answer >= static_cast<int>(ContentSource::LocalFile) ? static_cast<ContentSource>(answer)
                                                              : ContentSource::None;
}
