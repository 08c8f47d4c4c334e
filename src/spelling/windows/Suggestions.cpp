/*
 * Puts entries for a misspelt word at the top of a pop-up menu each time it opens. Fill removes
 * the entries of the last time, adds the new ones and asks for suggestions; ShowFound puts these
 * in place of the waiting line when they arrive. Entries hidden to make room come back when the
 * menu hides.
 */
#include "spelling/windows/Suggestions.h"
#include "shared/Loc.h"
#include "spelling/windows/SpelledView.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QApplication>
#include <QMenu>

namespace {
constexpr size_t MostInMenu = 5;

/// In a menu "&" marks a key.
QString MenuText(const std::string &text) { return QString::fromStdString(text).replace('&', "&&"); }
QString Text(const char *key) { return QString::fromStdString(Loc(key)); }
} // namespace

TSuggestions::TSuggestions(TSpelling &spelling, QMenu &menu, std::function<TSpelledView *()> view)
    : QObject(&menu), spelling_(spelling), menu_(menu), view_(std::move(view)) {
  connect(&menu, &QMenu::aboutToShow, this, &TSuggestions::Fill);
  connect(&menu, &QMenu::aboutToHide, this, [this] {
    for (QAction *action : std::exchange(hidden_, {})) action->setVisible(true);
  });
}

QAction *TSuggestions::Add(const QString &text, QAction *before, std::function<void()> run) {
  const auto action = new QAction(text, &menu_);
  menu_.insertAction(before, action);
  // Run from the event loop, so the menu is done with the click before the text changes.
  connect(action, &QAction::triggered, this, [run = std::move(run)] { QTimer::singleShot(0, qApp, run); });
  actions_.push_back(action);
  return action;
}

void TSuggestions::Fill() {
  // Done on the next opening and not on hiding, because the triggered signal of a clicked entry
  // can follow aboutToHide.
  for (QAction *action : std::exchange(actions_, {})) delete action;
  TSpelledView *view = view_();
  if (!view || !view->Chosen() || menu_.actions().empty()) return;
  // A copy, as the view may choose another mistake before an entry runs.
  const TSpellMistake mistake = *view->Chosen();
  QAction *first = menu_.actions().front();
  // The menu is long already: what can't be done now leaves its room to the suggestions.
  for (QAction *action : menu_.actions())
    if (action->isVisible() && !action->isEnabled() && !action->isSeparator()) hidden_.push_back(action);
  for (QAction *action : hidden_) action->setVisible(false);
  const QPointer<TSpelledView> guarded(view);
  if (mistake.IsRepeated) {
    const auto once = Add(MenuText(mistake.Once()), first, [guarded, mistake] {
      if (guarded) guarded->ReplaceChosen(mistake.Once());
    });
    once->setFont(Face(Type::Strong));
  } else {
    // Has to be the first of actions_ and disabled: by this ShowFound knows the waiting line.
    Add(Text("qsSpellSearching"), first, {})->setEnabled(false);
    actions_.push_back(menu_.insertSeparator(first));
    Add(Text("qsSpellAdd"), first, [this, mistake] { spelling_.Add(mistake.Word); })->setIcon(Icon("plus"));
    Add(Text("qsSpellIgnoreAll"), first, [this, mistake] {
      spelling_.IgnoreAll(mistake.Word);
    })->setIcon(Icon("eye-slash"));
    spelling_.Suggest(mistake.Word, [self = QPointer(this), guarded, mistake](const std::vector<std::string> &found) {
      // By the time the answer comes, the view may be gone or the menu may stand on another word.
      if (self && guarded && guarded->Chosen() && guarded->Chosen()->Word == mistake.Word)
        self->ShowFound(*guarded, mistake.Word, found);
    });
  }
  actions_.push_back(menu_.insertSeparator(first));
}

/// They take the place of the line that asked for patience.
void TSuggestions::ShowFound(TSpelledView &view, const std::string &word, const std::vector<std::string> &found) {
  // An enabled first entry means that the waiting line has been replaced already, or that the menu
  // is for a repeated word.
  if (actions_.empty() || actions_.front()->isEnabled()) return;
  QAction *waiting = actions_.front();
  if (found.empty()) return waiting->setText(Text("qsSpellNoSuggestion"));
  for (size_t i = 0; i < std::min(found.size(), MostInMenu); ++i)
    Add(MenuText(found[i]), waiting, [this, guarded = QPointer(&view), word, by = found[i]] {
      if (!guarded) return;
      guarded->ReplaceChosen(by);
      spelling_.Learn(word, by);
    })->setFont(Face(Type::Strong));
  // Add appends, so the waiting line is still in front. It leaves the list before it is deleted,
  // or the next Fill would delete it again.
  actions_.erase(actions_.begin());
  delete waiting;
}
