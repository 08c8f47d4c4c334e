/*
 * Shows the checklist page in a browser view above its buttons and closes with Accepted or
 * Rejected. The page asks back through external_: which sections to show, and what stands for its
 * placeholders. A click on a link arrives in ViewerBeforeNavigate2, which opens help or notes
 * place_ and field_ and then closes the form as Rejected; the caller reads both afterwards.
 * Printing loads the same page into a second view with the same external_ and prints a picture of
 * it.
 */
#include "sending/windows/CheckForm.h"
#include "shared/Html.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/ImagePrintJob.h"
#include "ui/Look.h"
#include "ui/PostOnce.h"
#include "workspace/windows/Help.h"
#include <QHBoxLayout>
#include <QPushButton>
#include <QScreen>
#include <algorithm>

namespace {

constexpr int PrintedWidth = 800;

/// "Send to 60 people: Monday 15 March 2027, 9:00"
std::string WhatIsSent(const TSendNumbers &numbers) {
  const std::string people =
      LocFormat(numbers.TotalDest == 1 ? "qsCheckSendOne" : "qsCheckSendMany", numbers.TotalDest);
  // A date of zero means that the send isn't scheduled, and then the number of people stands
  // alone.
  return numbers.ScheduledSendDate ? LocFormat("qsWindowTitle", people, DateAndTimeInWords(numbers.ScheduledSendDate))
                                   : people;
}

/// Followed by the number of a SendPlace, and by the field there.
constexpr std::string_view PlaceLink = "DLL?place=", FieldOfLink = "&field=";

// Joins the refusals with an empty line between them; without any the result is empty, which hides
// the section in ShowSection. In plain texts "|" stands for a line break. A place with the number
// 3 and the field "Subject" gives the link "DLL?place=3&field=Subject", which
// ViewerBeforeNavigate2 takes apart again.
std::string AsHtml(const std::vector<TSendRefusal> &missing) {
  std::string html;
  for (const TSendRefusal &each : missing) {
    html += (html.empty() ? "" : "<br><br>") + (each.Html ? each.Text : Replace(HtmlToText(each.Text), "|", "<br>"));
    if (each.Place != SendPlace::None)
      html += " <a href=\"" + std::string(PlaceLink) + std::to_string(static_cast<int>(each.Place)) +
              std::string(FieldOfLink) + each.Field + "\">" + Loc("qsCheckMend") + "</a>";
  }
  return html;
}

} // namespace

// Keeps a reference to the checklist and asks it whenever the page calls, so the checklist must
// live as long as the form. The refusals are turned into HTML at once and needn't be kept.
TCheckForm::TCheckForm(const TChecklist &checklist, const std::vector<TSendRefusal> &missing, bool onlyShows)
    : TTradForm("CheckForm"), checklist_(checklist), missing_(AsHtml(missing)),
      external_(std::make_shared<TIEExternalAutoObject>()), viewer_(new TIE4WebBrowser(PageKind::Program)) {
  external_->AddMethod("ShowSection", [this](TPageCall &call) { return ShowSection(call[0].Text()); });
  // The faults go in last, so the checklist doesn't search their text for its own placeholders.
  external_->AddMethod("ReplaceText", [this](TPageCall &call) {
    return Replace(checklist_.ReplaceText(call[0].Text()), "%FAULTS%", missing_);
  });
  external_->AddMethod("SelectStart", [](TPageCall &) { return true; });
  for (const char *unused : {"EditFocus", "WebClick"}) external_->AddMethod(unused, [](TPageCall &) { return ""; });
  external_->AddMethod("loc", [](TPageCall &call) { return Loc(call[0].Text()); });
  viewer_->setObjectName("Viewer");
  viewer_->SetExternal(external_);
  viewer_->OnBeforeNavigate2([this](const std::string &address) { return ViewerBeforeNavigate2(address); });

  const auto buttons = new QHBoxLayout;
  buttons->setContentsMargins(Space::Group, 0, Space::Group, Space::Group);
  const auto add = [&](const char *name, auto run) {
    const auto button = new QPushButton;
    button->setObjectName(name);
    connect(button, &QPushButton::clicked, this, run);
    buttons->addWidget(button);
    return button;
  };
  // Not an automatic default: Enter would otherwise press this button when it has the focus,
  // instead of OkBut.
  add("PrintBtn", [this] { PostOnce(this, "print", [this] { PrintBtnClick(); }); })->setAutoDefault(false);
  buttons->addStretch();
  add(onlyShows ? "CloseBut" : "CancelBut", [this] { done(Rejected); })->setAutoDefault(false);
  QPushButton *const ok = onlyShows ? nullptr : add("OkBut", [this] { done(Accepted); });
  if (ok) {
    ok->setDefault(true);
    ok->setEnabled(false); // until the list can be read
    // Also stays disabled after loading if the checklist can't be built, so nobody confirms a list
    // that wasn't shown.
    connect(viewer_, &TIE4WebBrowser::OnDocumentComplete, ok, [this, ok] { ok->setEnabled(checklist_.CanBeBuilt()); });
  }
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->addWidget(viewer_, 1);
  column->addLayout(buttons);
  setMinimumSize(405, 480);
  constexpr int allCards = 820, aroundWindow = 80; // on a small screen the last ones are scrolled to
  // A screen with 768 usable pixels gives 688, one with 1040 gives 820, and a very low one the
  // minimum of 480. The minimum size must be set before, as it is the lower bound here.
  resize(560, std::clamp(screen()->availableGeometry().height() - aroundWindow, minimumHeight(), allCards));
  TradControls();
  // No higher than its cards.
  connect(viewer_, &TIE4WebBrowser::OnDocumentComplete, this, [this] {
    // Asks the page where its lowest card ends, with a margin of 24. If that is 620 in a view of
    // 700, the form gets 80 lower, but not below its minimum; it is never made higher here. An
    // answer that isn't a number counts as the view's height and changes nothing.
    viewer_->RunScript("Math.ceil(Math.max(...[...document.querySelectorAll('.card')].map(e => "
                       "e.getBoundingClientRect().bottom)) + 24)",
                       [this](const TPageValue &end) {
                         const int spare = viewer_->height() - end.Json().toInt(viewer_->height());
                         if (spare > 0) resize(width(), std::max(height() - spare, minimumHeight()));
                       });
  });
  // Last, when the methods the page calls and the handlers for its end of loading are in place.
  viewer_->Navigate2("Checklist.html");
}

