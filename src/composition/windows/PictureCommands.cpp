/*
 * Serves the picture commands of the message page: inserting, editing, replacing, and fitting
 * files to the size in which they are shown. Elements are found through the editor's callbacks,
 * and changes go back as attributes by element id. Insert, Replace, dragging and pasting all end
 * in FitFile, which makes a smaller or converted file in a job and swaps the src if the picture is
 * still the same. Beside that, each change of the campaign's objects saves files that left the
 * message and fetches back those that returned.
 */
#include "composition/windows/PictureCommands.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/QualityCache.h"
#include "composition/PictureJobs.h"
#include "composition/TagLook.h"
#include "composition/windows/Backgrounds.h"
#include "composition/windows/ImgInsertForm.h"
#include "composition/windows/Pictures.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/MessagePage.h"
#include "editor/windows/ObjectsGrid.h"
#include "message/PhysicalUrl.h"
#include "online/InternetContext.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "ui/PostOnce.h"
#include "ui/RichText.h"
#include "ui/dialogs/ImgReplaceForm.h"
#include "workspace/Workspace.h"
#include <algorithm>
#include <utility>

namespace {

bool IsIncluded(const TCampaign &campaign, const std::string &path) {
  // Only files directly in that folder count, not those in folders below it.
  return FolderOf(path) == campaign.Folder + CampaignFolder::Included;
}

std::string InStyle(const TEditorElement &picture, std::string_view property) {
  return TTagLook({{"style", picture["style"]}}).Get("", property);
}

/// In a column that takes the whole screen of a telephone it may be wider than its attribute says.
int MostWidth(const TEditorElement &picture) {
  const std::string width = InStyle(picture, "max-width");
  // "600px" gives 600; a percentage or a missing value gives 0, meaning no limit known.
  return width.ends_with("px") ? int(converttoint(width.substr(0, width.size() - 2))) : 0;
}

/// Somebody has set one: "auto" is none.
bool HasHeight(const TEditorElement &picture) {
  const std::string height = InStyle(picture, "height");
  return picture.Attributes.contains("height") || !(height.empty() || EqualNoCase(height, "auto"));
}

} // namespace

void ConnectPictures(TMessagePage &page, TWorkspace &workspace) {
  // The page is its parent and deletes it, so nobody keeps the pointer.
  new TPictureCommands(page, workspace);
  workspace.LightenPicture = LightenPicture;
}

// The page must already have its TObjectsGrid as a child, since it is looked up once here and used
// from then on.
TPictureCommands::TPictureCommands(TMessagePage &page, TWorkspace &workspace)
    : QObject(&page), page_(page), workspace_(workspace), objects_(page.findChild<TObjectsGrid *>()) {
  const auto isShown = [this] { return page_.Design().isVisible() && !TheEditor().Busy(); };
  const auto isChosen = [this, isShown] { return isShown() && Selected(); };
  page.Commands().Connect(
      "TBXImage", [this] { ImgDialog(); }, isShown);
  page.Commands().Connect(
      "Propritdelimage1", [this] { ImgDialog(); }, isChosen);
  page.Commands().Connect(
      "Remplacerlimage1", [this] { ImageChangeItemClick(); }, isChosen);
  page.Commands().Connect(
      "tbxEditImage", [this] { EditIncluded(); },
      [this] { return objects_->isVisible() && objects_->IsPictureShown(); });
  connect(objects_, &TObjectsGrid::ObjectChanged, &page, [&page] {
    if (page.isVisible()) page.Commands().Update();
  });
  connect(&TheEditor(), &Editor::ImageResized, this, [this](int id, int width, int height) {
    ImageResize(id, {width, height});
  });
  // Addresses gather in taken_, so several pictures taken together are fitted in one go. The list
  // is emptied as it is handed over, and a picture taken later starts a new one. AskRoom is called
  // only for the width it leaves in room_.
  page.Design().OnPictureTaken = [this](const std::string &address) {
    taken_.push_back(address);
    AskRoom([] {});
    PostOnce(this, "fit", [this] { FitTaken(std::exchange(taken_, {})); }); // once the page shows it
  };
  connect(&TheEditor(), &Editor::DoubleClicked, this, [this](const TEditorElement &element) {
    if (element.Name == "img") EditorDblClick(element);
  });
  connect(&workspace.Campaign, &TCampaign::Opened, this, [this] {
    // The jobs belong to elements of the former page, so they are dropped. shown_ starts from the
    // new content; otherwise KeepTakenOut would take the pictures of the former campaign for
    // removed ones.
    resizing_.clear();
    shown_ = workspace_.Campaign.Content.ObjList();
    if (!workspace_.Campaign.IsOpen()) return;
    try {
      TQualityCache(workspace_.Campaign.Folder).CleanQualityCacheEntries();
    } catch (const EFileError &) {
      // They only take room, and the next time tries again.
    }
  });
  connect(&workspace.Campaign, &TCampaign::ContentChanged, this, [this](unsigned changes) {
    if (!(changes & TMessageContent::ObjectsChanged)) return;
    KeepTakenOut();
    RestoreTakenBack();
  });
}

