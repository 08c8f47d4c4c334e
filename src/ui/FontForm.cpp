/*
 * Lets a person pick a face, size, styles and colour while a sample follows the choice. The
 * controls themselves hold the state, except for the colour, which is in color_. Chosen gathers
 * both into a TFontChoice; the sample and the result of Run both come from it, so what is seen is
 * what is handed back. ShowSample reads every control, so it may run only once all of them are
 * made.
 */
#include "ui/FontForm.h"
#include "shared/Ask.h"
#include "ui/FileDialogs.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QFontComboBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QSpinBox>
#include <QToolButton>

TFontForm::TFontForm(const TFontChoice &font)
    : TBoxForm("FontForm", "", Picture::None), name_(new QFontComboBox), size_(new QSpinBox), color_(font.color),
      sample_(new QLabel) {
  name_->setObjectName("FontName");
  name_->setCurrentFont(QFont(QString::fromStdString(font.name)));
  size_->setObjectName("FontSize");
  // The range is set before the value, because a spin box starts with 0 to 99 and would cut a size
  // of 120 to 99. With this range a size of 2 becomes 4.
  size_->setRange(4, 400);
  size_->setValue(font.size);
  const auto upper = new QHBoxLayout;
  upper->addWidget(name_, 1);
  upper->addWidget(size_);

  bold_ = AddStyle("Bold", "text-b", font.bold);
  italic_ = AddStyle("Italic", "text-italic", font.italic);
  underline_ = AddStyle("Underline", "text-underline", font.underline);
  strikeOut_ = AddStyle("StrikeOut", "text-strikethrough", font.strikeOut);
  colorButton_ = new QToolButton;
  colorButton_->setObjectName("FontColor");
  connect(colorButton_, &QToolButton::clicked, this, &TFontForm::ChooseColor);
  const auto styles = new QHBoxLayout;
  styles->setSpacing(Space::Tight);
  for (const auto button : {bold_, italic_, underline_, strikeOut_, colorButton_}) styles->addWidget(button);
  styles->addStretch();

  sample_->setObjectName("Sample");
  sample_->setAlignment(Qt::AlignCenter);
  sample_->setFrameShape(QFrame::StyledPanel);
  // Lets the label paint the white background that ShowSample puts in its palette.
  sample_->setAutoFillBackground(true);
  sample_->setFixedSize(400, 110);
  Content()->addLayout(upper);
  Content()->addLayout(styles);
  Content()->addWidget(sample_);
  SetButtons(Buttons::OkCancel);
  SetDefault(Modal::Ok);
  TradControls();
  // Connected only now, so that setting the first values draws nothing; the call below makes the
  // first sample.
  connect(name_, &QFontComboBox::currentFontChanged, this, &TFontForm::ShowSample);
  connect(size_, &QSpinBox::valueChanged, this, &TFontForm::ShowSample);
  ShowSample();
  name_->setFocus();
}

QToolButton *TFontForm::AddStyle(const char *name, const char *icon, bool checked) {
  const auto button = new QToolButton;
  button->setObjectName(name);
  button->setIcon(Icon(icon));
  button->setCheckable(true);
  button->setChecked(checked);
  // Connected after setChecked, as a signal sent earlier would have ShowSample read buttons that
  // do not exist yet.
  connect(button, &QToolButton::toggled, this, &TFontForm::ShowSample);
  return button;
}

TFontChoice TFontForm::Chosen() const {
  return {.name = name_->currentFont().family().toStdString(),
          .size = size_->value(),
          .bold = bold_->isChecked(),
          .italic = italic_->isChecked(),
          .underline = underline_->isChecked(),
          .strikeOut = strikeOut_->isChecked(),
          .color = color_};
}

void TFontForm::ShowSample() {
  const auto chosen = Chosen();
  QFont font(QString::fromStdString(chosen.name), chosen.size);
  font.setBold(chosen.bold);
  font.setItalic(chosen.italic);
  font.setUnderline(chosen.underline);
  font.setStrikeOut(chosen.strikeOut);
  sample_->setFont(font);

  // On paper, as the text will stand in a message, whatever the look of the program.
  auto palette = sample_->palette();
  palette.setColor(QPalette::WindowText, chosen.color);
  palette.setColor(QPalette::Window, Qt::white);
  sample_->setPalette(palette);

  QPixmap swatch(Size::Icon, Size::Icon);
  swatch.fill(chosen.color);
  colorButton_->setIcon(swatch);
}

void TFontForm::ChooseColor() {
  // The dialog changes color_ in place, and ShowSample reads it again through Chosen.
  if (ColorDialogExecute(this, color_)) ShowSample();
}

bool TFontForm::Run(TFontChoice &font) {
  if (ShowModal() != Modal::Ok) return false;
  font = Chosen();
  return true;
}
