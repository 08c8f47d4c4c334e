/*
 * Runs the dialog in which a picture's properties are edited and its file is reworked. An address
 * goes to source_, which answers with a file name; Examine reads that file in a background job,
 * and Examined stores the outcome in look_ and file_, on which the preview, the enabling of the
 * controls and the OK button depend. picture_ carries the edits, while before_ keeps what the
 * dialog was opened with for comparison. Work on the file goes through StartJob and JobDone, and
 * isWorking_ locks the dialog in between. OK may itself start a resize, and then the dialog closes
 * only when that job has succeeded.
 */
#include "composition/windows/ImgInsertForm.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "composition/pictures/PictureCrop.h"
#include "composition/pictures/PicturesFX.h"
#include "composition/windows/ImgEditorForm.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui_ImgInsertForm.h"
#include <QApplication>
#include <QSignalBlocker>

namespace {

// In logical pixels; Examine multiplies it by the device pixel ratio, so at a ratio of 2 the
// stored preview may be 440 by 360.
constexpr QSize PreviewSize(220, 180);

struct TKindEntry {
  TPictureKind Kind;
  const char *Caption;
};
// The position of an entry is its index in ComboImageFileType: FillLists adds the captions in this
// order, and the handler of btnApplyWeight finds the kind again by the chosen index.
constexpr TKindEntry Kinds[] = {{TPictureKind::ItNone, "qsItAutomatic"},
                                {TPictureKind::itBmp, "qsitBmp"},
                                {TPictureKind::itJpeg, "qsitJpeg"},
                                {TPictureKind::itGif, "qsitGif"},
                                {TPictureKind::itPng, "qsitPng"}};

// Only ever shrinks. In a room of 220 by 180 a picture of 440 by 180 becomes 220 by 90, and one of
// 100 by 50 comes back as it is.
QImage NoLarger(const QImage &picture, QSize room) {
  const bool fits = picture.width() <= room.width() && picture.height() <= room.height();
  return fits ? picture : picture.scaled(room, Qt::KeepAspectRatio, Qt::SmoothTransformation);
}

// Fills the box anew in the current language and keeps the chosen position; a box that was empty
// gets its first entry. The signals are blocked because clear() reports an index of -1, which the
// handler of the alignment list would store in the picture.
void FillList(QComboBox &box, const std::vector<std::string> &keys) {
  const QSignalBlocker quiet(box);
  const int chosen = box.count() > 0 ? box.currentIndex() : 0;
  box.clear();
  for (const std::string &key : keys) box.addItem(QString::fromStdString(Loc(key)));
  box.setCurrentIndex(chosen);
}

} // namespace

// The widgets get their values before the Connect calls, so filling them doesn't run the handlers
// that write to picture_. before_ is copied from picture_ and must stay declared after it, as
// members are initialised in the order of their declaration.
TImgInsertForm::TImgInsertForm(TSession &session, const TInternetContext &internet,
                               std::optional<TPictureProperties> picture, int room)
    : TTradForm("ImgInsertForm"), ui_(std::make_unique<Ui::ImgInsertForm>()), session_(session),
      source_(session, internet), picture_(picture.value_or(TPictureProperties())), before_(picture_), isNew_(!picture),
      room_(room) {
  ui_->setupUi(this);
  for (QLabel *heading : {ui_->gbPoids, ui_->gbTransfo}) heading->setFont(Face(Type::Strong));
  ui_->LabelInfo->setFont(Face(Type::Small));
  FillLists();
  TradControls();
  ui_->Editurl->setText(QString::fromStdString(ShownSource(picture_.Address)));
  ui_->Editalt->setText(QString::fromStdString(picture_.AltText));
  ui_->ComboAlignementVertical->setCurrentIndex(picture_.Alignment);
  ui_->EditBorderWidth->setValue(picture_.Border);
  ui_->EditHSpace->setValue(picture_.HSpace);
  ui_->EditVSpace->setValue(picture_.VSpace);
  // ShowSize enables the size group by this box, so the box has to be set first.
  ui_->UserSizeCheckBox->setChecked(!picture_.Size.IsOwn());
  ShowSize();
  EnableEdition();
  ConnectProperties();
  ConnectSize();
  ConnectEdition();
  ui_->Editurl->setFocus();
  // A new picture has no address yet; its first look follows from what is typed or browsed.
  if (!isNew_) source_.Find(picture_.Address, [this](const std::string &file) { Examine(file); });
}

