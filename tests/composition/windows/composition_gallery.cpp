/*
 * Shows the picture, crop, table, page and link forms with example data and saves an image of each
 * into the given folder. MakeGallery supplies the workspace and the folder; the forms are then
 * built, shown and saved in turn.
 */
#include "composition/windows/FormPageProperties.h"
#include "composition/windows/FormTable.h"
#include "composition/windows/HyperlinkForm.h"
#include "composition/windows/ImgEditorForm.h"
#include "composition/windows/ImgInsertForm.h"
#include "online/InternetContext.h"
#include "shared/StoredPaths.h"
#include "support/Gallery.h"
#include "support/WaitUntil.h"
#include <QPushButton>
#include <QTabWidget>

int main(int argc, char **argv) {
  return MakeGallery(argc, argv, [&](TWindowWorkspace &windows, const QString &folder, const std::string &) {
    TWorkspace &workspace = windows.workspace;
    windows.OpenExample();
    const std::string hero = workspace.Campaign.Folder + "Html/Included/hero.jpg";
    TPictureProperties picture;
    picture.Address = FileUrl(hero);
    picture.Size = TPictureSize({1200, 520}, "600", "");
    TImgInsertForm form(workspace, workspace.Internet, picture);
    form.show();
    // The form is ready for its picture once this button is enabled. The result isn't looked at,
    // so a button that stays disabled delays the gallery but doesn't stop it.
    WaitUntil([&] { return form.findChild<QPushButton *>("btnApplyWeight")->isEnabled(); }, 2000);
    // Gives picture0.png and picture1.png, one for each tab.
    for (const int tab : {0, 1}) {
      form.findChild<QTabWidget *>("PC")->setCurrentIndex(tab);
      Save(form, folder + "picture" + QString::number(tab) + ".png");
    }
    TImgEditorForm crop(QImage(QString::fromStdString(hero)), {1200, 520}, windows.ask);
    crop.show();
    Save(crop, folder + "crop.png");
    crop.hide();
    // Handed to the table form and the page form; declared before both, so it outlives them.
    std::string pictures;
    TTableProperties properties = TTableProperties::New();
    properties.Table.BgColor = "#ffd8a8";
    TFormTable table(TFormTable::Change, properties, pictures, windows.ask);
    table.show();
    Save(table, folder + "table.png");
    // The same form is shown in its second state, so table.png has to be saved before this.
    table.ShowCells();
    Save(table, folder + "cells.png");
    TFormPageProperties page({.LinkColor = "#c2255c", .BackColor = "#f5f5f5"}, pictures);
    page.show();
    Save(page, folder + "page.png");
    THyperlinkEdit link(workspace.Campaign.Content, true, "https://example.org/shop");
    THyperlinkForm hyperlink(link, {}, "", windows.ask);
    hyperlink.show();
    Save(hyperlink, folder + "link.png");
  });
}
