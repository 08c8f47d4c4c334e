// Pictures, pages and other objects that the editors fetch from the web: one in the background, or a list behind a
// progress window. A copy on this machine is taken when there is one. One download runs at a time.
#pragma once
#include "online/InternetContext.h"
#include "session/Session.h"
#include <functional>
#include <string>
#include <vector>

struct TGetUrl {
  std::string Url;
  std::string Content = {};   // empty when it could not be fetched
  int Status = 0;             // the server's, -1 for no answer, 0 while it wasn't asked
  std::string ErrorText = {}; // "[code] message"
};

class TPageObjects {
public:
  TPageObjects(TSession &session, const TInternetContext &internet) : session_(session), internet_(internet) {}

  /// The page whose objects are fetched, when it comes from the web. One that a person opened from this very machine may
  /// have its objects here too; other pages reach nothing here but the service's pages for recipients.
  std::string Page;
  /// Nobody has asked for these objects: they may come from the own network only if the page does.
  bool IsUnasked = false;
  /// How many bytes the objects of one call may have together; a page of more can't travel. Who fetches a page in several
  /// calls lowers it.
  int64_t Room = 128 << 20;
  /// Fetch anew even what there is a copy of.
  bool SkipCache = false;
  /// Returns at once; false when a download runs already.
  bool InitGet(const std::string &url, std::function<void(const TGetUrl &)> onGetDone);
  /// Fills the list. Modal::Ok when its last address was fetched, Modal::Abort when not, or when the person stopped
  /// it; 0 for an empty list.
  int MultipleGetUrl(std::vector<TGetUrl> &urls);
  /// The person has stopped the last list, and wants nothing that belongs to it either.
  bool WasStopped() const { return wasStopped_; }

private:
  class TFetcher;
  TFetcher MakeFetcher() const;
  TSession &session_;
  const TInternetContext &internet_;
  TJobHandle job_;
  bool busy_ = false, wasStopped_ = false;
};

/// What counts as a failure: all but 100 to 399.
inline bool IsStatusError(int status) { return status < 100 || status > 399; }