TImgInsertForm::~TImgInsertForm() = default;

// With hasProperties_ off, accept closes at once, without asking for an address or resizing the
// file. replaceWidget hands back the layout item of the widget it took out, which now belongs to
// the caller and is deleted here; the widget PC itself lives on, hidden.
void TImgInsertForm::HideProperties() {
  hasProperties_ = false;
  delete ui_->halves->replaceWidget(ui_->PC, ui_->tsImageEdition);
  ui_->tsImageEdition->show();
  ui_->PC->hide();
  ui_->btnApplyWeight->setFocus();
}

/// What was applied stays: then there is nothing to cancel.
void TImgInsertForm::NameCancel() {
  if (isApplied_) ui_->buttons->button(QDialogButtonBox::Cancel)->setText(QString::fromStdString(Loc("qsClose")));
}

// Renews the texts that the code sets itself. ShowPreview works from look_, so the file isn't read
// again.
void TImgInsertForm::LanguageChanged() {
  NameCancel();
  FillLists();
  ShowPreview();
}

// Has to run before the constructor chooses an alignment, since an index can't be set in an empty
// list.
void TImgInsertForm::FillLists() {
  std::vector<std::string> alignments, kinds;
  for (const TPictureAlignment &alignment : PictureAlignments) alignments.push_back(alignment.Caption);
  for (const TKindEntry &kind : Kinds) kinds.push_back(kind.Caption);
  FillList(*ui_->ComboAlignementVertical, alignments);
  FillList(*ui_->ComboImageFileType, kinds);
  for (QComboBox *unit : {ui_->WidthCombo, ui_->HeightCombo}) FillList(*unit, {"qsPixels", "qsPercent"});
}

// Properties

void TImgInsertForm::ConnectProperties() {
  // Each change of the address starts the timer again, so typing with pauses shorter than 500 ms
  // leads to one look, half a second after the last key.
  TimerWaitChange_.setSingleShot(true);
  TimerWaitChange_.setInterval(500);
  connect(&TimerWaitChange_, &QTimer::timeout, this, &TImgInsertForm::SourceChanged);
  // look_ describes the former address, so it goes at once, which also disables the work on the
  // file, and an OK that was waiting for it is withdrawn. file_ stays, because Examined compares
  // it with the file found next.
  connect(ui_->Editurl, &QLineEdit::textChanged, this, [this] {
    look_.reset();
    acceptsWhenFound_ = false;
    EnableEdition();
    TimerWaitChange_.start();
  });
  connect(ui_->BrowseBtn, &QPushButton::clicked, this, &TImgInsertForm::Browse);
  connect(ui_->Editalt, &QLineEdit::textChanged, this,
          [this](const QString &text) { picture_.AltText = text.toStdString(); });
  connect(ui_->ComboAlignementVertical, &QComboBox::currentIndexChanged, this,
          [this](int alignment) { picture_.Alignment = alignment; });
  connect(ui_->EditBorderWidth, &QSpinBox::valueChanged, this, [this](int width) { picture_.Border = width; });
  connect(ui_->EditHSpace, &QSpinBox::valueChanged, this, [this](int space) { picture_.HSpace = space; });
  connect(ui_->EditVSpace, &QSpinBox::valueChanged, this, [this](int space) { picture_.VSpace = space; });
}

