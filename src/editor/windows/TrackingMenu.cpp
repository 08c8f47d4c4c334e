/*
 * Builds a menu of two switches and two lists of choices over the tracking settings of a session.
 * The menu holds no state of its own: a click writes to TTrackingSettings and then emits
 * PropertiesWanted, and Update reads everything back each time before the menu opens.
 */
#include "editor/windows/TrackingMenu.h"
#include "session/Session.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"

TTrackingMenu::TTrackingMenu(TSession &session, QWidget *parent)
    : QMenu(parent), session_(session), tracking_(session), texts_(new TFormTexts(this, "TrackingMenu")) {
  setObjectName("TBXTracking");
  // Both switches negate the stored setting, not the tick, which Qt has already flipped by then.
  state_ = Add("TBXTrackCampaign", "", [this] { tracking_.SetTrackingState(!tracking_.IsTracked()); });
  opening_ = Add("TBXTackOpenning", "", [this] { tracking_.SetOpenTracking(!tracking_.IsOpeningTracked()); });
  state_->setCheckable(true);
  opening_->setCheckable(true);
  addSeparator();
  kinds_ = AddChoice("TBXUSBKind", "signpost",
                     [this](int kind) { tracking_.SetTrackingUSBKind(static_cast<UnsubscribeKind>(kind)); });
  themes_ = AddChoice("TBXUSBTheme", "palette", [this](int theme) { tracking_.SetTrackingUSBTheme(theme); });
  texts_->Fill();
  connect(this, &QMenu::aboutToShow, this, &TTrackingMenu::Update);
}

QAction *TTrackingMenu::Add(const char *name, const char *icon, std::function<void()> run) {
  const auto action = addAction(*icon ? Icon(icon) : QIcon(), "");
  action->setObjectName(name);
  connect(action, &QAction::triggered, this, [this, run = std::move(run)] {
    run();
    emit PropertiesWanted();
  });
  return action;
}

QMenu *TTrackingMenu::AddChoice(const char *name, const char *icon, const std::function<void(int)> &choose) {
  const auto menu = addMenu(Icon(icon), "");
  menu->setObjectName(name);
  // Connected to the menu and not to its actions, because UpdateChoice makes those anew at each
  // opening.
  connect(menu, &QMenu::triggered, this, [this, choose](const QAction *action) {
    choose(action->data().toInt());
    emit PropertiesWanted();
  });
  return menu;
}

// The position in `texts` becomes the action's data and comes back as the chosen value, so the
// texts of Kinds() must stand in the order of the UnsubscribeKind values. A `chosen` outside the
// list ticks nothing.
void TTrackingMenu::UpdateChoice(QMenu &menu, const std::vector<std::string> &texts, int chosen) {
  menu.clear();
  for (size_t i = 0; i < texts.size(); ++i) {
    // Qt reads a single & as the mark of a shortcut key; doubled, it is shown.
    const auto action = menu.addAction(QString::fromStdString(texts[i]).replace("&", "&&"));
    action->setData(static_cast<int>(i));
    action->setCheckable(true);
    action->setChecked(static_cast<int>(i) == chosen);
  }
}

void TTrackingMenu::Update() {
  const bool isOpen = session_.Campaign.IsOpen(), isTracked = isOpen && tracking_.IsTracked();
  state_->setEnabled(isOpen);
  // Setting a tick by code doesn't emit `triggered`, so nothing is written back here.
  state_->setChecked(isTracked);
  opening_->setEnabled(isTracked);
  opening_->setChecked(tracking_.IsOpeningTracked());
  UpdateChoice(*kinds_, TTrackingSettings::Kinds(), static_cast<int>(tracking_.Kind()));
  UpdateChoice(*themes_, TTrackingSettings::Themes(), tracking_.Theme());
  kinds_->menuAction()->setEnabled(isTracked);
  // Depends on the service page and not on whether the campaign is tracked.
  themes_->menuAction()->setEnabled(isOpen && tracking_.HasServicePage());
}
