/*
 * Checks how pictures get into a message and what becomes of their files. The tests make photos,
 * then insert, paste, resize, replace or crop them through the editor and the picture form, and
 * compare the source with the file it names. A file that was worked on gets a numbered name, such
 * as photo0001.Jpg for photo.jpg, so the name in the source tells which state of the picture is
 * shown. Editor and file work finish later than the call that starts them, which is why so many
 * checks wait.
 */
#include "base/Files.h"
#include "composition/pictures/Picture.h"
#include "composition/windows/CompositionFixture.h"
#include "composition/windows/ImgEditorForm.h"
#include "composition/windows/ImgInsertForm.h"
#include "editor/windows/EditorPaste.h"
#include "online/InternetContext.h"
#include "shared/FileTrees.h"
#include "shared/StoredPaths.h"
#include "support/CutOff.h"
#include <QClipboard>
#include <QComboBox>
#include <QLabel>
#include <QMimeData>

#include <QPushButton>
#include <QSpinBox>
#include <QTabWidget>
#include <gmock/gmock.h>
#include <optional>

namespace {

using testing::HasSubstr;

// MakePhoto writes a file outside the campaign, ShowPicture takes it in and shows it, and
// ChoosePicture selects it. FileSizeOf measures the pixels of the file, which may be twice the
// size written in the HTML.
class Pictures : public Composition {
protected:
  std::string MakePhoto(const char *name, int width, int height) {
    QImage image(width, height, QImage::Format_RGB32);
    // Red grows with the column and green with the row, so a pixel tells which part of the photo
    // it came from. At a width of 400, column 299 has a red of 299 * 255 / 400 = 190.
    for (int y = 0; y < height; y++)
      for (int x = 0; x < width; x++) image.setPixel(x, y, qRgb(x * 255 / width, y * 255 / height, 90));
    EXPECT_TRUE(image.save(QString::fromStdString(disk / name)));
    return disk / name;
  }
  std::string Included(const char *name) { return FileUrl(workspace.Campaign.Folder + "Html/Included/" + name); }
  void ShowPicture(int width, int height, const char *attributes = "") {
    const std::string photo = MakePhoto("photo.jpg", width, height);
    // Take brings the photo into the folder of the campaign under its own name, so tests find it
    // as Included("photo.jpg").
    const std::string address = TIncludedPictures(workspace.Campaign.Folder).Take(FileUrl(photo));
    Show(("<p>Hello <img src=\"" + address + "\"" + attributes + "></p>").c_str());
  }
  void Choose(const char *element) {
    // Zero stands for no answer yet. The callback writes to this local variable, so the method has
    // to wait for it before it returns.
    int id = 0;
    Editor().FindElements(element, [&](const std::vector<TEditorElement> &found) { id = found.at(0).Id; });
    EXPECT_TRUE(WaitUntil([&] { return id != 0; }));
    Editor().SelectElement(id);
    bool isDone = false; // commands of the engine would overtake it
    // The answer itself is of no interest. Its arrival shows that the engine has got past the
    // selection.
    Editor().Ask("1", [&](const QVariant &) { isDone = true; });
    EXPECT_TRUE(WaitUntil([&] { return isDone; }));
  }
  /// As a click does it.
  const TEditorElement &ChoosePicture() {
    Choose("img");
    EXPECT_TRUE(WaitUntil([&] { return Editor().State().IsImageSelected; }));
    // The reference points into the state of the editor, which changes with the selection. A test
    // that needs the element later takes a copy.
    return Editor().State().Path[0];
  }
  QSize FileSizeOf(const std::string &address) { return ReadPictureInfo(ReadFile(*PathOfReference(address))).Size; }
};

bool IsExamined(QWidget &form) {
  // The button is off while a file is examined or written and while another address is being
  // typed, so it serves as the sign that the form is ready.
  return WaitUntil([&] { return form.findChild<QPushButton *>("btnApplyWeight")->isEnabled(); });
}

TEST_F(Pictures, APersonInsertsAPhotoInASensibleSize) {
  Show("<p>Hello</p>");
  // The name promises a picture but the content is none: the form has to ask and stay open.
  WriteFile(disk / "fake.png", "no picture");
  const std::string photo = MakePhoto("my photo.jpg", 1200, 900);
  person.Then([&](QWidget &form) {
    TypeInto(form, "Editurl", (disk / "fake.png").c_str());
    Press(form, Qt::Key_Return);
    ASSERT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); }));
    EXPECT_TRUE(form.isVisible());
    for (int i = 0; i < 2; i++) { // work on a file ends when another is being typed
      // The second round starts from an examined photo, so there the typing has to switch the
      // button off again.
      TypeInto(form, "Editurl", "/tm");
      EXPECT_FALSE(form.findChild<QPushButton *>("btnApplyWeight")->isEnabled());
      ask.AnswerFile(photo);
      Click(form, "BrowseBtn");
      ASSERT_TRUE(IsExamined(form));
    }
    // The photo of 1200x900 is proposed 600 wide, which gives 900 * 600 / 1200 = 450.
    EXPECT_EQ(form.findChild<QSpinBox *>("EditImageHeight")->value(), 450);
    TypeInto(form, "Editalt", "Roses & \"more\"");
    Press(form, Qt::Key_Return);
  });
  Run("TBXImage");
  ASSERT_TRUE(WaitUntil([&] { return Source().find("<img") != std::string::npos; }));
  EXPECT_THAT(Source(), HasSubstr("<img src=\"" + Included("my photo0001.Jpg") +
                                  "\" alt=\"Roses &amp; &quot;more&quot;\" border=\"0\" "
                                  "style=\"width:100%;max-width:600px;height:auto;\">"));
  EXPECT_EQ(FileSizeOf(Included("my photo0001.Jpg")), QSize(600, 450));
}

