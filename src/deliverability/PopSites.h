// The mailboxes that receive the bounces of campaigns: "PopSites.xml" of the application-data folder.
#pragma once
#include "deliverability/BounceCollection.h"
#include "deliverability/lists/ListFiles.h"
#include "shared/SiteList.h"
#include <string>

enum class TPOPAuthenticateMode { PamAPOP = 0, PamNormal = 1 };

class TPOPSite : public TXmlDomObject {
public:
  std::string NickName, HostName;
  uint16_t HostPort = 110; // of files that name none
  TPOPAuthenticateMode AuthenticateMode = TPOPAuthenticateMode::PamNormal;
  std::string UserName;
  std::string Password;     // enciphered, as it is stored
  uint32_t TimeOut = 15000; // milliseconds
  bool DeleteIfNPAI = false;

  std::string ClearPassword() const;
  void SetClearPassword(const std::string &password);
  /// At least one.
  int TimeOutSeconds() const { return std::max(1, static_cast<int>(TimeOut / 1000)); }
  void SetTimeOutSeconds(int seconds) { TimeOut = static_cast<uint32_t>(std::max(1, seconds)) * 1000; }
  TBounceMailbox Account() const;
  void Publish(TXmlProperties &properties) override;
};

class TPOPSites : public TSiteList<TPOPSite> {
public:
  static constexpr const char *FileName = MailboxesFile;

  /// False when some of the file couldn't be read: a copy of it is kept beside (see TXmlClassManager).
  bool Load(const std::string &path);
  /// Throws EFileError, and EAbort as TSharedItems does.
  void Save(const std::string &path, TAsk *ask = nullptr);
  /// With a name that no other has, and the port at which mailboxes are encrypted from the start.
  TPOPSite &AddSite();
  void Publish(TXmlProperties &properties) override { properties.Items("POPSite", Sites); }
};
