/*
 * Makes a button box with two named buttons that have no text yet. "OK" runs only the given
 * function, so the dialog stays open unless that function closes it.
 */
#include "ui/OkCancel.h"
#include <QDialog>

TOkCancel MakeOkCancel(QDialog &dialog, std::function<void()> accept) {
  const auto box = new QDialogButtonBox;
  const auto ok = box->addButton("", QDialogButtonBox::AcceptRole);
  ok->setObjectName("OkBut");
  ok->setDefault(true);
  box->addButton("", QDialogButtonBox::RejectRole)->setObjectName("CancelBut");
  QObject::connect(box, &QDialogButtonBox::accepted, &dialog, std::move(accept));
  QObject::connect(box, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
  return {box, ok};
}
