#include "session/SharedFiles.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "session/Session.h"
#include "shared/Loc.h"

void ReadSharedFiles(TSession &session) {
  const std::string &data = session.Folders.ApplicationData();
  try {
    if (TSignatures signatures; signatures.LoadSignatures(data), !signatures.Items().empty())
      session.Signatures = signatures;
  } catch (const EFileError &) {
  }
  if (TUploadSites sites; FileExists(data + TUploadSites::FileName) && sites.Load(data)) session.UploadSites = sites;
  if (TWebCopies copies; FileExists(data + TWebCopies::FileName) && copies.Load(data)) session.WebCopies = copies;
}

std::vector<std::string> MissingHere(const TSession &session) {
  const TCampaignPreferences &settings = session.Campaign.Preferences;
  const auto isNamed = [](const std::string &id) { return !id.empty() && id != TCampaignPreferences::NoId; };
  std::vector<std::string> missing;
  if (isNamed(settings.SignatureId) && !session.Signatures.SignatureExists(settings.SignatureId))
    missing.push_back(Loc("qsMissingSignature"));
  if (isNamed(settings.WebCopyId) && !session.WebCopies.ExistsID(settings.WebCopyId))
    missing.push_back(Loc("qsMissingWebCopy"));
  return missing;
}
