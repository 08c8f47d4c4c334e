/*
 * Shows a web copy in a modal form and hands the edited one back when it is confirmed. EditWebCopy
 * builds the form from the caller's copy; GetFromControls reads the fields into a new value, and
 * accept checks that value before it goes to copy_, from where the caller gets it. Fonts go
 * another way: ChooseFont writes them straight into the pieces, and GetFromControls joins them
 * with the typed texts. The list of sites ends with an entry for none, and both UpdateFTPControls
 * and GetFromControls count on its standing last.
 */
#include "publishing/windows/WebCopyEdit.h"
#include "publishing/windows/FTPSitesForm.h"
#include "session/Senders.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "ui/Named.h"
#include "ui/PostOnce.h"
#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QToolButton>

namespace {

QWidget *InRow(std::initializer_list<QWidget *> widgets) {
  // The layout makes the widgets children of the returned one, which gets its own parent when the
  // form's layout takes it.
  const auto both = new QWidget;
  const auto row = new QHBoxLayout(both);
  row->setContentsMargins(0, 0, 0, 0);
  for (QWidget *widget : widgets) row->addWidget(widget);
  return both;
}

/// Nobody sees a link without one.
TWebCopyTextItem WithText(TWebCopyTextItem link) {
  // A text of blanks counts as none. This fills just what the form opens with: accept still
  // refuses a link whose text was emptied afterwards.
  if (TrimView(link.Text).empty()) link.Text = Loc("qsWebCopyDefault");
  return link;
}

} // namespace

TWebCopyEdit::TWebCopyEdit(TSession &session, const TWebCopyInfos &copy)
    : TTradForm("WebCopyEdit"), session_(session),
      copy_(copy), before_{copy.Before}, link_{WithText(copy.Link)}, after_{copy.After},
      name_(Named<QLineEdit>("EdNameContent")), advanced_(Named<QCheckBox>("btnAdvanced")),
      php_(new QRadioButton("PHP")), asp_(new QRadioButton("ASP")), sites_(Named<QComboBox>("CbFTP")),
      form_(new QFormLayout) {
  const auto label = [](const char *name, QWidget *field) {
    const auto text = Named<QLabel>(name);
    text->setBuddy(field);
    return text;
  };
  form_->setHorizontalSpacing(Space::Group);
  form_->setVerticalSpacing(Space::Row);
  // The name goes through Loc, as the texts of the pieces do, but GetFromControls reads back what
  // is shown: a confirmed copy holds the shown text.
  name_->setText(QString::fromStdString(Loc(copy.Name)));
  name_->setMinimumWidth(420);
  form_->addRow(label("lblNameWc", name_), name_);
  AddPiece(*form_, before_, "lblBefore", "edBefore", "btnBefore");
  AddPiece(*form_, link_, "lblLink", "edLink", "btnLink");
  AddPiece(*form_, after_, "lblAfter", "edAfter", "btnAfter");
  form_->addRow("", advanced_);
  const auto manage = Named<QPushButton>("btnFTPSites");
  // Push buttons in a dialog are autoDefault by themselves, so Enter could open the sites instead
  // of confirming the form.
  manage->setAutoDefault(false);
  sites_->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
  form_->addRow(label("lblFTP", sites_), InRow({sites_, manage}));
  // One parent for both makes the radio buttons exclude each other. PHP is checked for whatever
  // type isn't ASP.
  const auto types = InRow({php_, asp_});
  static_cast<QHBoxLayout *>(types->layout())->addStretch();
  form_->addRow(Named<QLabel>("lblType"), types);
  (copy.PageType == TWebCopyPageType::wcptASP ? asp_ : php_)->setChecked(true);
  advanced_->setChecked(copy.UseAdvanced);

  const auto buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
  connect(buttons, &QDialogButtonBox::accepted, this, &TWebCopyEdit::accept);
  connect(buttons, &QDialogButtonBox::rejected, this, &TWebCopyEdit::reject);
  // Connected after the box got its state, which is why the constructor has to call ShowAdvanced
  // itself.
  connect(advanced_, &QCheckBox::toggled, this, &TWebCopyEdit::ShowAdvanced);
  // The fields are read when the posted call runs, not at the click. The name that the manager
  // returns is then chosen in a freshly filled list.
  connect(manage, &QPushButton::clicked, this, [this] {
    PostOnce(this, "sites",
             [this] { UpdateFTPControls(TFTPSitesForm(session_).ShowFTPSites(GetFromControls().FTPNickName)); });
  });
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Page);
  column->setSpacing(Space::Page);
  column->addLayout(form_);
  column->addWidget(buttons);
  UpdateFTPControls(copy.FTPNickName);
  ShowAdvanced();
  TradControls();
}

void TWebCopyEdit::AddPiece(QFormLayout &form, TPiece &piece, const char *label, const char *field,
                            const char *button) {
  piece.text = Named<QLineEdit>(field);
  piece.text->setText(QString::fromStdString(Loc(piece.item.Text)));
  // Else a text longer than the field would show its end.
  piece.text->setCursorPosition(0);
  piece.font = Named<QToolButton>(button);
  piece.font->setIcon(Icon("text-aa"));
  // The lambdas keep a reference to the piece, so it must be a member that lives as long as the
  // form, not a local.
  connect(piece.font, &QToolButton::clicked, this,
          [this, &piece] { PostOnce(this, "font", [this, &piece] { ChooseFont(piece.item); }); });
  piece.row = InRow({piece.text, piece.font});
  const auto text = Named<QLabel>(label);
  text->setBuddy(piece.text);
  form.addRow(text, piece.row);
}