TEST_F(Pictures, NumbersResizeTheFileAndAnUntouchedDialogChangesNothing) {
  // Missing and single quotes and the odd hspace are there on purpose. If an untouched dialog
  // wrote the tag anew, the comparison would show it.
  ShowPicture(1200, 900, " width=150 hspace=x style='width:150px;color:red'");
  const std::string before = Source();
  ChoosePicture();
  person.Then([](QWidget &form) {
    ASSERT_TRUE(IsExamined(form));
    Press(form, Qt::Key_Return);
  });
  Run("Propritdelimage1");
  EXPECT_EQ(Source(), before);

  person.Then([](QWidget &form) {
    ASSERT_TRUE(IsExamined(form));
    TypeInto(form, "EditImageWidth", "200");
    // The height follows the width in the proportions of the photo: 200 * 900 / 1200 = 150.
    EXPECT_EQ(form.findChild<QSpinBox *>("EditImageHeight")->value(), 150);
    Press(form, Qt::Key_Return);
  });
  Run("Propritdelimage1");
  const std::string after = Source();
  // The new width goes into the attribute and the one in the style disappears, while the colour
  // beside it stays as it was written.
  EXPECT_THAT(after, HasSubstr("style='color:red'"));
  EXPECT_THAT(after, HasSubstr("width=\"200\""));
  // The file gets twice the shown size of 200x150. It is a new one; photo.jpg stays beside it.
  EXPECT_EQ(FileSizeOf(Included("photo0001.Jpg")), QSize(400, 300)) << "for sharp screens";
  EXPECT_TRUE(FileExists(*PathOfReference(Included("photo.jpg"))));
}

TEST_F(Pictures, WhatOneOkChangesIsOneStepToUndo) {
  ShowPicture(1200, 900, " width=150");
  const std::string before = Source();
  ChoosePicture();
  person.Then([](QWidget &form) {
    ASSERT_TRUE(IsExamined(form));
    TypeInto(form, "EditImageWidth", "200");
    form.findChild<QComboBox *>("ComboAlignementVertical")->setCurrentIndex(1);
    Press(form, Qt::Key_Return);
  });
  Run("Propritdelimage1");
  EXPECT_THAT(Source(), testing::AllOf(HasSubstr("photo0001.Jpg"), HasSubstr("align")));
  // One step has to take back the new file name, the width and the alignment together.
  Editor().Undo();
  EXPECT_TRUE(WaitUntil([&] { return Source() == before; })) << Source();
}

