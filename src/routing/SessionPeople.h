// Whom each session of the routing platform writes to, so that they are free again when it doesn't. In the campaign's
// folder, an address a line ending with CR LF:
//
//   Sessions/<id>.new   written before anything leaves. The platform hasn't confirmed the session, and may have it.
//   Sessions/<id>.dat   it has; kept until it has told how the session ended
//   Sessions/<id>.end   somebody has stopped it after it had begun
//
// Whoever stands in either counts as reached (TSendRecord). A program that died in between finds the
// first kind when it comes back, and asks the platform (TRoutingSessions::ResolveUploads).
#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// It becomes part of a file's name, and comes from a server.
bool IsRoutingId(std::string_view id);

class TSessionPeople {
public:
  TSessionPeople(const std::string &campaignFolder, const std::string &id);

  /// On the disk when it returns. Throws EFileError.
  void Write(std::span<const std::string> addresses) const;
  std::vector<std::string> Read() const;
  bool Exist() const;
  bool AreInDoubt() const;
  /// The platform has them. Throws EFileError.
  void Confirm() const;
  void Delete() const;
  void SetStopped(bool isStopped) const;
  bool AreStopped() const;
  /// These don't belong to it any more. Throws EFileError.
  void Remove(std::span<const std::string> addresses) const;

  /// Ids of sessions that the platform never confirmed.
  static std::vector<std::string> InDoubt(const std::string &campaignFolder);
  /// Whether the platform has still to tell how a session ended.
  static bool AreAny(const std::string &campaignFolder);

private:
  const std::string inDoubt_, confirmed_, stopped_;
};

/// Where a send makes the files that travel. It leaves none behind, unless it died.
std::string SessionWorkFolder(const std::string &campaignFolder);
void DeleteSessionWork(const std::string &campaignFolder);
