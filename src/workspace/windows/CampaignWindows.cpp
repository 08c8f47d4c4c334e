/*
 * Answers the workspace's questions about campaigns with modal forms, and passes its other wishes
 * on to the main window and the clipboard. Serve has to be called before SelectCampaign, which
 * dereferences a pointer that is null until then.
 */
#include "workspace/windows/CampaignWindows.h"
#include "ui/FileDialogs.h"
#include "ui/Messages.h"
#include "workspace/windows/ArchiveReport.h"
#include "workspace/windows/FormActionAfterDestroyActive.h"
#include "workspace/windows/OpenCampaignForm.h"
#include <QClipboard>
#include <QGuiApplication>

std::string TCampaignWindows::SelectCampaign() {
  return TOpenCampaignForm(*workspace_, TOpenCampaignForm::Purpose::Open).Execute();
}

std::optional<std::string> TCampaignWindows::ActionNewOrExisting(const TNewOrExisting &question) {
  return TFormActionAfterDestroyActive(question).WhichAction();
}

void TCampaignWindows::ShowArchiveReport(const std::vector<TArchiveInfo> &batch) { TFArchiveReport(batch).ShowModal(); }

// The dialog for folders has no room for a text, so it is said first.
std::string TCampaignWindows::SelectFolder(const std::string &title, const std::string &text,
                                           const std::string &start) {
  ModalMessage(text + "||" + start, title, Picture::Information);
  // The leading :: reaches the free function, where the bare name would find this method. Without
  // a chosen folder the result is an empty string.
  return ::SelectFolder(nullptr, title, start).value_or("");
}

void TCampaignWindows::ShowSendProperties() {
  // Calling an empty std::function throws, so nothing happens until a window has set it.
  if (ShowPage) ShowPage("nbpEnvoi", "tsSendProperties");
}

void TCampaignWindows::CopyToClipboard(const std::string &text) {
  QGuiApplication::clipboard()->setText(QString::fromStdString(text));
}
