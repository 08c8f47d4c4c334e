/*
 * Joins a place where text is written to the spelling checker. ConnectSpelling wraps the design
 * view and, where there is one, the text view as TSpelledView, and binds the commands to whichever
 * of them is visible when a command runs. It then builds one menu of these commands and puts it at
 * the top of the pop-up menus, which also get suggestions. The overload for a message page
 * collects the parts of that page, calls the general one and moves the menu into the page's own
 * first menu.
 */
#include "spelling/windows/SpellCommands.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/MessagePage.h"
#include "editor/windows/TextView.h"
#include "shared/Loc.h"
#include "spelling/Spelling.h"
#include "spelling/windows/SpellDialog.h"
#include "spelling/windows/SpellOptionsPage.h"
#include "spelling/windows/SpelledPage.h"
#include "spelling/windows/SpelledText.h"
#include "spelling/windows/Suggestions.h"
#include "workspace/Workspace.h"
#include <QApplication>
#include <QMenu>

namespace {

/// The options dialog with this page alone, for windows above the main window.
void ShowOptionsPage(TWorkspace &workspace) {
  TFormOptionsAffichage({{TSpellOptionsPage::Number, "qsOptionsSpelling", "check-fat",
                          [&workspace] { return new TSpellOptionsPage(workspace.Spelling); }}},
                        TSpellOptionsPage::Number)
      .Run();
}

void SpellOnDemand(TWorkspace &workspace, TSpelledView &view, const std::function<void()> &showOptions) {
  // One dialog for each window: it is a child of the window of its view, so an open one is found
  // there and brought to the front.
  if (const auto open = view.Widget().window()->findChild<TTovarelleSpellDialog *>()) return open->activateWindow();
  const auto dialog = new TTovarelleSpellDialog(workspace.Spelling, view, showOptions);
  // Finished is sent before the dialog closes itself. The timer puts the message off until control
  // is back in the event loop, so that it doesn't hold up the closing.
  QObject::connect(dialog, &TTovarelleSpellDialog::Finished, &workspace.Spelling, [&workspace] {
    QTimer::singleShot(0, qApp, [&workspace] { workspace.Ask.Tell(Loc("qsSpellFinished")); });
  });
  // Comes after connecting, since a text without mistakes may finish at once.
  dialog->Start();
}

void CountWordsOf(TWorkspace &workspace, TSpelledView &view) {
  // The version is noted when the count is asked for, so that the message names the view that was
  // read even if the other one is shown by then.
  view.Read([&workspace, version = view.Version()](const std::vector<std::string> &texts) {
    int count = 0;
    for (const std::string &text : texts) count += CountWords(text);
    workspace.Ask.Ask({.text = LocFormat("qsCountedWordEquals", Loc(version), count),
                       .caption = Loc("MessagePage.TBXCorrecteur.Caption"),
                       .picture = Picture::Information});
  });
}

/// For views that have no pop-up menu yet.
QMenu *MakePopup(const TSpelledPlace &place) {
  QMenu *popup = place.Commands.Menu("TBXEditPopup", "",
                                     {"TBxEditAnnuler", "-", "TBxEditCouper", "TBxEditCopier", "TBxEditColler",
                                      "TBxEditSupprimer", "TBxEditSelectAll"});
  QObject::connect(&place.Design, &Editor::ContextMenuWanted, popup, [popup](const QPoint &at) { popup->popup(at); });
  if (!place.Text) return popup;
  // With this policy Qt sends customContextMenuRequested instead of showing the menu of the text
  // field itself.
  place.Text->setContextMenuPolicy(Qt::CustomContextMenu);
  // The signal gives a position within the widget, but popup() wants one on the screen, hence the
  // cursor's.
  QObject::connect(place.Text, &QWidget::customContextMenuRequested, popup, [popup] { popup->popup(QCursor::pos()); });
  return popup;
}

} // namespace

QMenu *ConnectSpelling(const TSpelledPlace &place, TWorkspace &workspace) {
  TSpelling &spelling = workspace.Spelling;
  std::vector<TSpelledView *> views{new TSpelledPage(spelling, place.Design)};
  if (place.Text) views.push_back(new TSpelledText(spelling, *place.Text));
  // Asked anew at each use, because the person can switch between the views. Null when neither is
  // visible.
  const auto shown = [views]() -> TSpelledView * {
    for (TSpelledView *view : views)
      if (view->Widget().isVisible()) return view;
    return nullptr;
  };
  // Goes with the two commands that dereference shown(): it is false exactly when that would be
  // null.
  const auto isShown = [shown] { return shown() != nullptr; };
  const auto showOptions = place.ShowOptions ? place.ShowOptions : [&workspace] { ShowOptionsPage(workspace); };
  TEditorCommands &commands = place.Commands;
  commands.Connect(
      "SpellOnDemand", [shown, &workspace, showOptions] { SpellOnDemand(workspace, *shown(), showOptions); }, isShown);
  commands.Connect(
      "SpellCountWord", [shown, &workspace] { CountWordsOf(workspace, *shown()); }, isShown);
  commands.Connect("SpellOptions", showOptions);
  // The index is captured by value, as the commands outlive the loop. The two functions after the
  // action tell whether the dictionary is installed and whether it is ticked.
  for (size_t i = 0; i < MainDictionaries.size(); ++i)
    commands.Connect(
        MainDictionaries[i].Action,
        [&spelling, i] {
          // The last ticked dictionary can't be taken away; the beep tells that nothing has
          // changed.
          if (!spelling.ToggleDictionary(i)) QApplication::beep();
        },
        [i] { return TSpelling::IsInstalled(MainDictionaries[i]); },
        [&spelling, i] { return spelling.Settings().Dictionaries[i]; });

  QMenu *menu = commands.Menu("TBXCorrecteur", "check-fat", {"SpellOnDemand", "SpellCountWord", "-"});
  for (const TMainDictionary &dictionary : MainDictionaries) menu->addAction(commands.Action(dictionary.Action));
  menu->addSeparator();
  menu->addAction(commands.Action("SpellOptions"));
  // Each pop-up menu must have an entry already, since the new menu goes before its first one. All
  // of them share the same `menu`.
  for (QMenu *popup : place.Popups.empty() ? std::vector{MakePopup(place)} : place.Popups) {
    popup->insertMenu(popup->actions().front(), menu);
    // After the insertion the menu is entry 0 and the former first entry is entry 1, so the
    // separator falls between them.
    popup->insertSeparator(popup->actions()[1]);
    new TSuggestions(spelling, *popup, shown);
  }
  return menu;
}

void ConnectSpelling(TMessagePage &page, TWorkspace &workspace) {
  // The page brings both of its pop-up menus, so none is made here, and its options open through
  // its own signal instead of the separate dialog.
  QMenu *spelling = ConnectSpelling({.Commands = page.Commands(),
                                     .Design = page.Design().Editor(),
                                     .Text = page.findChild<TTextView *>(),
                                     .Popups = {&page.HtmlPopup(), &page.TextPopup()},
                                     .ShowOptions = [&page] { emit page.OptionsWanted(TSpellOptionsPage::Number); }},
                                    workspace);
  // The menu "Message" had room for two of its commands.
  QMenu *message = page.Menus().front();
  // The old command marks the place for the menu, so it may be removed only afterwards. Removing
  // takes both commands out of this menu alone; they stay in the spelling menu.
  message->insertMenu(page.Commands().Action("SpellOnDemand"), spelling);
  for (const char *name : {"SpellOnDemand", "SpellCountWord"}) message->removeAction(page.Commands().Action(name));
  page.FillTexts();
}