void TImgInsertForm::ConnectSize() {
  // clicked comes only from the user, unlike toggled, so the setChecked calls in Examined and
  // JobDone don't throw the size away. Unticking goes back to the file's own size.
  connect(ui_->UserSizeCheckBox, &QCheckBox::clicked, this, [this](bool on) {
    if (!on) picture_.Size = TPictureSize(picture_.Size.Own());
    ShowSize();
    if (on) ui_->EditImageWidth->setFocus();
  });
  // ShowSize writes both fields again, as the other measure may have followed this one. It blocks
  // their signals, so the two handlers don't set each other off.
  connect(ui_->EditImageWidth, &QSpinBox::valueChanged, this, [this](int width) {
    picture_.Size.SetWidth(width);
    ShowSize();
  });
  connect(ui_->EditImageHeight, &QSpinBox::valueChanged, this, [this](int height) {
    picture_.Size.SetHeight(height);
    ShowSize();
  });
  // Index 1 is percent, by the order in which FillLists adds the units. activated is sent only for
  // a choice of the user, so the setCurrentIndex calls in ShowSize don't come back here.
  for (QComboBox *unit : {ui_->WidthCombo, ui_->HeightCombo})
    connect(unit, &QComboBox::activated, this, [this] {
      picture_.Size.SetUnits(ui_->WidthCombo->currentIndex() == 1, ui_->HeightCombo->currentIndex() == 1);
      ShowSize();
    });
  connect(ui_->ProportionsCheck, &QCheckBox::clicked, this, [this](bool on) {
    picture_.Size.KeepProportions(on);
    ShowSize();
  });
}

// Brings the widgets in line with picture_.Size. It reads UserSizeCheckBox but doesn't set it, so
// whoever replaces the size sets that box before calling this.
void TImgInsertForm::ShowSize() {
  const TPictureSize &size = picture_.Size;
  const auto show = [](TPictureNumber &field, int value, int most) {
    const QSignalBlocker quiet(field);
    // The maximum comes first: under an old maximum of 100, a new value of 220 would be cut to
    // 100. Lowering the maximum can change the value too, which is why the signals are already
    // blocked here.
    field.setMaximum(most);
    if (field.value() != value) field.setValue(value);
  };
  show(*ui_->EditImageWidth, size.Width().Value, size.MostWidth());
  show(*ui_->EditImageHeight, size.Height().Value, size.MostHeight());
  // The flag serves as the index: false is 0 for pixels, true is 1 for percent.
  ui_->WidthCombo->setCurrentIndex(size.Width().IsPercent);
  ui_->HeightCombo->setCurrentIndex(size.Height().IsPercent);
  ui_->ProportionsCheck->setVisible(size.CanKeepProportions());
  ui_->SizeGroup->setEnabled(ui_->UserSizeCheckBox->isChecked());
}

void TImgInsertForm::Browse() {
  // A reference into the program's settings, so the assignment below is what remembers the folder
  // for next time.
  std::string &folder = session_.Program.Folders[size_t(DefaultFolder::Images)];
  const auto file = session_.Ask.AskFile({.kinds = "img,all", .start = folder});
  if (!file) return;
  // A picture that the program copied itself tells nothing of where people keep theirs.
  if (!BeginsNoCase(*file, session_.Folders.Campaigns)) folder = FolderOf(*file);
  // The new text starts the timer through textChanged; SourceChanged stops it again and looks at
  // once. Called directly, it also looks when the same file was picked again and the text didn't
  // change.
  ui_->Editurl->setText(QString::fromStdString(*file));
  SourceChanged();
}

// Reached from the timer, from Browse and from accept. The timer is stopped first, so that one
// change isn't looked up twice and accept no longer takes the address for unfinished.
void TImgInsertForm::SourceChanged() {
  TimerWaitChange_.stop();
  picture_.Address = AddressOfSource(ui_->Editurl->text().toStdString());
  source_.Find(picture_.Address, [this](const std::string &file) { Examine(file); });
}

// What is seen of the file