TEST_F(Pictures, ANewPictureLeavesTheColumnsAsTheyAre) {
  Show("<table width=600><tr><td width=200 style='padding:10px'>Hello<td>World</table>");
  const std::string before = Source();
  Choose("td");
  const std::string photo = MakePhoto("photo.jpg", 1200, 900);
  bool isSeen = false;
  person.Then([&](QWidget &form) {
    TypeInto(form, "Editurl", photo.c_str());
    ASSERT_TRUE(IsExamined(form));
    // The cell is 200 wide with a padding of 10 on either side, which leaves about 180. Values
    // from 178 to 202 pass, but not the 600 proposed where there is room.
    EXPECT_NEAR(form.findChild<QSpinBox *>("EditImageWidth")->value(), 190, 12);
    Press(form, Qt::Key_Escape);
    isSeen = true;
  });
  Run("TBXImage");
  // Shows that the form was really open; otherwise a command that did nothing would pass the
  // checks below.
  ASSERT_TRUE(WaitUntil([&] { return isSeen; }));
  EXPECT_EQ(Source(), before);
  // Finding out the room in the cell must leave no step to undo either.
  EXPECT_FALSE(Editor().State().CanUndo);
}

TEST_F(Pictures, AnotherPictureTakesThePlaceAndItsSize) {
  ShowPicture(400, 300, " width=\"100\" height=\"75\" alt=\"x\"");
  // A copy, because the element is used again after the picture has been replaced and the state
  // has changed.
  const TEditorElement picture = ChoosePicture();
  const std::string other = MakePhoto("other.jpg", 1200, 900);
  person.Then([&](QWidget &form) {
    TypeInto(form, "NewEdit", other.c_str());
    Press(form, Qt::Key_Return);
  });
  Run("Remplacerlimage1");
  ASSERT_TRUE(WaitUntil([&] { return Source().find(Included("other0001.Jpg")) != std::string::npos; })) << Source();
  // The new picture keeps the 100x75 of the place, and its file of 1200x900 is reduced to twice
  // that.
  EXPECT_THAT(Source(), HasSubstr("width=\"100\" height=\"75\" alt=\"\"")) << "the words were about the other one";
  EXPECT_EQ(FileSizeOf(Included("other0001.Jpg")), QSize(200, 150)) << "for sharp screens";

  ask.AnswerFile(disk / "missing.png");
  // A double click goes straight to the choice of a file, here one that doesn't exist and has to
  // be named in the message.
  emit Editor().DoubleClicked(picture);
  EXPECT_THAT(ask.Asked.back(), HasSubstr("missing.png"));
}

TEST_F(Pictures, NoneIsShownLargerThanItIs) {
  // The place shows 248 and its file has 496, twice as much. A picture of 120 is shown at 120. One
  // of 300 is shown at 248 and may grow to its own 300. One of 900 is reduced to 496, so only this
  // one gets a numbered file.
  for (const auto &[width, expected] : {std::pair(120, "width=\"120\" style=\"width:100%;max-width:120px;"),
                                        {300, "width=\"248\" style=\"width:100%;max-width:300px;"},
                                        {900, "width=\"248\" style=\"width:100%;max-width:496px;"}}) {
    ShowPicture(496, 300, " width=\"248\" style=\"width:100%;max-width:496px;height:auto;\"");
    ask.AnswerFile(MakePhoto(("other" + std::to_string(width) + ".jpg").c_str(), width, width));
    std::optional<TEditorElement> picture;
    Editor().FindElements("img", [&](const std::vector<TEditorElement> &found) { picture = found.at(0); });
    ASSERT_TRUE(WaitUntil([&] { return picture.has_value(); }));
    emit Editor().DoubleClicked(*picture);
    EXPECT_TRUE(WaitUntil([&] { return Source().find(expected) != std::string::npos; })) << Source();
    const std::string file = Included(("other" + std::to_string(width) + (width > 496 ? "0001.Jpg" : ".jpg")).c_str());
    ASSERT_TRUE(WaitUntil([&] { return Source().find(file) != std::string::npos; })) << Source();
    EXPECT_EQ(FileSizeOf(file).width(), std::min(width, 496));
  }
}

