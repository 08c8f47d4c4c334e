#include "templates/windows/SelectTemplate.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "exchange/MessageImport.h"
#include "online/InternetContext.h"
#include "peers/RawServer.h"
#include "shared/Archive.h"
#include "shared/FileTrees.h"
#include "shared/Folders.h"
#include "shared/Services.h"
#include "support/Person.h"
#include "support/WaitUntil.h"
#include "support/WindowWorkspace.h"
#include <QCheckBox>
#include <QListWidget>
#include <atomic>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

class SelectTemplate : public TWindowTest {
protected:
  void SetUp() override {
    DelTree(workspace.Folders.Campaigns + "Spring"); // of the last test
    ASSERT_TRUE(workspace.Campaigns.NewCampaign(workspace.Folders.Campaigns + "Spring/"));
    std::filesystem::remove_all(own);
    UseService("http://127.0.0.1:9/"); // nobody there
  }
  void TearDown() override { TCheats().ApplyCheatsHosts(); }
  static void UseService(const std::string &address) {
    TCheats cheats;
    cheats.Activated = true;
    cheats.Addresses["~OnlineTemplates"] = cheats.Addresses["~OnlineTemplatesAboNews"] = address;
    cheats.ApplyCheatsHosts();
  }
  void PutOwn(const std::string &name) const {
    ForcePath(own + name);
    WriteFile(own + name + "/" + name + ".html", "<p>" + name);
  }
  bool Open() {
    TMessageImport message(workspace, workspace.Internet);
    return TFormSelectTemplate(workspace, online).Execute(message);
  }
  static std::vector<std::string> Texts(QWidget &form, const char *list) {
    std::vector<std::string> texts;
    const auto found = form.findChild<QListWidget *>(list);
    for (int row = 0; row < found->count(); ++row) texts.push_back(found->item(row)->text().toStdString());
    return texts;
  }
  static std::string Chosen(QWidget &form, const char *list) {
    const auto item = form.findChild<QListWidget *>(list)->currentItem();
    return item ? item->text().toStdString() : "";
  }
  const std::string own = GetMyTemplatesFolder();
  TOnlineTemplates online{workspace, workspace.Internet, [] { return ""; }};
  TPerson person;
};

TEST_F(SelectTemplate, OwnOnesWorkWhileTheServiceIsGoneAndTheLastOneIsSelectedNextTime) {
  for (const char *name : {"Promo", "Spring", "Zoo"}) PutOwn(name);
  person.Then([](QWidget &form) {
    EXPECT_THAT(Texts(form, "LVEx"), ElementsAre("Promo", "Spring", "Zoo"));
    Click(form, "SpeedNext");
    Press(form, Qt::Key_Return);
  });
  EXPECT_TRUE(Open());
  EXPECT_THAT(workspace.Campaign.Content.GetSource(), HasSubstr("Spring"));
  person.Then([](QWidget &form) {
    EXPECT_EQ(Chosen(form, "LVEx"), "Spring");
    Press(form, Qt::Key_Escape);
  });
  EXPECT_FALSE(Open());
}

TEST_F(SelectTemplate, WithoutOwnOnesAndServiceTheShippedOnesAreShown) {
  person.Then([](QWidget &form) {
    EXPECT_TRUE(WaitUntil([&] { return Texts(form, "LVEx").size() == 4; }));
    EXPECT_EQ(Chosen(form, "lbTheme"), "Free");
    form.findChild<QListWidget *>("LVEx")->setCurrentRow(3);
    EXPECT_EQ(Chosen(form, "LVEx"), "Welcome");
    Click(form, "Button1");
  });
  EXPECT_TRUE(Open());
  EXPECT_THAT(workspace.Campaign.Content.GetSource(), HasSubstr("the coffee is ready"));
  EXPECT_TRUE(FileExists(workspace.Campaign.Folder + "Html/Included/hero.png"));
  person.Then([](QWidget &form) {
    EXPECT_EQ(Chosen(form, "LVEx"), "Welcome");
    Press(form, Qt::Key_Escape);
  });
  Open();
}

