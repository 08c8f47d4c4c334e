/*
 * Shows the service's notice if there is one, then compares the version in the settings with the
 * running one and asks for news when they differ.
 */
#include "app/StartNews.h"
#include "app/VersionNews.h"
#include "shared/Version.h"
#include "ui/PostOnce.h"
#include "workspace/Workspace.h"

namespace {
constexpr int Notice = 1; // mode of the service's pages
constexpr const char *Section = "\\News", *Key = "Version";
} // namespace

void TStartNews::Show() {
  if (const std::string notice = workspace_.Account.ComUrl; !notice.empty())
    ShowTrackingForm(workspace_, Notice, notice);
  const std::string seen = workspace_.Settings.ReadString(Section, Key);
  if (seen == ProductVersion()) return;
  // Stored before the request, so a failed one isn't repeated at the next start.
  workspace_.Settings.Write(Section, Key, ProductVersion());
  if (!seen.empty()) ShowNewsOfVersion(); // to somebody new all is new
}

void TStartNews::ShowNewsOfVersion() {
  request_ = AskForVersionNews(
      workspace_, [this] { PostOnce(&workspace_.Campaign, "news", [] { TVersionNewsForm().ShowModal(); }); });
}