void TImgInsertForm::Examine(const std::string &file) {
  if (file.empty()) {
    TLook none;
    none.Error = LocFormat("qsNoPictureFile", ShownSource(picture_.Address));
    return Examined(none);
  }
  const auto look = [file, folder = session_.Campaign.Folder, scale = devicePixelRatio()](TJob &, TLook &seen) {
    seen.File = file;
    try {
      const std::string bytes = ReadFile(file);
      seen.Bytes = int64_t(bytes.size());
      seen.Info = ReadPictureInfo(bytes);
      seen.Transforms = QualityGraphicTransformsDetails(folder, file);
      // Counted in device pixels: a shown size of 800 by 600 at a scale of 2 asks for 1600 by
      // 1200. NoLarger then holds the picture to that, whatever size the reader returns.
      const QSize large = TPictureCrop::ShownSize(seen.Info.Size) * scale;
      const QImage picture = ReadPicture(bytes, large).Pixels;
      seen.ForCrop = NoLarger(picture, large);
      seen.Small = NoLarger(seen.ForCrop, PreviewSize * scale);
    } catch (const ETovarelle &error) {
      // Kept as text in the look, from which ShowPreview and accept tell it; Examined takes any
      // error to mean that there is no usable file.
      seen.Error = error.what();
    }
  };
  looking_ = session_.Jobs.Start<TLook>(look, {.OnEnd = [this](TLook &seen) { Examined(seen); }});
}

void TImgInsertForm::Examined(const TLook &look) {
  // Must be worked out before file_ is overwritten. It is false for the picture that the dialog
  // was opened with, whose size in the message is kept, and after a job, where JobDone has already
  // put the new name in file_.
  const bool isOther = file_ != look.File && (isNew_ || picture_.Address != before_.Address);
  look_ = look;
  file_ = look.Error.empty() ? look.File : "";
  if (!file_.empty() && isOther) {
    // Example: a former width of 300 pixels is given to a new picture 800 wide, but one only 200
    // wide keeps the size that New chose. A former width in percent, or of 0, has no say.
    const TPictureSize::TMeasure former = before_.Size.Width();
    picture_.Size = TPictureProperties::New(look.Info.Size, room_).Size;
    // Another picture takes the room of the former one.
    if (!former.IsPercent && former.Value > 0 && former.Value < look.Info.Size.width())
      picture_.Size.SetWidth(former.Value);
    ui_->UserSizeCheckBox->setChecked(!picture_.Size.IsOwn());
    ShowSize();
  }
  // This box is only ticked here, never unticked, while the two mirror boxes follow the file both
  // ways.
  if (look.Transforms.ReduceColors) ui_->cb256c->setChecked(true);
  ui_->ckFlipHrz->setChecked(look.Transforms.MirrorLeftRight);
  ui_->ckFlipVert->setChecked(look.Transforms.MirrorTopBottom);
  ShowPreview();
  EnableEdition();
  // The flag is cleared before the call, so that one OK is carried out once and a later look
  // doesn't close the dialog.
  if (std::exchange(acceptsWhenFound_, false)) accept();
}

void TImgInsertForm::ShowPreview() {
  if (!look_) return;
  const bool isGood = look_->Error.empty();
  QPixmap picture = isGood ? QPixmap::fromImage(look_->Small) : Icon("image-broken").pixmap(Size::LargeIcon);
  // Small was made in device pixels; with the ratio set, 440 by 360 at a ratio of 2 takes up 220
  // by 180 on the screen.
  if (isGood) picture.setDevicePixelRatio(devicePixelRatio());
  ui_->ImageMem->setPixmap(picture);
  // A bar in an error message stands for a line break in this label.
  ui_->LabelInfo->setText(QString::fromStdString(
      !isGood
          ? Replace(look_->Error, "|", "\n")
          : LocFormat("qsPictureInfo", look_->Info.Size.width(), look_->Info.Size.height(), GetStrSize(look_->Bytes)) +
                (look_->Info.IsAnimated ? "\n" + Loc("qsPictureAnimated") : "")));
}

// Work on the file

void TImgInsertForm::ConnectEdition() {
  connect(ui_->rbFlip, &QRadioButton::toggled, this, &TImgInsertForm::EnableEdition);
  connect(ui_->btnApplyWeight, &QPushButton::clicked, this, [this] {
    // A list without a choice reports -1, which would reach outside the table; it is raised to 0,
    // the entry ItNone.
    StartJob({.Job = TPictureJob::LowerWeight,
              .Kind = Kinds[std::max(ui_->ComboImageFileType->currentIndex(), 0)].Kind,
              .ReduceColors = ui_->cb256c->isChecked()});
  });
  connect(ui_->btnApplyTransfo, &QPushButton::clicked, this, &TImgInsertForm::ApplyTransformation);
  connect(ui_->rbCrop, &QPushButton::clicked, this, &TImgInsertForm::CropImage);
}

