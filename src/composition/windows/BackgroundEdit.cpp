/*
 * A line for an address with a button that picks a file. Local files are shown as plain paths and
 * handed out as file URLs: SetAddress converts one way, Address the other.
 */
#include "composition/windows/BackgroundEdit.h"
#include "base/Paths.h"
#include "composition/Hyperlink.h"
#include "shared/StoredPaths.h"
#include "ui/FileDialogs.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/Named.h"
#include <QHBoxLayout>
#include <QLineEdit>
#include <QToolButton>

TBackgroundEdit::TBackgroundEdit(QWidget *parent) : QWidget(parent), text_(Named<QLineEdit>("Address")) {
  const auto browse = Named<QToolButton>("Browse");
  browse->setIcon(Icon("folder-open"));
  text_->setClearButtonEnabled(true);
  const auto row = new QHBoxLayout(this);
  row->setContentsMargins(0, 0, 0, 0);
  row->addWidget(text_, 1);
  row->addWidget(browse);
  setFocusProxy(text_);
  (new TFormTexts(this, "BackgroundEdit"))->Fill();
  // setText sends this signal too, so SetAddress and the button also lead to Changed.
  connect(text_, &QLineEdit::textChanged, this, &TBackgroundEdit::Changed);
  connect(browse, &QToolButton::clicked, this, [this] {
    const auto file = OpenFileSelect(this, "img,all", Folder);
    if (!file) return;
    // Changed goes out here, while Folder still holds the old value.
    text_->setText(QString::fromStdString(*file));
    Folder = FolderOf(*file);
    emit FolderChosen(Folder);
  });
}

void TBackgroundEdit::SetAddress(const std::string &address) {
  text_->setText(QString::fromStdString(PathOfReference(address).value_or(address)));
}

std::string TBackgroundEdit::Address() const {
  const std::string typed = text_->text().trimmed().toStdString();
  // References to files come first, then absolute paths such as /home/a.png; what remains is
  // finished as a typed address.
  if (const auto path = PathOfReference(typed)) return FileUrl(*path);
  if (typed.starts_with('/')) return FileUrl(typed);
  return FinishedAddress(typed);
}
