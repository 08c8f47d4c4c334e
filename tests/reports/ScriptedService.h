// The online service as a script: a test says what each request is answered with.
#pragma once
#include "peers/RawServer.h"
#include "peers/ServiceClient.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <map>
#include <string>
#include <vector>

/// Until TCheats().ApplyCheatsHosts() is called.
inline void LetServiceBe(const std::string &address) {
  TCheats cheats;
  cheats.Activated = true;
  cheats.Addresses["~qvservice"] = address + "/qv/account";
  cheats.Addresses["~qvserviceUpdate"] = address + "/qv/statistics";
  cheats.ApplyCheatsHosts();
}

/// A service that answers as the test says, for each of its requests.
class TScriptedService {
public:
  std::map<std::string, std::string> Answers = {
      {"GetResults", TRawServer::Ok("GetResults : OK.\r\nHits = 1\r\n" + EncodeURLBase64("file", true))},
      {"file", TRawServer::Ok("202412240830\t" + RecipientKey(1) + "\t-1\r\n")},
      {"DelResults", TRawServer::Ok("DelResults : OK.")},
      {"statistics", TRawServer::Ok("")}};
  std::vector<std::string> Asked;
  std::string Address() const { return server_.Address(""); }

private:
  std::string NameOf(const std::string &request) const {
    const std::string target = request.substr(4, request.find(' ', 4) - 4);
    if (target.starts_with("/qv/account")) return "account";
    if (target.starts_with("/qv/statistics")) return "statistics";
    if (target.starts_with("/dnl/")) return target.substr(5);
    return StringToList(DecodeURLBase64(target.substr(target.find('?') + 1), true), '\t').at(1);
  }
  TRawServer server_{[this](TRawServer::TConnection &connection, const std::string &request) {
    const std::string name = NameOf(request);
    Asked.push_back(name);
    const std::string account = "|COK|CanTrack=1|GetURL=" + Address() + "/ev?|DnlURL=" + Address() + "/dnl/|";
    connection.Send(Answers.contains(name) ? Answers[name] : TRawServer::Ok(EncodeURLBase64(account, false)));
  }};
};
