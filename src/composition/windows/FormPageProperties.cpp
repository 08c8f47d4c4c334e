/*
 * Fills a form from a page's properties, reads them back on demand and keeps a preview beside
 * them. Colours reach the preview at once, while the background waits for a pause in typing, since
 * its picture has to be found and read. Nothing is written to the caller's page; the caller takes
 * the result from Values(). Only the picture folder is written back directly, as soon as a file is
 * chosen.
 */
#include "composition/windows/FormPageProperties.h"
#include "editor/windows/PictureToShow.h"
#include "shared/StoredPaths.h"
#include "ui_FormPageProperties.h"

namespace {

constexpr int TypingPause = 600;    // milliseconds, before a picture is looked for
constexpr int LargestTile = 10'000; // pixels of a side that the preview reads

// Pairs a property with its control through member pointers, so that the constructor and Values()
// walk the same table and a new row serves both.
struct TColorField {
  std::string TPageProperties::*Value;
  TColorButton *Ui::FormPageProperties::*Button;
};
constexpr TColorField ColorFields[] = {
    {&TPageProperties::TextColor, &Ui::FormPageProperties::PanelTextColor},
    {&TPageProperties::LinkColor, &Ui::FormPageProperties::PanelLinkColor},
    {&TPageProperties::VisitedLinkColor, &Ui::FormPageProperties::PanelVisitedLinkColor},
    {&TPageProperties::ActiveLinkColor, &Ui::FormPageProperties::PanelActiveLinkColor},
    {&TPageProperties::BackColor, &Ui::FormPageProperties::PanelBackColor}};

struct TMarginField {
  int TPageProperties::*Value;
  QSpinBox *Ui::FormPageProperties::*Field;
};
constexpr TMarginField MarginFields[] = {{&TPageProperties::Top, &Ui::FormPageProperties::TopEdit},
                                         {&TPageProperties::Bottom, &Ui::FormPageProperties::BottomEdit},
                                         {&TPageProperties::Left, &Ui::FormPageProperties::LeftEdit},
                                         {&TPageProperties::Right, &Ui::FormPageProperties::RightEdit}};

} // namespace

// `folder` is kept by reference in a handler below and must outlive the form.
TFormPageProperties::TFormPageProperties(const TPageProperties &page, std::string &folder)
    : TTradForm("FormPageProperties"), ui_(std::make_unique<Ui::FormPageProperties>()) {
  ui_->setupUi(this);
  TradControls();
  for (const auto &[value, button] : ColorFields) {
    ((*ui_).*button)->SetColor(page.*value);
    // Connected after SetColor, so filling the buttons does not send half-filled values to the
    // preview.
    connect((*ui_).*button, &TColorButton::ColorChanged, this, [this] { ui_->PanelPreview->SetPage(Values()); });
  }
  for (const auto &[value, field] : MarginFields) ((*ui_).*field)->setValue(page.*value);
  ui_->ImageEdit->SetAddress(page.Background);
  ui_->ImageEdit->Folder = folder;
  ui_->PanelPreview->SetPage(page);
  typed_.setSingleShot(true);
  connect(&typed_, &QTimer::timeout, this, &TFormPageProperties::ShowPicture);
  // Each start() begins the wait anew: changes at 0, 300 and 500 ms lead to one look at 1100 ms.
  connect(ui_->ImageEdit, &TBackgroundEdit::Changed, this, [this] { typed_.start(TypingPause); });
  connect(ui_->ImageEdit, &TBackgroundEdit::FolderChosen, this,
          [&folder](const std::string &chosen) { folder = chosen; });
  // Runs from the event loop and not here, which gives the caller time to set PictureFile after
  // construction.
  typed_.start(0);
}

TFormPageProperties::~TFormPageProperties() = default;

TPageProperties TFormPageProperties::Values() const {
  TPageProperties page;
  for (const auto &[value, button] : ColorFields) page.*value = ((*ui_).*button)->Color();
  for (const auto &[value, field] : MarginFields) page.*value = ((*ui_).*field)->value();
  page.Background = ui_->ImageEdit->Address();
  return page;
}

// Runs after the pause and again from PictureFetched(), each time with the address as it stands
// then, so a picture that arrives late cannot bring back an older address.
void TFormPageProperties::ShowPicture() {
  const std::string address = ui_->ImageEdit->Address();
  const auto path = PathOfReference(address);
  // A file of this machine is read in place, another address goes through PictureFile if that is
  // set, and an empty field gives no file name, so no lookup is started for it.
  const std::string file = path ? *path : !address.empty() && PictureFile ? PictureFile(address) : "";
  ui_->PanelPreview->SetTile(QPixmap::fromImage(PictureToShow(file, {LargestTile, LargestTile})));
}
