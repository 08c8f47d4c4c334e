// The page of the options that says where campaigns, archives and lists lie.
#include "shared/FileTrees.h"
#include "support/WindowWorkspace.h"
#include "workspace/windows/FoldersOptionsPage.h"
#include <QLineEdit>

class FoldersOptions : public TWindowTest {};

TEST_F(FoldersOptions, WhoMayOnlyReadAColleaguesFoldersChoosesThem) {
  TFoldersOptionsPage page(workspace);
  for (const char *name : {"Campaigns", "Archives", "Blacklists"}) {
    const std::string folder = disk / (std::string("Shared/") + name + "/");
    ForcePath(folder + "QV.txt/"); // nothing can be tried there
    page.findChild<QLineEdit *>(name)->setText(QString::fromStdString(folder));
  }
  EXPECT_TRUE(page.Check());
  ASSERT_EQ(ask.Asked.size(), 1U);
  EXPECT_NE(ask.Asked.front().find("but not change or send them"), std::string::npos);
}