/// Those of a template came without an untouched copy.
TEST_F(Pictures, WhatASaveDeletedComesBackWithAStepTakenBack) {
  const std::string file = workspace.Campaign.Folder + "Html/Included/hero.jpg";
  // Written straight into the folder of the campaign instead of through Take.
  WriteFile(file, ReadFile(MakePhoto("hero.jpg", 60, 40)));
  Show(("<p>Hello <img src=\"" + FileUrl(file) + "\"></p>").c_str());
  const std::string before = Source();
  ChoosePicture();
  Editor().ClearSelection();
  EXPECT_THAT(Source(), testing::Not(HasSubstr("<img")));
  // Saving deletes files that the message no longer names. The test needs that loss before it
  // takes the deletion of the picture back.
  ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
  ASSERT_FALSE(FileExists(file));
  // The tag is back in the source at once, while the file may take up to five seconds.
  Editor().Undo();
  EXPECT_EQ(Source(), before);
  EXPECT_TRUE(WaitUntil([&] { return FileExists(file); }, 5000));
}

TEST_F(Pictures, TheFileFollowsTheMouseAndGoesBackWithIt) {
  ShowPicture(400, 300);
  const int id = ChoosePicture().Id;
  // These two lines play the end of a drag: first the new numbers in the document, then the signal
  // after which the file is scaled to match.
  Editor().SetAttributes({{id, {{"width", "100"}, {"height", "75"}}}});
  emit Editor().ImageResized(id, 100, 75);
  const auto shows = [&](const char *name) {
    return WaitUntil([&] { return Source().find(Included(name)) != std::string::npos; });
  };
  ASSERT_TRUE(shows("photo0001.Jpg"));
  EXPECT_EQ(FileSizeOf(Included("photo0001.Jpg")), QSize(200, 150)) << "for sharp screens";
  // A single step returns to photo.jpg and also removes the width that was set before the signal.
  Editor().Undo();
  ASSERT_TRUE(shows("photo.jpg"));
  EXPECT_THAT(Source(), testing::Not(HasSubstr("width")));
}

/// By keys: the frame begins with 44 pixels in the corner.
void CropBy(QWidget &form, TScriptedAsk &ask) {
  // The crop form opens while the picture form is still being handled, so it needs a person of its
  // own, told what to do before the click that opens it.
  TPerson person;
  person.Then([&](QWidget &crop) {
    // Ctrl with an arrow moves the frame by 10 pixels, so ten presses lead to column 100. With
    // Shift as well the frame grows instead, from 44 to 54 in height.
    for (int i = 0; i < 10; i++) Press(crop, Qt::Key_Right, Qt::ControlModifier);
    Press(crop, Qt::Key_Down, Qt::ControlModifier | Qt::ShiftModifier);
    EXPECT_EQ(crop.findChild<QLabel *>("LabelFrame")->text().toStdString(), "100,0 (44x54)");
    ask.Answer(Modal::Yes);
    Click(crop, "tbxCrop");
  });
  Click(form, "rbCrop");
}

