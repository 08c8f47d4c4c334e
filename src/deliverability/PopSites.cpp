#include "deliverability/PopSites.h"
#include "shared/Ciphers.h"
#include "shared/Loc.h"
#include "shared/Strings.h"

std::string TPOPSite::ClearPassword() const { return DecodeBlowfish(Password); }

void TPOPSite::SetClearPassword(const std::string &password) { Password = EncodeBlowfish(password); }

TBounceMailbox TPOPSite::Account() const {
  return {.Setup = {.Host = Trim(HostName),
                    .UserName = UserName,
                    .Password = ClearPassword(),
                    .TimeOut = static_cast<int>(TimeOut),
                    .Port = HostPort,
                    .Apop = AuthenticateMode == TPOPAuthenticateMode::PamAPOP},
          .DeleteIfNPAI = DeleteIfNPAI};
}

void TPOPSite::Publish(TXmlProperties &properties) {
  properties.Text("NickName", NickName);
  properties.Text("HostName", HostName);
  properties.Integer("HostPort", HostPort);
  properties.Enum("AuthenticateMode", AuthenticateMode, {"PamAPOP", "PamNormal"});
  properties.Text("UserName", UserName);
  properties.Text("Password", Password);
  properties.Integer("TimeOut", TimeOut);
  properties.Bool("DeleteIfNPAI", DeleteIfNPAI);
}

bool TPOPSites::Load(const std::string &path) { return LoadFrom(path, "POPSites"); }

void TPOPSites::Save(const std::string &path, TAsk *ask) { SaveTo(path, "POPSites", ask); }

TPOPSite &TPOPSites::AddSite() { return TSiteList::AddSite(Loc("qsNewPOPInManager")); }