TEST_F(SelectTemplate, OwnOnesAreRenamedAndDeletedByKeys) {
  for (const char *name : {"Promo", "Spring", "Zoo"}) PutOwn(name);
  person.Then([&](QWidget &form) {
    ask.AnswerText("spring"); // taken, whatever its case
    ask.Answer(Modal::Yes);
    ask.AnswerText("[ Thumbnails ]");
    ask.AnswerText("Autumn");
    Press(form, Qt::Key_F2);
    EXPECT_THAT(Texts(form, "LVEx"), ElementsAre("Autumn", "Spring", "Zoo"));
    EXPECT_EQ(Chosen(form, "LVEx"), "Autumn");
    ask.Answer(Modal::No);
    Press(form, Qt::Key_Delete);
    ask.Answer(Modal::Yes);
    Press(form, Qt::Key_Delete);
    EXPECT_THAT(Texts(form, "LVEx"), ElementsAre("Spring", "Zoo"));
    EXPECT_EQ(Chosen(form, "LVEx"), "Spring");
    Press(form, Qt::Key_Escape);
  });
  Open();
  EXPECT_TRUE(FileExists(own + "Spring/Spring.html"));
  EXPECT_FALSE(DirectoryExists(own + "Autumn"));
}

TEST_F(SelectTemplate, MissingPicturesAreDrawnWhileItIsOpen) {
  PutOwn("Promo");
  person.Then([&](QWidget &form) {
    EXPECT_TRUE(WaitUntil([&] { return FileExists(own + "[ Thumbnails ]/Promo.png"); }));
    Press(form, Qt::Key_Escape);
  });
  Open();
}

TEST_F(SelectTemplate, ATemplateThatCameToTheServiceWithoutAPictureIsDrawnHere) {
  CompressStreams(disk / "a.zip", {{"a.html", "<body bgcolor=red><h1>Red"}});
  std::string address;
  const TRawServer service([&](TRawServer::TConnection &connection, const std::string &request) {
    connection.Send(TRawServer::Ok(request.starts_with("POST /a.zip")
                                       ? ReadFile(disk / "a.zip")
                                       : "<x><authentication value='true'/><category id='s'/><template category='s' "
                                         "id='a'><url name='zip' value='" +
                                             address + "'/></template></x>"));
  });
  address = service.Address("/a.zip");
  UseService(service.Address());
  person.Then([&](QWidget &form) {
    EXPECT_TRUE(WaitUntil([&] { return !online.PictureAt(address).empty(); }));
    Press(form, Qt::Key_Escape);
  });
  Open();
  EXPECT_THAT(online.PictureAt(address), HasSubstr("PNG"));
  WaitUntil([] { return false; }, 100);
  EXPECT_THAT(FilesBelow(workspace.Folders.ApplicationData() + "Archive/"), testing::IsEmpty());
}

TEST_F(SelectTemplate, TheNewsBoxIsSentOnceAfterTheLastClickAndGoesBackWhenRefused) {
  std::atomic<int> asked = 0;
  const TRawServer service([&](TRawServer::TConnection &connection, const std::string &request) {
    const bool isNews = request.find("infomail=") != std::string::npos;
    if (isNews) ++asked;
    connection.Send(TRawServer::Ok(isNews ? "no" : "<x><authentication value='true'/></x>"));
  });
  UseService(service.Address());
  ask.AnswerText({.confirmed = true, .value = "me@shop.example"});
  person.Then([&](QWidget &form) {
    const auto box = form.findChild<QCheckBox *>("cbNewsMailing");
    EXPECT_TRUE(WaitUntil([&] { return online.State() == TOnlineTemplates::TState::There; }));
    for (int click = 0; click < 3; ++click) Click(form, "cbNewsMailing");
    EXPECT_TRUE(box->isChecked());
    WaitUntil([] { return false; }, 700);
    EXPECT_EQ(asked, 0);
    EXPECT_TRUE(WaitUntil([&] { return !box->isChecked(); }, 5000));
    EXPECT_EQ(asked, 1);
    Press(form, Qt::Key_Escape);
  });
  Open();
}