TEST_F(Pictures, APastedPhotoFitsIntoTheMail) {
  Show("<p>Hello</p>");
  // The clipboard takes ownership of the data, so it is created with new and not deleted here.
  const auto files = new QMimeData;
  files->setUrls({QUrl::fromLocalFile(QString::fromStdString(MakePhoto("photo.jpg", 1200, 900)))});
  QApplication::clipboard()->setMimeData(files);
  Run("TBXPaste");
  ASSERT_TRUE(WaitUntil([&] { return Source().find(Included("photo0001.Jpg")) != std::string::npos; })) << Source();
  EXPECT_THAT(Source(), testing::AllOf(HasSubstr("height=\"450\""), HasSubstr("width=\"600\""),
                                       HasSubstr("style=\"width:100%;max-width:600px;height:auto;\"")))
      << "narrower on telephones";
  EXPECT_EQ(FileSizeOf(Included("photo0001.Jpg")), QSize(600, 450));
  // The paste and the scaling after it are one step for the person.
  Editor().Undo();
  EXPECT_TRUE(WaitUntil([&] { return Source() == "<p>Hello</p>"; })) << Source();
}

/// A word processor shows them in the width of its paper.
TEST_F(Pictures, OnesThatWereEnlargedElsewhereFitIntoTheMail) {
  const std::string photo = FileUrl(MakePhoto("photo.jpg", 900, 600));
  // The width written in the pasted HTML decides. 938 is more than the 600 of the mail and is
  // limited to that; 450 fits and stays, although the file itself has 900.
  for (const auto &[written, fitted] : {std::pair("width=938 height=625", "width:100%;max-width:600px;"),
                                        {"width=450 height=300", "width:100%;max-width:450px;"}}) {
    Show("<p>Hello</p>");
    const auto copied = new QMimeData;
    copied->setHtml(QString("<p><img src=\"%1\" %2></p>").arg(QString::fromStdString(photo), written));
    QApplication::clipboard()->setMimeData(copied);
    Run("TBXPaste");
    EXPECT_TRUE(WaitUntil([&] { return Source().find(fitted) != std::string::npos; })) << Source();
    EXPECT_THAT(Source(), testing::Not(HasSubstr("938")));
  }
}

/// A save deletes the file of a picture that the message doesn't show, and its name may be another's by then.
TEST_F(Pictures, ACutPictureIsPastedAfterASave) {
  ShowPicture(1200, 900); // sharp on dense screens: it stays so
  const std::string picture = ReadFile(*PathOfReference(Included("photo.jpg")));
  const auto isHeld = [] {
    const QMimeData *data = QApplication::clipboard()->mimeData();
    return data && data->html().contains("photo.jpg");
  };
  const auto count = [&] {
    int pictures = 0;
    // Moving on by one after a hit keeps find from returning the same place for ever.
    for (size_t at = 0; (at = Source().find("<img", at)) != std::string::npos; at++) pictures++;
    return pictures;
  };
  // An earlier copy would satisfy isHeld at once, so the clipboard is emptied first.
  QApplication::clipboard()->clear();
  ChoosePicture();
  Run("TBXCopy");
  ASSERT_TRUE(WaitUntil(isHeld));
  Editor().CaretToPoint({5, 5});
  Run("TBXPaste");
  ASSERT_TRUE(WaitUntil([&] { return count() == 2; })) << Source();
  EXPECT_EQ(GetFiles(workspace.Campaign.Folder + "Html/Included/", "*").size(), 1u) << "one picture, one file";

  // In the first round the name is free again after the save, and the pasted picture gets it back.
  // In the second another picture has taken it, so the pasted one becomes photo-2.jpg and the
  // other file isn't overwritten.
  for (const bool isTaken : {false, true}) {
    // The test deletes or replaces this file in the course of a round, so each begins with the
    // original bytes.
    WriteFile(*PathOfReference(Included("photo.jpg")), picture);
    Show(("<p>Hello <img src=\"" + Included("photo.jpg") + "\"></p>").c_str());
    QApplication::clipboard()->clear();
    ChoosePicture();
    Run("TBXCut");
    ASSERT_TRUE(WaitUntil([&] { return isHeld() && count() == 0; })) << Source();
    QClipboard &clipboard = *QApplication::clipboard();
    if (!clipboard
             .ownsClipboard()) { // without a display nobody tells the editor that it has copied: as it does it then
      const auto data = new QMimeData;
      data->setHtml(clipboard.mimeData()->html());
      TCopiedPictures pictures;
      // The pictures are read from their files and put with the copied HTML, so this has to happen
      // before the save deletes them.
      ReadCopiedPictures(pictures, data->html(), {workspace.Campaign.Folder + "Html/"});
      SetCopiedPictures(*data, pictures);
      clipboard.setMimeData(data);
    }
    ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
    const std::string file = *PathOfReference(Included("photo.jpg"));
    ASSERT_FALSE(FileExists(file));
    if (isTaken) WriteFile(file, ReadFile(MakePhoto("other.jpg", 20, 20)));
    Run("TBXPaste");
    ASSERT_TRUE(WaitUntil([&] { return count() == 1; })) << Source();
    const std::string pasted = Included(isTaken ? "photo-2.jpg" : "photo.jpg");
    EXPECT_THAT(Source(), HasSubstr(pasted));
    EXPECT_EQ(ReadFile(*PathOfReference(pasted)), picture);
  }
}

