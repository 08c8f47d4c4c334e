// The mailing lists of the account, as a person chooses one: they are named, one has its password asked and comes in.
// Passwords are kept enciphered in "Options.Ini" [MailingListsPwd].
#pragma once
#include "data/ImportedList.h"
#include "online/MailingLists.h"
#include "online/TrackingActions.h"
#include <functional>
#include <optional>
#include <string>
#include <vector>

class TAccountLists {
public:
  struct TList {
    std::string Id, Name;
    int Count = 0;
  };

  TAccountLists(TSession &session, TTrackingActions &tracking, const TInternetContext &internet)
      : session_(session), tracking_(tracking), internet_(internet) {}
  const std::vector<TList> &Lists() const { return lists_; }

  /// `error` is HTML, empty when all went well.
  void Enumerate(std::function<void(const std::string &error)> onEnd);
  /// The one that is kept, else what the person types; none when they give up.
  std::optional<std::string> AskPassword(const TList &list);
  /// The list is whole or there is none. A refused password is forgotten.
  void Download(const TList &list, const std::string &password,
                std::function<void(std::optional<TImportedList> list, const std::string &error)> onEnd);

private:
  using TOnEnd = std::function<void(const TMailingListResult &result)>;
  void Request(TMailingListJob job, TOnEnd onEnd);
  void ReadNames(std::string_view text);
  std::string StoredPassword(const TList &list) const;
  void StorePassword(const TList &list, const std::string &password);

  TSession &session_;
  TTrackingActions &tracking_;
  const TInternetContext &internet_;
  std::vector<TList> lists_;
  std::string token_;
  TJobHandle request_;
};

/// Gives the columns of such a list their contents and names by their places. The campaign's own columns keep theirs.
void KnownContentUpdateFieldsDef(TCustomDataList &list, bool keepSpaces);
