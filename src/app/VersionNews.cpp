/*
 * Asks the online service whether there are news of this version, and shows them in a browser
 * form. AskForVersionNews and News start from the same address but add different queries: the
 * first only tests it, the second opens the page. The form filters the application's events to
 * turn the wheel into page changes.
 */
#include "app/VersionNews.h"
#include "online/TrackingActions.h"
#include "shared/Version.h"
#include "workspace/Workspace.h"
#include <QApplication>
#include <QWheelEvent>

namespace {

TServicePageMode News() {
  const std::string address = LocUrl("~qvserviceVersionNews");
  const std::string version = ProductVersion() + "." + std::to_string(ProgramVersion.Build);
  // The address may have a query of its own.
  const char *first = address.find('?') == std::string::npos ? "?" : "&";
  return {.Address = address + first + "ver=" + version + "&lng=" + InterfaceLanguage(),
          .Buttons = {"qsClose"},
          .Properties = {{"PreviousWheel", "Previous Wheel"}, {"NextWheel", "Next Wheel"}}};
}

} // namespace

// Without an address no request is made and the handle is empty. `onPublished` runs only after a
// finished request with status 200; any other outcome passes silently.
TJobHandle AskForVersionNews(TWorkspace &workspace, std::function<void()> onPublished) {
  const std::string address = LocUrl("~qvserviceVersionNews");
  if (address.empty()) return {};
  const char *first = address.find('?') == std::string::npos ? "?" : "&";
  return workspace.Tracking.TestUrl({.Url = address + first + "published=" + ProductVersion(),
                                     .ToService = true,
                                     .IsAwaited = false}, // a window would come up while the menu opens
                                    [onPublished = std::move(onPublished)](const TTrackingAnswer &answer) {
                                      if (answer.Result == TrackingResult::Done && answer.LastStatus == 200)
                                        onPublished();
                                    });
}

TVersionNewsForm::TVersionNewsForm() : TfShowTracking(News()) {
  resize(720, 540);
  // The wheel reaches widgets inside the browser, not the form, hence a filter on the application.
  qApp->installEventFilter(this);
}

TVersionNewsForm::~TVersionNewsForm() { qApp->removeEventFilter(this); }

bool TVersionNewsForm::eventFilter(QObject *object, QEvent *event) {
  // The filter sees the events of all objects, so the type is checked before the cast, and widgets
  // outside this form are left alone. Wheel up shows the previous block, otherwise the next.
  if (event->type() == QEvent::Wheel && object->isWidgetType() && isAncestorOf(static_cast<QWidget *>(object)))
    Browser().RunScript(static_cast<QWheelEvent *>(event)->angleDelta().y() > 0 ? "SlideBlock(prev)"
                                                                                : "SlideBlock(next)");
  return TfShowTracking::eventFilter(object, event);
}