TEST_F(Pictures, WorkOnTheFileHoldsAtOnceWhereverThePictureIsShown) {
  ShowPicture(400, 300);
  page->ShowTab("tsObjects");
  person.Then([&](QWidget &form) {
    ASSERT_TRUE(IsExamined(form));
    Click(form, "rbFlip");
    Click(form, "ckFlipHrz");
    Click(form, "btnApplyTransfo");
    EXPECT_FALSE(form.findChild<QPushButton *>("btnApplyTransfo")->isEnabled());
    Press(form, Qt::Key_Escape); // not while the file is being written
    EXPECT_TRUE(form.isVisible());
    ASSERT_TRUE(IsExamined(form));
    // The message already names the new file while the form is open, so the Escape at the end
    // doesn't take the work back.
    EXPECT_THAT(Content().GetSource(), HasSubstr(Included("photo0001.Jpg")));

    CropBy(form, ask);
    ASSERT_TRUE(IsExamined(form));
    Press(form, Qt::Key_Escape);
  });
  Run("tbxEditImage");
  // Cropping gives the picture yet another file, so the address is read from the list of the
  // message.
  const std::string address = *Content().ObjList().begin();
  const QImage cut = ReadPicture(ReadFile(*PathOfReference(address))).Pixels;
  ASSERT_EQ(cut.size(), QSize(44, 54));
  // The mirrored photo shows the original column 400 - 1 - 100 = 299 there, with a red of 190. The
  // tolerance of 6 allows for the losses of JPEG.
  EXPECT_NEAR(cut.pixelColor(0, 0).red(), 299 * 255 / 400, 6); // column 100 of the mirrored picture
}

TEST_F(Pictures, EveryTextFitsInEachLanguage) {
  const std::string photo = MakePhoto("photo.jpg", 400, 300);
  TPictureProperties picture;
  picture.Address = FileUrl(photo);
  picture.Size = TPictureSize({400, 300});
  // Both forms are built once and stay open while the language changes under them.
  TImgInsertForm form(workspace, workspace.Internet, picture);
  TImgEditorForm crop(QImage(90, 70, QImage::Format_RGB32), {90, 70}, ask);
  form.show();
  crop.show();
  for (const char *language : {"fr", "us", "de", "es"}) {
    SetLanguage(language);
    LoadLanguage();
    for (const int tab : {0, 1}) {
      form.findChild<QTabWidget *>("PC")->setCurrentIndex(tab);
      // Texts differ in length between languages, so the form may take the size it asks for before
      // it is measured.
      form.adjustSize();
      // The condition never holds: a plain wait of 50 ms for the layout.
      WaitUntil([] { return false; }, 50);
      EXPECT_EQ(CutOff(form), "") << language;
    }
    EXPECT_EQ(CutOff(crop), "") << language;
  }
}

} // namespace