TCheckForm::~TCheckForm() = default;

// Only for a form made without onlyShows, since OkBut doesn't exist otherwise.
void TCheckForm::TellNumbers(const TSendNumbers &numbers) {
  findChild<QPushButton *>("OkBut")->setText(QString::fromStdString(WhatIsSent(numbers)));
  setMinimumWidth(std::max(minimumWidth(), layout()->minimumSize().width())); // the button says all
}

// The checklist knows nothing of the refusals, so their section is decided here.
bool TCheckForm::ShowSection(const std::string &name) const {
  return name == "SectionMissing" ? !missing_.empty() : checklist_.ShowSection(name) != 0;
}

// False keeps the view on the checklist, true lets it go on to the address. The links are searched
// for inside the address, not only at its start. PlaceLink also begins with "DLL?", so it has to
// be tested before the general case, which would take "place=3" for a word of the checklist.
bool TCheckForm::ViewerBeforeNavigate2(const std::string &address) {
  if (const size_t help = address.find("CHM?"); help != std::string::npos) {
    PostOnce(this, "help", [topic = address.substr(help + 4)] { ShowHelp(topic); });
    return false;
  }
  if (const size_t place = address.find(PlaceLink); place != std::string::npos) {
    // Place and field are set before done, because the caller reads them as soon as the form is
    // closed.
    PostOnce(this, "link", [this, link = address.substr(place + PlaceLink.size())] {
      const size_t field = link.find(FieldOfLink);
      place_ = static_cast<SendPlace>(converttoint(link.substr(0, field)));
      if (field != std::string::npos) field_ = link.substr(field + FieldOfLink.size());
      done(Rejected);
    });
    return false;
  }
  const size_t link = address.find("DLL?");
  if (link == std::string::npos) return true;
  PostOnce(this, "link", [this, word = address.substr(link + 4)] {
    const std::string field = checklist_.FieldToMend(word);
    // A word that belongs to a field leads into the message itself; any other is looked up as a
    // place. One that leads nowhere leaves the form open.
    const SendPlace place = field.empty() ? PlaceOfLink(word) : SendPlace::Html;
    if (place == SendPlace::None) return;
    field_ = field;
    place_ = place;
    done(Rejected);
  });
  return false;
}

/// Taken from a view of its own, since a picture gives its view another size.
void TCheckForm::PrintBtnClick() {
  // Held by the form because the picture comes later, after this method has returned. Another
  // click replaces the view.
  printed_ = std::make_unique<TIE4WebBrowser>(PageKind::Program);
  printed_->SetExternal(external_);
  printed_->Navigate2("Checklist.html");
  printed_->TakePicture(PrintedWidth, [this](const QImage &picture) {
    PostOnce(this, "print", [this, picture] {
      // No picture could be taken, so there is nothing to print.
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