Editor &TPictureCommands::TheEditor() const { return page_.Design().Editor(); }

// Points into the editor's state, so it holds only until that changes. Callers that open a window
// copy the element first.
const TEditorElement *TPictureCommands::Selected() const {
  const TEditorState &state = TheEditor().State();
  return state.IsImageSelected && !state.Path.empty() && state.Path[0].Name == "img" ? &state.Path[0] : nullptr;
}

std::string TPictureCommands::FileOf(const std::string &address) const {
  // A local reference gives its path and a web address its copy in the cache. Anything else gives
  // an empty name, at which FitFile stops.
  if (const auto path = PathOfReference(address)) return *path;
  return IsExternal(address) ? workspace_.Campaign.Content.CacheFile(address) : "";
}

/// Nothing for a picture that can't be read.
QSize TPictureCommands::SizeOf(const std::string &address) const {
  try {
    return ReadPictureInfo(ReadFile(FileOf(address))).Size;
  } catch (const ETovarelle &) {
    return {};
  }
}

// Inserting and properties

void TPictureCommands::ImgDialog() {
  // Edit gets a copy, because its window runs for a while and the selection may change meanwhile.
  // For a new picture the room at the caret is asked first, and the window opens after the answer.
  if (const TEditorElement *picture = Selected()) Edit(TEditorElement(*picture));
  else AskRoom([this] { PostOnce(this, "insert", [this] { Insert(); }); });
  TheEditor().setFocus();
}

void TPictureCommands::AskRoom(const std::function<void()> &then) {
  constexpr int Usable = 40; // less is an empty cell that will grow
  TheEditor().AskRoomAtCaret(TPictureProperties::UsualWidth, [this, then](int width) {
    // A caret in a cell 25 wide counts as the usual width, one in a cell 300 wide as 300. The
    // value is kept for Insert and FitTaken.
    room_ = width < Usable ? TPictureProperties::UsualWidth : width;
    then();
  });
}

void TPictureCommands::Insert() {
  TImgInsertForm form(workspace_, workspace_.Internet, {}, room_);
  const int answer = form.ShowModal();
  TheEditor().setFocus();
  if (answer != Modal::Ok) return;
  // Gives the address to use in the message; an empty one means that the picture can't be taken,
  // and nothing is inserted.
  const std::string address = page_.Design().Pictures().CheckFileName(form.Picture().Address);
  if (address.empty()) return;
  std::string tag = "<img src=\"" + EscapeHtml(address) + "\"";
  for (const auto &[name, value] : form.Picture().Attributes()) tag += " " + name + "=\"" + EscapeHtml(value) + "\"";
  TheEditor().InsertHTML(tag + ">");
  // The new element has no id known here, so it is found by its address. The width chosen in the
  // window is passed as the limit; a width of 0 would fall back to room_.
  FitTaken({address}, form.Picture().Size.Pixels().width(), form.KeepsFile());
}