/// An animated picture would stand still.
bool TImgInsertForm::CanEditFile() const { return !isWorking_ && look_ && !file_.empty() && !look_->Info.IsAnimated; }

// Has to be called after each change of isWorking_, look_, file_ or the address, as nothing else
// here renews these states. KeepsFile and NewFileSize read the state of cbResizeImageFile, so that
// one matters beyond its looks.
void TImgInsertForm::EnableEdition() {
  const bool can = CanEditFile();
  for (QWidget *widget : std::initializer_list<QWidget *>{ui_->ComboImageFileType, ui_->cb256c, ui_->btnApplyWeight,
                                                          ui_->rbFlip, ui_->rbCrop, ui_->btnApplyTransfo})
    widget->setEnabled(can);
  // One of the web stays there, unless its file is worked on.
  for (QWidget *widget : std::initializer_list<QWidget *>{ui_->rbResetImage, ui_->cbResizeImageFile})
    widget->setEnabled(can && PathOfReference(picture_.Address));
  for (QWidget *flip : {ui_->ckFlipHrz, ui_->ckFlipVert}) flip->setEnabled(can && ui_->rbFlip->isChecked());
  ui_->tsImageProperties->setEnabled(!isWorking_);
  ui_->buttons->setEnabled(!isWorking_);
}

void TImgInsertForm::ApplyTransformation() {
  if (ui_->rbResetImage->isChecked()) return StartJob({.Job = TPictureJob::Reset});
  // Both flags are sent as they stand, not just the one that was changed; Examined has set the
  // boxes from the transforms of the file.
  StartJob({.Job = TPictureJob::Mirror,
            .MirrorLeftRight = ui_->ckFlipHrz->isChecked(),
            .MirrorTopBottom = ui_->ckFlipVert->isChecked()});
}

void TImgInsertForm::CropImage() {
  // The file was read some time ago and may have been deleted since.
  if (!FileExists(file_)) {
    QApplication::beep();
    return session_.Ask.Tell(LocFormat("qsOpenError", file_), Picture::Stopped);
  }
  // The window works on the reduced picture ForCrop, and gets the real size of the file along with
  // it.
  TImgEditorForm form(look_->ForCrop, look_->Info.Size, session_.Ask);
  if (form.ShowModal() == Modal::Ok) StartJob({.Job = TPictureJob::Crop, .Crop = form.Part()});
}

// isWorking_ is set before EnableEdition, which locks the controls by it. The order is copied into
// both lambdas because callers pass a temporary that is gone before the job ends. A failure leaves
// File empty, and by that JobDone knows it.
void TImgInsertForm::StartJob(const TPictureOrder &order) {
  isWorking_ = true;
  EnableEdition();
  setCursor(Qt::BusyCursor);
  ui_->LabelInfo->setText(QString::fromStdString(Loc("qsPictureBeingMade")));
  const auto make = [order, file = file_, folder = session_.Campaign.Folder](TJob &, TMade &made) {
    try {
      made.File = QualityGraphicJob(folder, QualityGraphicJobFileNames(folder, file), order);
    } catch (const ETovarelle &error) {
      made.Error = error.what();
    }
  };
  job_ = session_.Jobs.Start<TMade>(make, {.OnEnd = [this, order](TMade &made) { JobDone(made, order); }});
}

