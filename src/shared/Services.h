// Addresses of the online services. They come with the program, in "Services.ini" among the assets, and are asked for by
// a key that begins with "~": Loc("~qvservice"). What a company writes into "/etc/tovarelle/Services.ini" holds before them
// and outlives each new version; without it the person's own service says where it listens. A developer can send the
// program to other servers with a file "Cheats.ini" in the application-data folder.
#pragma once
#include "shared/NameMap.h"
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// `key` with its "~". None when the installation has no such service.
std::optional<std::string> FindServiceAddress(std::string_view key);

/// Below ServiceSecretFolder, in the form that ReadServiceAddresses knows: written by the service of this person.
constexpr const char *OwnServiceFile = "Services.ini";
/// From then on the person's own service counts. Before, and without one, the delivered address does.
void TakeOwnService(const std::string &applicationData);

/// The company says which service counts, whoever runs it.
bool IsServiceOfCompany();

/// By key with its "~". The later file holds, line by line; a missing one says nothing.
///   [General] Server=http://...   [Addresses] name=address; one that begins with "/" lies on Server
TNameMap<std::string> ReadServiceAddresses(const std::vector<std::string> &files);

struct TUrlParts {
  std::string Host, Port, Path;
  bool Secure = false; // https
};
/// Splits an http or https address; other addresses give three empty texts. The port is "80" or "443" when
/// there is none; the path begins with its "/" and may be empty. An IPv6 host keeps its brackets; a login in
/// the address is left out.
TUrlParts ParseURL(std::string_view url);

/// Where the program's own jobs connect to.
struct TServiceInfos {
  TUrlParts Account, Statistics, NewSession;
  /// Reads them again: the person's own service may have been started anew, elsewhere.
  static TServiceInfos Load();
};

/// What "Cheats.ini" says: section [General], "Activated", the two routing servers, and one full address a
/// service under its key without "~". Nothing counts while Activated is off.
class TCheats {
public:
  bool Activated = false;
  std::string RoutPolling; // routing servers joined by "|", instead of the account's
  std::string RoutSend;    // "host:port", instead of the account's
  TNameMap<std::string> Addresses;

  /// Without the file nothing is overridden.
  void InitCheats(const std::string &applicationDataFolder);
  /// Writes the file only when there is one: the people who don't know it never get it.
  void DeInitCheats(const std::string &applicationDataFolder) const;
  /// Lets Loc and FindServiceAddress answer with these addresses, or with the installation's when off.
  void ApplyCheatsHosts() const;
};
