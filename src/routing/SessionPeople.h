// Whom each session of the routing platform writes to, so that they are free again when it doesn't. In the campaign's
// folder, an address a line ending with CR LF:
//
//   Sessions/<id>.new   written before anything leaves. The platform hasn't confirmed the session, and may have it.
//   Sessions/<id>.dat   it has; kept until the session begins to leave
//
// Whoever stands in either counts as reached (TReceivedJournal, then the list). A program that died in between finds the
// first kind when it comes back, and asks the platform (TRoutingSessions::ResolveUploads).
#pragma once
#include "routing/RoutingPlatform.h"
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class TCampaign;
class TAsk;

/// It becomes part of a file's name, and comes from a server.
bool IsRoutingId(std::string_view id);

class TSessionPeople {
public:
  TSessionPeople(const std::string &campaignFolder, const std::string &id);

  /// On the disk when it returns. Throws EFileError.
  void Write(std::span<const std::string> addresses) const;
  std::vector<std::string> Read() const;
  /// The platform has them. Throws EFileError.
  void Confirm() const;
  void Delete() const;
  bool Exists() const;
  bool IsConfirmed() const;

  /// Ids of sessions that the platform never confirmed.
  static std::vector<std::string> InDoubt(const std::string &campaignFolder);

private:
  const std::string unconfirmed_, confirmed_;
};

/// Nobody of the session gets its message: they can be written to again. Who has bounced or complained meanwhile can't.
/// The list is saved before their file is deleted; false when that failed, and then nothing has changed for good.
bool FreePeople(TCampaign &campaign, const TSessionPeople &people, TAsk &ask);
