#include "ui/BoxForm.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/RichText.h"
#include <QCheckBox>
#include <QDialogButtonBox>
#include <QFontMetrics>
#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QTextDocument>
#include <QVBoxLayout>
#include <algorithm>
#include <cctype>
#include <memory>

namespace {

struct TBoxButton {
  int button, result;
  const char *name, *key;
  QDialogButtonBox::ButtonRole role;
};
const TBoxButton BoxButtons[] = {
    {Buttons::Yes, Modal::Yes, "YesBut", "qsYes", QDialogButtonBox::YesRole},
    {Buttons::Ok, Modal::Ok, "OkBut", "qsOk", QDialogButtonBox::AcceptRole},
    {Buttons::No, Modal::No, "NoBut", "qsNo", QDialogButtonBox::NoRole},
    {Buttons::Abort, Modal::Abort, "AbortBut", "qsAbort", QDialogButtonBox::RejectRole},
    {Buttons::Cancel, Modal::Cancel, "CancelBut", "qsCancel", QDialogButtonBox::RejectRole},
};

struct TBoxPicture {
  int picture;
  const char *icon;
  Tone tone;
};
const TBoxPicture BoxPictures[] = {
    {Picture::Information, "info", Tone::Accent},         {Picture::Stopped, "hand-palm", Tone::Danger},
    {Picture::Error, "warning-circle", Tone::Danger},     {Picture::Question, "question", Tone::Accent},
    {Picture::Program, "paper-plane-tilt", Tone::Accent},
};

/// Places in long words where a line may end, without anything to see.
std::string BreakLongWords(const std::string &text) {
  std::string broken;
  int length = 0;
  for (const char c : text) {
    const bool startsCharacter = (static_cast<unsigned char>(c) & 0xC0) != 0x80;
    if (startsCharacter && ++length > 16) broken += "\u200B", length = 1;
    if (c == ' ' || c == '|' || c == '\n') length = 0;
    broken += c;
  }
  return broken;
}

QString Lines(const QString &html) { return "<div style='line-height:125%'>" + html + "</div>"; }

bool SameName(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, [](unsigned char x, unsigned char y) { return std::tolower(x) == std::tolower(y); });
}

/// The language key that a line "name=key" gives to the button; empty without one.
std::string CaptionKey(std::string_view captions, std::string_view button) {
  while (!captions.empty()) {
    const auto end = std::min(captions.find_first_of("\r\n"), captions.size());
    const auto line = captions.substr(0, end);
    const auto equals = line.find('=');
    if (equals != line.npos && SameName(line.substr(0, equals), button)) return std::string(line.substr(equals + 1));
    captions.remove_prefix(std::min(end + 1, captions.size()));
  }
  return {};
}

} // namespace

TBoxForm::TBoxForm(const std::string &form, const std::string &caption, int picture) : TTradForm(form) {
  setWindowTitle(QString::fromStdString(caption.empty() ? ProductTitle() : caption));
  if (!parentWidget()) setWindowFlag(Qt::WindowStaysOnTopHint); // else it stays above its own window, not above all
  setWindowFlag(Qt::WindowContextHelpButtonHint, false);

  picture_ = new QLabel;
  text_ = new QLabel;
  text_->setObjectName("MessageText");
  text_->setWordWrap(true);
  text_->hide();
  text_->setTextFormat(Qt::RichText);
  text_->setAlignment(Qt::AlignLeft | Qt::AlignVCenter);
  text_->setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::LinksAccessibleByMouse |
                                 Qt::LinksAccessibleByKeyboard);
  connect(text_, &QLabel::linkActivated, this, &TBoxForm::LinkClicked);
  content_ = new QVBoxLayout;
  content_->setSpacing(Space::Row);
  content_->addWidget(text_);

  const auto upper = new QHBoxLayout;
  upper->setSpacing(Space::Group);
  upper->addWidget(picture_, 0, Qt::AlignTop);
  upper->addLayout(content_, 1);

  buttons_ = new QDialogButtonBox;
  footer_ = new QVBoxLayout;
  footer_->setSpacing(Space::Row);
  footer_->addWidget(buttons_);

  const auto all = new QVBoxLayout(this);
  all->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Group);
  all->setSpacing(Space::Page);
  all->addLayout(upper, 1);
  all->addLayout(footer_);
  all->setSizeConstraint(QLayout::SetMinimumSize);

  const auto known = std::ranges::find(BoxPictures, picture, &TBoxPicture::picture);
  picture_->setVisible(known != std::end(BoxPictures));
  if (known != std::end(BoxPictures))
    picture_->setPixmap(IconPixmap(known->icon, Size::LargeIcon, devicePixelRatioF(), known->tone));
}

