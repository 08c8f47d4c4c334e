/*
 * Asks for the width and height of a picture in pixels and hands them back through GetSizeExecute,
 * which changes the caller's size on OK alone. The two number fields correct wrong typing at once
 * in validate, so that Accept has just a zero left to refuse.
 */
#include "reports/map/windows/GetSizeForm.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "ui/HtmlLabel.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "ui/Named.h"
#include "ui/OkCancel.h"
#include <QApplication>
#include <QFormLayout>
#include <algorithm>

namespace {

constexpr int MostPixels = 5000;

TSizeEdit *MakeEdit(const char *name, int value, int step) {
  const auto edit = Named<TSizeEdit>(name);
  edit->setRange(0, MostPixels);
  edit->setSingleStep(step);
  edit->setValue(value);
  return edit;
}

} // namespace

QValidator::State TSizeEdit::validate(QString &input, int &position) const {
  if (input.isEmpty()) return QValidator::Intermediate; // another number comes
  bool isNumber = false;
  const int number = input.toInt(&isNumber);
  if (!isNumber) QApplication::beep();
  if (!isNumber || number < minimum() || number > maximum()) {
    // 6000 becomes 5000 and "-3" becomes 0, while text that isn't an int, too long numbers
    // included, becomes 1. The cursor then goes behind the new text.
    input = QString::number(isNumber ? std::clamp(number, minimum(), maximum()) : 1);
    position = static_cast<int>(input.size());
  }
  return QValidator::Acceptable;
}

// Qt calls this when editing ends while validate still says Intermediate, which here means an
// empty field.
void TSizeEdit::fixup(QString &input) const {
  QApplication::beep();
  input = "1";
}

TGetSizeForm::TGetSizeForm(const QSize &size, int step, const std::string &html)
    : TTradForm("GetSizeForm"), width_(MakeEdit("EditImageWidth", size.width(), step)),
      height_(MakeEdit("EditImageHeight", size.height(), step)) {
  const auto hint = Named<THtmlLabel>("lblHint");
  hint->SetCaption(QString::fromStdString(html));
  const auto rows = new QFormLayout;
  for (const auto &[name, edit] : {std::pair("Label1", width_), std::pair("Label2", height_)}) {
    const auto label = Named<QLabel>(name);
    label->setBuddy(edit);
    rows->addRow(label, edit);
  }
  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Group);
  column->addWidget(hint);
  column->addLayout(rows);
  column->addWidget(MakeOkCancel(*this, [this] { Accept(); }).Box);
  TradControls();
  width_->setFocus();
  width_->selectAll();
}

void TGetSizeForm::Accept() {
  // The range of the fields begins at 0, so a zero gets this far; the form stays open after the
  // message.
  if (width_->value() > 0 && height_->value() > 0) return accept();
  ErrorMessage(Loc("qsMapNoSize"));
}

bool GetSizeExecute(QSize &size, int step, const std::string &html) {
  TGetSizeForm form(size, step, html);
  if (form.ShowModal() != Modal::Ok) return false;
  size = form.Size();
  return true;
}
