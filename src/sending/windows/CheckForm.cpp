#include "sending/windows/CheckForm.h"
#include "ui/ImagePrintJob.h"
#include "ui/Look.h"
#include "ui/PostOnce.h"
#include "workspace/windows/Help.h"
#include <QHBoxLayout>
#include <QPushButton>

namespace {
constexpr int PrintedWidth = 800;

/// "Send to 60 people: Monday 15 March 2027, 9:00"
std::string WhatIsSent(const TSendNumbers &numbers) {
  const std::string people =
      LocFormat(numbers.TotalDest == 1 ? "qsCheckSendOne" : "qsCheckSendMany", numbers.TotalDest);
  return numbers.ScheduledSendDate ? people + ": " + DateAndTimeInWords(numbers.ScheduledSendDate) : people;
}
} // namespace

TCheckForm::TCheckForm(const TChecklist &checklist, const TSendNumbers &numbers)
    : TTradForm("CheckForm"), checklist_(checklist), external_(std::make_shared<TIEExternalAutoObject>()),
      viewer_(new TIE4WebBrowser(PageKind::Program)) {
  external_->AddMethod("ShowSection", [this](TPageCall &call) { return checklist_.ShowSection(call[0].Text()); });
  external_->AddMethod("ReplaceText", [this](TPageCall &call) { return checklist_.ReplaceText(call[0].Text()); });
  external_->AddMethod("SelectStart", [](TPageCall &) { return true; });
  for (const char *unused : {"EditFocus", "WebClick"}) external_->AddMethod(unused, [](TPageCall &) { return ""; });
  external_->AddMethod("loc", [](TPageCall &call) { return Loc(call[0].Text()); });
  viewer_->setObjectName("Viewer");
  viewer_->SetExternal(external_);
  viewer_->OnBeforeNavigate2([this](const std::string &address) { return ViewerBeforeNavigate2(address); });

  const auto buttons = new QHBoxLayout;
  buttons->setContentsMargins(Space::Group, 0, Space::Group, Space::Group);
  buttons->addStretch();
  const auto add = [&](const char *name, auto run) {
    const auto button = new QPushButton;
    button->setObjectName(name);
    connect(button, &QPushButton::clicked, this, run);
    buttons->addWidget(button);
    return button;
  };
  add("PrintBtn", [this] { PostOnce(this, "print", [this] { PrintBtnClick(); }); })->setAutoDefault(false);
  add("CancelBut", [this] { done(Rejected); })->setAutoDefault(false);
  add("OkBut", [this] { done(Accepted); })->setDefault(true);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->addWidget(viewer_, 1);
  column->addLayout(buttons);
  setMinimumSize(405, 480);
  resize(560, 640);
  TradControls();
  findChild<QPushButton *>("OkBut")->setText(QString::fromStdString(WhatIsSent(numbers)));
  viewer_->Navigate2("Checklist.html");
}

TCheckForm::~TCheckForm() = default;

bool TCheckForm::ViewerBeforeNavigate2(const std::string &address) {
  if (const size_t help = address.find("CHM?"); help != std::string::npos) {
    PostOnce(this, "help", [topic = address.substr(help + 4)] { ShowHelp(topic); });
    return false;
  }
  const size_t link = address.find("DLL?");
  if (link == std::string::npos) return true;
  PostOnce(this, "link", [this, place = PlaceOfLink(address.substr(link + 4))] {
    if (place == SendPlace::None) return;
    place_ = place;
    done(Rejected);
  });
  return false;
}

/// Taken from a view of its own, since a picture gives its view another size.
void TCheckForm::PrintBtnClick() {
  printed_ = std::make_unique<TIE4WebBrowser>(PageKind::Program);
  printed_->SetExternal(external_);
  printed_->Navigate2("Checklist.html");
  printed_->TakePicture(PrintedWidth, [this](const QImage &picture) {
    PostOnce(this, "print", [this, picture] {
      if (picture.isNull()) return;
      TImagePrintJob job;
      job.SetTitle(windowTitle().toStdString());
      job.OnDraw = [&](QPainter &painter, int, TImagePrintJob::TArea, const QRect &area) {
        TImagePrintJob::StretchBitmap(painter, area, Qt::AlignHCenter | Qt::AlignTop, picture);
      };
      job.Print(this);
    });
  });
}
