/*
 * Connects the commands for page properties, background sound and typed HTML to their work. For
 * the page, the sound and a replacement the editor is asked first, and the form opens only in its
 * answer; inserting needs no question. Once a form is confirmed, only what differs from before is
 * written back through the editor. The handlers hold the page and the workspace by reference, so
 * both have to outlive the connections. Whether there is a sound is shared between the sound
 * commands in hasSound, which follows the campaign's content.
 */
#include "composition/windows/PageCommands.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "composition/Hyperlink.h"
#include "composition/windows/Backgrounds.h"
#include "composition/windows/FormPageProperties.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/MessagePage.h"
#include "message/PictureFormats.h"
#include "online/InternetContext.h"
#include "online/PageObjects.h"
#include "shared/Html.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "ui/dialogs/SoundForm.h"
#include "ui/dialogs/TextReplaceForm.h"
#include "workspace/Workspace.h"
#include <QAction>
#include <QJsonDocument>
#include <QJsonObject>

namespace {

/// What the page looks like by its own rules, where that isn't what every page looks like.
constexpr const char *AskLook = R"js((() => {
  const used = getComputedStyle(document.body), said = document.body.computedStyleMap(), look = {};
  for (const name of ['color', 'background-color', 'background-image']) look[name] = editor.original(used.getPropertyValue(name));
  for (const name of ['margin-top', 'margin-bottom', 'margin-left', 'margin-right']) look[name] = String(said.get(name));
  if (look.color === 'rgb(0, 0, 0)') look.color = '';
  if (look['background-color'] === 'rgba(0, 0, 0, 0)') look['background-color'] = '';
  return JSON.stringify(look);
})())js";

/// Asks for the body and for its look, and then goes on from the event loop.
void WithBody(Editor &editor, const std::function<void(const TEditorElement &, const TTagLook::TAttributes &)> &then) {
  // The two questions are nested because each answer comes in a callback. A page without a body
  // ends it silently. The body and `then` are copied into the second callback, since the list of
  // elements belongs to the first one.
  editor.FindElements("body", [&editor, then](const std::vector<TEditorElement> &bodies) {
    if (bodies.empty()) return;
    editor.Ask(AskLook, [then, body = bodies[0]](const QVariant &answer) {
      TTagLook::TAttributes look;
      // The answer is JSON text. One that can't be parsed gives an empty object, and `then` is
      // still called, with an empty look.
      const QJsonObject values = QJsonDocument::fromJson(answer.toString().toUtf8()).object();
      for (auto value = values.begin(); value != values.end(); ++value)
        look[value.key().toStdString()] = value->toString().toStdString();
      then(body, look);
    });
  });
}

/// What the preview fetched is the campaign's copy, unless it is no picture.
bool KeepPicture(TWorkspace &workspace, const TGetUrl &fetched) {
  // Judged by the content, not by the address: a web page served under the name of a picture is
  // turned away.
  if (PictureExtension(fetched.Content).empty()) return false;
  try {
    CopyFile2Campaign(workspace.Campaign.Folder, fetched.Url, fetched.Content);
    return true;
  } catch (const EFileError &error) {
    workspace.Ask.Tell(error.what(), Picture::Error);
    return false;
  }
}