// Works on a copy of the font, so a cancelled dialog changes nothing. FontColor has red in its
// lowest byte, then green, then blue: 33023 is 0x0080FF and gives red 255, green 128, blue 0.
void TWebCopyEdit::ChooseFont(TWebCopyTextItem &item) {
  const auto has = [&item](unsigned style) { return (item.FontStyle & style) != 0; };
  const auto byte = [&item](int shift) { return static_cast<int>(item.FontColor >> shift & 0xFF); };
  TFontChoice font{.name = item.FontName,
                   .size = item.FontSize,
                   .bold = has(TWebCopyTextItem::Bold),
                   .italic = has(TWebCopyTextItem::Italic),
                   .underline = has(TWebCopyTextItem::Underline),
                   .strikeOut = has(TWebCopyTextItem::StrikeOut),
                   .color = QColor(byte(0), byte(8), byte(16))};
  if (!SelectFontDialog(font)) return;
  item.FontName = font.name;
  item.FontSize = font.size;
  item.FontStyle = (font.bold ? TWebCopyTextItem::Bold : 0u) | (font.italic ? TWebCopyTextItem::Italic : 0u) |
                   (font.underline ? TWebCopyTextItem::Underline : 0u) |
                   (font.strikeOut ? TWebCopyTextItem::StrikeOut : 0u);
  item.FontColor = static_cast<uint32_t>(font.color.red() | font.color.green() << 8 | font.color.blue() << 16);
}

void TWebCopyEdit::ShowAdvanced() {
  const bool isShown = advanced_->isChecked();
  // Hiding loses nothing: GetFromControls reads these two pieces even when they can't be seen. The
  // label isn't part of the row widget and has to be hidden apart.
  for (const TPiece *piece : {&before_, &after_}) {
    piece->row->setVisible(isShown);
    form_->labelForField(piece->row)->setVisible(isShown);
  }
  link_.font->setVisible(isShown);
  adjustSize();
}

void TWebCopyEdit::UpdateFTPControls(const std::string &chosen) {
  sites_->clear();
  for (const TUploadFtpSite &site : session_.UploadSites.Sites) sites_->addItem(QString::fromStdString(site.NickName));
  sites_->addItem(QString::fromStdString(Loc("qsNoFTPSelected")));
  const auto isOfAnother = [this](const TUploadFtpSite &site) {
    return !TSenders(session_).OwnerOf(site, session_.Campaign.Content.HeaderInfos.FromMail).empty();
  };
  // A lone site is proposed when none was chosen, unless OwnerOf finds an owner for it with the
  // campaign's sender address. A chosen name that isn't in the list leads to the last entry, the
  // one for none.
  const bool isOnlyOne =
      chosen.empty() && session_.UploadSites.Sites.size() == 1 && !isOfAnother(session_.UploadSites.Sites[0]);
  const int index = isOnlyOne ? 0 : session_.UploadSites.ExistsNickName(chosen);
  sites_->setCurrentIndex(index >= 0 ? index : sites_->count() - 1);
  sites_->setEnabled(sites_->count() > 1);
}

TWebCopyInfos TWebCopyEdit::GetFromControls() const {
  // Starts from the copy that the form got, so that what has no field here, such as the ID, is
  // kept.
  TWebCopyInfos copy = copy_;
  copy.Name = Trim(name_->text().toStdString());
  copy.PageType = asp_->isChecked() ? TWebCopyPageType::wcptASP : TWebCopyPageType::wcptPHP;
  copy.UseAdvanced = advanced_->isChecked();
  const auto take = [](TWebCopyTextItem &item, const TPiece &piece) {
    item = piece.item;
    item.Text = piece.text->text().toStdString();
  };
  take(copy.Before, before_);
  take(copy.Link, link_);
  take(copy.After, after_);
  // With two sites the list has three entries: 0 and 1 are sites, 2 means none and gives an empty
  // name.
  const bool hasSite = sites_->currentIndex() >= 0 && sites_->currentIndex() < sites_->count() - 1;
  copy.FTPNickName = hasSite ? sites_->currentText().toStdString() : "";
  return copy;
}

void TWebCopyEdit::accept() {
  const TWebCopyInfos copy = GetFromControls();
  const std::string sameName = session_.WebCopies.GetItemIDByName(copy.Name);
  // The first fault found is the one told. A name in use is a fault just when its copy has another
  // ID, so a copy can keep its own name.
  const char *fault = copy.FTPNickName.empty()                               ? "qsWebCopyMustSelectFTP"
                      : !sameName.empty() && !EqualNoCase(sameName, copy.ID) ? "qsWebCopySameNameExists"
                      : copy.Name.empty()                                    ? "qsWebCopyAddMissed"
                      : TrimView(copy.Link.Text).empty()                     ? "qsWebCopyNoText"
                                                                             : "";
  if (!*fault) {
    copy_ = copy;
    return TTradForm::accept();
  }
  session_.Ask.Ask({.text = Loc(fault), .caption = Loc("qsDialogCaptionAttention"), .picture = Picture::Stopped});
  // A missing site leaves the focus where it was; the other faults move it to the field to be
  // mended.
  if (copy.FTPNickName.empty()) return;
  (std::string_view(fault) == "qsWebCopyNoText" ? link_.text : name_)->setFocus();
}

bool TWebCopyEdit::EditWebCopy(TSession &session, TWebCopyInfos &copy) {
  TWebCopyEdit form(session, copy);
  if (form.ShowModal() != Modal::Ok) return false;
  copy = form.copy_;
  return true;
}