void TPictureCommands::Edit(const TEditorElement &picture) {
  // Follows what has been applied so far. The element itself is a copy from before the window
  // opened and doesn't change.
  TPictureProperties::TAttributes attributes = picture.Attributes;
  const TPictureProperties before = TPictureProperties::Of(attributes, SizeOf(picture["src"]));
  bool hasChanged = false; // all that the window does is one step
  // Sends changes to the page and repeats them in `attributes`, so that the next comparison starts
  // from what the page holds now. A change without a value removes the attribute.
  const auto apply = [&](TPictureProperties::TChanges changes, const std::string &address) {
    if (address != attributes["src"]) changes["src"] = address;
    if (changes.empty()) return;
    // The first change opens the step with SetAttributes, and later ones are added to it; undoing
    // therefore takes back the work of the window as a whole.
    if (std::exchange(hasChanged, true)) TheEditor().AddAttributes(picture.Id, changes);
    else TheEditor().SetAttributes({{picture.Id, changes}});
    for (const auto &[name, value] : changes)
      if (value) attributes[name] = *value;
      else attributes.erase(name);
  };
  TImgInsertForm form(workspace_, workspace_.Internet, before);
  form.OnFileChanged = [&](const TPictureProperties &now) {
    // Finished work on the file holds at once, but only its address and size are passed on.
    // Border, text and the rest wait for OK, so cancelling keeps the new file and drops those.
    TPictureProperties onlyFile = before;
    onlyFile.Size = now.Size;
    apply(onlyFile.ChangesSince(before, attributes), now.Address);
  };
  if (form.ShowModal() != Modal::Ok) return;
  const TPictureProperties &after = form.Picture();
  // An address that OnFileChanged has already put in the page isn't checked again. When the check
  // refuses another one, none of the remaining changes are applied.
  const std::string address =
      after.Address == attributes["src"] ? after.Address : page_.Design().Pictures().CheckFileName(after.Address);
  if (!address.empty()) apply(after.ChangesSince(before, attributes), address);
}

// Another picture in its place

void TPictureCommands::ImageChangeItemClick() {
  if (!Selected()) return;
  // Copied before the window opens, as Selected points into the editor's state.
  const TEditorElement picture = *Selected();
  TImgReplaceForm form(ShownSource(picture["src"]), PictureFolder(workspace_));
  if (form.ShowModal() == Modal::Ok && !form.NewAddress().empty())
    Replace(picture, AddressOfSource(form.NewAddress()), form.KeepsSize());
  TheEditor().setFocus();
}

void TPictureCommands::EditorDblClick(const TEditorElement &picture) {
  std::string &folder = PictureFolder(workspace_);
  const auto file = workspace_.Ask.AskFile({.kinds = "img,all", .start = folder});
  if (!file) return;
  if (!BeginsNoCase(*file, workspace_.Folders.Campaigns)) folder = FolderOf(*file);
  // Keeps the size, unlike the replace window, which lets the user decide.
  Replace(picture, FileUrl(*file), true);
}

// Checks the source, works out the size, sends all attributes in one call and then has the file
// fitted. With keepsSize the new picture takes the place of the old one; otherwise it gets the
// size of a newly inserted one.
void TPictureCommands::Replace(const TEditorElement &picture, const std::string &source, bool keepsSize) {
  const bool isFile = bool(PathOfReference(source));
  // A local file has to be readable as a picture. An address of the web is judged by its form
  // only, since it may not have been fetched yet.
  if (isFile ? SizeOf(source).isEmpty() : !IsExternal(source) || !IsValidExternalUrl(source))
    return workspace_.Ask.Tell(LocFormat("qsNoPictureFile", ShownSource(source)), Picture::Stopped);
  const std::string address = page_.Design().Pictures().CheckFileName(source);
  if (address.empty()) return;
  const TPictureProperties before = TPictureProperties::Of(picture.Attributes, SizeOf(picture["src"]));
  TPictureProperties after = before;
  const QSize own = SizeOf(address); // none for one of the web that was not fetched yet
  after.Size = keepsSize && !before.Size.Pixels().isEmpty() ? before.Size.For(own) : TPictureProperties::New(own).Size;
  const bool follows = keepsSize && !HasHeight(picture); // the page works it out
  const int most = follows ? MostWidth(picture) : 0;
  // Example: a limit of 600 and a shown width of 300 make a file 400 wide small, since 400 is
  // below the larger of the two. The width stays 300 then, and only the limit in the style comes
  // down to 400.
  const bool isSmall = !own.isEmpty() && after.Size.CanKeepProportions() &&
                       own.width() < std::max(most, after.Size.Pixels().width()); // nothing is shown larger than it is
  // Only a file narrower than the shown width is put back to its own size: 200 in a place of 300
  // is shown at 200.
  if (isSmall && own.width() < after.Size.Pixels().width()) after.Size = TPictureSize(own);
  // Where the page works out the height, no size is written, unless the picture is small; a fixed
  // height would distort the new one.
  TPictureProperties::TChanges changes =
      follows ? TPictureProperties::TChanges() : after.ChangesSince(before, picture.Attributes);
  if (follows && isSmall) {
    if (picture.Attributes.contains("width")) changes["width"] = std::to_string(after.Size.Pixels().width());
    if (!InStyle(picture, "width").empty()) changes["style"] = FluidPictureStyle(picture["style"], own.width());
  }
  changes["src"] = address;
  if (address != picture["src"]) // they say what was to be seen before, perhaps in the letter of another company
    for (const char *description : {"alt", "title"})
      if (picture.Attributes.contains(description)) changes[description] = "";
  TheEditor().SetAttributes({{picture.Id, changes}});
  // Without known pixels there is no size to make a file for.
  if (!after.Size.CanKeepProportions() || own.isEmpty()) return;
  TPictureSize shown(own);
  // At least half the limit, rounded up, so 601 gives 301: a picture that grows on a narrow screen
  // gets a file larger than its attribute alone would ask for.
  shown.SetWidth(std::max((most + 1) / 2, after.Size.Pixels().width()));
  ImageResize(picture.Id, shown.Pixels());
}

