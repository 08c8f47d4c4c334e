/*
 * Each export flushes pending edits, asks where to write and takes the message from the campaign's
 * content. The HTML exports build their page in memory first and save it through Write, which
 * repeats after a file error for as long as the person agrees. A template is put together in a new
 * folder that takes its place at the end, while a text goes to SaveIt.
 */
#include "exchange/MessageExport.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderIn.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/KeptTexts.h"
#include "campaign/SaveIt.h"
#include "exchange/ExportedPage.h"
#include "exchange/NewFolder.h"
#include "message/LinkPlaces.h"
#include "message/MergeFields.h"
#include "message/ReferenceFiles.h"
#include "session/Senders.h"
#include "session/Session.h"
#include "shared/Acts.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "templates/files/TemplateFiles.h"

namespace {

constexpr const char *Files = "Files/";

/// A template is a letter too: whatever becomes of the shared texts, it keeps its own words and readers.
void KeepTextsOf(const TCampaign &campaign, const std::string &folder) {
  const std::string page = WithWholeFields(campaign.Content.GetSource());
  const std::vector<const TReference *> used = ReferencesIn({page}, campaign.References);
  // Without used texts neither file is made. The import of a template looks for the file of texts
  // and skips this step when it is absent.
  if (used.empty()) return;
  MakeFolderIn(folder, CampaignFolder::TextsForSome);
  WriteFile(folder + CampaignFile::TextsForSome, KeepTexts(used, folder));
  TReferences readers;
  for (const TReference *text : used) readers.Items.push_back(*text);
  SaveRuleIntoFile(readers, folder + CampaignFile::Rules);
}

} // namespace

bool TMessageExport::Write(const std::string &path, const std::function<void()> &write) {
  // `write` runs again from its beginning after an EFileError, so it must bear being repeated.
  // Other exceptions pass through to the caller.
  for (;;) try {
      write();
      return true;
    } catch (const EFileError &error) {
      if (!AskToWriteAgain(session_.Ask, path, error)) return false;
    }
}

void TMessageExport::TellEnd(const std::string &place) { session_.Ask.Tell(LocFormat("qsExportFinished", place)); }

void TMessageExport::HtmlToFile() {
  emit session_.Campaign.FlushEdits();
  // A reference: assigning to it below changes the folder the program offers next time.
  std::string &lastFolder = session_.Program.Folder(DefaultFolder::Html);
  const auto file = session_.Ask.AskFile({.kinds = "htm,all", .start = lastFolder, .save = true});
  if (!file) return;
  lastFolder = FolderOf(*file);
  // For "Offer.htm" the folder beside it is named by the localized words, a space and "Offer".
  const std::string folder = lastFolder + Loc("qsFilesOf") + " " + ExtractFilenameNoExt(*file) + "/";
  const TActQuestion replace{.text = LocFormat("qsDatasExistsInFolder", LastFolder(folder)),
                             .caption = Loc("qsDialogCaptionAttention"),
                             .acts = {"qsReplace"},
                             .destroys = true};
  if (DirectoryExists(folder) && !AskAct(session_.Ask, replace)) return;
  // Built once outside Write, so another try repeats the saving alone.
  const TPageFiles page = ExportedPage(session_.Campaign.Content, FolderInPage(folder));
  if (Write(*file, [&] { page.Save(*file, folder); })) TellEnd(LocFormat("qsTemplateExportFile", *file));
}

std::string TMessageExport::AskTemplateName(const std::string &templates) {
  std::string name = session_.Campaign.Name();
  // Ends with a name that is free, with one the person agrees to replace, or with "" when either
  // question is given up. Choosing another name asks again and proposes the one just tried; after
  // a refused name the field is empty.
  for (;;) {
    const TTextAnswer answer =
        session_.Ask.AskText({.text = Loc("qsExportWhat"), .value = name, .caption = Loc("qsTemplateExportCaption")});
    if (!answer.confirmed) return "";
    name = TemplateFolderName(answer.value);
    if (name.empty()) {
      session_.Ask.Tell(Loc("qsTemplateNameRefused"), Picture::Stopped);
      continue;
    }
    // Letter case is ignored: "spring" meets an existing "Spring" and leads to the question.
    if (!DirectoryExists(FindWhateverCase(templates + name))) return name;
    const TAct act = AskAct(session_.Ask, {.text = LocFormat("qsTemplateSameNameExists", name),
                                           .caption = Loc("qsDialogCaptionAttention"),
                                           .acts = {"qsOtherTemplateName", "qsReplace"},
                                           .destroys = true});
    if (!act) return "";
    if (act == "qsReplace") return name;
  }
}

void TMessageExport::HtmlToTemplates() {
  emit session_.Campaign.FlushEdits();
  const std::string templates = GetMyTemplatesFolder(), icon = templates + "Icon.png";
  const std::string name = AskTemplateName(templates);
  if (name.empty()) return;
  TPageFiles page = ExportedPage(session_.Campaign.Content, Files);
  page.Html =
      WithMailsToUnsubscribe(page.Html, [&](const std::string &link) { // the next campaign may be another company's
        return IsToSender(session_.Campaign, AddressOfMail(link)) ? std::string(UnsubscribePlaceholder) : link;
      });
  // The page is named after the folder found, not after the name typed: replacing "Spring" by way
  // of "spring" still writes "Spring.html".
  const std::string place = FindWhateverCase(templates + name), called = FileNameOf(place);
  const bool isWritten = Write(place, [&] {
    ForcePath(templates);
    ConvertOldNames(templates);
    // WriteIcon is tested because calling an empty std::function throws, and that is no EFileError
    // which Write could handle.
    if (!FileExists(icon) && WriteIcon) WriteIcon(icon);
    // Everything is written under folder.Path(). Until TakePlace, an error leaves the former
    // template where it is.
    TNewFolder folder(place);
    page.Save(folder.Path() + called + ".html", folder.Path() + Files);
    KeepTextsOf(session_.Campaign, folder.Path());
    // No file is written for empty owners, because the import reads an empty file as "?", a
    // message given by somebody, and a missing one as no owners.
    if (const std::string owners = OwnersOfMessage(session_.Campaign); !owners.empty())
      WriteFile(folder.Path() + std::string(GivenTemplate), owners);
    folder.TakePlace();
    DeleteFile(ThumbnailOf(called, templates, "")); // it shows the former one
  });
  if (isWritten) TellEnd(LocFormat("qsTemplateExportGallery", Loc("qsMyTemplates"), called));
}

void TMessageExport::TextToFile() {
  emit session_.Campaign.FlushEdits();
  std::string &lastFolder = session_.Program.Folder(DefaultFolder::Text);
  const auto file = session_.Ask.AskFile({.kinds = "txt,all", .start = lastFolder, .save = true});
  if (!file) return;
  lastFolder = FolderOf(*file);
  SaveIt(*file, session_.Campaign.Content.GetText(), session_.Ask);
}