void TBoxForm::SetText(const std::string &text, bool html) {
  const auto shown = RichText(html ? text : EscapeHtmlLines(text));
  text_->setVisible(!text.empty());
  text_->setFocusPolicy(shown.contains("<a ") ? Qt::StrongFocus : Qt::ClickFocus); // no idle stop for the Tab key
  text_->setText(Lines(shown));

  // A word-wrapped label has no width of its own: as wide as its lines need, up to a comfortable line length.
  // A path or address can't be wrapped and may make the box wider, up to what the screen has.
  const auto space = screen()->availableSize();
  const int comfortable = QFontMetrics(text_->font()).averageCharWidth() * 72, widest = space.width() * 3 / 4;
  QTextDocument measure;
  measure.setDefaultFont(text_->font());
  measure.setDocumentMargin(0);
  measure.setHtml(text_->text());
  const int lines = int(measure.idealWidth()) + 4;
  measure.setTextWidth(1);
  const int word = int(measure.idealWidth()) + 4;
  if (word > widest && !html) return SetText(BreakLongWords(text), false);
  const int width = std::max(std::clamp(lines, 240, comfortable), std::min(word, widest));
  text_->setMinimumWidth(width);
  const int height = text_->heightForWidth(width), most = space.height() * 3 / 4;
  if (height <= most) return text_->setMinimumHeight(height);
  const QString paragraph = "<br><br>";
  const auto last = html ? -1 : shown.lastIndexOf(paragraph);
  if (last < 0 || shown.indexOf('\t', last) >= 0) return ScrollText(width, most); // it ends with names
  auto question = std::make_unique<QLabel>(Lines(shown.mid(last + paragraph.size())));
  question->setObjectName("MessageQuestion");
  question->setWordWrap(true);
  question->setTextInteractionFlags(Qt::TextSelectableByMouse);
  question->setMinimumSize(width, question->heightForWidth(width));
  const int rest = most - question->minimumHeight();
  if (rest < most / 2) return ScrollText(width, most); // too long for a question
  text_->setText(Lines(shown.left(last)));
  content_->insertWidget(content_->indexOf(text_) + 1, question.release());
  ScrollText(width, rest);
}

void TBoxForm::ScrollText(int width, int height) {
  const auto scroll = new QScrollArea;
  scroll->setFrameShape(QFrame::NoFrame);
  scroll->setWidgetResizable(true);
  content_->replaceWidget(text_, scroll);
  scroll->setWidget(text_);
  scroll->setMinimumSize(width + 24, height);
}

void TBoxForm::SetButtons(int buttons, std::string_view captions) {
  buttons_->clear();
  for (const auto &known : BoxButtons) {
    const auto key = CaptionKey(captions, known.name);
    if (key.empty() && !(buttons & known.button)) continue;
    const auto button = buttons_->addButton(QString::fromStdString(Loc(key.empty() ? known.key : key)), known.role);
    button->setObjectName(known.name);
    button->setProperty("result", known.result);
    if (key == "qsReplace" || key == "qsdestroy") button->setProperty("danger", true); // what stands there is lost
    connect(button, &QPushButton::clicked, this, [this, result = known.result] { done(result); });
  }
}

QPushButton *TBoxForm::Button(int result) const {
  for (const auto button : buttons_->buttons())
    if (button->property("result").toInt() == result) return static_cast<QPushButton *>(button);
  return nullptr;
}

void TBoxForm::SetDefault(int result, bool destroys) {
  if (result == Modal::None) {
    const auto safe = {Modal::Cancel, Modal::No, Modal::Abort}, confirming = {Modal::Yes, Modal::Ok};
    for (const int candidate : destroys ? safe : confirming)
      if (result == Modal::None && Button(candidate)) result = candidate;
  }
  if (destroys)
    for (const int confirming : {Modal::Yes, Modal::Ok})
      if (const auto button = Button(confirming)) button->setProperty("danger", true);
  if (const auto button = Button(result)) {
    button->setDefault(true);
    button->setProperty("plain", destroys); // one coloured button is enough
    button->setFocus();
  }
}

QCheckBox *TBoxForm::AddNoMoreBox(const std::string &text, bool checked) {
  const auto box = new QCheckBox(QString::fromStdString(text));
  box->setObjectName("NoMoreCb");
  box->setChecked(checked);
  content_->addWidget(box);
  return box;
}
