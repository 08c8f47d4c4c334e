#include "sending/windows/SendWindows.h"
#include "recipients/Recipients.h"
#include "sending/SendSession.h"
#include "sending/windows/CheckForm.h"
#include "sending/windows/ShowTracking.h"
#include "workspace/Workspace.h"
#include <QTimer>

namespace {

struct TPlace {
  const char *page, *tab;
};

TPlace PageOf(SendPlace place) {
  switch (place) {
  case SendPlace::Header: return {"nbpMessage", "tsHeader"};
  case SendPlace::Html: return {"nbpMessage", "tsWysiwyg"};
  case SendPlace::Source: return {"nbpMessage", "tsSource"};
  case SendPlace::Text: return {"nbpMessage", "tsText"};
  case SendPlace::Links: return {"nbpMessage", "tsLinks"};
  case SendPlace::Objects: return {"nbpMessage", "tsObjects"};
  case SendPlace::Attachments: return {"nbpMessage", "tsAttachements"};
  case SendPlace::TextsForSome: return {"nbpMessage", "tsSubstitutions"};
  case SendPlace::Recipients: return {"nbpDestinataires", "tsDestinataires"};
  case SendPlace::SendProperties: return {"nbpEnvoi", "tsSendProperties"};
  case SendPlace::TestOrSend: return {"nbpEnvoi", "tsTestOrSend"};
  case SendPlace::None: break;
  }
  return {"", ""};
}

} // namespace

TSendWindows::TSendWindows(TWorkspace &workspace) : workspace_(workspace) {
  workspace.Sending.Dialogs = this;
  connect(&workspace.Sending, &TSendSession::Ended, this,
          [this] { QTimer::singleShot(0, this, &TSendWindows::SendEnded); });
}

int TSendWindows::ShowTrackingForm(ServicePage page, const std::string &address) {
  return ::ShowTrackingForm(workspace_, static_cast<int>(page), address);
}

bool TSendWindows::CheckFormDoCheck(bool html, const TRowFaults &faults) {
  const TChecklist checklist(workspace_, workspace_.Recipients, html, faults);
  TCheckForm form(checklist);
  const int result = form.ShowModal();
  if (form.Place() != SendPlace::None) ShowPlace(form.Place());
  return result == Modal::Ok;
}

void TSendWindows::SendEnded() {
  const SendPlace place = std::exchange(place_, SendPlace::None);
  const bool isMarkedWanted = std::exchange(isMarkedWanted_, false);
  if (place == SendPlace::None) return;
  const auto [page, tab] = PageOf(place);
  emit PageWanted(page, tab);
  if (isMarkedWanted) emit workspace_.Recipients.MarkedWanted();
}