void TPictureCommands::EditIncluded() {
  if (!objects_->Object()) return;
  // Copied, and renewed after each job, so that a second job in the same window replaces the file
  // that the first one made.
  std::string address = objects_->Object()->Address;
  // What follows works on the campaign's content, so the editor's changes have to be in it first.
  page_.Commit();
  TPictureProperties picture;
  picture.Address = address;
  picture.Size = TPictureSize(SizeOf(address));
  TMessageContent &content = workspace_.Campaign.Content;
  TImgInsertForm form(workspace_, workspace_.Internet, picture);
  form.HideProperties();
  form.OnFileChanged = [&](const TPictureProperties &now) {
    workspace_.Campaign.ReplaceEverywhere(address, now.Address);
    // Comes after the addresses are replaced, as the sizes are looked up under the new one. A
    // mirrored picture keeps its measures and needs no rewriting.
    if (now.Size.Own() != picture.Size.Own())
      content.SetSource(WithPictureSize(content.GetSource(), now.Address, picture.Size.Own(), now.Size.Own()));
    address = now.Address;
    picture = now;
    objects_->Choose(address);
    workspace_.MessageBuilds.BuildMessage(true);
  };
  // The answer isn't needed: finished work has been applied through OnFileChanged.
  form.ShowModal();
}

// Files follow their pictures

void TPictureCommands::ImageResize(int id, QSize size) {
  // Looks the element up again by its id to get its present attributes; if it is gone, nothing
  // happens.
  TheEditor().FindElements("img", [this, id, size](const std::vector<TEditorElement> &pictures) {
    for (const TEditorElement &picture : pictures)
      if (picture.Id == id) return FitFile(picture, size);
  });
}

/// What comes by the clipboard or the mouse gets a size that a mail can hold, as if it had been inserted.
/// `chosen`: the width that somebody has asked for.
void TPictureCommands::FitTaken(const std::vector<std::string> &addresses, int chosen, bool keepsFile) {
  TheEditor().FindElements("img", [this, addresses, chosen, keepsFile](const std::vector<TEditorElement> &pictures) {
    const int most = chosen ? chosen : room_; // by now the page has told it
    // A copy on purpose: the new width and height are written into it too, because FitFile later
    // compares them with the page to see whether the picture is still the same.
    for (TEditorElement picture : pictures) {
      // Pictures that were not asked for get an empty size and are passed over, as are those that
      // can't be read. Two with the same address are both fitted.
      const QSize own = std::ranges::count(addresses, picture["src"]) ? SizeOf(picture["src"]) : QSize();
      if (own.isEmpty()) continue;
      const bool hasStyle = !InStyle(picture, "width").empty();
      TPictureSize size = TPictureProperties::Of(picture.Attributes, own).Size;
      if (!size.CanKeepProportions()) continue;
      // With a limit of 600, a picture shown 1200 wide is set to 600. One that has a width in its
      // style, or a distorted shape, keeps its measures.
      const bool isFluid = !hasStyle && size.IsProportional(), isTooWide = isFluid && size.Pixels().width() > most;
      TAttributeChanges::mapped_type fitting;
      if (isTooWide) {
        size.SetWidth(most);
        for (const auto &[name, value] :
             {std::pair("width", size.WidthAttribute()), {"height", size.HeightAttribute()}}) {
          picture.Attributes[name] = value;
          // An empty value takes the attribute away instead of writing an empty one.
          fitting[name] = value.empty() ? std::nullopt : std::optional(value);
        }
      }
      if (isFluid) fitting["style"] = FluidPictureStyle(picture["style"], size.Pixels().width());
      if (!fitting.empty()) TheEditor().AddAttributes(picture.Id, fitting);
      // No file is made larger than it is. With keepsFile the own size is passed, so the file is
      // written again only if it is turned or of a kind not meant for mail.
      if (size.Pixels().width() <= own.width()) FitFile(picture, keepsFile ? own : size.Pixels(), !keepsFile);
    }
  });
}

