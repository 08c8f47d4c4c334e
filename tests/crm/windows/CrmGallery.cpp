// Pictures of the contact manager and its dialogs, in each language, light and dark.
#include "crm/windows/AddFilterOption.h"
#include "crm/windows/AssocChp.h"
#include "crm/windows/CampaignDialogs.h"
#include "crm/windows/ExportForm.h"
#include "crm/windows/GroupTreeForm.h"
#include "crm/windows/ManagerWindow.h"
#include "crm/windows/ViewFilter.h"
#include "support/Gallery.h"

int main(int argc, char **argv) {
  return MakeGallery(argc, argv, [](TWindowWorkspace &windows, const QString &folder, const std::string &own) {
    DeleteFile(windows.workspace.Folders.Crm + TCRM::FileName);
    {
      TContactHistory history;
      TMainCRM window(windows.workspace, history);
      window.Open();
      window.show();
      Save(window, folder + "empty.png");
      window.resize(850, 570);
      Save(window, folder + "empty-small.png");
    }
    FillStore(windows);
    {
      TContactHistory history;
      TMainCRM window(windows.workspace, history);
      window.Open();
      window.show();
      Save(window, folder + "manager.png");
      window.resize(850, 570);
      Save(window, folder + "small.png");
    }
    TStore store(windows.workspace.Folders.Crm + TCRM::FileName);
    const auto keep = [&](QWidget &dialog, const char *name) {
      dialog.show();
      Save(dialog, folder + name + ".png", 150);
    };
    TCrmFilters filters(store.Crm);
    filters.Items = {{.Kind = FilterKind::City, .Operator = FilterOperator::Contains, .Text = "Strasbourg"},
                     {.Kind = FilterKind::Opening, .Values = {"777777", "0", "0", "0"}, .Join = FilterJoin::And},
                     {.Kind = FilterKind::Group, .Values = {"1"}, .Join = FilterJoin::Or}};
    TViewFilter view(store.Crm, store.Groups, filters, nullptr);
    keep(view, "filters");
    for (const FilterKind kind :
         {FilterKind::Click, FilterKind::CampaignDate, FilterKind::LastName, FilterKind::Group}) {
      TAddFilterOption option(store.Crm, store.Groups,
                              {.Kind = kind, .Operator = FilterOperator::Mask, .Active = false});
      keep(option, ("criterion-" + std::to_string(static_cast<int>(kind))).c_str());
    }
    TGroupTreeForm groups(store.Crm, store.Groups, {1}, GroupMode::Add);
    keep(groups, "groups");
    TSentCampaign spring(own + "Spring/", "anna@x.example\tMüller\tMme\r\nbob@x.example\tMartin\tM\r\n");
    TAssocChp mapping(store.Crm, store.Groups, spring.Document.Recipients, "Spring");
    keep(mapping, "mapping");
    TCampaignDetail details(store.Crm, 0);
    keep(details, "campaign");
    TDialogExportCRM exports({3, 1, 0, 3}, 55, {ContactField::LastName, ContactField::City});
    keep(exports, "export");
  });
}
