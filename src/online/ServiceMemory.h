// What this person's programs have told the online service, so that they can tell it again when the service has forgotten: it was
// restored from a backup, or another one took its place. Each account answer brings the mark of the service's present life.
//
// "Told/" of the application-data folder: "mark", "sends", "owed", and a file with the links of each campaign, see LinksList.h.
// "service" says which one knows all this, and where it is. What others know that the program has left lies in folders with their
// names, until it comes back; "ids" there are those of their messages and sessions, which also stand in files that all share.
#pragma once
#include "session/AccountAnswer.h"
#include <set>
#include <string>
#include <string_view>
#include <vector>

class TServiceMemory {
public:
  explicit TServiceMemory(const std::string &applicationData) : folder_(applicationData + "Told/") {}

  /// Of the service that knows all this; empty before the first.
  std::string Mark() const;
  /// Throws EFileError, as the next one.
  void SetMark(const std::string &mark) const;

  struct TService {
    std::string Id, Address;
    bool operator==(const TService &) const = default;
  };
  TService Service() const;
  void SetService(const TService &service) const;
  /// From now on this one is told. `ids`: all that are known by now. See routing/OtherService.h.
  void GoTo(const TService &service, const std::set<std::string> &ids) const;
  /// Of messages and sessions at services that were left.
  class TElsewhere {
  public:
    /// Also, once one was left, what has no id: nobody knows whose it is.
    bool Has(std::string_view id) const;
    bool IsEmpty() const { return stems_.empty(); }

  private:
    friend class TServiceMemory;
    std::set<std::string, std::less<>> stems_;
  };
  TElsewhere Elsewhere() const;

  /// Links that the campaign had before stay: mails lead to them.
  void AddLinks(std::string_view list) const;
  /// A list for each campaign.
  std::vector<std::string> Links() const;
  /// `message`: by the name that the service has for it. Throws EFileError.
  void AddSend(const TReportedSend &send, const std::string &message) const;
  /// The service may not have heard of a send: its report got lost, or the program ended before the answer.
  bool IsOwedSends() const;
  void SetOwedSends(bool isOwed) const;
  /// What was added last of each campaign and message, a line for each: see "sent" in service/ProgramRoutes.h.
  std::vector<std::string> Sends() const;

private:
  const std::string folder_;
};