void TPictureCommands::FitFile(const TEditorElement &picture, QSize shown, bool isSharp) {
  struct TMade {
    std::string File;
  };
  const std::string address = picture["src"], file = FileOf(address);
  // One that stays on the web would travel in the message from now on.
  const TMessageContent &content = workspace_.Campaign.Content;
  if (file.empty() || (IsExternal(address) && !content.EmbedList().contains(address))) return;
  // A stranger's page may name a picture of this person, of which it shows only the frame.
  if (const auto path = PathOfReference(address); path && !IsInside(*path, workspace_.Campaign.Folder)) return;
  // Works on copies, apart from the page. File stays empty when nothing had to be done or
  // something failed, and `show` then leaves the page alone.
  const auto make = [file, shown, isSharp, folder = workspace_.Campaign.Folder](TJob &, TMade &made) {
    try {
      const TPictureInfo info = ReadPictureInfo(ReadFile(file));
      const bool isForMail = info.Kind != TPictureKind::ItNone; // not all mail programs show what browsers do
      const QSize size = isSharp ? SharpSize(shown, UntouchedSize(folder, file)) : shown;
      // A turned picture or one of kind ItNone is written again even in the right size. An
      // animated one is never touched.
      if ((info.Size != size || info.IsTurned || !isForMail) && !info.IsAnimated)
        made.File = QualityGraphicJob(folder, QualityGraphicJobFileNames(folder, file),
                                      {.Job = TPictureJob::Resize, .Size = size});
    } catch (const ETovarelle &) {
      // The picture keeps its file, which the page shows in the new size all the same.
    }
  };
  const auto show = [this, picture](TMade &made) {
    if (made.File.empty()) return;
    TheEditor().FindElements("img", [=, this](const std::vector<TEditorElement> &pictures) {
      for (const TEditorElement &now : pictures) {
        // The job took time: if the picture was replaced or resized meanwhile, this file no longer
        // fits and is left unused.
        const bool isSame = now.Id == picture.Id && now["src"] == picture["src"] && now["width"] == picture["width"] &&
                            now["height"] == picture["height"];
        if (isSame) TheEditor().AddAttributes(now.Id, {{"src", FileUrl(made.File)}});
      }
    });
  };
  // One handle for each element id, so a later size of the same picture takes the place of the
  // earlier job's handle.
  resizing_[picture.Id] = workspace_.Jobs.Start<TMade>(make, {.OnEnd = show});
}

/// The next save deletes the file, but a step taken back shows the picture again.
void TPictureCommands::KeepTakenOut() {
  const TCampaign &campaign = workspace_.Campaign;
  // Swaps in the present list and compares it with the former one; what is only in the former has
  // just left the message.
  const TMessageContent::TAddresses before = std::exchange(shown_, campaign.Content.ObjList());
  for (const std::string &address : before) {
    const auto path = shown_.contains(address) ? std::nullopt : PathOfReference(address);
    // Inside the loop, so that one file that can't be copied doesn't keep the others from being
    // saved.
    try {
      if (path && IsIncluded(campaign, *path)) TQualityCache(campaign.Folder).CopyToQualityCache(*path);
    } catch (const EFileError &) {
      // Then it can't be brought back, as one that somebody else has deleted.
    }
  }
}

void TPictureCommands::RestoreTakenBack() {
  const TCampaign &campaign = workspace_.Campaign;
  std::vector<std::string> missing;
  // Gathers files of the campaign's own folder that the message names but the disk lacks, as after
  // undoing a removal that had been saved.
  for (const std::string &address : campaign.Content.ObjList())
    if (const auto path = PathOfReference(address); path && !FileExists(*path) && IsIncluded(campaign, *path))
      missing.push_back(*path);
  if (missing.empty()) return;
  const auto restore = [missing, folder = campaign.Folder](TJob &, bool &isRestored) {
    // Each file is tried even when an earlier one has come back or failed to; one success is
    // enough for the page to be refreshed.
    for (const std::string &path : missing) isRestored |= RestorePicture(folder, path);
  };
  const auto show = [this](bool &isRestored) {
    if (isRestored) TheEditor().ShowFetched();
  };
  restoring_ = workspace_.Jobs.Start<bool>(restore, {.OnEnd = show});
}
