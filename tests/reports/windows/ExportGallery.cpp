// Pictures of the steps by which people are marked and lists leave: build/tests/export_gallery FOLDER
#include "campaign/CampaignFiles.h"
#include "exchange/lists/windows/FormMarkExport.h"
#include "recipients/windows/RecipientsGrid.h"
#include "support/Gallery.h"
#include <QAbstractButton>
#include <QCheckBox>
#include <QComboBox>
#include <QStackedWidget>

// MakeGallery supplies the windows, the folder for the pictures and a folder for data. The work
// given to it prepares one campaign and then opens a new form for each picture, so no choice made
// in one form's controls is carried into the next.
int main(int argc, char **argv) {
  return MakeGallery(argc, argv, [](TWindowWorkspace &windows, const QString &folder, const std::string &own) {
    TWorkspace &workspace = windows.workspace;
    const std::string campaign = own + "Spring/";
    workspace.Campaigns.NewCampaign(campaign);
    workspace.Campaign.Content.SetSource(
        "<a href=\"http://shop.example/\">A</a> <a href=\"http://shop.example/spring/new?colour=all&size=any&sort="
        "newest&campaign=the-first-of-the-year\">B</a> <a href=\"http://shop.example/contact\">C</a>");
    workspace.Campaigns.SaveCampaign();
    WriteFile(campaign + CampaignFile::Recipients, "Email\tNom\r\nann@x.example\tAnn\r\n");
    // The recipients were written to disk behind the open campaign's back, so it is loaded again
    // before the grid is built on it.
    workspace.Campaigns.LoadCampaign(campaign);
    TRecipientsGrid grid(workspace, true);
    TRememberedCriteria remembered{
        .Links = {{{1, CriterionKind::AtLeast, 2}, true}, {{-1, CriterionKind::Never}, true}}};
    // Opens a form, lets use set its controls, clicks on to the wanted step and saves the picture.
    // The controls have to be set first, since the later steps follow from them.
    const auto show = [&](MarkExportMode mode, ExportScope scope, const char *name, int page,
                          const std::function<void(TFormMarkExport &)> &use = {}) {
      TMarkExport request{.Mode = mode, .Scope = scope, .Grid = grid, .Remembered = remembered};
      TFormMarkExport form(workspace, request);
      form.show();
      if (use) use(form);
      // Counting begins at 0 with criteria and at 1 without. So scope All with page 2 takes one
      // click on BtnOK, and with page 1 none.
      for (int i = scope == ExportScope::Criteria ? 0 : 1; i < page; ++i) {
        form.findChild<QAbstractButton *>("BtnOK")->click();
        WaitUntil([] { return false; }, 50);
      }
      Save(form, folder + name + ".png", 200);
    };
    // The numbers are captured by value because the function returned here runs after format has
    // ended.
    const auto format = [](int index, int events = 0) {
      return [index, events](TFormMarkExport &form) {
        form.findChild<QComboBox *>("FormatCombo")->setCurrentIndex(index);
        form.findChild<QComboBox *>("ExportEvtCombo")->setCurrentIndex(events);
      };
    };
    show(MarkExportMode::Mark, ExportScope::Criteria, "mark", 0);
    show(MarkExportMode::Results, ExportScope::Criteria, "criteria", 0);
    show(MarkExportMode::Results, ExportScope::All, "text", 1, format(0, 4));
    show(MarkExportMode::Recipients, ExportScope::All, "dbase", 1, format(4));
    // An empty file is there before the form is opened, so the step is pictured with Export.xlsx
    // already in the folder; Export.txt below does the same for the text format.
    WriteFile(campaign + "Export.xlsx", "");
    show(MarkExportMode::Recipients, ExportScope::All, "workbook", 2, format(2));
    WriteFile(campaign + "Export.txt", "");
    show(MarkExportMode::Recipients, ExportScope::All, "file", 2, format(0));
  });
}