void TImgInsertForm::JobDone(const TMade &made, const TPictureOrder &order) {
  isWorking_ = false;
  unsetCursor();
  if (made.File.empty()) {
    EnableEdition();
    // Puts back the information that the notice of StartJob had replaced.
    ShowPreview();
    return session_.Ask.Tell(made.Error, Picture::Stopped);
  }
  const QSize own = ReadPictureInfo(ReadFile(made.File)).Size;
  file_ = made.File;
  picture_.Address = FileUrl(made.File);
  // The size is carried over to the new file only when its own size differs: 800 by 600 that is
  // mirrored stays 800 by 600 and needs nothing.
  if (own != picture_.Size.Own()) picture_.Size = picture_.Size.InFile(own);
  {
    // Otherwise textChanged would drop look_ and start the timer for an address that is already
    // known.
    const QSignalBlocker quiet(ui_->Editurl);
    ui_->Editurl->setText(QString::fromStdString(ShownSource(picture_.Address)));
  }
  ui_->UserSizeCheckBox->setChecked(!picture_.Size.IsOwn());
  ShowSize();
  EnableEdition();
  if (OnFileChanged) {
    OnFileChanged(picture_);
    isApplied_ = true;
    NameCancel();
  }
  // Only accept orders a resize, so its end is the end of the dialog. The base class is called
  // because the own accept would go through its checks again.
  if (order.Job == TPictureJob::Resize) return TTradForm::accept();
  Examine(file_);
}

// Closing

/// That the file is to get, if any. An untouched picture keeps its file, whatever size it is shown in.
std::optional<QSize> TImgInsertForm::NewFileSize() const {
  if (!CanEditFile() || !ui_->cbResizeImageFile->isChecked() || !PathOfReference(picture_.Address)) return {};
  // For the picture and address of the opening, only a changed width or height can lead to a new
  // file.
  const bool isOther = isNew_ || picture_.Address != before_.Address;
  const bool isTurned = isOther && look_->Info.IsTurned; // not every mail program heeds the file's note
  const bool isSized =
      isOther || picture_.Size.Width() != before_.Size.Width() || picture_.Size.Height() != before_.Size.Height();
  if (!isTurned && !(isSized && ui_->UserSizeCheckBox->isChecked())) return {};
  const QSize size = FileSize();
  // A turned picture is written again even when its size stays the same; any other only for a size
  // that differs from the file's.
  return isTurned || size != look_->Info.Size ? std::optional(size) : std::nullopt;
}

/// That the message's size asks for.
QSize TImgInsertForm::FileSize() const {
  const TPictureSize &size = picture_.Size;
  if (!size.CanKeepProportions() || size.Width().Value == 0) return size.Pixels(); // percents are those of the file
  // When the untouched file can't be read, the plain size in pixels serves, so that OK still goes
  // through.
  try {
    return SharpSize(size.Pixels(), UntouchedSize(session_.Campaign.Folder, file_));
  } catch (const ETovarelle &) {
    return size.Pixels();
  }
}

bool TImgInsertForm::KeepsFile() const {
  // A disabled box is no refusal: it may be unticked merely because the file can't be worked on.
  return ui_->cbResizeImageFile->isEnabled() && !ui_->cbResizeImageFile->isChecked();
}

void TImgInsertForm::accept() {
  if (isWorking_) return QApplication::beep();
  if (!hasProperties_) return TTradForm::accept();
  if (isNew_ && ui_->Editurl->text().trimmed().isEmpty()) {
    ui_->Editurl->setFocus();
    return QApplication::beep();
  }
  // The address is still being looked up. The OK is remembered and Examined repeats it; a running
  // timer is cut short so that nobody waits out the 500 ms.
  if (TimerWaitChange_.isActive() || !look_) {
    acceptsWhenFound_ = true;
    if (TimerWaitChange_.isActive()) SourceChanged();
    return;
  }
  // A picture already in the message may get other properties even if its file can't be found, as
  // long as its address is the old one.
  const bool isUntouched = !isNew_ && picture_.Address == before_.Address;
  if (file_.empty() && !isUntouched) {
    ui_->Editurl->setFocus();
    return session_.Ask.Tell(look_->Error, Picture::Stopped);
  }
  // JobDone closes the dialog after this job; if it fails, the dialog stays open with the message.
  if (const auto size = NewFileSize()) return StartJob({.Job = TPictureJob::Resize, .Size = *size});
  TTradForm::accept();
}

void TImgInsertForm::reject() {
  // The job reports to this form when it ends, so the form stays open until then.
  if (isWorking_) return QApplication::beep();
  TTradForm::reject();
}
