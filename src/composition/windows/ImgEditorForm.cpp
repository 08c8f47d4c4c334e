/*
 * Builds a dialog around a crop view: a menu for the frame's proportions, labels for the frame and
 * the mouse position, and buttons to crop or cancel. The view owns the crop, the menu changes its
 * proportion, and the view's signals refresh the labels. The picture itself is not cut here: after
 * a confirmed crop the caller reads the rectangle from Part().
 */
#include "composition/windows/ImgEditorForm.h"
#include "composition/windows/CropView.h"
#include "shared/Acts.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include <QActionGroup>
#include <QHBoxLayout>
#include <QLabel>
#include <QMenu>
#include <QPushButton>
#include <QScrollArea>
#include <QToolButton>
#include <QVBoxLayout>

TImgEditorForm::TImgEditorForm(const QImage &shown, QSize picture, TAsk &ask)
    : TTradForm("ImgEditorForm"), ask_(ask), view_(new TCropView(shown, picture)), scroll_(Named<QScrollArea>("sb")),
      mouse_(new QLabel), frame_(Named<QLabel>("LabelFrame")) {
  const auto proportion = Named<QToolButton>("tbxProp");
  proportion->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
  proportion->setIcon(Icon("frame-corners"));
  proportion->setPopupMode(QToolButton::InstantPopup);
  const auto menu = new QMenu(proportion);
  // An action group is exclusive by default, so choosing one proportion clears the others.
  const auto choices = new QActionGroup(menu);
  for (const auto &[name, keeps] : {std::pair("TbxNoProp", TCropProportion::Free),
                                    {"TbxPropWidth", TCropProportion::LikePicture},
                                    {"TbxPropHeight", TCropProportion::Turned}}) {
    const auto choice = menu->addAction("");
    choice->setObjectName(name);
    choice->setCheckable(true);
    choice->setChecked(keeps == TCropProportion::Free);
    choices->addAction(choice);
    // `keeps` is copied, since the loop's variable is gone when the action is triggered.
    connect(choice, &QAction::triggered, this, [this, keeps = keeps] { view_->Crop().KeepProportion(keeps); });
  }
  proportion->setMenu(menu);

  // The scroll area takes ownership of the view. A view smaller than the area is centred, a larger
  // one gets scroll bars.
  scroll_->setWidget(view_);
  scroll_->setAlignment(Qt::AlignCenter);
  const auto cancel = new QPushButton, crop = new QPushButton;
  cancel->setObjectName("btnCancel");
  crop->setObjectName("tbxCrop");
  crop->setIcon(Icon("crop", Tone::OnFill));
  // Enter presses this button, as the view leaves that key to the dialog.
  crop->setDefault(true);
  connect(cancel, &QPushButton::clicked, this, &TImgEditorForm::reject);
  connect(crop, &QPushButton::clicked, this, &TImgEditorForm::accept);

  const auto bottom = new QHBoxLayout;
  // Fixed least widths keep the row from jumping as the numbers grow and shrink.
  for (QLabel *label : {mouse_, frame_}) label->setMinimumWidth(label == mouse_ ? 80 : 200);
  for (QWidget *widget : std::initializer_list<QWidget *>{proportion, frame_, mouse_}) bottom->addWidget(widget);
  bottom->addStretch();
  bottom->addWidget(cancel);
  bottom->addWidget(crop);
  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Group);
  column->addWidget(scroll_, 1);
  column->addLayout(bottom);

  connect(view_, &TCropView::FrameChanged, this, &TImgEditorForm::ShowFrame);
  connect(view_, &TCropView::MouseOver, this,
          [this](const QPoint &at) { mouse_->setText(QString("%1,%2").arg(at.x()).arg(at.y())); });
  TradControls();
  // The first frame was set up before the signal was connected, so its text has to be asked for
  // once.
  ShowFrame();
  // The arrow keys work on the frame only while the view has the focus.
  view_->setFocus();
  // The view's size is held between 560 by 240 and 1000 by 640, then gets room for margins and the
  // lower row. A view of 300 by 200 opens at 640 by 360, one of 1600 by 900 at 1080 by 760.
  resize(view_->size().expandedTo({560, 240}).boundedTo({1000, 640}) + QSize(80, 120));
}

void TImgEditorForm::ShowFrame() { frame_->setText(QString::fromStdString(view_->Crop().RectText())); }

void TImgEditorForm::accept() {
  const TActQuestion question{.text = Loc("qsCropReplaceImageInQualityCache"),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"ImgEditorForm.tbxCrop.Caption"}};
  // Without a yes the form stays open with its frame as it was.
  if (!AskAct(ask_, question)) return;
  // Set only here, so after a cancel Part() is still a null rectangle.
  part_ = view_->Crop().Rect();
  TTradForm::accept();
}