// The form works on values read from the body's attributes and its computed look. `download` and
// the lambda below refer to objects of this function, which is sound only because ShowModal keeps
// it running while they are used.
void EditPage(TMessagePage &page, TWorkspace &workspace, const TEditorElement &element,
              const TTagLook::TAttributes &look) {
  Editor &editor = page.Design().Editor();
  TTagLook body(element.Attributes);
  TFormPageProperties form(TPageProperties::Read(body, look), PictureFolder(workspace));
  TPageObjects download(workspace, workspace.Internet);
  // Answers at once with the place in the cache, even if nothing is there yet. For a missing web
  // picture a download begins, and PictureFetched makes the form ask again. That call is left out
  // only when the content couldn't be kept and its address is still the one in the form.
  form.PictureFile = [&](const std::string &address) {
    const std::string file = workspace.Campaign.Content.CacheFile(address);
    if (!FileExists(file) && KindOfReference(address) == ReferenceKind::Web)
      download.InitGet(address, [&, address](const TGetUrl &fetched) {
        // Meanwhile another one may have been typed.
        if (KeepPicture(workspace, fetched) || form.Values().Background != address) form.PictureFetched();
      });
    return file;
  };
  // Taken from the form rather than from the attributes, so that what the form itself makes of a
  // value doesn't count as a change by the user.
  const TPageProperties before = form.Values();
  const bool confirmed = form.ShowModal() == Modal::Ok;
  editor.setFocus();
  TPageProperties now = form.Values();
  // A background that can't be taken drops the other changes as well. TakeBackground isn't called
  // for an unchanged one.
  if (!confirmed || (now.Background != before.Background && !TakeBackground(page, workspace, now.Background))) return;
  now.Write(body, before);
  // When nothing differs, the editor gets no call at all.
  if (const auto changes = body.Changes(); !changes.empty()) editor.SetAttributes({{element.Id, changes}});
}

// Background sound

/// A file of this machine comes into the campaign; empty when it can't.
std::string TakeSound(TWorkspace &workspace, const std::string &typed) {
  // A path beginning with a slash is used as it stands, and a reference to a file is turned into
  // its path. Anything else counts as an address, is completed and stays outside the campaign.
  const auto path = typed.starts_with('/') ? typed : PathOfReference(typed);
  if (!path) return FinishedAddress(typed);
  try {
    return FileUrl(CopyFile2Campaign(workspace.Campaign.Folder, CampaignPart::Included, *path));
  } catch (const EFileError &error) {
    workspace.Ask.Tell(error.what(), Picture::Error);
    return "";
  }
}

// `sounds` is what the page holds now, and only its first element is edited. Without one, `former`
// is empty and the form starts blank.
void EditSound(TMessagePage &page, TWorkspace &workspace, const std::vector<TEditorElement> &sounds) {
  Editor &editor = page.Design().Editor();
  std::string &folder = workspace.Program.Folders[static_cast<size_t>(DefaultFolder::Sounds)];
  const std::string former = sounds.empty() ? "" : sounds[0]["src"];
  // A local file is shown by its path, any other address as it is.
  TSoundForm form(PathOfReference(former).value_or(former), folder);
  const bool confirmed = form.ShowModal() == Modal::Ok;
  editor.setFocus();
  if (!confirmed) return;
  // Emptying the address is how the sound is removed in this form; if there was none, nothing
  // happens.
  if (form.Address().empty()) {
    if (!sounds.empty()) editor.ReplaceElement(sounds[0].Id, "");
    return;
  }
  const std::string sound = TakeSound(workspace, form.Address());
  // Empty means that the copy failed, which TakeSound has already told.
  if (sound.empty() || sound == former) return;
  // The first sound becomes a new element at the start; a later one only changes the src of the
  // element that is there, so its other attributes stay.
  if (sounds.empty()) editor.InsertAtStart("<bgsound src=\"" + HtmlToText(sound) + "\">");
  else editor.SetAttributes({{sounds[0].Id, {{"src", sound}}}});
}

bool HasSound(const TMessageContent &content) {
  // Searches the source text without regard to case, which needs no question to the editor and so
  // can be answered at once.
  return PosFromNoCase("<bgsound", content.GetSource()) != std::string_view::npos;
}

