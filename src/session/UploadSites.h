// The FTP sites on which people publish files: "UploadSites.xml" of the application-data folder.
#pragma once
#include "shared/SiteList.h"
#include <cstdint>
#include <string>
#include <string_view>

enum class TFtpTransfertMode { ftmActive = 0, ftmPassive = 1 };
enum class TFtpAuthenticateMode { famAnonymous = 0, famNormal = 1 };

class TUploadFtpSite : public TXmlDomObject {
public:
  std::string NickName, HostName;
  uint16_t HostPort = 21;
  TFtpTransfertMode TransfertMode = TFtpTransfertMode::ftmPassive;
  std::string HostFolder;    // on the server; ends with "/" when it isn't empty
  std::string HostWebFolder; // the address of that folder on the web, ending with "/"
  TFtpAuthenticateMode AuthenticateMode = TFtpAuthenticateMode::famAnonymous;
  std::string UserName;
  std::string Password;              // enciphered, as it is stored
  bool AuthenticateNotSaved = false; // asked for before each upload instead
  int32_t NbRetry = 2;
  static constexpr int32_t LowestTimeout = 5;
  int32_t Timeout = 60; // seconds

  std::string ClearPassword() const;
  void SetClearPassword(const std::string &password);
  // What was typed. Texts that are no number give the value of a new site.
  void SetPort(std::string_view text);
  void SetRetries(std::string_view text);
  void SetTimeout(std::string_view text);
  void SetFolder(std::string_view text);
  void SetWebFolder(std::string_view text);

  /// The same files behind the same address. A login is what leads there.
  bool IsSamePlace(const TUploadFtpSite &other) const {
    return HostName == other.HostName && HostFolder == other.HostFolder && HostWebFolder == other.HostWebFolder;
  }
  bool NeedsLogin() const { return AuthenticateMode == TFtpAuthenticateMode::famNormal && AuthenticateNotSaved; }
  void Publish(TXmlProperties &properties) override;
};

class TUploadSites : public TSiteList<TUploadFtpSite> {
public:
  static constexpr const char *FileName = "UploadSites.xml";

  /// False when some of the file couldn't be read: a copy of it is kept beside (see TXmlClassManager).
  bool Load(const std::string &applicationData);
  /// Throws EFileError, and EAbort as TSharedItems does.
  void Save(const std::string &applicationData, TAsk *ask = nullptr);
  /// None when a site of that name is gone.
  const TUploadFtpSite *Find(std::string_view nickName) const;
  /// With a name that no other has.
  TUploadFtpSite &AddSite();
  void Publish(TXmlProperties &properties) override { properties.Items("UploadFTPSite", Sites); }
};

/// An address as people type it, with the scheme that it lacks.
std::string AddHttpToWebAccessPath(std::string_view path);