void ConnectSound(TMessagePage &page, TWorkspace &workspace, const std::function<bool()> &isShown) {
  // Shared by pointer because the lambdas that use it live on after this function has returned. It
  // is renewed when the HTML changes and when a campaign is opened, so drawing the commands
  // doesn't search the source each time.
  const auto hasSound = std::make_shared<bool>(HasSound(workspace.Campaign.Content));
  QObject::connect(&workspace.Campaign, &TCampaign::ContentChanged, &page, [&workspace, hasSound](unsigned changes) {
    if (changes & TMessageContent::HtmlChanged) *hasSound = HasSound(workspace.Campaign.Content);
  });
  QObject::connect(&workspace.Campaign, &TCampaign::Opened, &page,
                   [&workspace, hasSound] { *hasSound = HasSound(workspace.Campaign.Content); });
  // Finds the sounds, runs the work on them and commits. Commit comes before Update because the
  // commands take their state from hasSound, which follows the content and not the editor.
  const auto withSounds = [&page](const std::function<void(const std::vector<TEditorElement> &)> &run) {
    page.Design().Editor().FindElements("bgsound", [&page, run](const std::vector<TEditorElement> &sounds) {
      run(sounds);
      page.Commit();
      page.Commands().Update();
    });
  };
  // withSounds is a local object and is captured by copy; page and workspace are references to
  // objects that live longer.
  const auto edit = [&, withSounds] {
    withSounds([&](const std::vector<TEditorElement> &sounds) { EditSound(page, workspace, sounds); });
  };
  // The same command adds and removes: without a sound it opens the form, with one it takes the
  // first away unasked.
  const auto addOrRemove = [&, withSounds] {
    withSounds([&](const std::vector<TEditorElement> &sounds) {
      if (sounds.empty()) EditSound(page, workspace, sounds);
      else page.Design().Editor().ReplaceElement(sounds[0].Id, "");
    });
  };
  page.Commands().Connect("TBXBgSound", addOrRemove, isShown, [hasSound] { return *hasSound; });
  page.Commands().Connect("Ajouterunfondsonore1", edit, [hasSound, isShown] { return isShown() && *hasSound; });
  // The tip names what the next click would do, so it is set anew before each update of the
  // commands.
  QObject::connect(&page.Commands(), &TEditorCommands::AboutToUpdate, &page, [&page, hasSound] {
    page.Commands()
        .Action("TBXBgSound")
        ->setToolTip(QString::fromStdString(Loc(*hasSound ? "qsDeleteBGSound" : "qsAddBGSound")));
  });
}

// HTML as one types it

constexpr const char *AskSelection = R"js((() => {
  const selection = getSelection(), holder = document.createElement('div');
  if (selection.rangeCount) holder.append(selection.getRangeAt(0).cloneContents());
  return editor.original(holder.innerHTML);
})())js";

void InsertTyped(TMessagePage &page, TTextReplaceForm::TMode mode, const std::string &former) {
  Editor &editor = page.Design().Editor();
  TTextReplaceForm form(mode, former);
  const bool confirmed = form.ShowModal() == Modal::Ok;
  editor.setFocus();
  // Unchanged text inserts nothing, so confirming a replacement as it was leaves the page alone.
  // TakeObjects gets the former text as well as the new.
  if (confirmed && form.NewText() != former)
    editor.InsertHTML(page.Design().Pictures().TakeObjects(form.NewText(), former));
}

} // namespace

void ConnectPageCommands(TMessagePage &page, TWorkspace &workspace) {
  Editor &editor = page.Design().Editor();
  // The commands are off while the design view is hidden or the editor is busy.
  const auto isShown = [&] { return page.Design().isVisible() && !editor.Busy(); };
  const auto editPage = [&] {
    WithBody(editor, [&](const TEditorElement &body, const TTagLook::TAttributes &look) {
      EditPage(page, workspace, body, look);
    });
  };
  page.Commands().Connect("TBXBkgnd", editPage, isShown);
  ConnectSound(page, workspace, isShown);
  page.Commands().Connect(
      "Insreruntexte1", [&page] { InsertTyped(page, TTextReplaceForm::Insert, ""); }, isShown);
  const auto replace = [&] {
    // The selected HTML becomes the text that the form starts with, and InsertTyped also compares
    // the result with it.
    editor.Ask(AskSelection, [&page](const QVariant &selected) {
      InsertTyped(page, TTextReplaceForm::Replace, selected.toString().toStdString());
    });
  };
  // Needs a selection on top of the usual conditions, as there would be nothing to replace.
  page.Commands().Connect("Remplacerletexte1", replace,
                          [&editor, isShown] { return isShown() && editor.State().HasSelection; });
}
